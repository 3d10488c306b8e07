import { mkdtemp, readdir, readlink, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { Clock } from '#app-shared/base/clock.ts';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { type FakeCodexFault, installFakeCodex } from '#dev/agents/fake-codex.ts';
import { impatientClock } from '#dev/agents/impatient-clock.ts';
import type { InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import { CodexProcessManager } from '../adapters/codex/index.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import { CredentialSnapshot } from '../credential-resolution/index.ts';
import type { LocalCliDiagnostics } from '../diagnostics/index.ts';
import type { NativeInteraction, NativeRuntimeHandle, ProcessExit } from '../interaction/native-runtime.ts';
import { CompositeNativeLaunch } from './composite-native-launch.ts';
import type { NativeLaunchOptions, NativeLaunchRequest } from './native-launch.ts';

const KEY = 'a-very-secret-key';
let folder: string;
let manager: CodexProcessManager;
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'launch-codex-'))));
afterEach(() => manager.closeAll());
afterAll(() => rm(folder, { recursive: true }));

interface World extends Partial<NativeLaunchRequest> {
  faults?: FakeCodexFault[];
  clock?: Clock;
  answer?: InteractionResponse;
}

/** Session execution, as far as a process needs it. */
async function launch({ faults = [], clock, answer, ...more }: World = {}) {
  const heard: (RuntimeInput | ProcessExit)[] = [];
  const recorded: unknown[] = [];
  const prompts = new Map<string | number, NativeInteraction>();
  const confirmed: PermissionMode[] = [];
  const record = (entry: unknown) => void recorded.push(entry);
  const diagnostics: LocalCliDiagnostics = {
    emit: record,
    trace: record,
    conversion: record,
    snapshotSupportLogs: async () => [],
  };
  const credentialSnapshot = new CredentialSnapshot({
    supplierId: 'custom:mine',
    vendorType: 'codex',
    modelId: 'm',
    compatibleModelIds: ['m'],
    credential: {
      vendorType: 'codex',
      baseUrl: 'http://127.0.0.1:9/v1',
      apiKey: KEY,
      model: 'm',
      wireApi: 'responses',
    },
    capabilities: { maximumContextWindowTokens: 1000 },
  });
  manager = new CodexProcessManager(clock);
  const options = { codexProcessManager: manager, codexHome: join(folder, 'home'), diagnostics, clock };
  const starting = new CompositeNativeLaunch(options as unknown as NativeLaunchOptions).launch({
    vendorType: 'codex',
    operation: 'start',
    persistenceMode: 'persistent',
    supplierId: 'custom:mine',
    modelId: 'm',
    permissionMode: 'ask',
    workingDirectory: folder,
    executablePath: await installFakeCodex(folder, ...faults),
    credentialSnapshot,
    onRuntimeInput(input) {
      heard.push(input);
      return [];
    },
    async onInteraction(interaction) {
      prompts.set(interaction.nativeRequestId, interaction);
      if (answer) setImmediate(() => void interaction.respond(answer));
      return { ...interaction.request, interactionId: 'published' };
    },
    onInteractionCancelled: (_, id) => prompts.get(id)?.expire(),
    onPermissionModeConfirmed: (_, mode) => confirmed.push(mode),
    onNativeComposerEvent: () => {},
    onNativeTitleControlSettled: () => {},
    onProcessExit: (exit) => void heard.push(exit),
    ...more,
  });
  const runtime = await starting.finally(() => expect(credentialSnapshot.disposed).toBe(true));
  const items = () => heard.flatMap((input) => ('item' in input ? [`${input.item.type} ${input.item.status}`] : []));
  const ended = () => vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ type: 'turn.completed' }));
  return { runtime, heard, recorded, prompts, confirmed, items, ended };
}

let operations = 0;
const send = (runtime: NativeRuntimeHandle, text: string, mode: PermissionMode = 'ask') =>
  runtime.sendNative(
    {
      vendorType: 'codex',
      session: runtime.session,
      operationId: `operation-${++operations}`,
      content: [{ type: 'text', text, text_elements: [] }],
    },
    mode,
  );

it('carries a message, a question and the answer, and keeps credentials to itself', async () => {
  const server = { key: 'tools', transport: 'http', url: 'http://127.0.0.1:9', headers: { token: KEY } } as const;
  const answer = { kind: 'permission', decision: 'allow_once' } as const;
  const { runtime, heard, recorded, items, ended } = await launch({ mcpServers: [server], answer });
  expect(await runtime.mcpStartup?.outcome).toEqual({ status: 'ready', servers: [{ key: 'tools', status: 'ready' }] });
  expect(runtime.appliedRouteEvidence).toMatchObject({ canonicalModelId: 'm', maximumContextWindowTokens: 1000 });

  expect(await send(runtime, 'run: ls\nsay: done')).toMatchObject({ status: 'accepted' });
  await ended();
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
  const { runtime, items, ended, prompts } = await launch();
  const outcome = await send(runtime, 'edit: a.txt');
  await vi.waitFor(() => expect(items()).toContain('interaction_request running'));
  if (outcome.status !== 'accepted') throw new Error('not accepted');
  await runtime.interrupt({ session: runtime.session, turnId: outcome.turnId });
  await ended();
  expect(items()).toContain('interaction_request completed');
  expect(prompts.size).toBe(1);
});

it('sends a permission mode until Codex has confirmed it', async () => {
  const known = await launch();
  await send(known.runtime, 'say: a', 'auto_safe');
  expect(known.confirmed).toEqual(['auto_safe']);
  await known.runtime.stop();

  const { runtime, recorded, confirmed, ended } = await launch({ faults: ['silent_settings'] });
  for (const mode of ['full_access', 'full_access', 'ask'] as const) {
    expect(await send(runtime, 'say: a', mode)).toMatchObject({ status: 'accepted' });
    await ended();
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
  const { runtime, ended } = await launch({ clock });
  expect(await send(runtime, 'refuse')).toMatchObject({ status: 'rejected', error: { retryable: false } });
  const outcome = send(runtime, 'mute');
  await ended();
  await clock.advance(30_000);
  expect(await outcome).toEqual({ status: 'acceptance_unknown' });
  const foreign = { ...runtime.session, nativeSessionId: 'another' };
  const input = { vendorType: 'codex', session: foreign, operationId: 'o', content: [] } as const;
  await expect(runtime.sendNative({ ...input, content: [] }, 'ask')).rejects.toThrow('provider_unavailable');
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

it('goes on with a stored thread', async () => {
  const first = await launch();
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
    'a temporary session should go on',
    { operation: 'resume', nativeSessionId: 'x', persistenceMode: 'ephemeral' },
    { code: 'native_session_missing' },
  ],
  [
    'Codex is not installed',
    { executablePath: undefined },
    { code: 'process_spawn_failed', context: { internalReason: 'vendor_unavailable' } },
  ],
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

/** The processes that work in the folder of the tests; other systems than Linux do not tell. */
async function running(): Promise<string[]> {
  const ids = await readdir('/proc').catch(() => []);
  const folders = await Promise.all(
    ids.filter((id) => /^\d+$/.test(id)).map((id) => readlink(`/proc/${id}/cwd`).catch(() => '')),
  );
  return folders.filter((path) => path === folder);
}
