import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { systemClock } from '#app-shared/base/clock.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** Nothing that the browser is asked may keep the host waiting for ever. */
const COMMAND_TIMEOUT_MS = 15_000;

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface PendingCommand {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
  stopTimer(): void;
}

/** The browser itself (without an id) or one page of it. */
export class Session {
  readonly #pipe: Pipe;
  readonly #id: string | undefined;
  readonly #events = new EventEmitter().setMaxListeners(0);

  constructor(pipe: Pipe, id?: string) {
    this.#pipe = pipe;
    this.#id = id;
  }

  send<Name extends keyof Commands>(
    method: Name,
    ...[params]: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']> {
    return this.#pipe.send(this.#id, method, params, COMMAND_TIMEOUT_MS);
  }

  /** For what a busy page may answer late. It still ends with the page. */
  sendPatiently<Name extends keyof Commands>(
    method: Name,
    ...[params]: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']> {
    return this.#pipe.send(this.#id, method, params, Infinity);
  }

  on<Name extends keyof Events>(event: Name, listener: (params: Events[Name][0]) => void): void {
    this.#events.on(event, listener);
  }

  /** That of a frame of this page, to which the browser has attached us. */
  frame(sessionId: string): Session {
    return this.#pipe.page(sessionId);
  }

  emit(event: string, params: unknown): void {
    this.#events.emit(event, params);
  }
}

/** Speaks to a browser that was started with `--remote-debugging-pipe`: JSON texts, each ended by a zero byte. */
export class Pipe {
  readonly browser = new Session(this);
  /** Settles when the browser has gone. */
  readonly closed: Promise<void>;
  readonly #output: Writable;
  readonly #pages = new Map<string, Session>();
  readonly #pending = new Map<number, PendingCommand & { sessionId: string | undefined }>();
  #lastId = 0;
  isClosed = false;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    output.on('error', () => {});
    input.on('error', () => {});
    readMessages(input, (message) => this.#take(message));
    this.closed = new Promise((resolve) => {
      input.once('close', () => {
        this.isClosed = true;
        this.#failPending(() => true);
        resolve();
      });
    });
  }

  page(sessionId: string): Session {
    let session = this.#pages.get(sessionId);
    if (!session) this.#pages.set(sessionId, (session = new Session(this, sessionId)));
    return session;
  }

  send<Result>(sessionId: string | undefined, method: string, params: unknown, timeoutMs: number): Promise<Result> {
    return new Promise((resolve, reject) => {
      if (this.isClosed) return reject(goneError(method));
      const id = ++this.#lastId;
      const giveUp = (): void => {
        this.#pending.delete(id);
        reject(new Error(`${method}: the browser did not answer within ${timeoutMs} ms`));
      };
      const stopTimer = timeoutMs === Infinity ? () => {} : systemClock.after(timeoutMs, giveUp);
      this.#pending.set(id, { method, sessionId, resolve: resolve as (result: unknown) => void, reject, stopTimer });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  #take({ id, method, params, result, error, sessionId }: Message): void {
    if (id !== undefined) {
      const command = this.#pending.get(id);
      this.#pending.delete(id);
      command?.stopTimer();
      if (error) command?.reject(new Error(`${command.method}: ${error.message}`));
      else command?.resolve(result);
      return;
    }
    if (!method) return;
    const session = sessionId === undefined ? this.browser : this.#pages.get(sessionId);
    session?.emit(method, params);
    if (method === 'Target.detachedFromTarget') this.#forget((params as { sessionId: string }).sessionId);
  }

  #forget(sessionId: string): void {
    this.#pages.delete(sessionId);
    this.#failPending((command) => command.sessionId === sessionId);
  }

  #failPending(isConcerned: (command: { sessionId: string | undefined }) => boolean): void {
    for (const [id, command] of this.#pending) {
      if (!isConcerned(command)) continue;
      this.#pending.delete(id);
      command.stopTimer();
      command.reject(goneError(command.method));
    }
  }
}

const goneError = (method: string): Error => new Error(`${method}: the page or the browser is gone`);

function readMessages(input: Readable, take: (message: Message) => void): void {
  let parts: Buffer[] = [];
  input.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...parts, chunk.subarray(start, end)]).toString();
      parts = [];
      start = end + 1;
      try {
        take(JSON.parse(text) as Message);
      } catch (error) {
        // A listener failed; the messages behind this one still have to arrive.
        process.emitWarning(error as Error);
      }
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
