import { spawn } from 'node:child_process';
import { constants } from 'node:os';
import { type Command, windowsCommand } from './command.ts';

const {
  VARLUNE_INTERNAL_MCP_STDIO_COMMAND: command = '',
  VARLUNE_INTERNAL_MCP_STDIO_ARGS: argumentList = '[]',
  VARLUNE_INTERNAL_MCP_STDIO_SERVER_NAME: name = command,
  ...environment
} = process.env;

function fail(error: Error): void {
  process.stderr.write(`The MCP server "${name}" cannot be started: ${error.message}\n`);
  process.exitCode = 127;
}

/** The server speaks with the agent itself: it inherits the wrapper's streams, and ends with them. */
function run({ file, args, windowsVerbatimArguments }: Command): void {
  const server = spawn(file, args, { env: environment, stdio: 'inherit', windowsHide: true, windowsVerbatimArguments });
  server.once('error', fail);
  server.once('exit', (code, signal) => {
    process.exitCode = code ?? 128 + (signal ? constants.signals[signal] : 0);
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => server.kill(signal));
}

try {
  if (!command) throw new Error('no command is given');
  const args = JSON.parse(argumentList) as string[];
  run(process.platform === 'win32' ? windowsCommand(command, args, process.env) : { file: command, args });
} catch (error) {
  fail(error as Error);
}
