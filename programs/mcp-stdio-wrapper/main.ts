import { type ChildProcess, spawn } from 'node:child_process';
import { get } from 'node:http';
import { constants } from 'node:os';
import { pipeline } from 'node:stream';
import { type Command, windowsCommand } from './command.ts';
import { createToolRenaming } from './tool-names.ts';

const {
  VARLUNE_INTERNAL_MCP_STDIO_COMMAND: command = '',
  VARLUNE_INTERNAL_MCP_STDIO_ARGS: argumentList = '[]',
  VARLUNE_INTERNAL_MCP_STDIO_VARIABLES: variableList = '[]',
  VARLUNE_INTERNAL_MCP_STDIO_SERVER_NAME: serverKey,
  VARLUNE_INTERNAL_MCP_STDIO_STARTS: startsAddress,
} = process.env;

/** For the last words of a server whose own children keep its output open. */
const LINGER_MS = 2000;

function fail(error: Error): void {
  process.stderr.write(`The MCP server "${serverKey || command}" cannot be started: ${error.message}\n`);
  process.exitCode = 127;
}

function run({ file, args, windowsVerbatimArguments }: Command, env: NodeJS.ProcessEnv): void {
  const streams = serverKey ? 'pipe' : 'inherit';
  const server = spawn(file, args, {
    env,
    stdio: [streams, streams, 'inherit'],
    windowsHide: true,
    windowsVerbatimArguments,
  });
  server.once('error', fail);
  server.once('spawn', () => {
    if (serverKey) relay(server, serverKey);
    if (serverKey && startsAddress) watchStart(server, startsAddress + serverKey);
  });
  server.once('exit', (code, signal) => {
    process.exitCode = code ?? 128 + (signal ? constants.signals[signal] : 0);
    process.stdin.destroy();
    setTimeout(() => process.exit(), LINGER_MS).unref();
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => server.kill(signal));
}

/** When one side is gone the other finds its streams closed, as it would without anybody between them. */
function relay(server: ChildProcess, key: string): void {
  const { toServer, toAgent } = createToolRenaming(key);
  pipeline(process.stdin, toServer, server.stdin!, () => {});
  pipeline(server.stdout!, toAgent, process.stdout, () => {});
}

/** Until the server says something the host may end it, so that the agent goes on without it. */
function watchStart(server: ChildProcess, address: string): void {
  const watch = get(address, (answer) => {
    answer.resume();
    if (answer.statusCode !== 410) return;
    process.stderr.write(`The MCP server "${serverKey}" did not answer, and nobody waits for it any more.\n`);
    server.kill();
    process.exit(1);
  });
  watch.on('error', () => {});
  const end = (): void => void watch.destroy();
  server.stdout!.once('data', end);
  server.once('exit', end);
}

try {
  if (!command) throw new Error('no command is given');
  const args = JSON.parse(argumentList) as string[];
  // Claude Code adds its whole environment, and with it the key of the model's provider.
  const env = Object.fromEntries((JSON.parse(variableList) as string[]).map((name) => [name, process.env[name]]));
  run(process.platform === 'win32' ? windowsCommand(command, args, process.env) : { file: command, args }, env);
} catch (error) {
  fail(error as Error);
}
