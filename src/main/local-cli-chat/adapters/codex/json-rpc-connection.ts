import type { Readable, Writable } from 'node:stream';
import type { Clock } from '#app-shared/base/clock.ts';
import { ClosedPipeError, LineWriter, readLines } from '../../../kit/lines.ts';
import { PendingRequests } from '../../../kit/pending-requests.ts';
import { isObject, jsonIn, type JsonObject, objectIn } from '../../../kit/json.ts';

export interface CodexNotification {
  method: string;
  params: JsonObject;
}

export type CodexRequestId = string | number;

export interface CodexServerRequest extends CodexNotification {
  id: CodexRequestId;
}

export interface CodexConnectionOptions {
  onNotification(notification: CodexNotification): void;
  /** The result for Codex; nothing when the host does not know the method. */
  onRequest(request: CodexServerRequest): Promise<unknown> | undefined;
  /** Every message as it passes, and lines that are none. */
  onMessage?: (direction: 'stdin' | 'stdout', message: unknown) => void;
  clock?: Clock;
}

const REQUEST_MS = 30_000;

export class CodexJsonRpcError extends Error {
  override readonly name = 'CodexJsonRpcError';
  readonly code: number | undefined;
  readonly data: unknown;

  constructor({ code, message, data }: JsonObject) {
    super(typeof message === 'string' ? message : 'Codex answered with an error');
    this.code = typeof code === 'number' ? code : undefined;
    this.data = data;
  }
}

/** One process at a time writes to a thread, be it a terminal's. */
export const isThreadOpenElsewhere = (failure: unknown): boolean =>
  failure instanceof CodexJsonRpcError && failure.message.endsWith('already has an active writer');

/** Requests, answers and notifications in both directions, one JSON text a line. */
export class CodexJsonRpcConnection {
  readonly #writer: LineWriter;
  readonly #options: CodexConnectionOptions;
  readonly #pending: PendingRequests<unknown, unknown>;
  #nextRequestId = 1;
  #closeError: Error | undefined;

  constructor({ stdin, stdout }: { stdin: Writable; stdout: Readable }, options: CodexConnectionOptions) {
    this.#writer = new LineWriter(stdin);
    this.#options = options;
    this.#pending = new PendingRequests(options.clock);
    readLines(stdout, { onLine: (line) => this.#read(line) });
  }

  async request(method: string, params?: object, timeoutMs = REQUEST_MS): Promise<unknown> {
    const id = this.#nextRequestId++;
    const answer = this.#pending.add(id, timeoutMs);
    this.#write({ method, id, params }).catch((error: Error) => {
      // A Codex that has closed its input is about to end, and then tells why.
      if (!(error instanceof ClosedPipeError)) this.#pending.reject(id, error);
    });
    return answer;
  }

  notify(method: string): Promise<void> {
    return this.#write({ method });
  }

  /** Fails what is open and everything that is still asked. */
  close(error: Error): void {
    this.#closeError ??= error;
    this.#pending.close(error);
  }

  #write(message: object): Promise<void> {
    if (this.#closeError) return Promise.reject(this.#closeError);
    this.#options.onMessage?.('stdin', message);
    return this.#writer.write(JSON.stringify(message));
  }

  #read(line: string): void {
    if (line.trim() === '') return;
    const message = jsonIn(line);
    if (!isObject(message)) return this.#options.onMessage?.('stdout', { invalidJsonLine: line });
    this.#options.onMessage?.('stdout', message);

    const { method, id, error } = message;
    const hasId = typeof id === 'string' || typeof id === 'number';
    if (typeof method === 'string') {
      const params = objectIn(message.params);
      if (hasId) void this.#answer({ method, params, id });
      else this.#options.onNotification({ method, params });
    } else if (isObject(error)) {
      this.#pending.reject(id, new CodexJsonRpcError(error));
    } else {
      this.#pending.resolve(id, message.result);
    }
  }

  async #answer(request: CodexServerRequest): Promise<void> {
    const { id, method } = request;
    const reply = async (): Promise<object> => {
      const result = this.#options.onRequest(request);
      if (!result) return { id, error: { code: -32601, message: `Unsupported server request: ${method}` } };
      return { id, result: await result };
    };
    const failed = (error: unknown): object => {
      const message = (error instanceof Error && error.message) || 'Server request handler failed';
      return { id, error: { code: -32000, message } };
    };
    // Nobody waits for the answer any more when the connection has closed meanwhile.
    await this.#write(await reply().catch(failed)).catch(() => {});
  }
}
