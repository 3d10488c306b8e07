import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { type Command, windowsCommand } from './command.ts';

const main = fileURLToPath(new URL('main.ts', import.meta.url));

function wrap(command: string, args: string[], input = '') {
  const env = {
    OWN: 'variable',
    VARLUNE_INTERNAL_MCP_STDIO_COMMAND: command,
    VARLUNE_INTERNAL_MCP_STDIO_ARGS: JSON.stringify(args),
    VARLUNE_INTERNAL_MCP_STDIO_SERVER_NAME: 'notes',
  };
  return spawnSync(process.execPath, [main], { env, input, encoding: 'utf8' });
}

test('the server speaks with the agent itself and sees only its own arguments and variables', () => {
  const server = `process.stdin.on('data', (line) => {
    const variables = Object.keys(process.env).filter((name) => /OWN|VARLUNE/.test(name));
    console.log(JSON.stringify([String(line), process.argv.slice(1), variables]));
    process.exitCode = 3;
  })`;
  const { stdout, status } = wrap(process.execPath, ['-e', server, '--', 'a "quoted" part', '$(id); *'], 'hello');
  expect(JSON.parse(stdout)).toEqual(['hello', ['a "quoted" part', '$(id); *'], ['OWN']]);
  expect(status).toBe(3);
});

test('a server that is not there is named on standard error', () => {
  const { stdout, stderr, status } = wrap('/no/such/server', []);
  expect({ stdout, status }).toEqual({ stdout: '', status: 127 });
  expect(stderr).toMatch(/^The MCP server "notes" cannot be started: /);
});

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
