import { mkdtemp, readdir, readlink, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { Clock } from '#app-shared/base/clock.ts';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { type FakeCodexFault, installFakeCodex } from '#dev/agents/fake-codex.ts';
import { impatientClock } from '#dev/agents/impatient-clock.ts';
import { CodexProcessManager } from '../adapters/codex/index.ts';
import { installBrokenAgent, KEY, launchAgent, type LaunchWorld, send } from './testing/launch-agent.ts';

let folder: string;
let manager = new CodexProcessManager();
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'launch-codex-'))));
afterEach(() => manager.closeAll());
afterAll(() => rm(folder, { recursive: true }));

interface World extends LaunchWorld {
  faults?: FakeCodexFault[];
  clock?: Clock;
}

async function launch({ faults = [], clock, ...world }: World = {}) {
  manager = new CodexProcessManager(clock);
  const executablePath = await installFakeCodex(folder, ...faults);
  const options = { codexProcessManager: manager, clock };
  return launchAgent('codex', folder, { executablePath, options, ...world });
}

it('carries a message, a question and the answer, and keeps credentials to itself', async () => {
  const server = { key: 'tools', transport: 'http', url: 'http://127.0.0.1:9', headers: { token: KEY } } as const;
  const answer = { kind: 'permission', decision: 'allow_once' } as const;
  const { runtime, heard, recorded, items, turnEnded, credentialSnapshot } = await launch({
    mcpServers: [server],
    answer,
  });
  expect(await runtime.mcpStartup?.outcome).toEqual({ status: 'ready', servers: [{ key: 'tools', status: 'ready' }] });
  expect(runtime.appliedRouteEvidence).toMatchObject({ canonicalModelId: 'm', maximumContextWindowTokens: 100_000 });
  expect(credentialSnapshot.disposed).toBe(true);

  expect(await send(runtime, 'run: ls\nsay: done')).toMatchObject({ status: 'accepted' });
  await turnEnded();
  expect(items()).toEqual([
    'command_execution running',
    'interaction_request running',
    'interaction_request completed',
    'command_execution completed',
    'assistant_message running',
    'assistant_message completed',
  ]);
  await runtime.stop();
  expect(heard.at(-1)).toEqual({ expected: true, exitCode: 0, signal: null });
  expect(recorded.length).toBeGreaterThan(30);
  expect(JSON.stringify(recorded)).not.toContain(KEY);
});

it('closes a prompt that nobody waits for any more', async () => {
  const { runtime, items, turnEnded, prompts } = await launch();
  const outcome = await send(runtime, 'edit: a.txt');
  await vi.waitFor(() => expect(items()).toContain('interaction_request running'));
  if (outcome.status !== 'accepted') throw new Error('not accepted');
  await runtime.interrupt({ session: runtime.session, turnId: outcome.turnId });
  await turnEnded();
  expect(items()).toContain('interaction_request completed');
  expect(prompts.size).toBe(1);
});

it('ends the commands of a turn that is stopped, and calls them cancelled', async () => {
  const { runtime, items, recorded, turnEnded } = await launch();
  const outcome = await send(runtime, 'serve\nhang');
  await vi.waitFor(() => expect(items()).toEqual(['command_execution running']));
  await runtime.interrupt({ session: runtime.session, turnId: 'turnId' in outcome ? outcome.turnId : '' });
  await turnEnded();
  await vi.waitFor(() => expect(JSON.stringify(recorded)).toContain('"terminated":true'));
  expect(items()).toEqual(['command_execution running']);
});

it('stops the subagents of a turn with it', async () => {
  const { runtime, recorded, turnEnded } = await launch();
  const outcome = await send(runtime, 'agent\nserve\nhang');
  await vi.waitFor(() => expect(runtime.runsCommands).toBe(true));
  await runtime.interrupt({ session: runtime.session, turnId: 'turnId' in outcome ? outcome.turnId : '' });
  await turnEnded();
  const errand = { method: 'turn/interrupt', params: { threadId: 'subagent', turnId: 'errand' } };
  expect(recorded).toContainEqual(expect.objectContaining({ payload: expect.objectContaining(errand) as object }));
});

it('stops a turn that has not begun yet, when Codex has its message', async () => {
  const { runtime, heard, recorded, turnEnded } = await launch();
  const outcome = await send(runtime, 'late\nhang');
  await runtime.interrupt({ session: runtime.session, turnId: 'turnId' in outcome ? outcome.turnId : '' });
  await turnEnded();
  expect(heard).toContainEqual(expect.objectContaining({ type: 'turn.completed', status: 'interrupted' }));
  const passed = recorded.map((entry) => JSON.stringify(entry));
  const placeOf = (method: string) => passed.findIndex((entry) => entry.includes(`"method":"${method}"`));
  expect(placeOf('turn/interrupt')).toBeGreaterThan(placeOf('item/started'));
});

it('begins no turn before a failed one has ended', async () => {
  const { runtime, heard, recorded, turnEnded } = await launch();
  await send(runtime, 'fail');
  await vi.waitFor(() => expect(heard).toContainEqual(expect.objectContaining({ type: 'runtime.error' })));
  await send(runtime, 'say: next');
  await turnEnded();
  const passed = recorded.map((entry) => JSON.stringify(entry));
  const end = passed.findIndex((entry) => entry.includes('"method":"turn/completed"'));
  expect(end).toBeLessThan(passed.findLastIndex((entry) => entry.includes('"method":"turn/start"')));
});

it('is at work as long as a command that a turn has left running', async () => {
  const { runtime, turnEnded } = await launch();
  await send(runtime, 'serve');
  await turnEnded();
  expect(runtime.runsCommands).toBe(true);
});

it('tells Codex what it had said when a stop cuts that off', async () => {
  const { runtime, heard, recorded } = await launch();
  await send(runtime, 'begin: Half an');
  await vi.waitFor(() => expect(JSON.stringify(heard)).toContain('Half an'));
  await runtime.stop();
  const told = recorded.map((entry) => JSON.stringify(entry)).find((entry) => entry.includes('thread/inject_items'));
  expect(told).toContain('Half an');
});

it('names the files that Codex wants to change', async () => {
  const { runtime, prompts } = await launch();
  await send(runtime, 'edit: /work/a.txt');
  await vi.waitFor(() => expect([...prompts.values()]).toMatchObject([{ request: { targetPath: '/work/a.txt' } }]));
});

it('sends a permission mode until Codex has confirmed it', async () => {
  const known = await launch();
  await send(known.runtime, 'say: a', 'auto_safe');
  expect(known.confirmed).toEqual(['auto_safe']);
  await known.runtime.stop();

  const { runtime, recorded, confirmed, turnEnded } = await launch({ faults: ['silent_settings'] });
  for (const mode of ['full_access', 'full_access', 'ask'] as const) {
    expect(await send(runtime, 'say: a', mode)).toMatchObject({ status: 'accepted' });
    await turnEnded();
  }
  const sent = recorded.flatMap((entry) => {
    const { method, params } = ((entry as { payload?: object }).payload ?? {}) as { method?: string; params?: object };
    return method === 'turn/start' ? [params] : [];
  });
  const approvals = ['never', 'never', 'untrusted'].map((approvalPolicy) => ({ approvalPolicy }));
  expect(sent).toMatchObject(approvals);
  expect(confirmed).toEqual([]);
});

it('tells a refused message from one that may be at work', async () => {
  const clock = new ManualClock();
  const { runtime, heard, prompts, turnEnded } = await launch({ clock });
  expect(await send(runtime, 'refuse')).toMatchObject({ status: 'rejected', error: { retryable: false } });
  const outcome = send(runtime, 'mute\nrun: ls\ntaken');
  await vi.waitFor(() => expect(prompts.size).toBe(1));
  await clock.advance(30_000);
  expect(await outcome).toEqual({ status: 'acceptance_unknown' });
  await [...prompts.values()][0]!.respond({ kind: 'permission', decision: 'allow_once' });
  await turnEnded();
  expect(heard).toContainEqual(expect.objectContaining({ type: 'input.accepted' }));
  const foreign = { ...runtime.session, nativeSessionId: 'another' };
  const input = { vendorType: 'codex', session: foreign, operationId: 'o', content: [] } as const;
  await expect(runtime.sendNative({ ...input, content: [] }, 'ask', () => false)).rejects.toThrow(
    'provider_unavailable',
  );
});

it('reports a crash after everything that was said before', async () => {
  const { runtime, heard } = await launch();
  await send(runtime, 'say: a\ncrash');
  await vi.waitFor(() => expect(heard.at(-1)).toHaveProperty('expected'));
  expect(heard.slice(-2)).toMatchObject([
    { type: 'item.completed' },
    { expected: false, exitCode: 3, error: { code: 'process_exited_unexpectedly', session: runtime.session } },
  ]);
});

it.each([false, true])('goes on with a stored thread (archived: %s)', async (isArchived) => {
  const first = await launch();
  if (isArchived) await first.runtime.mutateSession({ method: 'archive' });
  await first.runtime.stop();
  const { nativeSessionId } = first.runtime.session;
  const second = await launch({ operation: 'resume', nativeSessionId });
  expect(second.runtime.session).toEqual(first.runtime.session);
});

it.each<[string, World, object]>([
  [
    'the thread is unknown',
    { operation: 'resume', nativeSessionId: 'x' },
    { code: 'native_session_missing', stage: 'session_operation' },
  ],
  [
    'the thread is open in a terminal',
    { operation: 'resume', nativeSessionId: 'x', faults: ['open_elsewhere'] },
    { code: 'session_open_elsewhere', retryable: true },
  ],
  [
    'a temporary session should go on',
    { operation: 'resume', nativeSessionId: 'x', persistenceMode: 'ephemeral' },
    { code: 'native_session_missing' },
  ],
  [
    'Codex is not installed',
    { executablePath: undefined },
    { code: 'process_spawn_failed', context: { internalReason: 'vendor_unavailable' } },
  ],
  ['its folder has gone', { workingDirectory: '/gone' }, { code: 'working_directory_missing', stage: 'process_start' }],
  ['Codex crashes', { faults: ['crash_at_start'] }, { code: 'process_spawn_failed', retryable: true }],
  [
    'Codex hangs',
    { faults: ['hang_at_start', 'ignore_end'], clock: impatientClock(60_000) },
    { code: 'process_spawn_failed', context: { internalReason: 'codex_initialization_timeout' } },
  ],
  [
    'Codex opens no thread',
    { faults: ['hang_at_thread', 'ignore_end'], clock: impatientClock(30_000, 5000) },
    { code: 'native_initialization_failed', retryable: true },
  ],
])('fails and leaves nothing behind when %s', async (_, world, errorInfo) => {
  await expect(launch(world)).rejects.toMatchObject({ errorInfo });
  expect(await running()).toEqual([]);
});

it('tells what a broken installation says before it reads anything, without the key', async () => {
  const executablePath = await installBrokenAgent(folder, `${KEY} is unused. `);
  const details = '[REDACTED] is unused. Not for this computer';
  await expect(launch({ executablePath })).rejects.toMatchObject({ errorInfo: { details } });
});

it('waits for no Codex that hangs at its start once its session has ended', async () => {
  const world: World = { faults: ['hang_at_start', 'ignore_end'], clock: impatientClock(5000) };
  await expect(launch({ ...world, signal: AbortSignal.timeout(500) })).rejects.toThrow();
  expect(await running()).toEqual([]);
});

/** The processes that work in the folder of the tests; other systems than Linux do not tell. */
async function running(): Promise<string[]> {
  const ids = await readdir('/proc').catch(() => []);
  const folders = await Promise.all(
    ids.filter((id) => /^\d+$/.test(id)).map((id) => readlink(`/proc/${id}/cwd`).catch(() => '')),
  );
  return folders.filter((path) => path === folder);
}
