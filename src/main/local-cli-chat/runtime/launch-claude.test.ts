import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { impatientClock } from '#dev/agents/impatient-clock.ts';
import { installFakeClaude } from '#dev/agents/install-fake-claude.ts';
import type { JsonObject } from '../../kit/json.ts';
import { emptyContextUsage } from '../adapters/unified/context-usage.ts';
import type { NativeRuntimeHandle } from '../contract/native-runtime.ts';
import type { LocalModelBridge } from './claude-ports.ts';
import { credentials, installBrokenAgent, KEY, launchAgent, type LaunchWorld, send } from './testing/launch-agent.ts';

let folder: string;
const running: NativeRuntimeHandle[] = [];
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'launch-claude-'));
  vi.stubEnv('HOME', folder);
});
afterEach(async () => {
  for (const runtime of running.splice(0)) await runtime.forceKillTree(runtime.runtimeInstanceId);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
});

const noHistory = { activityMessages: [], contextUsage: emptyContextUsage() };
const builtIn = { key: 'varlune_products', transport: 'stdio', command: 'node' } as const;

async function launch({ options, ...world }: LaunchWorld = {}) {
  const launched = await launchAgent('claude_code', folder, {
    executablePath: await installFakeClaude(folder),
    options: {
      claudeSessions: { getSessionHistoryMessages: async () => noHistory, renameSession: async () => {} },
      loadClaudeSkillDisplayNames: async () => undefined,
      claudeBuiltInMcpServers: [builtIn],
      ...options,
    },
    ...world,
  });
  running.push(launched.runtime);
  return launched;
}

it('carries a message, a question and the answer, and keeps credentials to itself', async () => {
  const answer = { kind: 'permission', decision: 'allow_session' } as const;
  const mcpServers = [{ key: 'mine', transport: 'http', url: 'http://127.0.0.1:9', headers: { token: KEY } } as const];
  const { runtime, heard, recorded, items, turnEnded } = await launch({ answer, mcpServers });
  expect(runtime).toMatchObject({
    nativeTitleGenerationEnabled: true,
    appliedRouteEvidence: { canonicalModelId: 'm' },
  });
  const servers = ['mine', 'varlune_products'].map((key) => ({ key, status: 'ready' }));
  expect(await runtime.mcpStartup?.outcome).toEqual({ status: 'ready', servers });

  const outcome = await send(runtime, 'run: ls\nsay: done');
  await turnEnded();
  expect(heard).toContainEqual(
    expect.objectContaining({ type: 'input.accepted', ...('turnId' in outcome && { turnId: outcome.turnId }) }),
  );
  expect(items().filter((item) => item.startsWith('interaction'))).toEqual([
    'interaction_request running',
    'interaction_request completed',
  ]);
  await runtime.stop();
  expect(heard.at(-1)).toEqual({ expected: true, exitCode: 0, signal: null });
  expect(recorded.length).toBeGreaterThan(30);
  expect(JSON.stringify(recorded)).not.toContain(KEY);
});

it('answers every question, also when nobody can be asked', async () => {
  const refused = await launch({ onInteraction: () => Promise.reject(new Error('runtime_expired')) });
  await send(refused.runtime, 'run: ls');
  await refused.turnEnded();

  const { runtime, prompts, items, turnEnded } = await launch();
  await send(runtime, 'run: ls');
  await vi.waitFor(() => expect(items()).toContain('interaction_request running'));
  await runtime.interrupt({ session: runtime.session, turnId: '' });
  await turnEnded();
  expect(items()).toContain('interaction_request completed');
  expect(prompts.size).toBe(1);
});

it('lets the agent read what the user has attached, and asks him about everything else', async () => {
  const attachedFiles = ['/attached/earlier.txt'];
  const claudeSessions = {
    getSessionHistoryMessages: async () => ({ ...noHistory, attachedFiles }),
    renameSession: async () => {},
  };
  const first = await launch();
  await send(first.runtime, 'say: a');
  await first.turnEnded();
  await first.runtime.stop();
  const { nativeSessionId } = first.runtime.session;
  const { runtime, prompts, turnEnded } = await launch({
    operation: 'resume',
    nativeSessionId,
    options: { claudeSessions },
  });
  await send(runtime, '/look\nread: /attached/earlier.txt\nread: /attached/now 1.txt\n@"/attached/now 1.txt"');
  await turnEnded();
  expect(prompts.size).toBe(0);
  // What was pasted may name any file.
  await send(runtime, 'read: /attached/other.txt\n@/attached/other.txt');
  await vi.waitFor(() => expect(prompts.size).toBe(1));
});

it('agrees to plans by itself only in full access', async () => {
  const { runtime, prompts, confirmed, turnEnded } = await launch();
  await send(runtime, 'exitplan', 'full_access');
  await turnEnded();
  expect(confirmed).toEqual(['full_access']);
  expect(prompts.size).toBe(0);
  await send(runtime, 'exitplan', 'ask');
  await vi.waitFor(() => expect(prompts.size).toBe(1));
});

it('sets the permission mode again after a change that was not confirmed', async () => {
  const { runtime, recorded, turnEnded } = await launch();
  await send(runtime, 'refuse: set_permission_mode');
  await turnEnded();
  await expect(send(runtime, 'say: a', 'full_access')).rejects.toThrow('permission_mode_confirmation_mismatch');
  await expect(send(runtime, 'say: a', 'ask')).rejects.toThrow('permission_mode_confirmation_mismatch');
  expect(sentModes(recorded)).toEqual(['bypassPermissions', 'default']);
});

it('sets the permission mode that the user has chosen again, as he may have allowed more for the session', async () => {
  const { runtime, recorded, turnEnded } = await launch({ answer: { kind: 'permission', decision: 'allow_session' } });
  await send(runtime, 'run: ls');
  await turnEnded();
  await send(runtime, 'say: a');
  await turnEnded();
  expect(sentModes(recorded)).toEqual([]);
  runtime.permissionModeChosen?.();
  await send(runtime, 'say: b');
  expect(sentModes(recorded)).toEqual(['default']);
});

it('lists servers that are switched off', async () => {
  const { runtime } = await launch();
  await runtime.mcpStartup?.outcome;
  await runtime.applyMcpServers?.([{ key: 'mine', transport: 'stdio', command: 'x' }], ['mine']);
  expect(await runtime.getMcpServerStatus?.()).toEqual([
    { name: 'varlune_products', status: 'connected', displayName: 'varlune_products' },
    { name: 'mine', status: 'disabled', displayName: 'mine' },
  ]);
});

it('goes on with a stored session, also when it cannot be read back', async () => {
  const first = await launch();
  await send(first.runtime, 'say: a');
  await first.turnEnded();
  await first.runtime.stop();
  const { nativeSessionId } = first.runtime.session;
  const getSessionHistoryMessages = () => Promise.reject(new Error('unreadable'));
  const { runtime, heard } = await launch({
    operation: 'resume',
    nativeSessionId,
    options: { claudeSessions: { getSessionHistoryMessages, renameSession: async () => {} } },
  });
  expect(runtime.session).toEqual(first.runtime.session);
  expect(runtime.initialContextUsage).toBeUndefined();
  expect(heard.slice(0, 2)).toMatchObject([{ type: 'session_activity.changed' }, { type: 'background_tasks.changed' }]);
  await expect(runtime.forceKillTree('another')).rejects.toThrow('runtime_instance_mismatch');
  expect(await send(runtime, 'say: b')).toMatchObject({ status: 'accepted' });
});

it('reports a crash after everything that was said before', async () => {
  const { runtime, heard } = await launch();
  await send(runtime, 'say: a\ncrash: 3');
  await vi.waitFor(() => expect(heard.at(-1)).toHaveProperty('expected'));
  expect(heard.at(-1)).toMatchObject({ expected: false, exitCode: 3, error: { session: runtime.session } });
});

it('waits for no Claude Code that hangs at its start once its session has ended', async () => {
  const executablePath = join(folder, 'hanging');
  await writeFile(executablePath, '#!/bin/sh\nexec sleep 1000\n', { mode: 0o755 });
  const world = { executablePath, options: { clock: impatientClock(5000) } };
  await expect(launch({ ...world, signal: AbortSignal.timeout(500) })).rejects.toThrow();
  // In the moment between the last look and the first line
  const end = new AbortController();
  Object.assign(end.signal, { throwIfAborted: () => setImmediate(() => end.abort()) });
  await expect(launch({ ...world, signal: end.signal })).rejects.toThrow();
});

it('fails in words of its own and disposes the credential', async () => {
  const failure = (world: LaunchWorld) => launch(world).catch((error: unknown) => error);
  expect(await failure({ executablePath: undefined })).toMatchObject({
    errorInfo: { code: 'process_spawn_failed', context: { internalReason: 'vendor_unavailable' } },
  });
  expect(
    await failure({ executablePath: await installFakeClaude(join(folder, 'crashing'), 'leak\ncrash: 2') }),
  ).toMatchObject({
    errorInfo: { code: 'process_spawn_failed', retryable: true, details: 'The key is [REDACTED], keep it.' },
  });
  expect(await failure({ workingDirectory: join(folder, 'gone') })).toMatchObject({
    errorInfo: { code: 'working_directory_missing', stage: 'process_start' },
  });
  expect(
    await failure({ options: { loadClaudeSkillDisplayNames: () => Promise.reject(new Error('x')) } }),
  ).toMatchObject({ errorInfo: { code: 'managed_configuration_failed', stage: 'configuration' } });
});

it('tells what a broken installation says before it reads anything', async () => {
  const executablePath = await installBrokenAgent(folder);
  await expect(launch({ executablePath })).rejects.toMatchObject({ errorInfo: { details: 'Not for this computer' } });
});

it('reaches other providers through the model bridge, as long as that runs', async () => {
  const bridgeRoute = {
    upstreamEndpoint: 'http://127.0.0.1:9/v1/responses',
    upstreamProtocol: 'openai_responses',
  } as const;
  const credential = { ...credentials.claude_code, bridgeRoute };
  let checks = 0;
  const bridge = (checksPassed: number): LocalModelBridge => ({
    ensureRunning: async () => ({
      generation: 7,
      baseUrl: 'http://127.0.0.1:8',
      secret: 's1',
      signal: new AbortController().signal,
      assertCurrent() {
        if (++checks > checksPassed) throw new Error('bridge_unavailable');
      },
    }),
  });
  const { runtime } = await launch({ credential, options: { localModelBridge: bridge(Infinity) } });
  expect(runtime.bridgeGeneration).toBe(7);

  const failures = [
    [undefined, 'process_start'],
    [bridge(0), 'process_start'],
    [bridge(1), 'native_initialization'],
    [bridge(2), 'native_initialization'],
  ] as const;
  for (const [localModelBridge, stage] of failures) {
    checks = 0;
    const errorInfo = { code: 'bridge_unavailable', stage };
    await expect(launch({ credential, options: { localModelBridge } })).rejects.toMatchObject({ errorInfo });
  }
});

const sentModes = (recorded: readonly object[]): unknown[] =>
  recorded.flatMap((entry) => {
    const { request } = ((entry as JsonObject).payload ?? {}) as { request?: JsonObject };
    return request?.subtype === 'set_permission_mode' ? [request.mode] : [];
  });
