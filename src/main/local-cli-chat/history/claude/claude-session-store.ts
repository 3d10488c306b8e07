/** Claude Code's own store of sessions. Loading it and reading a long session take their time: use it on a worker. */
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  deleteSession,
  forkSession,
  getSessionMessages,
  getSubagentMessages,
  listSessions,
  listSubagents,
  renameSession,
  type SDKSessionInfo,
  type SessionStoreEntry,
} from '@anthropic-ai/claude-agent-sdk';
import type { ContextUsage } from '#shared-types/local-cli-chat/activity.ts';
import { sha256Base64Url } from '../../../kit/hash.ts';
import { isObject, jsonIn, type JsonObject, listIn, objectIn, wordsIn } from '../../../kit/json.ts';
import { findActivityEvidence } from '../../activity/activity-evidence.ts';
import { unneededOfToolResult } from '../../adapters/claude/claude-events.ts';
import { removeClaudeSessionLeftovers } from '../../adapters/claude/claude-session-leftovers.ts';
import { contextUsageFromHistory } from '../../adapters/unified/context-usage.ts';
import { extractInlineMedia } from '../../adapters/unified/inline-media.ts';
import { type ConversationPart, placeOfPart } from '../conversation-part.ts';
import { NativeSessionHistoryPendingError } from '../native-session-errors.ts';
import {
  buildActivityMessages,
  hasCompactionBoundary,
  rebuildAcrossCompaction,
  rebuildClaudeTranscript,
  withParallelTools,
} from './claude-compacted-history.ts';
import { annotateClaudeHistoryTiming } from './claude-history-timing.ts';
import {
  ClaudeTranscript,
  isMainChain,
  isUnreadableRecord,
  parentOf,
  uuidOf,
  withHookVerdictAsAnswer,
  withoutGaps,
  withoutLooseEnd,
  withScheduledOrigin,
  withSnakeCaseKeys,
} from './claude-transcript.ts';
import {
  findSessionFiles,
  findTranscript,
  findTranscripts,
  hiddenRecords,
  isReadable,
  readClaudeTranscript,
  readFirstPrompt,
  readSubagentTranscript,
} from './claude-transcript-file.ts';
import {
  attachedFilesIn,
  attachedToCommand,
  classifyClaudeUserPrompt,
  claudeCommandText,
  onlyTextOf,
} from './claude-user-prompts.ts';

/** What is known of a session, and its messages by their places in the list of records. */
export interface SessionSummary {
  presentation: number[];
  /** What stands before a part and tells of activities. */
  earlierActivity: number[];
  activity: number[];
  earlierTurns?: string;
  forkedFrom?: string;
  contextUsage: ContextUsage;
  attachedFiles?: string[];
  /** What Claude Code lacks in the file to find all that was said. */
  substitutes?: JsonObject[];
}

export interface ListedSession {
  sessionId: string;
  /** Of its file, when it was read. */
  state: string;
  /** Left out when it is as known; null when Claude Code does not list it. */
  session?: SDKSessionInfo | null;
}

/** Others may be written to while the list is read, and come before those that are looked for. */
const NEWER_SESSIONS = 16;

/** Every operation answers a list, which travels in pieces. */
export const claudeSessionStore = {
  /**
   * To read thousands takes seconds, and the list is wanted with each message. So those are read that have changed since
   * their `states` were told, with all that are newer: Claude Code lists the newest first.
   */
  async listSessions(states: Readonly<Record<string, string>> = {}): Promise<ListedSession[]> {
    const files = await findSessionFiles();
    const changed = files.filter(({ sessionId, state }) => states[sessionId] !== state);
    if (changed.length === 0) return files.map(({ sessionId, state }) => ({ sessionId, state }));
    const listSince = async (times: readonly number[]) => {
      const since = times.reduce((one, other) => Math.min(one, other), Infinity);
      const limit = files.filter(({ modified }) => modified >= since).length + NEWER_SESSIONS;
      const sessions = await listSessions({ includeProgrammatic: true, limit });
      return { sessions, end: sessions.length < limit ? -Infinity : sessions.at(-1)!.lastModified };
    };
    let { sessions, end } = await listSince(changed.map(({ modified }) => modified));
    // When the newest copy holds no conversation, Claude Code lists an older one.
    const found = new Set(sessions.map(({ sessionId }) => sessionId));
    const copied = changed.filter(({ sessionId, modified, oldest }) => oldest < modified && !found.has(sessionId));
    if (copied.length > 0) ({ sessions, end } = await listSince(copied.map(({ oldest }) => oldest)));
    for (const session of sessions) if (!session.customTitle) session.firstPrompt = await firstPromptOf(session);
    const read = new Map(sessions.map((session) => [session.sessionId, session]));
    const listed: ListedSession[] = [];
    for (const { sessionId, state, oldest, path } of files) {
      const session = read.get(sessionId);
      // One that was passed over is none, or a scanner held its file.
      const isNone = !session && oldest > end && (await isReadable(path));
      if (session) listed.push({ sessionId, state, session });
      else listed.push(isNone ? { sessionId, state, session: null } : { sessionId, state: states[sessionId] ?? '' });
    }
    return listed;
  },

  /** First what is known of the whole, then the records that the conversation and the view of tasks consist of. */
  async readSession(sessionId: string, part?: ConversationPart): Promise<unknown[]> {
    const { presentationMessages: whole, transcript, substitutes } = await materializeSessionMessages(sessionId);
    const { start, end } = part ? placeOfPart(whole, part) : { start: 0, end: whole.length };
    const before = new Set(whole.slice(0, start));
    const presentationMessages = whole.slice(start, end);
    const activityMessages = [
      ...findActivityEvidence(buildActivityMessages(whole, transcript)),
      ...findActivityEvidence(await subagentsOfSubagents(sessionId).catch(() => [])),
    ];
    const earlierActivityMessages = activityMessages.filter((message) => before.has(message));
    const records = [...new Set([...presentationMessages, ...activityMessages])];
    records.forEach(dropUnneeded);
    const places = new Map(records.map((record, index) => [record, index]));
    const placesOf = (messages: unknown[]): number[] => messages.map((message) => places.get(message)!);
    const summary: SessionSummary = {
      presentation: placesOf(presentationMessages),
      earlierActivity: placesOf(earlierActivityMessages),
      activity: placesOf(activityMessages),
      earlierTurns: start > 0 ? uuidOf(objectIn(whole[start])) : undefined,
      forkedFrom: whole.map((message) => wordsIn(objectIn(objectIn(message).forkedFrom).sessionId)).find(Boolean),
      contextUsage: contextUsageFromHistory(whole),
      attachedFiles: whole.map(objectIn).flatMap(attachedFilesIn),
      substitutes,
    };
    return [summary, ...records];
  },

  readSubagent: readSubagentMessages,

  /** The subagent that a tool call has started. */
  async findSubagent(sessionId: string, toolUseId: string): Promise<string[]> {
    for (const agentId of await listSubagents(sessionId)) {
      const [first] = await getSubagentMessages(sessionId, agentId, { limit: 1 });
      if (first?.parent_tool_use_id === toolUseId) return [agentId];
    }
    return [];
  },

  async rename(sessionId: string, title: string): Promise<void[]> {
    return [await renameSession(sessionId, title)];
  },

  /** Answers the digests of the pictures that were in it, and the paths of the files that no other session names. */
  async delete(sessionId: string): Promise<string[]> {
    const attachments = await findAttachments(sessionId).catch(() => []);
    // It may be gone already, or lie in several folders when a project was copied.
    while (await findTranscript(sessionId)) await deleteSession(sessionId);
    await removeClaudeSessionLeftovers(sessionId);
    return attachments;
  },

  async fork(sessionId: string, upToMessageId: string): Promise<string[]> {
    return [(await forkSession(sessionId, { upToMessageId })).sessionId];
  },
};

export type ClaudeSessionStore = typeof claudeSessionStore;

/**
 * Claude Code passes over commands, and over whatever else begins with "<". A chat that began so is not to change its
 * name with the next message.
 */
async function firstPromptOf({ sessionId, cwd = '', firstPrompt }: SDKSessionInfo): Promise<string | undefined> {
  const first = await readFirstPrompt(sessionId, cwd).catch(() => undefined);
  const isMessage = first && classifyClaudeUserPrompt(first) === 'visible_prompt';
  return (first && claudeCommandText(first)) ?? (isMessage ? onlyTextOf(first) : undefined) ?? firstPrompt;
}

async function findAttachments(sessionId: string): Promise<string[]> {
  const agentIds = await listSubagents(sessionId);
  const subagents = await Promise.all(agentIds.map((agentId) => readSubagentMessages(sessionId, agentId)));
  const own = (await readClaudeTranscript(sessionId)) ?? [];
  const pictures = extractInlineMedia([own, ...subagents].flat()).map(({ data }) => sha256Base64Url(data));
  const files = own.flatMap(attachedFilesIn).filter(mayBeCopy);
  return [...new Set([...pictures, ...(await withoutThoseOfForks(files, sessionId))])];
}

/** Most files are the user's own, and for those no other session has to be read. Each copy lies in a folder of its own. */
const mayBeCopy = (path: string): boolean => /[\\/][\da-f-]{36}[\\/][^\\/]+$/.test(path);

/** A fork names them in the same words, and lies in the same folder. */
async function withoutThoseOfForks(files: string[], sessionId: string): Promise<string[]> {
  let own = files;
  for (const folder of (await findTranscripts(sessionId)).map(dirname)) {
    for (const name of await readdir(folder)) {
      if (own.length === 0) return [];
      if (!name.endsWith('.jsonl') || name.startsWith(sessionId)) continue;
      const other = await readFile(join(folder, name));
      own = own.filter((path) => !other.includes(JSON.stringify(path).slice(1, -1)));
    }
  }
  return own;
}

/** Claude Code's own reader leaves out all but one of the tools that were called together. */
async function readSubagentMessages(sessionId: string, agentId: string): Promise<JsonObject[]> {
  const told = (await getSubagentMessages(sessionId, agentId)).map(objectIn);
  const stored = await readSubagentTranscript(sessionId, agentId).catch(() => []);
  const { parent_tool_use_id, parent_agent_id } = told[0] ?? {};
  const beside = stored.map((record) => ({ ...withSnakeCaseKeys(record), parent_tool_use_id, parent_agent_id }));
  return withParallelTools(told, beside);
}

/** The subagents that others have started: their calls stand in the transcripts of those alone. */
async function subagentsOfSubagents(sessionId: string): Promise<unknown[]> {
  const [transcript = ''] = await findTranscripts(sessionId);
  const folder = join(dirname(transcript), sessionId, 'subagents');
  const names = (await readdir(folder)).filter((name) => name.endsWith('.meta.json'));
  const notes = await Promise.all(names.map(async (name) => jsonIn(await readFile(join(folder, name), 'utf8'))));
  const parents = new Set(notes.flatMap((note) => wordsIn(objectIn(note).parentAgentId) ?? []));
  const records = await Promise.all([...parents].map((agentId) => readSubagentMessages(sessionId, agentId)));
  const startsOne = ({ message }: JsonObject): boolean =>
    listIn(objectIn(message).content).some((block) => objectIn(block).name === 'Agent');
  return records.flat().filter((record) => record.type !== 'assistant' || startsOne(record));
}

/** What nobody asks for stays here; the data of MCP servers stand apart in a transcript. */
function dropUnneeded(record: unknown): void {
  const { tool_use_result: result } = objectIn(record);
  for (const name of unneededOfToolResult) delete objectIn(result)[name];
  delete objectIn(record).mcpMeta;
}

async function materializeSessionMessages(
  sessionId: string,
): Promise<{ presentationMessages: unknown[]; transcript: ClaudeTranscript; substitutes: JsonObject[] }> {
  const stored = await readClaudeTranscript(sessionId);
  if (!stored) throw new NativeSessionHistoryPendingError();
  const entries = withoutGaps(stored.map(withScheduledOrigin).flatMap(withHookVerdictAsAnswer));
  const transcript = new ClaudeTranscript(entries);
  const told = withoutLooseEnd(entries) as SessionStoreEntry[];
  const sessionStore = { append: async () => {}, load: async () => told };
  const visible = await getSessionMessages(sessionId, { includeSystemMessages: true, sessionStore });
  const rebuilt = rebuildClaudeTranscript(acrossCompactions(visible, transcript), transcript);
  const merged = mergeTranscriptUsage(withAttachmentsOfCommands(rebuilt, transcript), transcript);
  const substitutes = [
    ...stored.filter(
      (record) => hiddenRecords.has(record) && stored.findLast(({ uuid }) => uuid === record.uuid) === record,
    ),
    ...entries.filter((entry) => isUnreadableRecord(entry) && parentOf(entry) && !stored.includes(entry)),
  ];
  return { presentationMessages: annotateClaudeHistoryTiming(merged, transcript), transcript, substitutes };
}

/** When the way back is broken, what Claude Code itself shows is better than nothing. */
function acrossCompactions(visible: unknown[], transcript: ClaudeTranscript): unknown[] {
  if (!hasCompactionBoundary(visible)) return visible;
  try {
    return rebuildAcrossCompaction(visible, transcript);
  } catch {
    return visible;
  }
}

/** They stand in a record that Claude Code does not show. */
function withAttachmentsOfCommands(messages: readonly unknown[], { records }: ClaudeTranscript): unknown[] {
  const attached = records.filter((record) => isMainChain(record) && attachedToCommand(record).length > 0);
  const ofPrompt = new Map(attached.map((record) => [parentOf(record), record]));
  return messages.flatMap((message) => [message, ofPrompt.get(uuidOf(objectIn(message))) ?? []].flat());
}

/** Adds what only the transcript knows about a message. */
function mergeTranscriptUsage(messages: readonly unknown[], transcript: ClaudeTranscript): unknown[] {
  return messages.map((message) => {
    const entry = isObject(message) ? transcript.find(uuidOf(message)) : undefined;
    return entry ? withEvidence(objectIn(message), entry) : message;
  });
}

function withEvidence(record: JsonObject, entry: JsonObject): JsonObject {
  const merged = { ...record };
  const { usage } = objectIn(entry.message);
  if (isObject(record.message) && isObject(usage)) {
    merged.message = { ...record.message, usage: { ...usage, ...objectIn(record.message.usage) } };
  }
  for (const key of ['timestamp', 'context_usage', 'contextUsage']) merged[key] ??= entry[key];
  for (const key of ['compact_metadata', 'compactMetadata']) merged[key] = entry[key] ?? merged[key];
  return merged;
}
