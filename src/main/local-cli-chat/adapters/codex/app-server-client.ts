/*
 * Drives one running Codex app-server: requests go out over a JSON-RPC connection, while
 * notifications, questions to the user and error output come back. The thread, turn, skill and
 * terminal calls go through `#ask`, which reduces an answer to an object. Notifications are passed
 * on by an emitter, on which `turnInterrupt` also listens to learn that a turn has begun.
 * `turnStart` uses the model stored by `setModelForNextTurn` and lets one start run at a time.
 * When the process ends, the connection is closed with the reason.
 */
import { boundedWait, type Clock, systemClock, TimeoutError } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/emitter.ts';
import { redactCredentialText } from '#app-shared/base/redaction.ts';
import type { InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import { readLines } from '../../../kit/lines.ts';
import { isObject, type JsonObject, objectIn, textIn } from '../../../kit/json.ts';
import type { ProcessEnd, StartedProgram } from '../../../kit/started-program.ts';
import {
  type CodexInteraction,
  isCodexInteraction,
  resultWithoutUser,
  toCodexInteraction,
} from './codex-interactions.ts';
import { CodexJsonRpcConnection, type CodexNotification, type CodexServerRequest } from './json-rpc-connection.ts';

export interface CodexProtocolTrace {
  direction: 'stdin' | 'stdout' | 'stderr';
  payload: unknown;
}

export interface CodexClientOptions {
  clientName?: string;
  /** Sees whole messages: whoever keeps them takes credentials out. */
  onProtocolTrace?: (trace: CodexProtocolTrace) => void;
  /** What must not be read in the reason of an end. */
  secrets?: readonly string[];
  clock?: Clock;
}

/**
 * The reason given to the connection when the process ended without an error of its own.
 */
export class CodexExit extends Error {
  override readonly name = 'CodexExit';
  /** The end of what it wrote as errors, which tells why. */
  readonly lastWords: string;

  constructor({ exitCode, signal }: ProcessEnd, lastWords: string) {
    super(`Codex app-server exited (code=${exitCode}, signal=${signal})`);
    this.lastWords = lastWords;
  }
}

export interface CodexTurnStart {
  operationId: string;
  threadId: string;
  input: readonly unknown[];
  /** Only with a change of the permission mode. */
  permissions?: { approvalPolicy: string; sandboxPolicy: object };
}

type InteractionHandler = (interaction: CodexInteraction) => Promise<InteractionResponse>;

/**
 * In characters, counted from the end, so the latest error output survives.
 */
const LAST_WORDS = 2000;
const INITIALIZE_MS = 60_000;
/** Threads can be long. */
const READ_MS = 60_000;
/**
 * How long `turnInterrupt` waits for a turn that was accepted but has not begun.
 */
const TURN_BEGIN_MS = 10_000;

/** What the host asks of one app-server, and what that asks and tells. */
export class CodexAppServerClient {
  readonly #connection: CodexJsonRpcConnection;
  readonly #notifications = new Emitter<CodexNotification>();
  readonly #clientName: string;
  readonly #clock: Clock;
  #interactionHandler: InteractionHandler | undefined;
  /**
   * Kept until a start succeeds with it, so a failed `turnStart` leaves it for the next attempt.
   */
  #nextTurnSelection: { model: string; effort?: string } | undefined;
  #isStartingTurn = false;

  constructor({ child, ended }: StartedProgram, options: CodexClientOptions = {}) {
    const { clientName = 'varlune_desktop', onProtocolTrace: trace, secrets, clock = systemClock } = options;
    this.#clientName = clientName;
    this.#clock = clock;
    this.#connection = new CodexJsonRpcConnection(child, {
      clock,
      onNotification: (notification) => {
        try {
          this.#notifications.emit(notification);
        } catch (error) {
          // It costs one notification, not the connection.
          trace?.({ direction: 'stdout', payload: { failedNotification: notification.method, error: String(error) } });
        }
      },
      onRequest: (request) => (isCodexInteraction(request) ? this.#interact(request) : undefined),
      onMessage: trace && ((direction, payload) => trace({ direction, payload })),
    });
    // Shared by the two callbacks below: the reader of the error output fills it, and the end of
    // the process reads it.
    let lastWords = '';
    readLines(child.stderr, {
      onLine: (line) => {
        trace?.({ direction: 'stderr', payload: line });
        // Credentials are taken out before the cut. The other way round, a cut through the middle
        // of a secret would leave a piece that no longer matches. The trace above gets the line as
        // it came.
        lastWords = `${lastWords}\n${redactCredentialText(line.trim(), secrets)}`.slice(-LAST_WORDS);
      },
      maximumBytes: 1024 * 1024,
    });
    // An error of the process itself goes first. Otherwise the exit code, the signal and the last
    // words tell what happened.
    void ended.then((end) => this.#connection.close(end.error ?? new CodexExit(end, lastWords.trim())));
  }

  /**
   * Sends the request and, once it is answered, the notification that completes the handshake. If
   * the request fails, the notification is not sent.
   */
  async initialize(): Promise<void> {
    const clientInfo = { name: this.#clientName, title: 'Varlune Desktop', version: '1.0.7' };
    const capabilities = { experimentalApi: true, requestAttestation: false };
    try {
      await this.#connection.request('initialize', { clientInfo, capabilities }, INITIALIZE_MS);
    } catch (error) {
      // A timeout gets a fixed message that callers can recognise; other errors go on unchanged.
      throw error instanceof TimeoutError ? new Error('codex_initialization_timeout') : error;
    }
    await this.#connection.notify('initialized');
  }

  /**
   * The returned function ends the subscription, so whoever listens for a limited time has to call
   * it.
   */
  onNotification(listener: (notification: CodexNotification) => void): () => void {
    return this.#notifications.on(listener);
  }

  /** Without a handler everything that Codex asks of the user is refused. */
  setInteractionHandler(handler: InteractionHandler | undefined): void {
    this.#interactionHandler = handler;
  }

  /**
   * Passes no time limit of its own, unlike the calls that read or resume a thread, so the
   * connection's handling of an undefined limit applies.
   */
  threadStart(params: object): Promise<JsonObject> {
    return this.#ask('thread/start', params);
  }

  threadResume(params: { threadId: string } & JsonObject): Promise<JsonObject> {
    return this.#ask('thread/resume', params, READ_MS);
  }

  threadRead(params: { threadId: string; includeTurns: boolean }): Promise<JsonObject> {
    return this.#ask('thread/read', params, READ_MS);
  }

  /** A page of turns, the latest first. */
  listThreadTurns(params: {
    threadId: string;
    limit: number;
    itemsView: 'full';
    cursor?: string;
  }): Promise<JsonObject> {
    return this.#ask('thread/turns/list', params, READ_MS);
  }

  setThreadName(threadId: string, name: string): Promise<JsonObject> {
    return this.#ask('thread/name/set', { threadId, name });
  }

  archiveThread(threadId: string): Promise<JsonObject> {
    return this.#ask('thread/archive', { threadId });
  }

  unarchiveThread(threadId: string): Promise<JsonObject> {
    return this.#ask('thread/unarchive', { threadId });
  }

  deleteThread(threadId: string): Promise<JsonObject> {
    return this.#ask('thread/delete', { threadId });
  }

  skillsList(params: { cwds?: string[]; forceReload?: boolean } = {}): Promise<JsonObject> {
    return this.#ask('skills/list', params);
  }

  mcpServerStatusList(params: { threadId?: string; detail?: string; cursor?: string } = {}): Promise<JsonObject> {
    return this.#ask('mcpServerStatus/list', params);
  }

  /** Codex takes it for something that it has said itself. */
  async addAnswer(threadId: string, text: string): Promise<void> {
    const item = { type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] };
    await this.#ask('thread/inject_items', { threadId, items: [item] });
  }

  /** Codex answers a message a moment before its turn begins, and until then knows of none that it could interrupt. */
  async turnInterrupt(params: { threadId: string; turnId: string }): Promise<void> {
    // Listening starts before the first request. If it started only after the refusal, a turn that
    // began in between would be missed and the wait would run to its limit.
    const begun = Promise.withResolvers<void>();
    const stopListening = this.onNotification((notification) => {
      const isBegin = notification.method === 'turn/started';
      // Other turns may begin on the same connection, so the id has to match.
      if (isBegin && objectIn(notification.params.turn).id === params.turnId) begun.resolve();
    });
    try {
      await this.#ask('turn/interrupt', params).catch(async (error: Error) => {
        // This refusal is known only by the start of its message. Any other error goes to the
        // caller without a second try.
        if (!error.message.startsWith('no active turn')) throw error;
        await boundedWait(begun.promise, TURN_BEGIN_MS, { clock: this.#clock });
        // Asked once more, now that the turn has begun. If this fails too, the caller gets the
        // error.
        await this.#ask('turn/interrupt', params);
      });
    } finally {
      // Runs on success, refusal and timeout alike, so no listener is left behind.
      stopListening();
    }
  }

  async runningCommands(threadId: string): Promise<JsonObject[]> {
    const { data } = await this.#ask('thread/backgroundTerminals/list', { threadId });
    // An answer without a list counts as no running commands, and entries that are not objects are
    // left out.
    return Array.isArray(data) ? data.filter(isObject) : [];
  }

  async terminateCommand(threadId: string, processId: unknown): Promise<void> {
    await this.#ask('thread/backgroundTerminals/terminate', { threadId, processId });
  }

  /**
   * Sends nothing by itself. A second call before the next start replaces the first, and an empty
   * effort is treated as none.
   */
  setModelForNextTurn(model: string, effort?: string): void {
    this.#nextTurnSelection = { model, effort: effort || undefined };
  }

  /** Gives the id of the turn that took the message. A second start would steer the first, so it has to wait its turn. */
  async turnStart({ operationId, permissions, ...turn }: CodexTurnStart): Promise<string | undefined> {
    // Stands before the `try`, so a refused second call does not clear the flag that belongs to
    // the first.
    if (this.#isStartingTurn) throw new Error('A Codex input is already waiting for acceptance');
    // Remembered before the wait, since `setModelForNextTurn` may be called while the answer is
    // pending.
    const selection = this.#nextTurnSelection;
    this.#isStartingTurn = true;
    try {
      // Permissions or a selection that are undefined add no fields. The operation id travels as
      // the id of the user's message.
      const params = { ...turn, ...permissions, ...selection, clientUserMessageId: operationId };
      const answer = await this.#ask('turn/start', params);
      // Compares the object, not its content. If model A was sent and B was chosen meanwhile, the
      // field holds another object and B stays for the next turn.
      if (this.#nextTurnSelection === selection) this.#nextTurnSelection = undefined;
      // The id is looked for in three places, the turn object first; if none has it, the result is
      // undefined although the start was accepted.
      return textIn(objectIn(answer.turn).id) ?? textIn(answer.turnId) ?? textIn(answer.id);
    } finally {
      this.#isStartingTurn = false;
    }
  }

  async #ask(method: string, params: object, timeoutMs?: number): Promise<JsonObject> {
    return objectIn(await this.#connection.request(method, params, timeoutMs));
  }

  /**
   * Requests that can be settled without the user are answered first, even when no handler is set.
   * For the rest, the handler's response is turned into the form that this kind of request
   * expects.
   */
  async #interact(request: CodexServerRequest): Promise<JsonObject> {
    const result = resultWithoutUser(request);
    if (result) return result;
    if (!this.#interactionHandler) throw new Error('No Codex interaction handler is registered');
    const interaction = toCodexInteraction(request);
    return interaction.toResult(await this.#interactionHandler(interaction));
  }
}

/** The thread that a notification is about. */
export function codexThreadIdOf({ threadId, thread, turn }: JsonObject): string | undefined {
  // An id given directly wins over one inside the thread, and that over one inside the turn. A
  // notification with none of them gives undefined.
  return textIn(threadId) ?? textIn(objectIn(thread).id) ?? textIn(objectIn(turn).threadId);
}
