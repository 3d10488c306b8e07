import { expect, it } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import type { ProcessConfiguration } from '../contract/native-runtime.ts';
import { FakeAgent } from '../interaction/testing/fake-agent.ts';
import { AgentLink, type AgentListener } from './agent-link.ts';
import type { ProcessSlot } from './process-slot.ts';
import {
  bindPowerMonitor,
  RuntimeLifecycleManager,
  type RuntimeLifecycleOptions,
  type SupervisedSession,
} from './runtime-lifecycle-manager.ts';

const MINUTE = 60_000;

function setUp(options: RuntimeLifecycleOptions = {}) {
  const clock = new ManualClock();
  const manager = new RuntimeLifecycleManager({ clock, ...options });
  const listener = { stopping: () => {}, survived: () => {}, ended: () => {} } as unknown as AgentListener;

  /** A session whose process runs, unless it sleeps. */
  async function start(members: Partial<SupervisedSession> & { agent?: Partial<FakeAgent> } = {}) {
    const session: SupervisedSession & { slot?: ProcessSlot; launches: number } = {
      vendorType: 'claude_code',
      isIdle: true,
      launches: 0,
      async launch() {
        session.launches++;
        const link = new AgentLink({} as ProcessConfiguration, clock);
        link.runtime = Object.assign(new FakeAgent({ vendorType: 'codex' } as never, link.callbacks()), members.agent);
        return link;
      },
      adopt: (link) => link.listen(listener),
      release: async () => session.slot!.down('shutdown', () => true),
      ...members,
    };
    const slot = (session.slot = manager.startSession(session));
    await slot.up();
    manager.noteActivity(session);
    await settled();
    return { session, slot, runs: () => slot.usableLink !== undefined };
  }
  return { clock, manager, start };
}

it('puts a session to sleep after a quarter of an hour without activity', async () => {
  const { clock, manager, start } = setUp();
  const resting = await start();
  const busy = await start({ isIdle: false });
  await clock.advance(10 * MINUTE);
  manager.noteActivity(resting.session);
  await clock.advance(10 * MINUTE);
  expect(resting.runs()).toBe(true);
  await clock.advance(5 * MINUTE);
  expect([resting.runs(), busy.runs()]).toEqual([false, true]);
  await resting.slot.up();
  expect([resting.runs(), resting.session.launches]).toEqual([true, 2]);
});

it('keeps five resting processes, and lets the one go that has rested longest', async () => {
  const { clock, start } = setUp();
  const sessions = [];
  for (let count = 0; count < 6; count++) {
    sessions.push(await start());
    await clock.advance(1000);
  }
  expect(sessions.map(({ runs }) => runs())).toEqual([false, true, true, true, true, true]);
});

it('counts the time that the computer slept', async () => {
  const { clock, manager, start } = setUp();
  const listeners: Record<string, () => void> = {};
  const unbind = bindPowerMonitor(
    {
      onSuspend: (listener) => ((listeners.suspend = listener), () => delete listeners.suspend),
      onResume: (listener) => ((listeners.resume = listener), () => delete listeners.resume),
    },
    manager,
  );
  const { runs } = await start();
  await clock.advance(5 * MINUTE);
  listeners.suspend!();
  await clock.advance(60 * MINUTE);
  expect(runs()).toBe(true);
  listeners.resume!();
  await settled();
  expect(runs()).toBe(false);
  unbind();
  expect(listeners).toEqual({});
});

it('never starts a second process beside one that cannot be stopped', async () => {
  const codes: string[] = [];
  const { clock, start } = setUp({ onDiagnostic: ({ code, reason }) => void codes.push(`${code} ${reason}`) });
  const agent = { stop: () => new Promise<void>(() => {}), forceKillTree: () => Promise.reject(new Error('denied')) };
  const { slot, session } = await start({ agent });
  const stop = expect(slot.down('sleep', () => true)).rejects.toThrow('runtime_stop_failed');
  await clock.advance(10_000);
  await stop;
  expect(codes).toEqual(['graceful_stop_timeout sleep', 'force_kill_failed sleep']);

  const wake = expect(slot.up()).rejects.toThrow('runtime_stop_failed');
  await clock.advance(10_000);
  await wake;
  expect(session.launches).toBe(1);
});

it('reaches a session whose first process still starts when everything ends', async () => {
  const { manager, start } = setUp();
  const { runs } = await start();
  const late = Promise.withResolvers<void>();
  const starting = start({ adopt: () => late.promise.then(() => Promise.reject(new Error('signed out'))) });
  const stopped = manager.stopAll();
  late.resolve();
  await expect(starting).rejects.toThrow('signed out');
  await stopped;
  expect(runs()).toBe(false);
});
