/*
 * Folds the stored messages of one Claude session, in order, into unified turns.
 * `buildClaudeHistoryTurns` hands each message with its successor to `ClaudeHistory.add`, which
 * lets it open a turn, join the open one, close it or go unshown. At most one turn is open at a
 * time, and it reaches the list only when it is closed, so `finish` has to come after the last
 * message. Besides the open turn, a manual compaction that waits for its command, the seen
 * `/model` commands and the skipping flag are carried from message to message.
 */
import { errorResult } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, objectIn, wordsIn } from '../../../kit/json.ts';
import type { ClaudeSessionActivityProjector } from '../../activity/claude-session-activity-projector.ts';
import { classifyClaudeEvent } from '../../adapters/claude/claude-events.ts';
import {
  parseLocalCommandOutput,
  parseLocalSlashCommand,
} from '../../adapters/unified/claude/claude-local-commands.ts';
import { type ItemResolvers, toolResultText } from '../../adapters/unified/content-items.ts';
import { compactionOf } from '../../adapters/unified/context-usage.ts';
import { isInterruptMarkerText, timeIn } from '../../adapters/native-values.ts';
import { createPace } from '../pacing.ts';
import type { SessionIndexEntry } from '../session-entry.ts';
import { durationAssistantUuid } from './claude-history-timing.ts';
import { isToolResultMessage, isUnreadableRecord, parentOf, uuidOf } from './claude-transcript.ts';
import {
  attachedToCommand,
  classifyClaudeUserPrompt,
  claudeCommandText,
  claudeUserParts,
  continuationSummaryPrefix,
  historyTurnOrigin,
  isCronCancelPrompt,
  isTaskNotificationPrompt,
  isTyped,
  messageOf,
  onlyTextOf,
  parseCommandTags,
  type SkillNames,
} from './claude-user-prompts.ts';
import { isSubagentRecord, StoredClaudeTurn, type TurnOpening } from './stored-claude-turn.ts';

/**
 * The skill name resolver is left out of what callers pass, because `#begin` makes it from
 * `skillNames`.
 */
export interface ClaudeHistoryOptions extends Omit<ItemResolvers, 'resolveClaudeSkillDisplayName'> {
  skillNames?: SkillNames;
  /** Sees every message, and knows the runs of scheduled tasks. */
  activityProjector?: ClaudeSessionActivityProjector;
}

export interface ClaudeHistoryTurns {
  turns: UnifiedTurn[];
  /** By turn the record with its final answer, up to which a fork copies the session. */
  forkBoundaries: Map<string, string>;
}

/** The turns of a stored session. Lets the host do other things in between. */
export async function buildClaudeHistoryTurns(
  entry: Pick<SessionIndexEntry, 'session' | 'workingDirectory'>,
  itemsView: UnifiedTurn['itemsView'],
  messages: readonly unknown[],
  options: ClaudeHistoryOptions = {},
): Promise<ClaudeHistoryTurns> {
  const history = new ClaudeHistory(entry, itemsView, options);
  const pace = createPace();
  for (const [position, message] of messages.entries()) {
    // The successor goes along because a system record counts as a compaction here only when the
    // continuation summary comes next. For the last message it is undefined, which
    // `isContinuation` takes as a no.
    history.add(message, position, messages[position + 1]);
    await pace();
  }
  return history.finish();
}

class ClaudeHistory implements ClaudeHistoryTurns {
  readonly turns: UnifiedTurn[] = [];
  readonly forkBoundaries = new Map<string, string>();
  readonly #entry: Pick<SessionIndexEntry, 'session' | 'workingDirectory'>;
  readonly #itemsView: UnifiedTurn['itemsView'];
  readonly #options: ClaudeHistoryOptions;
  /**
   * The uuids of `/model` commands. Their output names the command as its parent, and
   * `#addCommand` swallows it by that link.
   */
  readonly #modelSwitches = new Set<string>();
  #turn: StoredClaudeTurn | undefined;
  /**
   * Counts the turns begun, also those that are never listed, so that ids made from it do not
   * repeat: the third turn of session `s`, if its record has no uuid, becomes `s:turn:3`.
   */
  #opened = 0;
  /** Claude Code stores a compaction before the command that has asked for it. */
  #requestedCompaction: JsonObject | undefined;
  /** Within a turn that the host has started for itself. */
  #isSkipping = false;

  constructor(
    entry: Pick<SessionIndexEntry, 'session' | 'workingDirectory'>,
    itemsView: UnifiedTurn['itemsView'],
    options: ClaudeHistoryOptions,
  ) {
    this.#entry = entry;
    this.#itemsView = itemsView;
    this.#options = options;
  }

  /**
   * Closes the last turn as one that nobody has followed up, then hands out the object itself,
   * whose two public fields are the result.
   */
  finish(): ClaudeHistoryTurns {
    this.#close();
    return this;
  }

  add(value: unknown, position: number, next: unknown): void {
    // Even a value that is no object leaves a visible item. The empty record has no uuid, so the
    // item id is made of the turn's id and the position.
    if (!isObject(value)) return this.#addUnsupported({}, `invalid:${position}`, 'claude:invalid_message');
    if (isUnreadableRecord(value)) return this.#addGap(value);
    const { activityProjector: projector } = this.#options;
    const event = classifyClaudeEvent(value);
    // Asked before the replay below, so the answer rests on what the projector has learned from
    // earlier messages.
    const isScheduled = event.type === 'user' && (projector?.isScheduledTrigger(event, value) ?? false);
    // Stands before the returns that follow, so the projector also learns of messages that are
    // skipped or never shown.
    projector?.replay(event, value);

    const isPrompt = value.type === 'user' && !isToolResultMessage(value);
    const isOwnPrompt = isPrompt && !isSubagentRecord(value);
    // The prompt that cancels a scheduled task ends the open turn and is dropped itself, along
    // with what follows up to the next result or own prompt.
    if (isOwnPrompt && isCronCancelPrompt(value)) {
      this.#close();
      this.#isSkipping = true;
      return;
    }
    if (this.#isSkipping) {
      // A result ends the skipping but is still dropped, whereas a prompt of the main conversation
      // ends it and is then handled like any other. A subagent's prompt does neither.
      this.#isSkipping = value.type !== 'result' && !isOwnPrompt;
      if (!isOwnPrompt) return;
    }
    // Of a subagent's records, answers and tool results go on to the turn. The rest, such as the
    // errand it was given, become unsupported items, so that they are not taken for prompts of the
    // user.
    if (isSubagentRecord(value) && value.type !== 'assistant' && !isToolResultMessage(value)) {
      return this.#addUnsupported(
        value,
        `sidechain:${position}`,
        `claude:sidechain:${wordsIn(value.type) ?? 'unknown'}`,
      );
    }
    // Only a marker that was not typed counts, so a user who writes the same words still gets a
    // turn. Without an open turn there is nothing to cancel, and the marker is dropped.
    const isInterrupt = isOwnPrompt && !isTyped(value) && isInterruptMarkerText(onlyTextOf(value) ?? '');
    if (isInterrupt) return this.#turn?.cancel(value);
    // Has to come before the prompts, since a command or its output can also be stored as a user
    // record and would otherwise open a turn as a prompt.
    if (this.#addCommand(value, position, isPrompt)) return;
    if (isPrompt) return this.#addPrompt(value, isScheduled);
    // A manual compaction is held back for the next turn that begins with a prompt, any other goes
    // into the open turn at once. Without a summary after it the record falls through to
    // `#addOther`, which still knows a compaction by its kind.
    if (value.type === 'system' && isContinuation(next)) {
      if (compactionOf(value).metadata.trigger === 'manual') this.#requestedCompaction = value;
      else this.#addCompaction(value, `compact:${position}`);
      return;
    }

    const isOfMainAgent = value.type === 'assistant' && !isSubagentRecord(value);
    // A sealed turn takes no further result or answer of the main agent, so it is closed and
    // `#open` below begins another. Tool results and records of subagents may still join it.
    if (this.#turn?.isSealed && (event.type === 'result' || isOfMainAgent)) this.#close();
    if (value.type === 'system' && value.subtype === 'turn_duration') {
      // The duration counts only if the open turn holds the answer it was measured for. Otherwise
      // it is ignored, and it never opens a turn.
      if (this.#turn?.holdsAnswer(durationAssistantUuid(value))) this.#turn.setDuration(value.durationMs);
      return;
    }
    if (event.type === 'result') this.#open(value).addResult(event);
    else if (event.type === 'tool_result') for (const result of event.results) this.#open(value).addToolResult(result);
    else if (event.type === 'assistant' && isObject(value.message))
      this.#open(value).addAssistant(value, value.message, position);
    else this.#addOther(value, position);
  }

  // ---- Turns ----

  /** The turn that the record belongs to: the open one, or a new one that nobody has asked for. */
  #open(record: JsonObject, origin: TurnOpening['origin'] = 'unknown_native'): StoredClaudeTurn {
    // The origin matters only if a turn is begun here. One that is already open keeps its own.
    return (this.#turn ??= this.#begin(record, { origin }));
  }

  #begin(record: JsonObject, opening: Omit<TurnOpening, 'turnId'>): StoredClaudeTurn {
    // These two are taken out of the options because the turn gets them as lookups, by skill id
    // and by task id. Without a projector the second stays undefined.
    const { skillNames, activityProjector, ...resolvers } = this.#options;
    const { session, workingDirectory } = this.#entry;
    this.#opened++;
    const turnId = uuidOf(record) ?? `${session.nativeSessionId}:turn:${this.#opened}`;
    return new StoredClaudeTurn(
      record,
      { turnId, ...opening },
      {
        ...resolvers,
        resolveClaudeSkillDisplayName: (id) => skillNames?.get(id),
        workingDirectory,
        itemsView: this.#itemsView,
        activityIdOfTask: activityProjector && ((taskId) => activityProjector.activityIdOfTask(taskId)),
      },
    );
  }

  #beginWithPrompt(record: JsonObject, origin: TurnOpening['origin']): void {
    const { skillNames } = this.#options;
    const commandText = claudeCommandText(record, skillNames);
    const open = this.#turn;
    // A command stored twice in a row, with no response in between, is shown once: the earlier
    // turn is discarded without being listed. A record without command text is never taken for a
    // repetition.
    const isRepeated =
      open?.hadNoResponse && commandText && open.commandText === commandText && open.hasOnlyUserMessages;
    if (isRepeated) this.#turn = undefined;
    else this.#close(true);
    const turn = this.#begin(record, { origin, commandText });
    const itemId = uuidOf(record) ?? `${turn.turnId}:user`;
    const parts = claudeUserParts(record, itemId, this.#options, skillNames);
    const completedAt = timeIn(record.timestamp);
    turn.add({ itemId, turnId: turn.turnId, status: 'completed', type: 'user_message', parts, completedAt });
    this.#turn = turn;
    // `#addCompaction` writes to the open turn, so the new one must be set by now, and the
    // compaction lands right after the command. It is cleared afterwards, or the next prompt would
    // show it again.
    if (this.#requestedCompaction) this.#addCompaction(this.#requestedCompaction, 'compact');
    this.#requestedCompaction = undefined;
  }

  /** `isFollowed`: the user has gone on from here, so the answer was one. */
  #close(isFollowed = false): void {
    // With no turn open this does nothing, so callers need not check first.
    if (!this.#turn) return;
    const turn = this.#turn.finish();
    // Turns without a boundary are simply absent from the map.
    const boundary = this.#turn.forkBoundaryOf(turn, isFollowed);
    if (boundary) this.forkBoundaries.set(turn.turnId, boundary);
    // A resumed agent notes the tasks that ended with its last process, and says nothing about them.
    if (turn.origin !== 'task_notification' || turn.items.length > 0 || turn.error) this.turns.push(turn);
    this.#turn = undefined;
  }

  // ---- Prompts ----

  #addPrompt(record: JsonObject, isScheduled: boolean): void {
    // What the projector recognized as a scheduled run is not classified again, and so opens a
    // turn of its own below.
    const kind = isScheduled ? 'scheduled' : classifyClaudeUserPrompt(record);
    if (kind === 'ignored_control') return this.#addAttachmentsOfCommand(record);
    if (kind === 'visible_prompt') return this.#beginWithPrompt(record, historyTurnOrigin(record, 'human'));
    // The agent was told something while it worked on the turn.
    if (kind === 'hidden_trigger' && this.#turn?.awaitsAnswer) return;
    // Unlike `#beginWithPrompt` this adds no user message, so the turn shows only its origin and
    // what the agent does next. It also closes the former turn without `isFollowed`, as it was no
    // user who went on.
    this.#close();
    const isNotification = isTaskNotificationPrompt(messageOf(record).content);
    const otherwise = isNotification ? 'task_notification' : 'unknown_native';
    this.#turn = this.#begin(record, { origin: historyTurnOrigin(record, otherwise) });
  }

  #addAttachmentsOfCommand(record: JsonObject): void {
    // Control records are of interest only right behind a command, whose files and pictures are
    // stored in them.
    if (!this.#turn?.commandText) return;
    const message = { content: attachedToCommand(record) };
    const parts = claudeUserParts({ message }, uuidOf(record) ?? `${this.#turn.turnId}:attached`, this.#options);
    this.#turn.addToMessage(parts);
  }

  /** Commands that Claude Code carries out itself, and what they say. */
  #addCommand(record: JsonObject, position: number, isPrompt: boolean): boolean {
    const isLocal = record.type === 'system' && record.subtype === 'local_command';
    if (!isLocal && !isPrompt) return false;
    const text = onlyTextOf(record) ?? '';
    const uuid = uuidOf(record);
    const command = parseCommandTags(text);
    // Matches `/model` alone or with an argument, but not a longer name such as `/models`.
    const isModelSwitch = /^\/model(?: |$)/.test(command ?? '');
    if (isModelSwitch) {
      this.#close();
      if (uuid) this.#modelSwitches.add(uuid);
      return true;
    }
    if (isLocal && (command ?? parseLocalSlashCommand(text))) {
      this.#beginWithPrompt(record, 'local_command');
      return true;
    }
    const { content } = messageOf(record);
    const output = isText(content) ? parseLocalCommandOutput(content) : undefined;
    if (!output) return false;
    // The empty string for a record without parent finds nothing, as only non-empty uuids are put
    // into the set.
    if (this.#modelSwitches.has(parentOf(record) ?? '')) return true;
    // Output in a user record is believed only while a command's turn is open. Returning false
    // leaves the record to the rest of `add`.
    if (!output.text || !(isLocal || this.#turn?.commandText)) return false;
    const turn = this.#open(record, 'local_command');
    turn.addCommandOutput(record, uuid ?? `${turn.turnId}:local-command:${position}`, output.text);
    return true;
  }

  // ---- Everything else ----

  #addOther(record: JsonObject, position: number): void {
    const message = objectIn(record.message);
    // The most specific name wins: the subtype of the record, then that of its message, then the
    // plain type.
    const kind = [record.subtype, message.subtype, record.type].map(wordsIn).find(Boolean) ?? 'unknown';
    if (kind.includes('compact')) this.#addCompaction(record, `native:${position}`, toolResultText(message.content));
    else this.#addUnsupported(record, `native:${position}`, `claude:${kind}`);
  }

  #addCompaction(record: JsonObject, place: string, summary = ''): void {
    const { turnId, itemId } = this.#placeOf(record, place);
    const item = { itemId, turnId, status: 'completed', type: 'context_compaction' } as const;
    // An empty summary is left out of the item rather than stored as an empty text.
    this.#turn?.add({ ...item, ...(summary && { summary }) });
  }

  #addGap(record: JsonObject): void {
    const { error } = errorResult('history_record_unreadable');
    const place = this.#placeOf(record, 'gap');
    this.#turn?.add({ ...place, status: 'completed', actor: 'runtime', type: 'error', error });
  }

  #addUnsupported(record: JsonObject, place: string, nativeType: string): void {
    const { turnId, itemId } = this.#placeOf(record, place);
    this.#turn?.add({ itemId, turnId, status: 'completed', type: 'unsupported', nativeType });
  }

  /**
   * Opens a turn if there is none, so the callers' `?.` on the turn always finds one. `place` sets
   * apart the items of records that have no uuid.
   */
  #placeOf(record: JsonObject, place: string): { turnId: string; itemId: string } {
    const { turnId } = this.#open(record);
    return { turnId, itemId: uuidOf(record) ?? `${turnId}:${place}` };
  }
}

function isContinuation(record: unknown): boolean {
  const { content } = isObject(record) && record.type === 'user' ? messageOf(record) : {};
  return isText(content) && content.startsWith(continuationSummaryPrefix);
}
