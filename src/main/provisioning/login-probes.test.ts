import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import type { ProgramResult } from '../kit/run-program.ts';
import { checkClaudeLoginStatus } from './claude-login-status.ts';
import { CodexAuthValidator } from './codex-auth-validator.ts';
import type { AgentRunner } from './installed-agent.ts';
import { cliLaunchEnvironment } from './managed-cli-invocation.ts';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'login-'));
});
afterEach(() => rm(home, { recursive: true, force: true }));

const ended = (code: number | null, stdout = '', end: ProgramResult['end'] = 'exited'): ProgramResult => ({
  end,
  code,
  signal: null,
  stdout: Buffer.from(stdout),
  stderr: Buffer.alloc(0),
  truncated: false,
});
const timedOut = ended(null, '', 'timed_out');

const agentThat = (answer: (command: string) => ProgramResult): AgentRunner => ({
  path: '/codex',
  env: {},
  run: async ([command = '']) => answer(command),
});

test.each([
  ['{"loggedIn": true}', 0, 'verified'],
  ['{"loggedIn": false}', 0, 'credentials_missing'],
  ['', 0, 'verified'],
  ['no such command', 1, 'credentials_missing'],
])('Claude Code says "%s" and exits with %i: %s', async (output, code, state) => {
  const loggedIn = state === 'verified';
  expect(await checkClaudeLoginStatus(agentThat(() => ended(code, output)))).toEqual({
    loggedIn,
    state,
    cached: false,
  });
});

test('no answer is no conclusion', async () => {
  expect(await checkClaudeLoginStatus(agentThat(() => timedOut))).toMatchObject({ state: 'probe_inconclusive' });
  expect(await checkClaudeLoginStatus(undefined)).toMatchObject({ state: 'credentials_missing' });
});

test('Codex is asked for an answer only when something has changed', async () => {
  const clock = new ManualClock();
  const commands: string[] = [];
  const answers = { login: ended(0), exec: timedOut };
  const codex = agentThat((command) => {
    commands.push(command);
    return answers[command as keyof typeof answers];
  });
  const validator = new CodexAuthValidator({
    findCodex: async () => codex,
    homeDirectory: home,
    nodePath: () => '/node',
    log: { info() {}, warn() {}, error() {} },
    clock,
  });
  const check = async (trigger: 'automatic' | 'manual' = 'automatic') => {
    commands.length = 0;
    const { state, cached, retryAfterMs } = await validator.check(trigger);
    return [state, cached, retryAfterMs, commands.join(' ')];
  };

  expect(await check()).toEqual(['probe_inconclusive', false, undefined, 'login exec']);
  answers.exec = ended(1);
  expect(await check()).toEqual(['request_failed', false, undefined, 'login exec']);
  expect(await check()).toEqual(['request_failed', true, undefined, '']);
  await clock.advance(10 * 60_000);
  answers.exec = ended(0);
  // Whichever has read the files first asks for both.
  const both = await Promise.all([validator.check('automatic'), validator.check('automatic')]);
  expect(both.toSorted((a, b) => Number(a.cached) - Number(b.cached))).toEqual([
    { loggedIn: true, state: 'verified', cached: false },
    { loggedIn: true, state: 'verified', cached: true },
  ]);

  await clock.advance(10_000);
  expect(await check('manual')).toEqual(['verified', true, 20_000, '']);
  await clock.advance(21_000);
  expect(await check('manual')).toEqual(['verified', false, undefined, 'login exec']);
  await clock.advance(-3_600_000);
  expect(await check('manual')).toEqual(['verified', false, undefined, 'login exec']);
  await clock.advance(24 * 3_600_000);
  expect(await check()).toEqual(['verified', true, undefined, '']);

  await writeFile(join(home, 'config.toml'), '');
  codex.env = { CODEX_HOME: home };
  answers.login = ended(1);
  expect(await check()).toEqual(['credentials_missing', false, undefined, 'login']);
  await settled();
});

test('an agent on its own account hears nothing of another one', () => {
  const env = {
    PATH: '/usr/bin:/node/bin',
    CLAUDE_CODE_X: '1',
    ANTHROPIC_API_KEY: '1',
    USE_LOCAL_OAUTH: '1',
    HOME: '/h',
  };
  expect(cliLaunchEnvironment('/agent/claude', '/node/bin', env)).toEqual({
    PATH: '/node/bin:/agent:/usr/bin',
    HOME: '/h',
  });
});
