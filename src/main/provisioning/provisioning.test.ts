import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { delay } from '#app-shared/base/clock.ts';
import { isAlive } from '../kit/process-tree.ts';
import { createProvisioning, type Provisioning, type ProvisioningOptions } from './index.ts';

/**
 * Stands in for npm: what it does hangs on the registry's address. It notes every call, and installs agents that are
 * shell scripts.
 */
const FAKE_NPM = `
import { appendFileSync, chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { execFileSync, spawn } from 'node:child_process';
import { basename, dirname, join } from 'node:path';
const [command, , spec] = process.argv.slice(2);
const option = (name) => process.argv[process.argv.indexOf(name) + 1];
const registry = option('--registry');
const prefix = option('--prefix');
if (command === 'view') {
  if (process.argv[4] === 'version') console.log(process.env.LATEST_VERSION);
  process.exit();
}
appendFileSync(process.env.NPM_CALLS, command + ' ' + spec + ' ' + registry + ' ' + process.pid + '\\n');
const fail = (text) => { process.stderr.write('npm warn old thing '.repeat(30) + '\\n' + text); process.exit(1); };
if (registry.includes('lacks-version')) fail('npm error code ETARGET\\nnpm error notarget No matching version found.');
if (registry.includes('half-download')) fail('npm error code ECONNRESET\\nnpm error network aborted');
if (registry.includes('disk-full')) fail('npm error code ENOSPC\\nnpm error nospc no space left on device');
if (registry.includes('disk-fills')) console.error('npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write');
if (command === 'pack') {
  if (readFileSync(process.env.NPM_CALLS, 'utf8').match(/^pack/gm).length < 3) fail('npm error code ECONNRESET');
  execFileSync('tar', ['-czf', join(option('--pack-destination'), 'platform.tgz'), '-C', dirname(process.argv[1]), '.']);
  console.log('platform.tgz');
  process.exit();
}
if (command === 'rebuild') process.exit();
const write = (path, text) => { mkdirSync(dirname(path), { recursive: true }); writeFileSync(path, text); };
write(join(prefix, 'started'), '');
if (registry.includes('hangs')) {
  const child = spawn('sleep', ['60'], { stdio: 'inherit' });
  appendFileSync(process.env.NPM_CALLS, 'child of npm ' + child.pid + '\\n');
  process.on('SIGTERM', () => child.on('exit', () => process.exit(1)));
} else {
  const [, name, version] = /^(.+)@(.+)$/.exec(spec);
  const program = join(prefix, 'bin', basename(name).replace('-code', ''));
  const shown = registry.includes('other-version') ? '9.9.9' : version;
  write(join(prefix, 'lib/node_modules', name, 'package.json'), JSON.stringify({
    name,
    version,
    optionalDependencies: registry.includes('cuts-off') && { [name + '-' + process.platform + '-' + process.arch]: version },
  }));
  write(program, '#!/bin/sh\\necho "agent ' + shown + '"\\n');
  chmodSync(program, 0o755);
  console.log('added 2 packages in 1s');
}
`;

let home: string;
let calls: string;
let open: Provisioning[];

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'provisioning-'));
  calls = join(home, 'npm-calls');
  open = [];
  await write('node/lib/node_modules/npm/bin/npm-cli.js', FAKE_NPM);
  await write('node/lib/node_modules/npm/package.json', '{"type": "module"}');
  await mkdir(join(home, 'node/bin'));
  await symlink(process.execPath, join(home, 'node/bin/node'));
  await writeFile(calls, '');
});
afterEach(async () => {
  await Promise.all(open.map((provisioning) => provisioning.close()));
  await rm(home, { recursive: true, force: true });
});

async function write(path: string, text: string): Promise<void> {
  await mkdir(dirname(join(home, path)), { recursive: true });
  await writeFile(join(home, path), text);
}

const childEnvironment = () => ({ ...process.env, VARLUNE_NPM_REGISTRY: '', NPM_CALLS: calls });

function provisioning(explicitRegistry: string, options: Partial<ProvisioningOptions> = {}) {
  const news: string[] = [];
  const created = createProvisioning({
    homeDirectory: home,
    productDirectory: home,
    archiveDirectory: join(home, 'archives'),
    registries: { explicitRegistry },
    env: childEnvironment(),
    installDaemon: async () => {},
    hasMainWindow: () => true,
    publish(stream, payload) {
      if (stream === 'onStartupPreflightProgress' && 'step' in payload) news.push(`${payload.step} ${payload.phase}`);
    },
    log: { info() {}, warn() {}, error() {} },
    ...options,
  });
  open.push(created);
  return { ...created.operations, registry: created.registry, close: () => created.close(), news };
}

const npmCalls = async (): Promise<string[]> => (await readFile(calls, 'utf8')).split('\n').filter(Boolean);
const versionsOf = (tool: string): Promise<string[]> => readdir(join(home, 'managed-cli', tool, 'versions'));
const claude = 'managed-cli/claude-code/versions/2.1.277/bin/claude';

async function placeClaude(script: string): Promise<void> {
  await write(claude, `#!/bin/sh\n${script}\n`);
  await chmod(join(home, claude), 0o755);
}

test('an empty profile gets both agents in one start, and the next start runs no npm', async () => {
  await write('managed-cli/codex/versions/0.1.0/bin/codex', 'an older version');
  await write(
    `managed-cli/codex/versions/0.154.0.partial-${2 ** 22 + 1}-cut-off/bin/codex`,
    'of a program that was killed',
  );
  const first = provisioning('', {
    registries: {
      mirrorRegistry: 'http://lacks-version/',
      fallbackRegistry: 'http://half-download/',
      officialRegistry: 'good',
    },
  });
  const steps = ['node', 'claude', 'codex', 'daemon'].map((step) => ({ step, status: 'ok' }));
  expect(await first.runStartupPreflight(undefined)).toEqual({ success: true, steps });
  expect([...first.news.slice(0, 4), ...first.news.slice(-2)].join(', ')).toBe(
    'node checking, node done, claude checking, codex checking, daemon checking, daemon done',
  );
  for (const agent of ['claude', 'codex']) {
    const own = first.news.filter((news) => news.startsWith(agent)).join(', ');
    expect(own).toBe(`${agent} checking, ${agent} installing, ${agent} done`);
  }
  // They are looked at side by side: either can be found missing first.
  const installed = (await npmCalls()).map((call) => call.replace(/ \d+$/, ''));
  const agents = ['@anthropic-ai/claude-code@2.1.277', '@openai/codex@0.154.0'];
  const [one, other] = installed[0]?.includes('codex') ? agents.toReversed() : agents;
  expect(installed).toEqual([
    `install ${one} http://lacks-version/`,
    `install ${one} http://half-download/`,
    `install ${one} good`,
    `install ${other} good`,
  ]);
  expect(await versionsOf('codex')).toEqual(['0.154.0']);
  const executablePath = join(home, claude);
  expect(first.registry.getLaunchTarget('claude_code')).toMatchObject({ ok: true, executablePath });
  const inTerminal = (command: string): string => execFileSync(join(home, 'node/bin', command), { encoding: 'utf8' });
  expect(['claude', 'codex'].map(inTerminal)).toEqual(['agent 2.1.277\n', 'agent 0.154.0\n']);

  await writeFile(calls, '');
  const manifest = () => readFile(join(home, 'managed-cli/codex/active.json'), 'utf8');
  const written = await manifest();
  const second = provisioning('unreachable');
  expect((await second.runStartupPreflight(undefined)).success).toBe(true);
  expect(await second.checkCodexCli()).toEqual({ installed: true, version: 'agent 0.154.0' });
  expect(await npmCalls()).toEqual([]);
  // So it needs no room on the disk either.
  expect(await manifest()).toBe(written);
});

test.each([
  ['disk-full', 'install', 'managed_cli_disk_space_insufficient'],
  ['disk-fills', 'install', 'managed_cli_disk_space_insufficient'],
  ['lacks-version', 'install', 'managed_cli_install_failed'],
  ['other-version', 'version', 'managed_cli_version_mismatch'],
])('an installation that fails (%s) is told and leaves nothing behind', async (registry, stage, code) => {
  const { runStartupPreflight, registry: reader } = provisioning(registry);
  const result = await runStartupPreflight(undefined);
  expect(result).toMatchObject({
    success: false,
    criticalFailure: { step: 'claude', error: code },
    cliFailures: [
      { tool: 'claude-code', stage, code },
      { tool: 'codex', stage, code },
    ],
  });
  expect(result.steps.map(({ step }) => step)).toEqual(['node', 'claude', 'codex']);
  expect(reader.getLaunchTarget('codex').ok).toBe(false);
  expect(await versionsOf('claude-code')).toEqual([]);
});

test.each([
  ['crashes', 'exit 3'],
  ['says another version', 'echo 1.0.0'],
])('an installed agent that %s is replaced, but stays while there is no other', async (_, script) => {
  await placeClaude(script);
  expect(await provisioning('disk-full').installClaudeCode()).toEqual({
    success: false,
    error: 'managed_cli_disk_space_insufficient',
  });
  expect(await readFile(join(home, claude), 'utf8')).toContain(script);

  expect(await provisioning('good').installClaudeCode()).toEqual({ success: true });
  expect(await versionsOf('claude-code')).toEqual(['2.1.277']);
  expect(await readFile(join(home, claude), 'utf8')).toContain('agent 2.1.277');
});

test('the program for this system is fetched again when the connection is lost', async () => {
  expect(await provisioning('cuts-off').installCodexCli()).toEqual({ success: true });
  const commands = (await npmCalls()).map((call) => call.split(' ')[0]);
  expect(commands).toEqual(['install', 'pack', 'pack', 'pack', 'rebuild']);
});

test('two instances of the program mend an agent side by side', async () => {
  await write('managed-cli/codex/versions/0.154.0/bin/codex', 'cut off');
  const results = await Promise.all(['good', 'good'].map((registry) => provisioning(registry).installCodexCli()));
  expect(results).toEqual([{ success: true }, { success: true }]);
  expect(await npmCalls()).toHaveLength(2);
  expect(await versionsOf('codex')).toEqual(['0.154.0']);
});

test.each(['cancel', 'close'])('%s ends an installation with everything it started', async (way) => {
  const { installClaudeCode, cancelCliInstall, close } = provisioning('', {
    registries: { mirrorRegistry: 'hangs', officialRegistry: 'good' },
  });
  const result = installClaudeCode();
  while ((await npmCalls()).length < 2) await delay(10);
  await (way === 'close' ? close() : cancelCliInstall('claude-code'));

  expect(await result).toEqual({ success: false, error: 'managed_cli_install_failed' });
  const started = await npmCalls();
  expect(started).toHaveLength(2);
  for (const call of started) expect(isAlive(Number(call.split(' ').at(-1)))).toBe(false);
  expect(existsSync(join(home, claude))).toBe(false);
});

test('an agent that is not pinned is upgraded beside the one in use', async () => {
  const withLatest = (version: string) =>
    provisioning('good', {
      pinnedCliVersion: () => undefined,
      env: { ...childEnvironment(), LATEST_VERSION: version },
    });
  expect(await withLatest('1.0.0').installCodexCli()).toEqual({ success: true });

  const second = withLatest('1.1.0');
  await second.installCodexCli();
  expect(await second.checkCodexCli()).toMatchObject({ version: 'agent 1.0.0' });
  expect(await second.requestCliUpgrade('codex')).toEqual({ accepted: true });
  const state = async () => (await second.getCliUpgradeStates())[0]!;
  while (['checking', 'preparing'].includes((await state()).status)) await delay(10);
  expect(await state()).toMatchObject({ status: 'ready', currentVersion: '1.0.0', targetVersion: '1.1.0' });

  const third = withLatest('1.1.0');
  await third.installCodexCli();
  expect(await third.checkCodexCli()).toMatchObject({ version: 'agent 1.1.0' });
  expect(await versionsOf('codex')).toEqual(['1.0.0', '1.1.0']);
  expect(await npmCalls()).toHaveLength(2);
});
