/** The records of a stored Claude Code session: what kinds there are, and how they hang together. */
import { isObject, isText, type JsonObject, listIn, objectIn, wordsIn } from '../../../kit/json.ts';
import { contentsOf, endStatusIn } from '../../activity/activity-values.ts';
import { scheduledOrigin } from '../../adapters/unified/claude/claude-inputs.ts';
import {
  parseLocalCommandOutput,
  parseLocalSlashCommand,
} from '../../adapters/unified/claude/claude-local-commands.ts';
import { hookVerdict } from '../../adapters/unified/claude/claude-system-events.ts';

export const uuidOf = (record: JsonObject): string | undefined => wordsIn(record.uuid);
export const parentOf = (record: JsonObject): string | undefined =>
  wordsIn(record.parentUuid) ?? wordsIn(record.parent_uuid);
export const messageIdOf = (record: JsonObject): string | undefined => wordsIn(objectIn(record.message).id);

export function timeOfRecord({ timestamp }: JsonObject): number | undefined {
  const time = isText(timestamp) ? Date.parse(timestamp) : NaN;
  return Number.isNaN(time) ? undefined : time;
}

/**
 * Every record of a session as it was written, found by its id. A compaction writes many of them again: what counts is
 * where they stood first.
 */
export class ClaudeTranscript {
  readonly records: readonly JsonObject[];
  readonly #positions = new Map<string, number>();
  #absorbed: ReadonlySet<string> | undefined;

  constructor(entries: readonly unknown[]) {
    this.records = entries.map(objectIn);
    for (const [position, record] of this.records.entries()) {
      const uuid = uuidOf(record);
      if (uuid && !this.#positions.has(uuid)) this.#positions.set(uuid, position);
    }
  }

  positionOf(uuid: string | undefined): number | undefined {
    return uuid === undefined ? undefined : this.#positions.get(uuid);
  }

  find(uuid: string | undefined): JsonObject | undefined {
    const position = this.positionOf(uuid);
    return position === undefined ? undefined : this.records[position];
  }

  parentOf(record: JsonObject): JsonObject | undefined {
    return this.find(parentOf(record));
  }

  /** The prompts that Claude Code put into a running turn instead of starting a new one with them. */
  get absorbedPrompts(): ReadonlySet<string> {
    return (this.#absorbed ??= absorbedQueuedCommands(this.records));
  }
}

/** Stands in the place of a record whose line could not be read. */
export const isUnreadableRecord = ({ type, subtype }: JsonObject): boolean =>
  type === 'system' && subtype === UNREADABLE;

const UNREADABLE = 'varlune_unreadable';

/**
 * A session is read from its end, parent by parent, so one damaged line would hide all that came before it. The record
 * that was written last before the gap is taken for the parent of the one that is missing.
 */
export function withoutGaps(records: readonly JsonObject[]): JsonObject[] {
  const known = new Set(records.map(uuidOf));
  const met = new Set<string>();
  let latest: JsonObject = {};
  let isCompacted = false;
  return records.flatMap((record) => {
    const uuid = uuidOf(record);
    if (!uuid || !('parentUuid' in record) || !isMainChain(record)) return [record];
    const before = latest;
    const lacksSummary = isCompacted;
    // A compaction writes old records again.
    if (!met.has(uuid)) latest = record;
    met.add(uuid);
    if (record.type !== 'attachment') isCompacted = record.subtype === 'compact_boundary';
    const compacted = wordsIn(record.logicalParentUuid);
    // Claude Code does not store everything that a compaction may follow, so nothing has to be damaged here.
    if (compacted && !known.has(compacted)) return [{ ...record, logicalParentUuid: before.uuid }];
    const parent = parentOf(record);
    if (!parent || known.has(parent)) return [record];
    known.add(parent);
    const { sessionId, timestamp } = record;
    // The summary of a compaction is never shown, but by it the compaction is known.
    const kind = lacksSummary
      ? { type: 'user', isCompactSummary: true, message: { role: 'user', content: compactionSummaryOpening } }
      : { type: 'system', subtype: UNREADABLE };
    return [{ ...kind, uuid: parent, parentUuid: before.uuid ?? null, sessionId, timestamp }, record];
  });
}

/**
 * The conversation is read back from its last message, for which Claude Code never takes one of its own. While the answer
 * to a picture or a command is awaited, it would begin with whatever else nothing follows: the result of a tool that ran
 * beside others long ago. A compaction leads back only once its summary is stored.
 */
export function withoutLooseEnd(records: readonly JsonObject[]): JsonObject[] {
  const isMessage = ({ type }: JsonObject): boolean => type === 'user' || type === 'assistant';
  const last = records.findLastIndex((record) => isMessage(record) && isMainChain(record) && record.isMeta !== true);
  const isLoose = (record: JsonObject): boolean => isMessage(record) || record.subtype === 'compact_boundary';
  return records.filter((record, position) => position <= last || !isLoose(record));
}

const snakeCaseKeys = {
  parent_tool_use_id: 'parentToolUseId',
  parent_agent_id: 'parentAgentId',
  task_id: 'taskId',
  session_id: 'sessionId',
} as const;

/** A copy that can be read like a line of a live session. */
export function withSnakeCaseKeys({ toolUseResult, ...record }: JsonObject): JsonObject {
  const copy: JsonObject = { ...record, ...(toolUseResult !== undefined && { tool_use_result: toolUseResult }) };
  for (const [key, stored] of Object.entries(snakeCaseKeys)) {
    if (copy[key] === undefined && copy[stored] !== undefined) copy[key] = copy[stored];
  }
  return copy;
}

// ---- Kinds ----

const contentOf = ({ message, content }: JsonObject): unknown => objectIn(message).content ?? content;
const blocksOf = (record: JsonObject): JsonObject[] => listIn(objectIn(record.message).content).filter(isObject);
const holdsText = (content: unknown): boolean =>
  listIn(content).some((block) => isObject(block) && block.type === 'text' && wordsIn(block.text) !== undefined);

export const isMainChain = (record: JsonObject): boolean =>
  record.isSidechain !== true &&
  record.is_sidechain !== true &&
  ['parentToolUseId', 'parent_tool_use_id', 'parentAgentId', 'parent_agent_id'].every((key) => !wordsIn(record[key]));

/** Something that was said, not a failure that was put in its place. */
export function isContentMessage({ isApiErrorMessage, error, message }: JsonObject): boolean {
  const { model, content } = objectIn(message);
  return isApiErrorMessage !== true && error == null && model !== SYNTHETIC_MODEL && Array.isArray(content);
}

export const isTextMessage = (record: JsonObject): boolean =>
  isContentMessage(record) && holdsText(objectIn(record.message).content);

/** Nothing has to follow: the agent has spoken, or a command has been carried out. */
export function isEndOfAnswer(record: JsonObject): boolean {
  const { content } = objectIn(record.message);
  if (record.type === 'user') return isText(content) && /^\s*<(?:(?:local-)?command-|bash-std)/.test(content);
  const callsTool = blocksOf(record).some(({ type }) => type === 'tool_use');
  return isText(content) || (holdsText(content) && !callsTool);
}

export const isToolResultMessage = (record: JsonObject): boolean =>
  record.type === 'user' && blocksOf(record).some(({ type }) => type === 'tool_result');

export function isLocalCommandRecord({ type, subtype, content }: JsonObject): boolean {
  if (type !== 'system' || subtype !== 'local_command' || !isText(content)) return false;
  const isInParts = /^\s*<command-(?:name|message|args)>/.test(content);
  return isInParts || Boolean(parseLocalSlashCommand(content) ?? parseLocalCommandOutput(content));
}

export function isVisibleUserPrompt(record: JsonObject): boolean {
  const isUser = record.type === 'user' && record.isMeta !== true && !isToolResultMessage(record);
  if (!isUser || record.parent_tool_use_id != null || record.parent_agent_id != null) return false;
  const content = contentOf(record);
  return wordsIn(content) !== undefined || holdsText(content);
}

const compactionSummaryOpening =
  'This session is being continued from a previous conversation that ran out of context.';

export function isCompactionSummary(record: JsonObject): boolean {
  if (record.type !== 'user') return false;
  const content = contentOf(record);
  return record.isCompactSummary === true || (isText(content) && content.startsWith(compactionSummaryOpening));
}

const SYNTHETIC_MODEL = '<synthetic>';

/** What Claude Code tells itself when it takes up a session that was cut off. */
export const isResumePrompt = (record: JsonObject): boolean =>
  record.type === 'user' && record.isMeta === true && says(record.message, 'user', 'Continue from where you left off.');

export const isSyntheticAnswer = (record: JsonObject): boolean =>
  record.type === 'assistant' &&
  objectIn(record.message).model === SYNTHETIC_MODEL &&
  says(record.message, 'assistant', 'No response requested.');

function says(message: unknown, speaker: string, text: string): boolean {
  const { role, content } = objectIn(message);
  const [block, ...others] = listIn(content).map(objectIn);
  const isOnlyBlock = block?.type === 'text' && block.text === text && others.length === 0;
  return role === speaker && (content === text || isOnlyBlock);
}

// ---- Prompts that waited while the agent was busy ----

const specialOrigins = ['channel', 'peer', 'task-notification', 'coordinator', 'auto-continuation'];

/** The prompt of a scheduled run is stored without an origin, under another name. */
export const withScheduledOrigin = (record: JsonObject): JsonObject =>
  record.type === 'user' && record.turnOrigin === 'scheduled' && record.origin === undefined
    ? { ...record, origin: scheduledOrigin }
    : record;

/**
 * When a hook of the user ends a turn, its words are the answer, but they are not stored as one. A prompt that it has refused
 * is stored nowhere else than in them.
 */
export function withHookVerdictAsAnswer(record: JsonObject): JsonObject[] {
  const { subtype, content, preventContinuation, ...place } = record;
  const verdict = hookVerdict({ subtype, content, prevent_continuation: preventContinuation });
  if (!verdict || !isText(record.uuid)) return [record];
  const message = { role: 'assistant', content: [{ type: 'text', text: verdict }], stop_reason: 'end_turn' };
  const answer = { ...place, type: 'assistant', message };
  const refused = /^UserPromptSubmit operation blocked by hook:\n[^]*?\n\nOriginal prompt: ([^]+)$/.exec(verdict)?.[1];
  if (!refused) return [answer];
  const prompt = { ...place, uuid: `${record.uuid}:prompt`, type: 'user', message: { role: 'user', content: refused } };
  return [prompt, { ...answer, parentUuid: prompt.uuid }];
}

/** Who wrote a prompt, if it was neither the user nor Claude Code itself. */
function specialPromptOrigin({ origin, attachment }: JsonObject): JsonObject | undefined {
  const found = isObject(origin) ? origin : objectIn(objectIn(attachment).origin);
  return isText(found.kind) && specialOrigins.includes(found.kind) ? found : undefined;
}

export const isWakeUpPrompt = ({ isMeta, promptSource, message }: JsonObject): boolean =>
  isMeta === true &&
  isText(promptSource) &&
  ['sdk', 'schedule_wakeup', 'loop_wakeup'].includes(promptSource) &&
  objectIn(message).role === 'user';

/** The prompt as the user record that it would have been, had it not waited. */
export function queuedPromptAsUser(record: JsonObject): JsonObject | undefined {
  const origin = specialPromptOrigin(record);
  if (record.type === 'user') return origin || isWakeUpPrompt(record) ? record : undefined;
  const { type, prompt, commandMode } = objectIn(record.attachment);
  const content = wordsIn(prompt);
  if (record.type !== 'attachment' || type !== 'queued_command' || !content) return undefined;
  const isNotification = commandMode === 'task-notification' || isTaskNotificationText(content);
  const writtenBy = isNotification ? { kind: 'task-notification' } : origin;
  return writtenBy && { ...record, type: 'user', origin: writtenBy, message: { role: 'user', content } };
}

/** What the user has typed in a terminal while the agent worked is stored beside the conversation. */
export function withTypedMeanwhile(record: JsonObject): JsonObject {
  const { type, prompt, origin, source_uuid: ownUuid } = objectIn(record.attachment);
  const isTyped = record.type === 'attachment' && type === 'queued_command' && objectIn(origin).kind === 'human';
  if (!isTyped || !prompt) return record;
  return { ...record, type: 'user', uuid: ownUuid ?? record.uuid, message: { role: 'user', content: prompt } };
}

export const isTaskNotification = (prompt: JsonObject | undefined): boolean =>
  objectIn(prompt?.origin).kind === 'task-notification';

const elementIn = (text: string, name: string): string | undefined => contentsOf(text, name).next().value?.trim();

function isTaskNotificationText(text: string): boolean {
  const inside = /^\s*<task-notification>([^]*)<\/task-notification>\s*$/.exec(text)?.[1] ?? '';
  const tells = ['status', 'summary', 'result', 'event'].some((name) => elementIn(inside, name) !== undefined);
  return Boolean(elementIn(inside, 'task-id')) && tells;
}

/** The task has ended. */
export const isTerminalTaskNotification = (text: unknown): boolean =>
  isText(text) && isTaskNotificationText(text) && endStatusIn(elementIn(text, 'status')?.toLowerCase()) !== undefined;

function absorbedQueuedCommands(records: readonly JsonObject[]): Set<string> {
  const waiting = new Map<string, JsonObject[]>();
  const absorbed = new Set<string>();
  const absorb = (record: JsonObject): void => {
    // The visible list names it by its source.
    for (const uuid of [uuidOf(record), wordsIn(objectIn(record.attachment).source_uuid)]) if (uuid) absorbed.add(uuid);
  };
  let isWithinTurn = false;
  for (const record of records) {
    const { type, operation, reason, content } = record;
    if (type === 'user' || type === 'assistant') isWithinTurn = isToolResultMessage(record);
    else if (type === 'attachment') {
      const prompt = queuedPromptAsUser(record);
      const words = prompt && wordsIn(objectIn(record.attachment).prompt);
      if (!uuidOf(record) || !words) continue;
      // A fork has no notes of the queue: there the place tells.
      if (isWithinTurn && isTaskNotification(prompt)) absorb(record);
      const same = waiting.get(words);
      if (same) same.push(record);
      else waiting.set(words, [record]);
    } else if (type === 'queue-operation' && operation === 'remove' && reason === 'absorbed_mid_turn') {
      const oldest = isText(content) ? waiting.get(content)?.shift() : undefined;
      if (oldest) absorb(oldest);
    }
  }
  return absorbed;
}
