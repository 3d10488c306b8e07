/*
 * Reads, renames, archives and deletes Codex threads by asking an app-server process. Each public
 * request goes through #ask, which gets a client from #client and discards the process when the
 * request times out. Starting, replacing and the final closing run in the queue #starts, which
 * guards the shared #registrationId and #latest. Requests themselves run outside the queue, so
 * several can wait on one client at the same time.
 */
import { TimeoutError } from '#app-shared/base/clock.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { ManagedCliReader } from '../../../provisioning/index.ts';
import { type JsonObject, listIn, textIn } from '../../../kit/json.ts';
import { type CodexAppServerClient, CodexProcessManager } from '../../adapters/codex/index.ts';
import type { ConversationPart } from '../conversation-part.ts';
import { CodexThreadHistoryPendingError } from '../native-session-errors.ts';

export interface CodexThreadReaderOptions {
  registry: Pick<ManagedCliReader, 'getLaunchTarget'>;
  codexHome: string;
  homeDirectory: string;
  inheritedEnv: NodeJS.ProcessEnv;
  processManager?: Pick<CodexProcessManager, 'startSession' | 'closeSession' | 'forceKillSessionTree' | 'closeAll'>;
}

/**
 * Serves as both session key and runtime instance id, so this reader has one session at most and
 * must close it before starting one for another registration.
 */
const KEY = 'codex:read-only-history';

/** The threads that Codex keeps, read and changed through an app-server of its own that never starts a turn. */
export class CodexThreadReader {
  readonly #options: CodexThreadReaderOptions;
  readonly #processes: NonNullable<CodexThreadReaderOptions['processManager']>;
  /** One after another, so that no process is started while another still has to be closed. */
  readonly #starts = new SerialQueue();
  /**
   * The registration that the process was last started for; undefined before the first start and
   * after close.
   */
  #registrationId: string | undefined;
  /**
   * The client handed out last, by which #replace sees whether a silent one is still in use.
   */
  #latest: CodexAppServerClient | undefined;

  constructor(options: CodexThreadReaderOptions) {
    this.#options = options;
    this.#processes = options.processManager ?? new CodexProcessManager();
  }

  async readThread(threadId: string): Promise<JsonObject> {
    try {
      return await this.#ask((client) => client.threadRead({ threadId, includeTurns: true }));
    } catch (cause) {
      // Callers can tell a thread that has no message yet from a real failure by the class of the
      // error; the original stays as its cause.
      throw isPending(cause, threadId) ? new CodexThreadHistoryPendingError({ cause }) : cause;
    }
  }

  /** Codex takes seconds to tell a long thread whole. */
  async readTurns(threadId: string, { latestTurns: limit, earlierTurns: cursor }: ConversationPart) {
    // The cursor is left out when there is none, which asks for the latest turns.
    const request = { threadId, limit, itemsView: 'full', ...(cursor && { cursor }) } as const;
    const page = await this.#ask((client) => client.listThreadTurns(request));
    // The page comes newest first and is turned round: t9, t8, t7 becomes t7, t8, t9. The cursor
    // returned is what a later call passes as earlierTurns to go further back.
    return { turns: listIn(page.data).toReversed(), earlierTurns: textIn(page.nextCursor) };
  }

  async setThreadName(threadId: string, name: string): Promise<void> {
    await this.#ask((client) => client.setThreadName(threadId, name));
  }

  async archiveThread(threadId: string): Promise<void> {
    await this.#ask((client) => client.archiveThread(threadId));
  }

  async unarchiveThread(threadId: string): Promise<void> {
    await this.#ask((client) => client.unarchiveThread(threadId));
  }

  async deleteThread(threadId: string): Promise<void> {
    await this.#ask((client) => client.deleteThread(threadId));
  }

  /** Ends a process that is just starting as well. */
  async close(): Promise<void> {
    // Called outside the queue first, because a start that hangs would otherwise hold up the
    // closing. The second call, inside the queue, ends whatever the starts queued before it have
    // still brought up.
    await this.#processes.closeAll();
    await this.#starts.run(async () => {
      this.#registrationId = undefined;
      await this.#processes.closeAll();
    });
  }

  async #ask<Answer>(ask: (client: CodexAppServerClient) => Promise<Answer>): Promise<Answer> {
    const client = await this.#client();
    try {
      return await ask(client);
    } catch (failure) {
      // Only silence costs the process; after any other failure it stays. The failure is thrown on
      // in both cases, and the request is not repeated.
      if (failure instanceof TimeoutError) await this.#replace(client);
      throw failure;
    }
  }

  /** It answers no more, so the next call starts another. */
  #replace(silent: CodexAppServerClient): Promise<void> {
    return this.#starts.run(async () => {
      // Two requests may time out on the same client. The first one kills the process and clears
      // #latest; the second then finds another value here and leaves a newly started process
      // alone.
      if (this.#latest !== silent) return;
      this.#latest = undefined;
      // A failed kill is swallowed so that the caller of #ask still sees the timeout.
      await this.#processes.forceKillSessionTree(KEY, KEY).catch(() => {});
    });
  }

  #client(): Promise<CodexAppServerClient> {
    // The launch target is looked up for every request, so a changed registration takes effect
    // with the next one.
    return this.#starts.run(async () => {
      const { registry, codexHome, homeDirectory, inheritedEnv } = this.#options;
      const target = registry.getLaunchTarget('codex');
      if (!target.ok) throw new Error(target.error.code);
      const isReplaced = this.#registrationId !== undefined && this.#registrationId !== target.registrationId;
      // The old process has to be gone first, since the new one is started under the same key.
      if (isReplaced) await this.#processes.closeSession(KEY);
      this.#registrationId = target.registrationId;
      this.#latest = await this.#processes.startSession({
        sessionKey: KEY,
        runtimeInstanceId: KEY,
        executablePath: target.executablePath,
        workingDirectory: homeDirectory,
        codexHome,
        inheritedEnv,
        clientOptions: { clientName: 'varlune_history_reader' },
      });
      return this.#latest;
    });
  }
}

/** The words in which the versions of Codex say that a thread has no message yet. */
function isPending(failure: unknown, threadId: string): boolean {
  // Code and words must both match exactly, including the id of this thread, so that any other
  // failure reaches the caller unchanged.
  const { code, message } = failure as { code?: unknown; message?: unknown };
  if (code === -32601) return message === 'list_turns is not supported yet';
  const waiting = [
    `thread ${threadId} is not materialized yet; includeTurns is unavailable before first user message`,
    `no rollout found for thread id ${threadId}`,
    `thread not loaded: ${threadId}`,
  ];
  return code === -32600 && waiting.some((words) => words === message);
}
