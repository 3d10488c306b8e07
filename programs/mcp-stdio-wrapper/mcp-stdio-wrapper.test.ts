/*
 * Runs the wrapper as a real process with small inline servers behind it, and checks what crosses
 * it: arguments, variables, tool names, exit codes and errors. One helper gives a server its whole
 * input at once, the other holds a conversation line by line. The Windows cases call the command
 * lookup directly with an invented table of files, so they need no Windows.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { type Command, windowsCommand } from './command.ts';

const main = fileURLToPath(new URL('main.ts', import.meta.url));

/**
 * This is the wrapper's whole environment. Only OWN is on the list of variables to hand on, so the
 * key beside it must not reach the server.
 */
const settings = (command: string, args: string[], name = 'notes') => ({
  OWN: 'variable',
  ANTHROPIC_API_KEY: 'of the agent',
  VARLUNE_INTERNAL_MCP_STDIO_COMMAND: command,
  VARLUNE_INTERNAL_MCP_STDIO_ARGS: JSON.stringify(args),
  VARLUNE_INTERNAL_MCP_STDIO_VARIABLES: '["OWN"]',
  VARLUNE_INTERNAL_MCP_STDIO_SERVER_NAME: name,
});

/**
 * The input ends after the given text, so a server that reads to the end stops by itself and its
 * status can be checked.
 */
const wrap = (command: string, args: string[], input = '') =>
  spawnSync(process.execPath, [main], { env: settings(command, args), input, encoding: 'utf8' });

/** Speaks with a server that says whatever it is told. */
function startEcho(name?: string) {
  const env = settings(process.execPath, ['-e', 'process.stdin.pipe(process.stdout)'], name);
  const wrapper = spawn(process.execPath, [main], { env });
  // The echo server lives as long as its input is open, so it has to be ended from here.
  onTestFinished(() => void wrapper.kill());
  // One iterator serves the whole conversation, so each message takes the next line that comes
  // back.
  const lines = createInterface(wrapper.stdout)[Symbol.asyncIterator]();
  return async (message: object | string): Promise<string> => {
    wrapper.stdin.write(`${typeof message === 'string' ? message : JSON.stringify(message)}\n`);
    return (await lines.next()).value as string;
  };
}

test('the server sees only its own arguments and variables, and none of the agent’s keys', () => {
  // The names are filtered because the platform may add variables of its own. The unusual exit
  // code shows that the status is the server's.
  const server = `process.stdin.on('data', (line) => {
    const variables = Object.keys(process.env).filter((name) => /OWN|VARLUNE|KEY/.test(name));
    console.log(JSON.stringify([String(line), process.argv.slice(1), variables]));
    process.exitCode = 3;
  })`;
  const { stdout, status } = wrap(process.execPath, ['-e', server, '--', 'a "quoted" part', '$(id); *'], 'hello');
  expect(JSON.parse(stdout)).toEqual(['hello', ['a "quoted" part', '$(id); *'], ['OWN']]);
  expect(status).toBe(3);
});

/**
 * 80 characters with spaces, so both the length and the signs are unfit for a tool name; "short"
 * needs no change.
 */
const LONG = 'look up '.repeat(10);
const listing = { id: 1, result: { tools: [{ name: LONG }, { name: 'short' }] } };

test('an agent calls a tool by a name that it can use; whatever else is said passes as it is', async () => {
  const echo = startEcho();
  // The request has to come first, because only an answer with an awaited id is rewritten. Its own
  // echo has a method and so does not use up the id.
  await echo({ id: 1, method: 'tools/list' });
  const [long, short] = (JSON.parse(await echo(listing)) as typeof listing).result.tools;
  // The prefix takes 12 of the 64 characters, which leaves 52 for the new name.
  expect([`mcp__notes__${long!.name}`, short]).toEqual([expect.stringMatching(/^[\w-]{64}$/), { name: 'short' }]);
  const call = (name: string) => ({ id: 2, method: 'tools/call', params: { name, arguments: { a: 1 } } });
  expect(JSON.parse(await echo(call(long!.name)))).toEqual(call(LONG));

  // The spaces and a number beyond the precision of JavaScript would be lost if the line were
  // parsed and written anew.
  const exact = '{"id": 3, "method": "tools/call", "params": {"name": "short", "n": 12345678901234567890}}';
  // The listing passes unchanged this time, since its id is no longer awaited. The last line has
  // three million bytes and so comes in many chunks.
  for (const line of [exact, JSON.stringify(listing), 'no JSON', 'null', '字'.repeat(1_000_000)]) {
    // Comparing first keeps a failure from printing the whole line.
    expect((await echo(line)) === line).toBe(true);
  }
});

test('without a name for the server its tools keep theirs', async () => {
  const echo = startEcho('');
  await echo({ id: 1, method: 'tools/list' });
  expect(JSON.parse(await echo(listing))).toEqual(listing);
});

test('an agent that still listens learns that its server has ended', async () => {
  // The wrapper's input stays open here, so the end of the server alone has to end it.
  const wrapper = spawn(process.execPath, [main], { env: settings(process.execPath, ['-e', 'process.exit(5)']) });
  expect(await once(wrapper, 'exit')).toEqual([5, null]);
});

test('a message without an end ends its server, before the memory', () => {
  // No line feed ever comes, so the wrapper gives up once more than 64 MiB are waiting. That
  // closes the server's output, the next write fails, and the server leaves with 3.
  const server = `const part = 'x'.repeat(1024 * 1024);
    const goOn = () => process.stdout.write(part, (failure) => (failure ? process.exit(3) : goOn()));
    goOn();`;
  expect(wrap(process.execPath, ['-e', server])).toMatchObject({ stdout: '', status: 3 });
});

test('a server that is not there is named on standard error', () => {
  const { stdout, stderr, status } = wrap('/no/such/server', []);
  expect({ stdout, status }).toEqual({ stdout: '', status: 127 });
  expect(stderr).toMatch(/^The MCP server "notes" cannot be started: /);
});

/**
 * Each script takes another way: "npx.cmd" is resolved by its name, "notes.cmd" by its text, and
 * "own.bat" by neither, so it needs the shell.
 */
const FILES: Record<string, string> = {
  'C:\\node\\npx': '#!/bin/sh',
  'C:\\node\\npx.cmd': '"%NODE_EXE%" "%NPX_CLI_JS%" %*',
  'C:\\node\\node_modules\\npm\\bin\\npx-cli.js': '',
  'C:\\tools\\notes.cmd': '@ECHO off\r\n"%_prog%"  "%dp0%\\node_modules\\notes\\cli.mjs" %*',
  'C:\\tools\\node_modules\\notes\\cli.mjs': '',
  'C:\\tools\\python.exe': '',
  'C:\\tools\\own.bat': 'server.exe %*',
};
const files = { isFile: (path: string) => path in FILES, read: (path: string) => FILES[path]! };
const environment = { PATH: 'C:\\node;C:\\tools', ComSpec: 'C:\\cmd.exe' };

// Where the runtime or a program is started directly, signs such as % and quotes pass untouched.
// Only the last row builds a command line.
test.each<[string, string[], Command]>([
  [
    'npx',
    ['-y', 'a & b'],
    { file: process.execPath, args: ['C:\\node\\node_modules\\npm\\bin\\npx-cli.js', '-y', 'a & b'] },
  ],
  [
    'C:\\tools\\notes.cmd',
    ['%PATH%'],
    { file: process.execPath, args: ['C:\\tools\\node_modules\\notes\\cli.mjs', '%PATH%'] },
  ],
  ['python', ['-m', '"x"'], { file: 'C:\\tools\\python.exe', args: ['-m', '"x"'] }],
  ['missing', [], { file: 'missing', args: [] }],
  [
    'own',
    ['a & b'],
    {
      file: 'C:\\cmd.exe',
      args: ['/d', '/v:off', '/s', '/c', '""C:\\tools\\own.bat" "a & b""'],
      windowsVerbatimArguments: true,
    },
  ],
])('on Windows %s %j is started without a way into the shell', (command, args, expected) => {
  expect(windowsCommand(command, args, environment, files)).toEqual(expected);
});

test('a batch file gets no argument that the shell would read', () => {
  for (const arg of ['" & calc', '%PATH%']) {
    expect(() => windowsCommand('own', [arg], environment, files)).toThrow('cannot be given the argument');
  }
});
