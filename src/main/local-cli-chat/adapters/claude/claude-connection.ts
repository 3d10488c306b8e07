import { randomUUID } from 'node:crypto';
import { boundedWait, type Clock, TimeoutError } from '#app-shared/base/clock.ts';
import { redactCredentialText } from '#app-shared/base/redaction.ts';
import { ClosedPipeError, LineWriter, readLines } from '../../../kit/lines.ts';
import { PendingRequests } from '../../../kit/pending-requests.ts';
import type { StartedProgram } from '../../../kit/started-program.ts';
import { classifyClaudeEvent, type ClaudeNativeEvent, readClaudeLine } from './claude-events.ts';
import { type ClaudeTraceRecord, projectClaudeInput, projectClaudeLine } from './claude-trace.ts';
import { type JsonObject, objectIn, textIn } from '../../../kit/json.ts';

export interface ClaudeConnectionOptions {
  clock: Clock;
  /** What must not be read in anything that the agent prints. */
  secrets: readonly string[];
  /** With the line that told it, from which credentials are taken out. */
  onEvent: (event: ClaudeNativeEvent, line?: JsonObject) => void;
  onProtocolTrace?: (record: ClaudeTraceRecord) => void;
}

export interface ControlRequest<Answer extends JsonObject> {
  subtype: string;
  payload?: JsonObject;
  accepts?: (answer: JsonObject) => answer is Answer;
  /** The failures when no answer comes, and when it is not the one hoped for. */
  timeout: string;
  mismatch: string;
}

export const ANSWER_MS = 30_000;
const LONGEST_ERROR_LINE = 256 * 1024;
const LAST_WORDS = 2000;

export class ClaudeExit extends Error {
  override readonly name = 'ClaudeExit';
  /** The end of what it wrote as errors, which tells why. */
  readonly lastWords: string;

  constructor(lastWords: string) {
    super('Claude session exited');
    this.lastWords = lastWords;
  }
}

/** The JSON lines between the host and one Claude Code process. */
export class ClaudeConnection {
  readonly #options: ClaudeConnectionOptions;
  readonly #input: LineWriter;
  readonly #answers: PendingRequests<string, JsonObject>;
  /** What was asked under each id, until it is answered: tells what may be shown of the answer. */
  readonly #questions = new Map<string, string>();
  #secrets: readonly string[];
  #lastWords = '';

  constructor({ child: { stdin, stdout, stderr } }: StartedProgram, options: ClaudeConnectionOptions) {
    this.#options = options;
    this.#secrets = options.secrets;
    this.#answers = new PendingRequests(options.clock);
    this.#input = new LineWriter(stdin);
    stdin.on('error', ({ message }) => this.#report(`Claude stdin: ${message}`));
    readLines(stdout, {
      // A rest that is read after the end has lost its line feed.
      onLine: (text) => this.#read(text, !stdout.readableEnded && !stdout.destroyed),
      onOverlong: () => this.#refuseLine(),
    });
    readLines(stderr, {
      onLine: (text) => this.#readError(text),
      maximumBytes: LONGEST_ERROR_LINE,
      onOverlong: (bytes) => this.#readError(`Claude stderr: a line of ${bytes} bytes`),
    });
  }

  async request<Answer extends JsonObject>(request: ControlRequest<Answer>): Promise<Answer> {
    const { subtype, payload, accepts, timeout, mismatch } = request;
    const response = await this.ask(subtype, payload).catch((error: unknown) => {
      throw error instanceof TimeoutError ? new Error(timeout, { cause: error }) : error;
    });
    const answer = objectIn(response.response);
    if (response.subtype !== 'success' || !(accepts?.(answer) ?? true)) throw new Error(mismatch);
    return answer as Answer;
  }

  /** The answer as it comes, also when it is a refusal. */
  ask(subtype: string, payload?: JsonObject, { id = randomUUID() as string, limitMs = ANSWER_MS } = {}) {
    const answer = this.#answers.add(id, limitMs);
    this.#ask(id, subtype, payload).catch((error: Error) => {
      // An agent that has closed its input is about to end, and then tells why.
      if (!(error instanceof ClosedPipeError)) this.#answers.reject(id, error);
    });
    return answer;
  }

  /** The answer to this request is not wanted any more. */
  abandon(id: string): void {
    this.#answers.reject(id, new Error('abandoned'));
  }

  /** For what Claude Code answers in another way, or not at all. */
  tell(message: JsonObject): Promise<void> {
    return boundedWait(this.write(message), ANSWER_MS, { clock: this.#options.clock });
  }

  /** Settles when Claude Code has all of it, which may take as long as the process lives. */
  write(message: JsonObject): Promise<void> {
    this.#trace('stdin', () => projectClaudeInput(message));
    return this.#input.write(JSON.stringify(message));
  }

  /** After the last line was read. */
  end(error: Error = new ClaudeExit(this.#lastWords)): void {
    this.#answers.close(error);
    this.#questions.clear();
    this.#secrets = [];
  }

  #ask(id: string, subtype: string, payload?: JsonObject): Promise<void> {
    this.#questions.set(id, subtype);
    return this.write({ type: 'control_request', request_id: id, request: { subtype, ...payload } });
  }

  // ---- What the agent prints ----

  #read(text: string, isWhole: boolean): void {
    if (text.trim() === '') return;
    if (!isWhole) {
      const message = 'Claude stdout ended with an incomplete JSON line';
      return this.deliver({ type: 'diagnostic', source: 'stdout', code: 'partial_line', message });
    }
    const line = readClaudeLine(text);
    if (line) this.#take(line);
    else this.#refuseLine();
  }

  #take(line: JsonObject): void {
    const response = line.type === 'control_response' ? objectIn(line.response) : {};
    const id = textIn(response.request_id) ?? '';
    const projection = projectClaudeLine(line, this.#questions.get(id));
    this.#questions.delete(id);
    this.#answers.resolve(id, response);
    this.#trace('stdout', () => projection);
    this.deliver(classifyClaudeEvent(projection), projection);
  }

  #refuseLine(): void {
    const message = 'Claude stdout contained an invalid JSON line';
    this.deliver({ type: 'diagnostic', source: 'stdout', code: 'invalid_json', message });
  }

  #readError(text: string): void {
    const message = redactCredentialText(text.trim(), this.#secrets);
    if (message === '') return;
    this.#lastWords = `${this.#lastWords}\n${message}`.slice(-LAST_WORDS);
    this.#report(message);
  }

  #report(message: string): void {
    this.#trace('stderr', () => message);
    this.deliver({ type: 'diagnostic', source: 'stderr', code: 'stderr', message });
  }

  #trace(direction: ClaudeTraceRecord['direction'], payload: () => unknown): void {
    this.#options.onProtocolTrace?.({ direction, payload: payload() });
  }

  /** A listener that fails costs one event, not the stream. */
  deliver(event: ClaudeNativeEvent, line?: JsonObject): void {
    try {
      this.#options.onEvent(event, line);
    } catch {
      if (event.type !== 'diagnostic') this.#refuseLine();
    }
  }
}
