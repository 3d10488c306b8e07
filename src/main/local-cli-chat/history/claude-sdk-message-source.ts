import type { ContextUsage } from '#shared-types/local-cli-chat/activity.ts';
import { isText, type JsonObject, objectIn } from '../../kit/json.ts';
import { ClaudeStoreLine, type ClaudeStoreLineOptions } from './claude-store-line.ts';

export interface ClaudeHistoryMessages {
  /** The conversation, as the user saw it. */
  presentationMessages: JsonObject[];
  /** The same, with every notice of a finished task. */
  activityMessages: JsonObject[];
  contextUsage: ContextUsage;
}

/** The messages by their places in the list of records. */
interface SessionSummary {
  presentation: number[];
  activity: number[];
  contextUsage: ContextUsage;
}

/** The sessions that Claude Code keeps. `dir` is the working directory of the session, where it is known. */
export class ClaudeSdkMessageSource {
  readonly #store: ClaudeStoreLine;

  constructor(options?: ClaudeStoreLineOptions) {
    this.#store = new ClaudeStoreLine(options);
  }

  listSessions(): Promise<unknown[]> {
    return this.#store.call('listSessions');
  }

  async getSessionMessages(sessionId: string): Promise<JsonObject[]> {
    return (await this.getSessionHistoryMessages(sessionId)).presentationMessages;
  }

  async getSessionHistoryMessages(sessionId: string): Promise<ClaudeHistoryMessages> {
    const [summary, ...records] = await this.#store.call('readSession', sessionId);
    const { presentation, activity, contextUsage } = summary as SessionSummary;
    const messagesAt = (places: number[]): JsonObject[] => places.map((place) => objectIn(records[place]));
    return { presentationMessages: messagesAt(presentation), activityMessages: messagesAt(activity), contextUsage };
  }

  getSubagentMessages(sessionId: string, agentId: string, dir?: string): Promise<unknown[]> {
    return this.#store.call('readSubagent', sessionId, agentId, dir || undefined);
  }

  async resolveSubagentId(sessionId: string, toolUseId: string, dir?: string): Promise<string | undefined> {
    const [agentId] = await this.#store.call('findSubagent', sessionId, toolUseId, dir || undefined);
    return isText(agentId) ? agentId : undefined;
  }

  async renameSession(sessionId: string, title: string): Promise<void> {
    await this.#store.call('rename', sessionId, title);
  }

  /** Answers the digests of the pictures that were in it. */
  async deleteSession(sessionId: string): Promise<string[]> {
    return (await this.#store.call('delete', sessionId)).filter(isText);
  }

  /** The id of the new session, which holds everything up to this message. */
  async forkSession(sessionId: string, upToMessageId: string, dir?: string): Promise<string> {
    const [forkedId] = await this.#store.call('fork', sessionId, upToMessageId, dir || undefined);
    return String(forkedId);
  }

  close(): Promise<void> {
    return this.#store.close();
  }
}
