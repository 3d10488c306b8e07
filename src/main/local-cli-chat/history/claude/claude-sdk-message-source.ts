import { readFile } from 'node:fs/promises';
import type { ContextUsage } from '#shared-types/local-cli-chat/activity.ts';
import { writeFileAtomically } from '../../../kit/atomic-write.ts';
import { isObject, isText, jsonIn, type JsonObject, listIn, objectIn } from '../../../kit/json.ts';
import type { ConversationPart } from '../conversation-part.ts';
import type { ListedSession, SessionSummary } from './claude-session-store.ts';
import { ClaudeStoreLine, type ClaudeStoreLineOptions } from './claude-store-line.ts';

export interface ClaudeHistoryMessages {
  /** The conversation, as the user saw it, or the part of it that was asked for. */
  presentationMessages: JsonObject[];
  /** Of what stands before that part the messages that tell of activities. */
  earlierActivityMessages: JsonObject[];
  /** Those of the whole conversation, with every notice of a finished task. */
  activityMessages: JsonObject[];
  earlierTurns?: string;
  /** The session that it was copied from. */
  forkedFrom?: string;
  contextUsage: ContextUsage;
  /** The files, other than pictures, that the user has handed over. */
  attachedFiles?: string[];
  /** What Claude Code lacks in the file to find all that was said. */
  substitutes?: JsonObject[];
}

export interface ClaudeSessionsOptions extends ClaudeStoreLineOptions {
  /** Keeps the list for the next start. */
  listPath?: string;
}

/** To be raised when sessions are listed in another way. */
const LIST_VERSION = 1;

/** So few more are read in no time. */
const MOST_UNSAVED = 16;

/** The sessions that Claude Code keeps, found by their ids wherever their folders have been moved. */
export class ClaudeSdkMessageSource {
  readonly #store: ClaudeStoreLine;
  readonly #listPath: string | undefined;
  /** By id, as they were listed last. */
  #listed: ReadonlyMap<string, ListedSession> | undefined;
  readonly #unsaved = new Set<string>();

  constructor({ listPath, ...options }: ClaudeSessionsOptions = {}) {
    this.#store = new ClaudeStoreLine(options);
    this.#listPath = listPath;
  }

  async listSessions(): Promise<unknown[]> {
    const known = this.#listed ?? (await this.#readList());
    const states = Object.fromEntries([...known.values()].map(({ sessionId, state }) => [sessionId, state]));
    const answer = (await this.#store.call('listSessions', states)) as ListedSession[];
    const listed = answer.map(({ sessionId, state, session = known.get(sessionId)?.session }) => ({
      sessionId,
      state,
      session,
    }));
    this.#listed = new Map(listed.map((one) => [one.sessionId, one]));
    for (const { sessionId, state } of listed) if (state !== states[sessionId]) this.#unsaved.add(sessionId);
    // What the user has deleted is to be nowhere.
    const hasLost = [...known.keys()].some((sessionId) => !this.#listed?.has(sessionId));
    if (hasLost || this.#unsaved.size > MOST_UNSAVED) void this.#saveList(listed);
    return listed.flatMap(({ session }) => session ?? []);
  }

  async #readList(): Promise<ReadonlyMap<string, ListedSession>> {
    const text = this.#listPath === undefined ? '' : await readFile(this.#listPath, 'utf8').catch(() => '');
    const { version, sessions } = objectIn(jsonIn(text));
    const listed = version === LIST_VERSION ? (listIn(sessions).filter(isObject) as unknown[] as ListedSession[]) : [];
    return new Map(listed.map((one) => [one.sessionId, one]));
  }

  async #saveList(sessions: readonly ListedSession[]): Promise<void> {
    this.#unsaved.clear();
    if (this.#listPath === undefined) return;
    const text = JSON.stringify({ version: LIST_VERSION, sessions });
    await writeFileAtomically(this.#listPath, text, { mode: 0o600 }).catch(() => {});
  }

  async getSessionMessages(sessionId: string): Promise<JsonObject[]> {
    return (await this.getSessionHistoryMessages(sessionId)).presentationMessages;
  }

  async getSessionHistoryMessages(sessionId: string, part?: ConversationPart): Promise<ClaudeHistoryMessages> {
    const [summary, ...records] = await this.#store.call('readSession', sessionId, part);
    const { presentation, earlierActivity, activity, ...known } = summary as SessionSummary;
    const messagesAt = (places: number[]): JsonObject[] => places.map((place) => objectIn(records[place]));
    return {
      presentationMessages: messagesAt(presentation),
      earlierActivityMessages: messagesAt(earlierActivity),
      activityMessages: messagesAt(activity),
      ...known,
    };
  }

  getSubagentMessages(sessionId: string, agentId: string): Promise<unknown[]> {
    return this.#store.call('readSubagent', sessionId, agentId);
  }

  async resolveSubagentId(sessionId: string, toolUseId: string): Promise<string | undefined> {
    const [agentId] = await this.#store.call('findSubagent', sessionId, toolUseId);
    return isText(agentId) ? agentId : undefined;
  }

  async renameSession(sessionId: string, title: string): Promise<void> {
    await this.#store.call('rename', sessionId, title);
  }

  /** Answers what was attached to its messages: the digests of pictures, the paths of other files. */
  async deleteSession(sessionId: string): Promise<string[]> {
    return (await this.#store.call('delete', sessionId)).filter(isText);
  }

  /** The id of the new session, which holds everything up to this message. */
  async forkSession(sessionId: string, upToMessageId: string): Promise<string> {
    const [forkedId] = await this.#store.call('fork', sessionId, upToMessageId);
    return String(forkedId);
  }

  close(): Promise<void> {
    return this.#store.close();
  }
}
