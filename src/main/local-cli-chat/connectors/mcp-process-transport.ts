/*
 * Runs an MCP server as a child process and exchanges JSON messages with it, one per line, over
 * its standard input and output. start spawns the child and begins reading at once, so the
 * callbacks should be set before it; send writes through the same child, and close stops its
 * process tree.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { type JSONRPCMessage, JSONRPCMessageSchema } from '@modelcontextprotocol/sdk/types.js';
import { LineWriter, readLines } from '../../kit/lines.ts';
import { endWithThisProgram } from '../../kit/orphan-watch.ts';
import { asTreeRoot, stopProcessTree } from '../../kit/process-tree.ts';
import type { StartedServer } from './stdio-servers.ts';

const LARGEST_MESSAGE_BYTES = 16 * 1024 * 1024;

/** Speaks with an MCP server that is a program, and leaves nothing of it behind. */
export class McpProcessTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #server: StartedServer;
  #child?: ChildProcess;
  #writer?: LineWriter;

  constructor(server: StartedServer) {
    this.#server = server;
  }

  start(): Promise<void> {
    const { command, args, env } = this.#server;
    const child = spawn(command, args ?? [], { env, stdio: ['pipe', 'pipe', 'ignore'], ...asTreeRoot });
    endWithThisProgram(child);
    this.#child = child;
    this.#writer = new LineWriter(child.stdin);
    readLines(child.stdout, {
      maximumBytes: LARGEST_MESSAGE_BYTES,
      onLine: (line) => this.#receive(line),
      onEnd: () => this.onclose?.(),
    });
    // Settles with whichever event comes first: a command that cannot be run gives error and
    // rejects.
    return new Promise((resolve, reject) => {
      child.once('spawn', resolve);
      child.once('error', reject);
    });
  }

  async send(message: JSONRPCMessage): Promise<void> {
    await this.#writer?.write(JSON.stringify(message));
  }

  async close(): Promise<void> {
    const child = this.#child;
    // Ending the input lets a server that reads to its end leave by itself.
    if (child) await stopProcessTree(child, { gentle: () => child.stdin?.end(), graceMs: 200 });
  }

  /**
   * A line that is no valid message, or a handler that throws, goes to onerror, and reading goes
   * on with the next line.
   */
  #receive(line: string): void {
    try {
      this.onmessage?.(JSONRPCMessageSchema.parse(JSON.parse(line)));
    } catch (error) {
      this.onerror?.(error as Error);
    }
  }
}
