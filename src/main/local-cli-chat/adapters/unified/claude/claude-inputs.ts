/** The runtime inputs that a session of Claude Code gives rise to. */
import type { TurnOrigin, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import type { ClaudeNativeOrigin } from '../../claude/claude-events.ts';
import { vendorUnavailableError } from '../errors.ts';
import { present } from '../../native-values.ts';
import { publishableItem } from '../publishable-item.ts';
import type { ConvertedInput, TurnEvidence } from '../runtime-inputs.ts';

/**
 * Items are not passed in here: the turn opens with an empty list, and they follow through
 * itemStarted and itemCompleted. Without a start time the field is left out, not set to undefined.
 */
export const turnStarted = (
  { turnId, origin }: { turnId: string; origin: TurnOrigin },
  startedAt?: string,
): ConvertedInput => ({
  type: 'turn.started',
  turn: { turnId, status: 'running', itemsView: 'full', items: [], origin, ...(startedAt && { startedAt }) },
});

/** Nothing when there is nothing to tell. */
export function turnEvidence({ turnId, origin, ...facts }: TurnEvidence): ConvertedInput[] {
  // An origin of 'unknown_native' tells nothing, so it becomes undefined first. If it is the sole
  // fact, no key is left and the result is an empty list.
  const known = present({ ...facts, origin: origin === 'unknown_native' ? undefined : origin });
  return Object.keys(known).length > 0 ? [{ type: 'turn.evidence', turnId, ...known }] : [];
}

/**
 * The turn id is read from the item itself, so the event and its item cannot name different turns.
 */
export const itemStarted = (item: UnifiedContentItem): ConvertedInput => ({
  type: 'item.started',
  turnId: item.turnId,
  item: publishableItem(item),
});

export const itemCompleted = (item: UnifiedContentItem): ConvertedInput => ({
  type: 'item.completed',
  turnId: item.turnId,
  item: publishableItem(item),
});

/** The stream of Claude Code makes no sense here. Ends the turn, if one is named. */
export const streamContradiction = (what: string, turnId?: string): ConvertedInput => ({
  type: 'runtime.error',
  ...(turnId && { turnId }),
  error: vendorUnavailableError(`Claude ${what}`),
});

export const scheduledOrigin: ClaudeNativeOrigin = { kind: 'task-notification', subkind: 'scheduled-trigger' };

/**
 * The Record type makes this table complete: a kind added to ClaudeNativeOrigin does not compile
 * until it has an entry here.
 */
const originOfKind: Readonly<Record<ClaudeNativeOrigin['kind'], TurnOrigin>> = {
  human: 'human',
  channel: 'channel',
  peer: 'peer',
  coordinator: 'coordinator',
  'auto-continuation': 'auto_continuation',
  'task-notification': 'task_notification',
  unknown: 'unknown_native',
};

export function claudeTurnOrigin(origin: ClaudeNativeOrigin | undefined): TurnOrigin {
  // A schedule arrives as a 'task-notification' too, so the subkind has to be looked at before the
  // table, which would answer 'task_notification'.
  const isSchedule = origin?.kind === 'task-notification' && origin.subkind === 'scheduled-trigger';
  // No origin at all counts as 'unknown' and gives 'unknown_native', which turnEvidence then
  // drops.
  return isSchedule ? 'scheduled' : originOfKind[origin?.kind ?? 'unknown'];
}
