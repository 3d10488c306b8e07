// The real agents, as the program installs and drives them, against models that play what they are told.
import { execFile, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { type Models, startModels } from '#dev/models/index.ts';
import type { RuntimeCredential } from '#main/local-cli-chat/credential-resolution/index.ts';
import { createProvisioning, type ManagedCliReader, type ProvisioningOptions } from '#main/provisioning/index.ts';
import { keepAgentsAtHome } from '../workbench/agent-settings.ts';
import { processesOf } from '../workbench/program.ts';
import { startAgentHost, until } from './agent-host.ts';

/**
 * Every agent gets this string as its API key, and the tests then search for it in reports,
 * events, process listings and the agents' folders. It has to be a string that could not turn up
 * there by chance.
 */
const KEY = 'zebra-of-the-workshop';
const ALLOW = { kind: 'permission', decision: 'allow_once' } as const;
const profile = mkdtempSync(join(tmpdir(), 'agents-'));
const home = join(profile, 'home');
/**
 * Copied while the module loads, before beforeAll empties process.env, so that the second start in
 * the first test still provisions with the machine's own variables.
 */
const hostEnvironment = { ...process.env };
let models: Models;
let agents: ManagedCliReader;
let firstStart: string[];

/** Answers what the pages hear of the check. */
async function startUp(registries: ProvisioningOptions['registries']): Promise<string[]> {
  const progress: string[] = [];
  const provisioning = createProvisioning({
    homeDirectory: home,
    productDirectory: join(home, '.varlune'),
    archiveDirectory: 'dist/script-runtime',
    registries,
    env: hostEnvironment,
    installDaemon: async () => {},
    hasMainWindow: () => true,
    // The values of a payload are joined with spaces, which gives lines such as "node checking"
    // that the first test matches word for word.
    publish: (_, payload) => void progress.push(Object.values(payload).join(' ')),
    log: { info() {}, warn() {}, error() {} },
  });
  // The collected progress serves as the assertion message, so a failed installation shows how far
  // it came.
  expect(await provisioning.operations.runStartupPreflight(undefined), progress.join('\n')).toMatchObject({
    success: true,
  });
  // Each start replaces the registry, so hosts started later use the one from the latest start.
  agents = provisioning.registry;
  return progress;
}

beforeAll(async () => {
  keepAgentsAtHome(home);
  mkdirSync(join(profile, 'tmp'));
  models = await startModels();
  firstStart = await startUp({});
  // Passing undefined removes a variable. Only PATH survives, so no key or setting of the machine
  // can reach the agents through their environment. This comes after the first start and before
  // any host is started.
  for (const name of Object.keys(process.env)) if (name !== 'PATH') vi.stubEnv(name, undefined);
  vi.stubEnv('HOME', home).stubEnv('TMPDIR', join(profile, 'tmp')).stubEnv('IS_SANDBOX', '1');
});

afterAll(async () => {
  vi.unstubAllEnvs();
  await models.stop();
  rmSync(profile, { recursive: true, force: true });
});

/**
 * Maps a route to a credential. Codex gets a base URL that ends in /v1, Claude Code the bare one.
 * The two remaining routes keep Claude Code as the agent but add a bridge: "chat/completions"
 * gives an upstream endpoint ending in /v1/chat/completions with the protocol
 * openai_chat_completions.
 */
function credentialOf(route: string): RuntimeCredential {
  const { url } = models;
  const model = 'gpt-5.2';
  if (route === 'codex') return { vendorType: 'codex', apiKey: KEY, baseUrl: `${url}/v1`, model, wireApi: 'responses' };
  const claude = { vendorType: 'claude_code', apiKey: KEY, baseUrl: url, authEnv: 'ANTHROPIC_API_KEY' } as const;
  if (route === 'messages') return { ...claude, model: 'claude-sonnet-5' };
  const upstreamProtocol = route === 'responses' ? 'openai_responses' : 'openai_chat_completions';
  return { ...claude, model, bridgeRoute: { upstreamEndpoint: `${url}/v1/${route}`, upstreamProtocol } };
}

function startHost(route: string, project = 'project-') {
  const workingDirectory = mkdtempSync(join(profile, project));
  // Idle time passes only when a test advances this clock, so fifteen minutes cost no waiting.
  const idleClock = new ManualClock();
  const host = startAgentHost({ agents, home, workingDirectory, credential: credentialOf(route), idleClock });
  // Runs after the test whether it passed or failed. The host must stop first, since the wait for
  // an empty process list would otherwise time out; the key is looked for last, when nothing more
  // can be reported.
  onTestFinished(async () => {
    await host.stop();
    await until('the end of every process', () => running(/./).length === 0);
    expect(JSON.stringify([host.reported, host.events])).not.toContain(KEY);
  });
  return { ...host, workingDirectory, idleClock };
}

/** The watch that outlives a killed host is not among them. */
const running = (command: RegExp): string[] =>
  processesOf(profile).filter((line) => command.test(line) && !line.includes('end-orphans'));
/**
 * Tells the agents themselves from the commands they run, such as the sleep in the interruption
 * test.
 */
const AGENT = /--input-format|vendor.* app-server/;

test('one start installs both agents and tells how it goes; the next one runs no npm', async () => {
  // Only news of exactly two words counts, the step and its phase. The comparison below then
  // demands each phase once and in this order.
  const stepsOf = (step: string) => firstStart.filter((news) => new RegExp(`^${step} \\w+$`).test(news));
  for (const step of ['node', 'claude', 'codex']) {
    expect(stepsOf(step)).toEqual(['checking', 'installing', 'done'].map((phase) => `${step} ${phase}`));
  }
  // The profile is already filled, and the registry named here is a local port instead of a real
  // one, so an npm run could not quietly succeed. Any news other than checking or done, such as
  // "claude installing", fails the test.
  const progress = await startUp({ explicitRegistry: 'http://127.0.0.1:9/' });
  expect(progress.filter((news) => !/ (checking|done)$/.test(news))).toEqual([]);
});

test.each([
  ['Claude Code', 'messages'],
  ['Codex', 'codex'],
  ['Claude Code on Responses', 'responses'],
  ['Claude Code on Chat Completions', 'chat/completions'],
])('%s asks, works, is interrupted, sleeps and goes on where it was', async (_, route) => {
  const { send, workingDirectory, idleClock } = startHost(route);
  const file = join(workingDirectory, 'notes.md');
  // The message is itself the script for the model: it thinks, writes a file and then speaks. The
  // same holds for the other messages.
  const writing = await send('think: One file.\n+ write: notes.md Hello\nsay: Written.');
  const { session } = writing;
  expect(await writing.asked()).toMatchObject({ subject: 'file_change', targetPath: file });
  // While the question is open nothing may have been written; the file appears only after the
  // answer.
  expect(existsSync(file)).toBe(false);
  await writing.answer(ALLOW);
  expect(await writing.ended()).toMatchObject({ status: 'completed' });
  expect(writing.said()).toContain('Written.');
  expect(readFileSync(file, 'utf8')).toBe('Hello\n');

  // Cancelling at an open question must withdraw the question and leave the command unrun.
  const asking = await send('run: touch unwanted', session);
  await asking.asked();
  await asking.cancel();
  expect(await asking.ended()).toMatchObject({ status: 'cancelled' });
  expect(asking.snapshot().interactions).toEqual([]);
  expect(existsSync(join(workingDirectory, 'unwanted'))).toBe(false);

  // This time the command is allowed and really running when the turn is cancelled. The turn's
  // status alone is not enough: the sleep must vanish from the process list too.
  const working = await send('run: touch begun; sleep 500', session);
  await working.answer(ALLOW);
  await until('the command', () => running(/sleep 500/)[0]);
  await working.cancel();
  expect(await working.ended()).toMatchObject({ status: 'cancelled' });
  await until('the end of the command', () => running(/sleep 500/).length === 0);

  const talking = await send('slow: 1000', session);
  await talking.streams();
  await talking.cancel();
  expect(await talking.ended()).toMatchObject({ status: 'cancelled' });
  expect(running(new RegExp(KEY))).toEqual([]);
  // grep prints the names of files that contain the key, so empty output means that neither agent
  // has stored it under the home folder.
  expect(spawnSync('grep', ['-rl', KEY, '.claude', '.codex'], { cwd: home, encoding: 'utf8' }).stdout).toBe('');

  // Fifteen minutes in milliseconds, 900,000. Both the reported state and the process list are
  // awaited, as a session may count as asleep only once its agent is gone.
  await idleClock.advance(15 * 60_000);
  await until('its sleep', () => talking.snapshot().processState === 'sleeping' && running(AGENT).length === 0);
  const woken = await send('say: Awake.', session);
  expect(await woken.ended()).toMatchObject({ status: 'completed' });
  // The last matching request is taken because a conversation is sent again with each turn. Its
  // path proves which protocol was spoken, and the first message in its body proves that the
  // history outlived the sleep.
  const asked = models.requests.findLast(({ body }) => JSON.stringify(body ?? '').includes('say: Awake.'))!;
  expect(asked.path).toBe(`/v1/${route === 'codex' ? 'responses' : route}`);
  expect(JSON.stringify(asked.body)).toContain('write: notes.md Hello');
});

test('what was said in a terminal meanwhile is known to the next message', async () => {
  // Twenty repetitions make a prefix of 200 characters, and mkdtemp adds six more, which still
  // fits the usual limit of 255 for one folder name.
  const { send, workingDirectory } = startHost('messages', 'long-name-'.repeat(20));
  const first = await send('say: One.');
  await first.ended();
  const target = agents.getLaunchTarget('claude_code');
  const claude = target.ok ? target.executablePath : '';
  const terminal = promisify(execFile)(claude, ['-p', '--resume', first.session.nativeSessionId, 'say: Between.'], {
    cwd: workingDirectory,
    env: { ...process.env, ANTHROPIC_API_KEY: KEY, ANTHROPIC_BASE_URL: models.url },
  });
  // Closes the input, so that the command does not wait for more of it.
  terminal.child.stdin!.end();
  expect((await terminal).stdout).toContain('Between.');
  await (await send('say: Last.', first.session)).ended();
  const asked = models.requests.findLast(({ body }) => JSON.stringify(body ?? '').includes('say: Last.'))!;
  expect(JSON.stringify(asked.body)).toContain('say: Between.');
});

test('a typed /effort counts for the next message', async () => {
  const { send } = startHost('messages');
  const { session, ended } = await send('say: One.');
  await ended();
  // The command goes out as an ordinary message, and its turn has to end before the next one is
  // sent; only the request after it is examined.
  await (await send('/effort high', session)).ended();
  await (await send('say: With effort.', session)).ended();
  const asked = models.requests.findLast(({ body }) => JSON.stringify(body ?? '').includes('say: With effort.'))!;
  expect(asked.body).toMatchObject({ output_config: { effort: 'high' } });
});

test('six idle sessions leave five processes', async () => {
  const { send } = startHost('messages');
  const first = await send('say: One.');
  await first.ended();
  // Without a session each call opens a new one, so there are six with the first. The clock is
  // never advanced here, so it is the number of sessions and not the time that sends the first to
  // sleep, the one idle longest.
  await Promise.all(Array.from({ length: 5 }, async () => (await send('say: More.')).ended()));
  await until('the sleep of the first', () => first.snapshot().processState === 'sleeping');
  expect(running(AGENT)).toHaveLength(5);
});
