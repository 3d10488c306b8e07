/**
 * Claude Code shows of a stored session what its model still has to know. The user wants to see more: what came before a
 * compaction, answers that were cut off or came after a retry, and prompts that nobody typed. All of it is in the
 * transcript, from which it is put back here. Nothing that is given is changed.
 */
import { isObject, type JsonObject, objectIn, wordsIn } from '../../../kit/json.ts';
import { parseTaskNotification } from '../../activity/activity-values.ts';
import { isPlainAttachment, turnDurationOwner } from './claude-history-timing.ts';
import {
  ClaudeTranscript,
  isCompactionSummary,
  isContentMessage,
  isEndOfAnswer,
  isLocalCommandRecord,
  isMainChain,
  isResumePrompt,
  isSyntheticAnswer,
  isTaskNotification,
  isTerminalTaskNotification,
  isTextMessage,
  isToolResultMessage,
  isUnreadableRecord,
  isVisibleUserPrompt,
  messageIdOf,
  parentOf,
  queuedPromptAsUser,
  timeOfRecord,
  uuidOf,
  withSnakeCaseKeys,
  withTypedMeanwhile,
} from './claude-transcript.ts';

const STOP_HOOK_COMPLETED = '__varluneStopHookCompleted';
const INCOMPLETE_TAIL = '__varluneIncompleteTail';

/** The hooks ran after this answer and let the turn end. */
export const isStopHookCompleted = (record: JsonObject): boolean => record[STOP_HOOK_COMPLETED] === true;
/** The last prompt, to which no answer was ever stored. */
export const isIncompleteTail = (record: JsonObject): boolean => record[INCOMPLETE_TAIL] === true;

const uuidsOf = (list: readonly unknown[]): Set<string> =>
  new Set(list.flatMap((record) => (isObject(record) ? (uuidOf(record) ?? []) : [])));

// ---- Before a compaction ----

export const hasCompactionBoundary = (visible: readonly unknown[]): boolean => boundaryIn(visible) !== undefined;

/** The record just before the first summary. */
function boundaryIn(visible: readonly unknown[]): string | undefined {
  // The first place has nothing before it and is skipped. A summary that does not directly follow
  // a system record with a uuid is passed over too, and the search goes on.
  for (const [position, record] of visible.entries()) {
    const before = visible[position - 1];
    if (!isObject(record) || !isObject(before) || !isCompactionSummary(record)) continue;
    if (before.type === 'system' && uuidOf(before)) return uuidOf(before);
  }
  return undefined;
}

/**
 * Throws when there is no boundary, so ask hasCompactionBoundary first. The older and the visible
 * part may overlap, and the first record with a uuid stays: [a, b, c] before and [b, c, d] visible
 * give [a, b, c, d].
 */
export function rebuildAcrossCompaction(visible: readonly unknown[], transcript: ClaudeTranscript): unknown[] {
  const boundary = boundaryIn(visible) ?? fail('claude_compaction_boundary_missing');
  const chain = withParallelTools(chainBefore(boundary, transcript), transcript.records);
  const kept = chain.map(withTypedMeanwhile).filter(isPartOfConversation).map(withSnakeCaseKeys);
  // The lookup holds the unfiltered chain, because the way from an answer to its queued prompt can
  // lead through records that the filter has just taken out of kept.
  const before = insertQueuedPrompts(kept, new ClaudeTranscript(chain), transcript.absorbedPrompts);
  const shown = new Set<string>();
  return [...before, ...visible].filter((record) => {
    const uuid = isObject(record) ? uuidOf(record) : undefined;
    if (!uuid) return true;
    const isFirst = !shown.has(uuid);
    shown.add(uuid);
    return isFirst;
  });
}

const fail = (reason: string): never => {
  throw new Error(reason);
};

/** Everything that led to a compaction, from the first record of the session, through every earlier compaction. */
function chainBefore(firstBoundary: string, transcript: ClaudeTranscript): JsonObject[] {
  // Collected from newest to oldest. Each round starts at the logicalParentUuid of a boundary and
  // follows parentUuid to a root; if that root is itself a boundary, the next round crosses it.
  // With p, a, B1, s, b, B2 in the transcript, where B1 points to a and B2 to b, the chain grows
  // as b, s, B1, a, p and is then reversed. B2 is not in it.
  const chain: JsonObject[] = [];
  const crossed = new Set<string>();
  let boundary = transcript.find(firstBoundary);
  if (boundary?.subtype !== 'compact_boundary') fail('claude_compaction_boundary_unavailable');
  while (boundary) {
    const uuid = uuidOf(boundary);
    if (!uuid || crossed.has(uuid)) fail('claude_compaction_boundary_cycle');
    else crossed.add(uuid);
    const met = new Set<string>();
    // A missing logical parent or a parent that cannot be found throws, so that a shortened
    // history is not returned as if it were whole.
    let next = wordsIn(boundary.logicalParentUuid) ?? fail('claude_compaction_parent_missing');
    let root: JsonObject | undefined;
    while (next) {
      if (met.has(next)) fail('claude_compaction_parent_cycle');
      met.add(next);
      root = transcript.find(next) ?? fail('claude_compaction_parent_unavailable');
      chain.push(root);
      next = wordsIn(root.parentUuid) ?? '';
    }
    boundary = root?.subtype === 'compact_boundary' ? root : undefined;
  }
  return chain.reverse();
}

/** Of tools that were called together only one lies on the way from parent to parent. */
export function withParallelTools(chain: readonly JsonObject[], records: readonly JsonObject[]): JsonObject[] {
  const listed = uuidsOf(chain);
  const lastOfMessage = new Map(chain.map((record) => [messageIdOf(record), record]));
  const messageOfCall = new Map<string, string>();
  const beside = new Map<JsonObject, JsonObject[]>();
  // Relies on stored order, since a tool result finds its message through the call it hangs from,
  // which must have been seen before. If message m has the calls a1 and a2 and the chain is a1,
  // a2, r2, then r1 with the parent a1 belongs to m and goes behind a2, the last of m in the
  // chain: a1, a2, r1, r2.
  for (const record of records) {
    const uuid = uuidOf(record);
    const messageId = isToolResultMessage(record)
      ? messageOfCall.get(parentOf(record) ?? '')
      : record.type === 'assistant' && messageIdOf(record);
    const last = messageId ? lastOfMessage.get(messageId) : undefined;
    if (!uuid || !messageId || !last) continue;
    // Must come before the check of listed: a call that is in the chain already can still have a
    // result that is not.
    if (record.type === 'assistant') messageOfCall.set(uuid, messageId);
    if (listed.has(uuid)) continue;
    listed.add(uuid);
    beside.set(last, [...(beside.get(last) ?? []), record]);
  }
  return chain.flatMap((record) => [record, ...(beside.get(record) ?? [])]);
}

function isPartOfConversation(record: JsonObject): boolean {
  const { type, subtype } = record;
  if (type === 'system') {
    const isMark = subtype === 'compact_boundary' || subtype === 'turn_duration';
    return isMark || isLocalCommandRecord(record) || isUnreadableRecord(record);
  }
  return type === 'user' || type === 'assistant' || type === 'result';
}

// ---- What the visible list leaves out ----

export function rebuildClaudeTranscript(visibleList: readonly unknown[], transcript: ClaudeTranscript): unknown[] {
  const absorbed = transcript.absorbedPrompts;
  const visible = visibleList.filter((record) => {
    const isAbsorbed = isObject(record) && absorbed.has(uuidOf(record) ?? '');
    return !isAbsorbed || !isTaskNotification(queuedPromptAsUser(record));
  });
  const rebuilt = new Restoration(visible, transcript).run();
  const tail = incompleteTail(visible, transcript);
  // The prompts in rebuilt are examined only if none lies behind the visible list. The object
  // found is the one in rebuilt, so the mark reaches the returned list.
  const cutOff = tail.length === 0 && cutOffPrompt(rebuilt.filter(isObject));
  if (cutOff) cutOff[INCOMPLETE_TAIL] = true;
  return insertQueuedPrompts([...rebuilt, ...tail], transcript, absorbed);
}

/** The last prompt, when the agent was stopped before it had ended its answer. Such a prompt is listed like any other. */
function cutOffPrompt(records: readonly JsonObject[]): JsonObject | undefined {
  const last = records.findLast(({ type }) => type === 'user' || type === 'assistant');
  if (!last || isEndOfAnswer(last)) return undefined;
  return records.findLast((record) => isVisibleUserPrompt(record) || queuedPromptAsUser(record) !== undefined);
}

/**
 * Goes through the visible list and appends to a single output: first an answer to put back, then
 * the record, then what lies between it and the next visible one. Whatever is put back is noted by
 * uuid and message id, so that it is not restored twice. An instance is good for one run, because
 * a second would append to the same output.
 */
class Restoration {
  readonly #visible: readonly unknown[];
  readonly #transcript: ClaudeTranscript;
  readonly #visibleUuids: ReadonlySet<string>;
  /**
   * Begins with the whole visible list, also with records still to come, so that nothing is put
   * back early that the list shows later anyway.
   */
  readonly #shownUuids: Set<string>;
  readonly #shownMessageIds: Set<string>;
  readonly #output: unknown[] = [];

  constructor(visible: readonly unknown[], transcript: ClaudeTranscript) {
    this.#visible = visible;
    this.#transcript = transcript;
    this.#visibleUuids = uuidsOf(visible);
    this.#shownUuids = new Set(this.#visibleUuids);
    this.#shownMessageIds = new Set(visible.flatMap((record) => (isObject(record) ? (messageIdOf(record) ?? []) : [])));
  }

  run(): unknown[] {
    const ends = this.#rangeEnds();
    for (const [index, record] of this.#visible.entries()) {
      if (isObject(record)) this.#emit(record, index, ends[index]!);
      else this.#output.push(record);
    }
    return this.#output;
  }

  /** For each visible record the place in the transcript where the next one begins. */
  #rangeEnds(): number[] {
    // Read from the right, so that each record gets the position of the next known one and the
    // last gets the length of the transcript. A record without a position passes the value on.
    // With 10 records and the positions 2, unknown, 6 the ends are 6, 6, 10.
    let end = this.#transcript.records.length;
    return this.#visible
      .map((record) => (isObject(record) ? this.#transcript.positionOf(uuidOf(record)) : undefined))
      .reduceRight<number[]>((ends, position) => {
        ends.push(end);
        end = position ?? end;
        return ends;
      }, [])
      .reverse();
  }

  #emit(visible: JsonObject, index: number, end: number): void {
    const position = this.#transcript.positionOf(uuidOf(visible));
    if (position === undefined) {
      this.#output.push(withSnakeCaseKeys(visible));
      return;
    }
    // Stored fields fill in what the visible record lacks, and visible ones win. The spread makes
    // a new object, so a mark set later does not touch what was given.
    const record = withSnakeCaseKeys({ ...this.#transcript.records[position], ...visible });
    const restored = this.#retriedAnswer(record, position) ?? this.#interruptedAnswer(record, index) ?? [];
    for (const member of restored) this.#show(member);
    this.#output.push(record);
    this.#emitTrailing(record, position, end);
  }

  #show(record: JsonObject): void {
    this.#output.push(withSnakeCaseKeys(record));
    const uuid = uuidOf(record);
    const messageId = messageIdOf(record);
    if (uuid) this.#shownUuids.add(uuid);
    if (messageId) this.#shownMessageIds.add(messageId);
  }

  /** Results, durations and local commands lie beside the path that the visible list follows. */
  #emitTrailing(record: JsonObject, position: number, end: number): void {
    const owner = record.type === 'assistant' ? uuidOf(record) : undefined;
    for (let at = position + 1; at < end; at++) {
      const entry = this.#transcript.records[at]!;
      const uuid = uuidOf(entry);
      const isMessage = entry.type === 'user' || entry.type === 'assistant';
      // A message off the visible path begins a branch that is not shown. What follows may belong
      // to that branch, so the search ends here.
      if (isMessage && !(uuid && this.#visibleUuids.has(uuid))) return;
      if (entry.type === 'system' && entry.subtype === 'stop_hook_summary') {
        if (!owner || !this.#followsAnswer(entry, at, owner, position)) continue;
        // The last summary that follows the answer decides, so a later one can take the mark away.
        // The record is in the output already, and the change shows there.
        if (letTurnEnd(entry)) record[STOP_HOOK_COMPLETED] = true;
        else delete record[STOP_HOOK_COMPLETED];
      } else if (!uuid || !this.#shownUuids.has(uuid)) {
        const parent = parentOf(entry);
        const isAttached = !parent || this.#shownUuids.has(parent);
        const belongs =
          entry.type === 'system' && entry.subtype === 'turn_duration'
            ? owner !== undefined && turnDurationOwner(entry, this.#transcript) === owner
            : (entry.type === 'result' || isLocalCommandRecord(entry)) && isAttached;
        // Showing an entry adds its uuid, which lets whole chains through: the output of a local
        // command that hangs from the command is attached once the command has been shown.
        if (belongs) this.#show(entry);
      }
    }
  }

  #followsAnswer(summary: JsonObject, at: number, answerUuid: string, answerPosition: number): boolean {
    // Climbs from the summary to the answer through plain attachments. Each of them must lie
    // before the last one and behind the answer, which also rules out an endless loop. With the
    // answer at 4, attachments at 5 and 6 and the summary at 7, the way is 7, 6, 5, 4.
    let record = summary;
    let position = at;
    while (isMainChain(record)) {
      const parentPosition = this.#transcript.positionOf(parentOf(record));
      const parent = parentPosition === undefined ? undefined : this.#transcript.records[parentPosition];
      if (parentPosition === undefined || !parent) return false;
      if (uuidOf(parent) === answerUuid) return isMainChain(parent);
      if (!isPlainAttachment(parent) || parentPosition <= answerPosition || parentPosition >= position) return false;
      record = parent;
      position = parentPosition;
    }
    return false;
  }

  /** After a failed request the visible list follows the failure, while the answer hangs beside it. */
  #retriedAnswer(failure: JsonObject, position: number): JsonObject[] | undefined {
    // The answer sought has the same parent as the failure and is stored before it, yet bears a
    // later time: a failure at second 5 fits an answer at second 9 that precedes it in the
    // transcript.
    const parent = parentOf(failure);
    const failedAt = timeOfRecord(failure);
    const isFailure = failure.type === 'system' && failure.subtype === 'api_error';
    if (!isFailure || !parent || failedAt === undefined) return undefined;
    for (let at = position - 1; at >= 0; at--) {
      const entry = this.#transcript.records[at]!;
      if (entry.type !== 'assistant' || parentOf(entry) !== parent) continue;
      const chain = responseChain(this.#transcript, at, position);
      // A member without a time is given that of the failure, which is not later, so its chain is
      // refused and the search goes further back.
      if (chain?.every((member) => this.#isNew(member) && (timeOfRecord(member) ?? failedAt) > failedAt)) return chain;
    }
    return undefined;
  }

  /** An answer that was cut off when the process ended, before the session was taken up again. */
  #interruptedAnswer(record: JsonObject, index: number): JsonObject[] | undefined {
    // The same pair can be met at the resume prompt, at the synthetic answer and at the prompt
    // after it. Once the interrupted answer has been shown its members are no longer new, so it
    // does not appear again.
    const { resumePrompt, answer } = this.#resumePairOf(record, index) ?? {};
    if (!resumePrompt || !answer) return undefined;
    const resumeUuid = uuidOf(resumePrompt);
    const prompt = parentOf(resumePrompt);
    const resumedAt = timeOfRecord(resumePrompt);
    const isPair =
      resumeUuid && uuidOf(answer) && parentOf(answer) === resumeUuid && timeOfRecord(answer) === resumedAt;
    if (!isPair || resumedAt === undefined || !prompt || !this.#shownUuids.has(prompt)) return undefined;
    const end = this.#transcript.positionOf(resumeUuid) ?? 0;
    const start = this.#transcript.positionOf(prompt) ?? end;
    const isEarlier = (member: JsonObject): boolean => (timeOfRecord(member) ?? resumedAt) < resumedAt;
    const candidates: JsonObject[][] = [];
    for (let at = end - 1; at > start; at--) {
      const entry = this.#transcript.records[at]!;
      if (entry.type !== 'assistant' || parentOf(entry) !== prompt) continue;
      const chain = responseChain(this.#transcript, at, end, isEarlier, true);
      if (chain?.every((member) => this.#isNew(member))) candidates.push(chain);
    }
    // With two candidates nothing tells which one was cut off, so none is shown.
    return candidates.length === 1 ? candidates[0] : undefined;
  }

  #resumePairOf(record: JsonObject, index: number): { resumePrompt?: JsonObject; answer?: JsonObject } | undefined {
    // At a resume prompt the answer is the next visible record, completed from the transcript. At
    // a user record that is not meta it is the parent. Otherwise the record itself is tried as the
    // answer, and its parent must be the resume prompt.
    if (isResumePrompt(record)) {
      const next = this.#visible[index + 1];
      const answer = isObject(next) ? { ...this.#transcript.find(uuidOf(next)), ...next } : undefined;
      return answer && isSyntheticAnswer(answer) ? { resumePrompt: record, answer } : undefined;
    }
    const isPrompt = record.type === 'user' && record.isMeta !== true;
    const answer = isPrompt ? this.#transcript.parentOf(record) : record;
    if (!answer || !isSyntheticAnswer(answer)) return undefined;
    const resumePrompt = this.#transcript.parentOf(answer);
    return resumePrompt && isResumePrompt(resumePrompt) ? { resumePrompt, answer } : undefined;
  }

  #isNew(record: JsonObject): boolean {
    // A record with neither id could not be recognised again and does not count as new. With both
    // ids, both must be unknown, so a further part of a message that is already shown is refused.
    const uuid = uuidOf(record);
    const messageId = messageIdOf(record);
    if (!uuid && !messageId) return false;
    return !(uuid && this.#shownUuids.has(uuid)) && !(messageId && this.#shownMessageIds.has(messageId));
  }
}

/**
 * Missing fields count against it: preventedContinuation must be stored as false, and both lists
 * must be there and be empty.
 */
const letTurnEnd = ({ preventedContinuation, hookErrors, hookAdditionalContext, stopReason }: JsonObject): boolean =>
  preventedContinuation === false &&
  [hookErrors, hookAdditionalContext].every((list) => Array.isArray(list) && list.length === 0) &&
  !wordsIn(stopReason);

/** The answer that begins at `start`, with its tool calls, if it is one answer and not several beside each other. */
function responseChain(
  transcript: ClaudeTranscript,
  start: number,
  end: number,
  accepts: (record: JsonObject) => boolean = () => true,
  isSingle = false,
): JsonObject[] | undefined {
  const first = transcript.records[start]!;
  const firstUuid = uuidOf(first);
  if (!firstUuid || !isContentMessage(first) || !accepts(first)) return undefined;
  const members = new Map([[firstUuid, first]]);
  const answered = new Set<string>();
  const continued = new Set<string>();
  // One pass is enough as long as parents are stored before their children, since a record joins
  // only if its parent is a member already.
  for (const record of transcript.records.slice(start + 1, end)) {
    const uuid = uuidOf(record);
    const parent = parentOf(record);
    if (!uuid || !parent || !members.has(parent) || !continuesResponse(record)) continue;
    const isAnswer = record.type === 'assistant';
    // Two assistant records with the same parent are rival answers and make the whole chain void.
    // So does a member that accepts refuses.
    if (!accepts(record) || (isAnswer && answered.has(parent))) return undefined;
    if (isAnswer) answered.add(parent);
    if (isAnswer || isToolResultMessage(record)) continued.add(parent);
    members.set(uuid, record);
  }
  // The chain must end in words. With text a, call b, its result r and text c in a row, only c is
  // not continued, which makes one answer. Without c there is none, and the chain is refused.
  const answers = [...members].filter(([uuid, record]) => isTextMessage(record) && !continued.has(uuid));
  if (answers.length === 0 || (isSingle && answers.length > 1)) return undefined;
  // Attachments were needed as links from parent to child, but are not shown.
  return [...members.values()].filter(({ type }) => type !== 'attachment');
}

const continuesResponse = (record: JsonObject): boolean =>
  isContentMessage(record) ||
  isToolResultMessage(record) ||
  record.type === 'attachment' ||
  record.type === 'result' ||
  isLocalCommandRecord(record);

/** A prompt behind the last visible record, with what was attached to it. */
function incompleteTail(visible: readonly unknown[], { records }: ClaudeTranscript): JsonObject[] {
  const uuids = uuidsOf(visible);
  const isAnswer = ({ type }: JsonObject): boolean => type === 'assistant' || type === 'result';
  const rest = records.slice(records.findLastIndex((record) => uuids.has(uuidOf(record) ?? '')) + 1);
  // The first answer or prompt behind the visible list decides. If it is an answer, or if there is
  // neither, the tail is empty.
  const start = rest.findIndex((record) => isAnswer(record) || isVisibleUserPrompt(record));
  const prompt = rest[start];
  if (!prompt || isAnswer(prompt) || !uuidOf(prompt)) return [];
  const following = rest.slice(start + 1);
  const end = following.findIndex((record) => isAnswer(record) || isVisibleUserPrompt(record));
  const attached = (end < 0 ? following : following.slice(0, end)).filter(
    (record) => record.type === 'attachment' && parentOf(record) === uuidOf(prompt),
  );
  return [{ ...withSnakeCaseKeys(prompt), [INCOMPLETE_TAIL]: true }, ...attached.map(withSnakeCaseKeys)];
}

// ---- Queued prompts ----

/** Puts every prompt that had to wait in front of the answer to it. */
function insertQueuedPrompts(
  list: readonly unknown[],
  lookup: ClaudeTranscript,
  absorbed: ReadonlySet<string>,
  withAbsorbedNotifications = false,
): unknown[] {
  const listed = uuidsOf(list);
  // Several answers can lead back to the same prompt. It is placed before the first of them and
  // not examined again.
  const considered = new Set<string>();
  return list.flatMap((record) => {
    if (!isObject(record) || record.type !== 'assistant' || record.isSidechain === true) return [record];
    const prompt = queuedPromptOf(record, listed, lookup);
    const uuid = prompt && uuidOf(prompt);
    if (!prompt || !uuid || considered.has(uuid)) return [record];
    considered.add(uuid);
    const isHidden = absorbed.has(uuid) && !(withAbsorbedNotifications && isTaskNotification(prompt));
    return isHidden ? [record] : [withSnakeCaseKeys(prompt), record];
  });
}

function queuedPromptOf(
  answer: JsonObject,
  listed: ReadonlySet<string>,
  lookup: ClaudeTranscript,
): JsonObject | undefined {
  // Climbs from parent to parent and stops at a record that is listed, because what lies beyond it
  // belongs to an earlier part of the list. The set ends the climb if the parents form a cycle.
  const met = new Set<string>();
  let uuid = parentOf(lookup.find(uuidOf(answer)) ?? {});
  while (uuid && !listed.has(uuid) && !met.has(uuid)) {
    met.add(uuid);
    const record = lookup.find(uuid);
    const prompt = record && queuedPromptAsUser(record);
    if (prompt) return prompt;
    uuid = record && parentOf(record);
  }
  return undefined;
}

/** For the view of tasks: also the ends of those that were told within a running turn. */
export function buildActivityMessages(presentation: readonly unknown[], transcript: ClaudeTranscript): unknown[] {
  // Joins three sources in this order, not by time: the messages with their queued prompts, the
  // ends that were absorbed by a running turn, and the ends noted in the queue.
  const absorbed = transcript.absorbedPrompts;
  const messages = insertQueuedPrompts(presentation, transcript, absorbed, true);
  const listed = uuidsOf(messages);
  const ends = transcript.records.flatMap((record) => {
    const uuid = uuidOf(record);
    if (!uuid || !absorbed.has(uuid) || listed.has(uuid)) return [];
    const prompt = queuedPromptAsUser(record);
    const text = objectIn(prompt?.message).content;
    return prompt && isTaskNotification(prompt) && isTerminalTaskNotification(text) ? [withSnakeCaseKeys(prompt)] : [];
  });
  const noted = transcript.records.filter(isNotedEnd).map(asNotification);
  // An agent at work reads of an end long after it; one that was killed before is told that the task was cut off.
  const firstEnds = new Map(noted.toReversed().map((end) => [toolUseIdIn(end), end]));
  // Notifications without a tool use id share the key undefined. Left in, it would give one of
  // them the words of another.
  firstEnds.delete(undefined);
  // The fields of the earliest noted end win over those of the message, while the rest of it, such
  // as its uuid, stays.
  const told = [...messages, ...ends].map((message) => {
    const first = isTaskNotification(objectIn(message)) && firstEnds.get(toolUseIdIn(objectIn(message)));
    return first ? { ...objectIn(message), ...first } : message;
  });
  return [...told, ...noted];
}

/** Nobody may have read it: the user has stopped a task and has said nothing more. */
const isNotedEnd = ({ type, operation, content }: JsonObject): boolean =>
  type === 'queue-operation' && operation === 'enqueue' && isTerminalTaskNotification(content);

const toolUseIdIn = ({ message }: JsonObject): string | undefined =>
  parseTaskNotification(String(objectIn(message).content))?.toolUseId;

const asNotification = ({ content, timestamp }: JsonObject): JsonObject => ({
  type: 'user',
  timestamp,
  origin: { kind: 'task-notification' },
  message: { role: 'user', content },
});
