import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Clock, TimeoutError } from '#app-shared/base/clock.ts';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { installFakeClaude } from '#dev/agents/install-fake-claude.ts';
import { isAlive } from '../../../kit/process-tree.ts';
import { CredentialSnapshot } from '../../credential-resolution/index.ts';
import {
  buildClaudeLaunchSettings,
  type ClaudeEventOf,
  type ClaudeNativeEvent,
  ClaudeSession,
  type ClaudeSessionOptions,
} from './index.ts';

const KEY = 'a-very-secret-key-1234567890';
const SESSION = '6b1f7a3e-8c51-4d5f-9a63-0d9f1f3c2b10';

let home: string;
const open: ClaudeSession[] = [];
beforeAll(async () => void (home = await mkdtemp(join(tmpdir(), 'claude-session-'))));
afterEach(async () => {
  for (const session of open.splice(0)) await session.forceStop();
});
afterAll(() => rm(home, { recursive: true, force: true }));

interface World extends Partial<ClaudeSessionOptions> {
  atStart?: string;
  clock?: Clock;
}

async function start({ atStart, ...options }: World = {}) {
  const seen: ClaudeNativeEvent[] = [];
  const told: string[] = [];
  const credentialSnapshot = new CredentialSnapshot({
    supplierId: 'default:claude_code',
    vendorType: 'claude_code',
    modelId: 'm1',
    compatibleModelIds: ['m1', 'm2'],
    credential: {
      vendorType: 'claude_code',
      baseUrl: 'http://127.0.0.1:9/secret-path',
      apiKey: KEY,
      model: 'm1',
      authEnv: 'ANTHROPIC_API_KEY',
    },
    capabilities: {},
  });
  const selection = { model: 'm1', maximumContextWindowTokens: 200_000 };
  const creation = ClaudeSession.create({
    cliPath: await installFakeClaude(join(home, encodeURIComponent(atStart ?? 'claude')), atStart),
    workingDirectory: home,
    nativeSessionId: SESSION,
    resume: false,
    ephemeral: true,
    permissionMode: 'ask',
    availableModels: ['m1', 'm2'],
    credentialSnapshot,
    initialExecutionSelection: selection,
    launchSettings: buildClaudeLaunchSettings({ credentialSnapshot, initialExecutionSelection: selection }),
    forwardSubagentText: true,
    baseEnvironment: { PATH: process.env.PATH, HOME: home },
    onEvent: (event, line) => {
      seen.push(event);
      told.push(JSON.stringify([event, line]));
    },
    onProtocolTrace: (record) => told.push(JSON.stringify(record)),
    ...options,
  });
  const events = <Type extends ClaudeNativeEvent['type']>(type: Type) =>
    seen.filter((event): event is ClaudeEventOf<Type> => event.type === type);
  const next = async <Type extends ClaudeNativeEvent['type']>(type: Type, count = 1): Promise<ClaudeEventOf<Type>> => {
    await expect.poll(() => events(type).length, { interval: 5 }).toBeGreaterThanOrEqual(count);
    return events(type)[count - 1]!;
  };
  return { creation, credentialSnapshot, seen, told, events, next };
}

async function startReady(world?: World) {
  const started = await start(world);
  const session = await started.creation;
  open.push(session);
  const send = async (text: string) => {
    const content = [{ type: 'text', text }];
    await session.ensureRouteSettings(content);
    return session.sendNative({ operationId: 'o1', content });
  };
  /** The id of the question that the agent asks. */
  const nextQuestion = async (): Promise<string> => {
    const find = () => started.events('control').find(({ direction }) => direction === 'request')?.requestId;
    await expect.poll(find, { interval: 5 }).toBeDefined();
    return find()!;
  };
  return { ...started, session, send, nextQuestion };
}

const textsIn = (events: ClaudeEventOf<'assistant'>[]): string[] =>
  events.flatMap(({ message }) => (message.content as { text: string }[]).map(({ text }) => text));

test('a turn: accepted before anything else of it, a question answered, its own cost', async () => {
  const { session, send, seen, next, nextQuestion, events } = await startReady();
  const before = seen.length;
  const { outboundUuid: turnId } = await send('run: ls\nsay: There it is.');
  expect(seen.slice(before).find(({ type }) => type !== 'control')).toEqual({
    type: 'input.accepted',
    operationId: 'o1',
    turnId,
    startedAt: expect.any(String) as string,
  });

  await session.writeControlResponse({
    subtype: 'success',
    request_id: await nextQuestion(),
    response: { behavior: 'allow', updatedInput: {} },
  });
  expect(await next('result')).toMatchObject({ success: true, cancelled: false, usage: { costUsd: 0.005 } });
  expect((await next('tool_result')).results[0]).toMatchObject({ isError: false });
  expect(textsIn(events('assistant')).at(-1)).toBe('There it is.');

  await send('say: Once more.');
  expect((await next('result', 2)).usage?.costUsd).toBeCloseTo(0.005);
});

test('a turn begins before Claude Code can have answered it', async () => {
  const { session, next } = await startReady();
  const sending = session.sendNative({ operationId: 'o1', content: [{ type: 'text', text: 'say: At once.' }] });
  const sent = Date.now();
  while (Date.now() === sent);
  await sending;
  expect(Date.parse((await next('input.accepted')).startedAt!)).toBeLessThanOrEqual(sent);
});

test('the output is read whatever it looks like', async () => {
  const { send, next, events } = await startReady();
  await send('split: 汉字 \u2028 🙂\ngarbage\nflood: 20000\nsay: The end.');
  await next('result');
  expect(textsIn(events('assistant'))[0]).toBe('汉字 \u2028 🙂');
  expect(events('diagnostic').map(({ code }) => code)).toEqual(['invalid_json', 'invalid_json', 'invalid_json']);
  expect(events('stream').length).toBeGreaterThan(20_000);
});

test('the credential is in nothing that leaves the session', async () => {
  const { session, send, told, next, credentialSnapshot } = await startReady();
  await send('leak');
  await next('result');
  expect((await next('diagnostic')).message).toBe('The key is [REDACTED], keep it.');
  await session.sleep();
  expect(told.length).toBeGreaterThan(10);
  expect(told.join('\n')).not.toMatch(/secret/);
  expect(credentialSnapshot.disposed).toBe(true);
});

test('the model is the one that the host or the user has chosen, never another', async () => {
  const { session, send, next } = await startReady();
  let turns = 0;
  const modelAfter = async (message: string) => {
    await send(message);
    await next('result', ++turns);
    await send('say: It is me.');
    await next('result', ++turns);
    return (await next('assistant', turns / 2)).actualModel;
  };
  expect(await modelAfter('drift: m2')).toBe('m1');
  expect(await modelAfter('/model m2')).toBe('m2');
  await session.applyExecutionSelection({ model: 'm3', maximumContextWindowTokens: 1000, availableModels: ['m3'] });
  expect(await modelAfter('drift: m1')).toBe('m3');
  const impossible = { model: 'm4', maximumContextWindowTokens: 0 };
  await expect(session.applyExecutionSelection(impossible)).rejects.toThrow('unsupported_capability');
});

test('an interrupt ends the turn, not the session', async () => {
  const { session, send, next, nextQuestion } = await startReady();
  await send('run: ls');
  await nextQuestion();
  await session.interruptCurrentTurn();
  expect(await next('result')).toMatchObject({ success: false, cancelled: true });
  await send('say: Still here.');
  expect(await next('result', 2)).toMatchObject({ success: true });
});

test('an agent that says nothing at the start costs one wait and leaves no process', async () => {
  const clock = new ManualClock();
  const { creation, told, next, credentialSnapshot } = await start({ atStart: 'silent', clock });
  await expect.poll(() => told.length).toBeGreaterThan(0);
  const failure = expect(creation).rejects.toMatchObject({
    message: 'launch_settings_confirmation_timeout',
    cause: expect.any(TimeoutError),
  });
  await clock.advance(30_000);
  await failure;
  expect(await next('exit')).toMatchObject({ expected: true });
  expect(credentialSnapshot.disposed).toBe(true);
});

test('a Claude Code that cannot tell what its subagents say works without', async () => {
  const reasons: string[] = [];
  const { send, next } = await startReady({
    atStart: 'refuse: initialize',
    onSubagentForwardingUnavailable: (reason) => reasons.push(reason),
  });
  expect(reasons).toEqual(['rejected']);
  await send('say: Hello.');
  expect(await next('result')).toMatchObject({ success: true });
});

test.each<[string, World, string | RegExp]>([
  ['it ends', { atStart: 'crash: 3' }, 'Claude session exited'],
  ['its folder is gone', { workingDirectory: '/no/such/folder' }, /ENOENT/],
  ['the program is gone', { cliPath: '/no/such/claude' }, 'Managed CLI invocation entry is unavailable'],
])('no session when %s', async (_, world, message) => {
  const { creation, credentialSnapshot } = await start(world);
  await expect(creation).rejects.toThrow(message);
  expect(credentialSnapshot.disposed).toBe(true);
});

test('a crash is told after the last output, fails what waits and takes the children along', async () => {
  const { session, send, seen, next } = await startReady();
  await send('child\nsilent\nslow: 5\nsay: Goodbye.\ncrash: 3');
  const [said] = textsIn([await next('assistant')]);
  const child = Number(said?.split(' ')[1]);
  expect(isAlive(child)).toBe(true);
  await expect(session.getContextUsage('full')).rejects.toThrow('Claude session exited');

  expect(await next('exit')).toEqual({ type: 'exit', code: 3, signal: null, expected: false });
  expect(textsIn(seen.filter((event) => event.type === 'assistant')).at(-1)).toBe('Goodbye.');
  expect(seen.at(-1)?.type).toBe('exit');
  // An ended orphan counts as alive until the system's first process has noticed.
  await expect.poll(() => isAlive(child)).toBe(false);
  await expect(send('say: Hello?')).rejects.toThrow('Claude session is closed');
});

test('an agent that ignores the end of its input is ended', async () => {
  const clock = new ManualClock();
  const { session, send, events, next } = await startReady({ clock });
  await send('stay');
  await next('result');
  const sleeping = Promise.all([session.sleep(), session.sleep()]);
  await clock.advance(4999);
  expect(events('exit')).toEqual([]);
  await clock.advance(1);
  await sleeping;
  expect(await next('exit')).toMatchObject({ signal: 'SIGKILL', expected: true });
});

test('a message that the agent never reads fails when the session is stopped', async () => {
  const { session, send, next } = await startReady();
  await send('stuck');
  await next('result');
  const unread = Promise.allSettled([
    session.writeControlResponse({ text: 'x'.repeat(1_000_000) }),
    session.getContextUsage('summary'),
    session.generateSessionTitle({ generationId: 'g1', description: 'd', onSettled: () => {} }),
  ]);
  await session.forceStop();
  const [response, usage, title] = await unread;
  expect([response.status, usage.status]).toEqual(['rejected', 'rejected']);
  expect(title).toMatchObject({ status: 'fulfilled', value: { outcome: 'closed' } });
});

test('a title that comes late is still told to who keeps the account', async () => {
  const clock = new ManualClock();
  const { session, send, next } = await startReady({ clock });
  const settled: string[] = [];
  const request = (generationId: string) =>
    session.generateSessionTitle({
      generationId,
      description: 'Write a parser',
      onSettled: ({ outcome }) => settled.push(`${generationId} ${outcome}`),
    });
  expect((await request('g1')).outcome).toBe('generated');

  await send('silent');
  await next('result');
  const [second, third] = [request('g2'), request('g3')];
  session.discardNativeTitleGeneration('g2');
  expect((await second).outcome).toBe('closed');
  await clock.advance(30_000);
  expect((await third).outcome).toBe('wait_timed_out');
  expect(settled).toEqual(['g1 generated', 'g2 closed']);
  await session.forceStop();
  await expect.poll(() => settled.at(-1)).toBe('g3 closed');
});

test('controls hold Claude Code to its word', async () => {
  const { session } = await startReady();
  await session.setPermissionMode('acceptEdits');
  const files = { type: 'stdio' as const, command: 'mcp', args: [] };
  expect(await session.setMcpServers({ files })).toMatchObject({ added: ['files'], removed: [], errors: {} });
  expect(await session.mcpServerStatus()).toEqual([{ name: 'files', status: 'connected' }]);
  expect((await session.reloadSkills()).skills).toHaveLength(1);
  await session.reloadPlugins({ source: 'gone@market', enabled: false });
  expect(await session.isSessionTitleGenerationEnabled()).toBe(true);
  await expect(session.stopTask('')).rejects.toThrow('invalid_task_id');
});
