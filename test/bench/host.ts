/*
 * Measures the time the host itself adds between a user's message, the agent's pipes and the typed
 * events, and how late its event loop runs while many sessions stream. Fake agents run as real
 * child processes under a temporary home folder. Listeners on their pipes and a wrapper around the
 * event outlet share a few timestamps, from which the samples are made. One host is started and
 * stopped at a time, since each watches all child processes.
 */
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import type { ChildProcess } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { installFakeCodex } from '#dev/agents/fake-codex.ts';
import { installFakeClaude } from '#dev/agents/install-fake-claude.ts';
import { CodexProcessManager } from '#main/local-cli-chat/adapters/codex/index.ts';
import { CredentialSnapshot } from '#main/local-cli-chat/credential-resolution/index.ts';
import { newDraft, surroundings } from '#main/local-cli-chat/interaction/testing/surroundings.ts';
import { SessionExecutionController } from '#main/local-cli-chat/interaction/session-execution-controller.ts';
import { CompositeNativeLaunch } from '#main/local-cli-chat/runtime/composite-native-launch.ts';
import { BatchingEventOutlet } from '#main/local-cli-chat/runtime/event-outlet.ts';
import type { NativeLaunchOptions } from '#main/local-cli-chat/runtime/native-launch.ts';
import { RuntimeLifecycleManager } from '#main/local-cli-chat/runtime/runtime-lifecycle-manager.ts';
import type { SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import { emptyClaudeStore, textInputMapper } from '../agents/agent-host.ts';
import type { Report } from './report.ts';
import { signedInPage } from './signed-in-page.ts';

const SESSIONS = 50;
const MESSAGES = 100;
const SECONDS = 5;
const ADDED_MS = 1;
const DELAY_MS = 20;
const PROVIDER = { baseUrl: 'http://127.0.0.1:9', apiKey: 'key', model: 'small' };

/** What the host adds to the agents' own time, and whether many of them at once hold it up. */
export async function benchHost(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'host-bench-'));
  const { HOME } = process.env;
  // Set before any host starts, so that the agents inherit the temporary home; the outer finally
  // puts the old one back before the folder is deleted.
  process.env.HOME = folder;
  try {
    for (const [vendorType, agent] of [
      ['claude_code', 'Claude Code'],
      ['codex', 'Codex'],
    ] as const) {
      const host = await startHost(folder, vendorType);
      try {
        // The greeting opens the session and starts the process, so the measured messages meet an
        // agent that is already running.
        const { sent, heard } = await host.timesOf(await host.begin('say: hello'), 'say: one two three');
        report(`from a sent message to the input of ${agent}, of ${ADDED_MS} ms`, median(sent) / ADDED_MS, 1);
        report(`from a line of ${agent} to the typed event, of ${ADDED_MS} ms`, median(heard) / ADDED_MS, 1);
      } finally {
        await host.stop();
      }
    }
    const host = await startHost(folder, 'claude_code');
    try {
      // The number grows with SECONDS and is 20 * (5 + 5) = 200 here, so a longer measurement also
      // asks for longer answers.
      await Promise.all(Array.from({ length: SESSIONS }, () => host.begin(`slow: ${20 * (SECONDS + 5)}`)));
      const lateness = monitorEventLoopDelay({ resolution: 1 });
      const seconds: number[] = [];
      for (let second = 0; second < SECONDS; second++) {
        // Each second gets a histogram of its own, without the delays of the one before.
        lateness.reset();
        lateness.enable();
        await delay(1000);
        lateness.disable();
        // The histogram counts in nanoseconds, so dividing by a million gives milliseconds.
        seconds.push(lateness.percentile(99) / 1e6);
      }
      // The calmest of the five seconds counts. A host that is held up by its sessions is late in
      // all of them, while other work on the machine may spoil just a few.
      report(
        `delay of the host while ${SESSIONS} sessions stream, of ${DELAY_MS} ms`,
        Math.min(...seconds) / DELAY_MS,
        1,
      );
    } finally {
      await host.stop();
    }
  } finally {
    process.env.HOME = HOME;
    await rm(folder, { recursive: true, force: true });
  }
}

interface Times {
  sent: number[];
  heard: number[];
}

/** Session execution with real processes, and a signed-in page that hears of everything. */
async function startHost(folder: string, vendorType: VendorType) {
  const executablePath = await (vendorType === 'codex' ? installFakeCodex : installFakeClaude)(folder);
  const page = await signedInPage();
  const outlet = new BatchingEventOutlet();
  outlet.setSink((events) => events.forEach((event) => page.host.publish('event', event)));
  const times: Times = { sent: [], heard: [] };
  // Zero means that nothing is being timed: sentAt is set while a message is on its way to the
  // agent, readAt from a chunk of output until its first item event. spent gathers the host's
  // share of the current message.
  let [sentAt, readAt, spent] = [0, 0, 0];

  const launch = new CompositeNativeLaunch({
    codexHome: join(folder, '.codex'),
    codexProcessManager: new CodexProcessManager(),
    claudeSessions: emptyClaudeStore,
    isTrustedFolder: async () => true,
    loadClaudeSkillDisplayNames: async () => undefined,
  } as Partial<NativeLaunchOptions> as NativeLaunchOptions);
  const controller = new SessionExecutionController(
    surroundings({
      lifecycle: new RuntimeLifecycleManager(),
      outlet: {
        // The real outlet already has its sink, so one set by the controller is ignored.
        setSink: () => {},
        emit(events) {
          // Only the first item event after a chunk is timed, and before it is passed on, so the
          // batching and the page are left out of the figure. Clearing readAt keeps later events
          // of the same chunk from counting.
          if (readAt > 0 && events.some(({ type }) => type.startsWith('item.'))) {
            times.heard.push(performance.now() - readAt);
            readAt = 0;
          }
          outlet.emit(events);
        },
      },
      managedCliRegistry: {
        getLaunchTarget: () => ({ ok: true, executablePath, registrationId: 'agent' }),
        getCapabilities: () => ({}) as never,
      },
      drafts: {
        // Any draft id is answered, which lets begin make up a new one for each session.
        get: (draftId) => ({ ...newDraft, draftId, vendorType, workingDirectory: folder }),
        titleOf: (text) => text,
        accepted: () => {},
      },
      nativeInputMapper: textInputMapper,
      runtimeFactory: {
        start: (request, callbacks) =>
          launch.launch({
            ...request,
            ...callbacks,
            credentialSnapshot: new CredentialSnapshot({
              supplierId: 'own',
              vendorType,
              modelId: 'small',
              compatibleModelIds: ['small'],
              credential:
                vendorType === 'codex'
                  ? { ...PROVIDER, vendorType, wireApi: 'responses' }
                  : { ...PROVIDER, vendorType, authEnv: 'ANTHROPIC_API_KEY' },
              capabilities: {},
            }),
          }),
      },
    }),
  );

  /** Notes when something passes the pipes of an agent. */
  const watchPipes = (message: unknown): void =>
    queueMicrotask(() => {
      // The microtask runs once the spawning call has returned, when the pipes can be looked at.
      // Processes without both pipes are passed over.
      const { stdin, stdout } = (message as { process: ChildProcess }).process;
      if (!stdin || !stdout) return;
      // Put before the listeners already there, so that the time is noted before the host begins
      // to work on the chunk.
      stdout.prependListener('data', () => void (readAt = performance.now()));
      const write = stdin.write.bind(stdin) as (...values: unknown[]) => boolean;
      // Adds up only the host's own time. With a message sent at 100.0, a first write at 100.4,
      // the agent's reply at 103.0 and the message written at 103.2, spent is 0.4 + 0.2 = 0.6 ms;
      // the 2.6 ms of the agent are left out.
      stdin.write = (...values: unknown[]) => {
        // Claude Code is first asked for its settings; the time that it takes to answer is its own.
        if (sentAt > 0) spent += performance.now() - Math.max(sentAt, spent > 0 ? readAt : 0);
        // Only the write that carries the user's message completes a sample; the questions before
        // it just add to spent. Resetting both values keeps later writes out of the figures.
        if (sentAt > 0 && /"type":"user"|"turn\/start"/.test(String(values[0]))) {
          times.sent.push(spent);
          [sentAt, spent] = [0, 0];
        }
        return write(...values);
      };
    });
  // Has to happen before the first session begins, as processes spawned earlier would go
  // unnoticed.
  subscribe('child_process', watchPipes);

  // One counter serves operations and drafts, so no id is used twice: the first begin takes draft
  // 1 and operation 2.
  let count = 0;
  const submit = async (text: string, target: { session: SessionRef } | { draftId: string }): Promise<SessionRef> => {
    const answer = await controller.submitMessage({ operationId: `${++count}`, text, resourceIds: [], ...target }, 1);
    if (!answer.ok) throw new Error(`The message is refused: ${answer.error.message}`);
    return answer.data.session!;
  };
  // A session without a snapshot does not count as ended, so the caller goes on waiting.
  const hasEnded = (session: SessionRef): boolean => controller.getRuntimeSnapshot(session)?.executionState === 'idle';

  return {
    begin: (text: string) => submit(text, { draftId: `${++count}` }),
    /** What sending the message and hearing the answer takes, again and again. */
    async timesOf(session: SessionRef, text: string): Promise<Times> {
      while (times.sent.length < MESSAGES) {
        while (!hasEnded(session)) await delay(2);
        // Drops what was heard during the greeting, whose output was timed although its sending
        // was not.
        if (times.sent.length === 0) times.heard.length = 0;
        sentAt = performance.now();
        await submit(text, { session });
      }
      return times;
    },
    async stop() {
      // Otherwise this host's watcher would also wrap the pipes of the next host's agents.
      unsubscribe('child_process', watchPipes);
      await controller.stopAll();
    },
  };
}

/**
 * Sorts a copy, leaving the samples in order. With 100 values it takes index 50, the upper of the
 * two in the middle.
 */
const median = (times: readonly number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;
