/** Which versions of a turn are the same turn, and which of them tells more. */
import type { RouteEvidence, TurnOrigin, UnifiedError, UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { isEqual } from '../plain-values.ts';
import {
  hasExtraFileItem,
  hasExtraStructuredContent,
  isCoveredBy,
  isMainMessage,
  mainAssistantText,
  resourcesOf,
  sameUserText,
  sharesMainMessage,
  userMessagesOf,
} from './turn-content.ts';

/** Between which turns a turn stood when it was seen. */
export interface TerminalTurnAnchor {
  readonly afterTurnId?: string;
  readonly beforeTurnId?: string;
  readonly afterMainAssistantText?: string;
  readonly beforeMainAssistantText?: string;
}
export type TurnAnchors = Readonly<Record<string, TerminalTurnAnchor | undefined>>;

const MATCH_WINDOW_MS = 300_000;
const RETRY_WINDOW_MS = 5000;
const DURATION_TOLERANCE_MS = 1000;

// ---- Which version tells more ----

/** The model of a turn is certain when both versions name it. */
export function confirmedRouteEvidence(a: UnifiedTurn, b: UnifiedTurn): RouteEvidence | undefined {
  const { actualModel, turnRouteEvidence: evidence } = a;
  const isConfirmed = actualModel !== undefined && actualModel === b.actualModel;
  return isConfirmed && evidence?.canonicalModelId === actualModel ? evidence : undefined;
}

/** Whether `a` holds anything that `b` lacks. */
export function isRicherTurnVersion(a: UnifiedTurn, b: UnifiedTurn | undefined): boolean {
  if (!b) return true;
  if (a.status === 'failed' && b.status === 'completed') return false;
  if (a.status !== b.status) return !isUnfinished(a);
  if (isPeerEcho(a, b)) return false;
  return (
    confirmedRouteEvidence(a, b) !== undefined ||
    hasOther(a.usage, b.usage) ||
    hasOtherError(a.error, b.error) ||
    hasOtherTimes(a, b) ||
    (a.fileDiffStats !== undefined && a.fileDiffStats.length > 0 && !isEqual(a.fileDiffStats, b.fileDiffStats)) ||
    hasExtraFileItem(a, b) ||
    hasExtraStructuredContent(a, b) ||
    attachmentCount(a) > attachmentCount(b) ||
    !isCoveredBy(a, b, 'reasoning') ||
    !isCoveredBy(a, b, 'assistant_message')
  );
}

/** Some member that `a` has differs. */
const hasOther = (a: object | undefined, b: object | undefined): boolean =>
  a !== undefined &&
  (b === undefined ||
    Object.entries(a).some(
      ([key, value]) => value !== undefined && !isEqual(value, (b as Record<string, unknown>)[key]),
    ));

function hasOtherError(a: UnifiedError | undefined, b: UnifiedError | undefined): boolean {
  if (!a || !b) return a !== undefined;
  const { category, code, retryable, details, availableCreditsAtFailure, context } = a;
  return hasOther({ category, code, retryable, details, availableCreditsAtFailure }, b) || hasOther(context, b.context);
}

function hasOtherTimes(a: UnifiedTurn, b: UnifiedTurn): boolean {
  const isAdded = (['startedAt', 'completedAt', 'durationMs'] as const).some(
    (member) => a[member] !== undefined && b[member] === undefined,
  );
  const isFar = (['startedAt', 'completedAt'] as const).some(
    (member) => distance(timeOf(a[member]), timeOf(b[member])) > MATCH_WINDOW_MS,
  );
  return isAdded || isFar || distance(a.durationMs, b.durationMs) > DURATION_TOLERANCE_MS;
}

const attachmentCount = (turn: UnifiedTurn): number => resourcesOf(userMessagesOf(turn)).length;

// ---- The same turn under another id ----

/** The agent's store may tell of a turn under another id while it runs. */
export const isKnownAs = (seen: UnifiedTurn, stored: UnifiedTurn): boolean =>
  sharesMainMessage(seen, stored) || answersSameMessage(seen, stored);

/** The same text at the same time; one that had ended before the other began is another turn. */
function answersSameMessage(a: UnifiedTurn, b: UnifiedTurn): boolean {
  const [message] = userMessagesOf(a);
  const isOneTime = distance(timeOf(a.startedAt), timeOf(b.startedAt), Infinity) <= RETRY_WINDOW_MS;
  return message !== undefined && isOneTime && !areApart(a, b) && sameUserText(message, userMessagesOf(b)[0]);
}

/** Its end was not seen, so its status says nothing. */
const isUnfinished = ({ status }: UnifiedTurn): boolean => status === 'running';

const haveSameStatus = (a: UnifiedTurn, b: UnifiedTurn): boolean => a.status === b.status || isUnfinished(a);

export const isUserOrigin = (origin: TurnOrigin | undefined): boolean =>
  origin === 'human' || origin === 'local_command';

function haveCompatibleOrigins({ origin: a }: UnifiedTurn, { origin: b }: UnifiedTurn): boolean {
  if (a === undefined || b === undefined || a === b) return true;
  const pair = new Set([a, b]);
  return pair.has('unknown_native') && pair.has('task_notification');
}

/** The agent speaks because something has ended, not because the user has asked. */
const isNotificationReply = (turn: UnifiedTurn): boolean =>
  (turn.origin === 'task_notification' || turn.origin === 'unknown_native') &&
  userMessagesOf(turn).length === 0 &&
  turn.items.some(({ type }) => type === 'assistant_message');

const areComparable = (a: UnifiedTurn, b: UnifiedTurn): boolean =>
  haveSameStatus(a, b) && haveCompatibleOrigins(a, b) && areWithinWindow(a, b) && !areApart(a, b);

export function isPeerEcho(a: UnifiedTurn, b: UnifiedTurn): boolean {
  const isEchoed = a.origin === 'peer' && b.origin === 'human' && !isUnfinished(a) && a.status === b.status;
  return isEchoed && userMessagesOf(b).length > 0 && areWithinWindow(a, b) && sharesMainMessage(a, b);
}

/** A failed attempt and the one that followed it at once. */
export function isRetriedSuccess(a: UnifiedTurn, b: UnifiedTurn, agree = true): boolean {
  if (a.status !== 'failed' || b.status !== 'completed') return false;
  if (a.turnId === b.turnId) return true;
  const areOfUser = isUserOrigin(a.origin) && isUserOrigin(b.origin) && haveCompatibleOrigins(a, b);
  if (!areOfUser || !agree || !(distance(timeOf(a.startedAt), timeOf(b.startedAt), Infinity) <= RETRY_WINDOW_MS)) {
    return false;
  }
  const isAnswered = b.items.some((item) => isMainMessage(item) && item.stage === 'final' && item.parts.some(isSpoken));
  return isAnswered && sameUserText(userMessagesOf(a)[0], userMessagesOf(b)[0]);
}

export const isSpoken = (part: { type: string; text?: string }): boolean =>
  part.type !== 'text' || part.text?.trim() !== '';

/** An agent's store may tell of attachments in other words. */
function mayAnswerSameMessage(a: UnifiedTurn, b: UnifiedTurn): boolean {
  const [message, other] = [userMessagesOf(a)[0], userMessagesOf(b)[0]];
  return !message || attachmentCount(a) > 0 || sameUserText(message, other);
}

/** Whether all words of `b` stand in `a` as well. */
export const tellsAllOf = (a: UnifiedTurn, b: UnifiedTurn): boolean =>
  userMessagesOf(b).length <= userMessagesOf(a).length &&
  isCoveredBy(b, a, 'reasoning') &&
  isCoveredBy(b, a, 'assistant_message');

/** The other turn tells all that this one tells. */
export const isLiveLooseMatch = (live: UnifiedTurn, turn: UnifiedTurn): boolean =>
  areComparable(live, turn) &&
  mayAnswerSameMessage(live, turn) &&
  tellsAllOf(turn, live) &&
  !hasExtraStructuredContent(live, turn);

/** The stored version of a turn that was seen live. Of several tests the strongest that any turn passes decides. */
export function findMatchingHistoryTurn(
  seen: UnifiedTurn,
  historyTurns: readonly UnifiedTurn[],
  anchor?: TerminalTurnAnchor,
  claimed: ReadonlySet<string> = new Set(),
): UnifiedTurn | undefined {
  const agrees = (place: number): boolean => doAnchorsAgree(historyTurns, place, anchor);
  const isAlike = (turn: UnifiedTurn): boolean =>
    isLiveLooseMatch(seen, turn) && attachmentCount(seen) <= attachmentCount(turn) && !hasExtraFileItem(seen, turn);
  const tests: ((turn: UnifiedTurn, place: number) => boolean)[] = [
    (turn) => turn.turnId === seen.turnId,
    (turn, place) => isRetriedSuccess(seen, turn, agrees(place)),
    (turn) => areComparable(seen, turn) && isKnownAs(seen, turn),
    (turn) => isKnownAs(seen, turn),
    (turn, place) => isAlike(turn) && agrees(place),
  ];
  for (const isMatch of tests) {
    const match = historyTurns.find((turn, place) => !claimed.has(turn.turnId) && isMatch(turn, place));
    if (match) return match;
  }
  return undefined;
}

/** Whether the turn at `place` stands between the neighbours of the anchor. */
function doAnchorsAgree(turns: readonly UnifiedTurn[], place: number, anchor: TerminalTurnAnchor = {}): boolean {
  const { afterTurnId, beforeTurnId, afterMainAssistantText, beforeMainAssistantText } = anchor;
  const turn = turns[place]!;
  const [previous, next] = [turns[place - 1], turns[place + 1]];
  const wanted = [
    [afterTurnId, previous?.turnId],
    [beforeTurnId, next?.turnId],
    [afterMainAssistantText, mainAssistantText(previous)],
    [beforeMainAssistantText, mainAssistantText(next)],
  ].filter(([expected]) => expected !== undefined);
  if (wanted.length === 0 || isNotificationReply(turn)) return true;
  if (turn.turnId === afterTurnId || turn.turnId === beforeTurnId) return false;
  return wanted.some(([expected, found]) => expected === found);
}

// ---- Times ----

function timeOf(value: string | undefined): number | undefined {
  const time = value === undefined ? NaN : Date.parse(value);
  return Number.isNaN(time) ? undefined : time;
}

const distance = (a: number | undefined, b: number | undefined, unknown = 0): number =>
  a === undefined || b === undefined ? unknown : Math.abs(a - b);

const turnTime = ({ completedAt, startedAt }: UnifiedTurn): number | undefined =>
  timeOf(completedAt) ?? timeOf(startedAt);

const areWithinWindow = (a: UnifiedTurn, b: UnifiedTurn): boolean =>
  distance(turnTime(a), turnTime(b)) <= MATCH_WINDOW_MS;

/** One had ended before the other began, or each answers a message of its own, however alike they are. */
function areApart(a: UnifiedTurn, b: UnifiedTurn): boolean {
  const [sent, other] = [a, b].map((turn) => userMessagesOf(turn).find(isAsSent)?.itemId);
  return precedes(a, b) || precedes(b, a) || (sent !== undefined && other !== undefined && sent !== other);
}

/** It was seen live: its id tells which message of this program it is. */
const isAsSent = ({ itemId }: { itemId: string }): boolean => itemId.startsWith('user:');

/** Stands for a message that no agent got. One stop ends many of them at the same time. */
export const isUnsent = (turnId: string): boolean => turnId.startsWith('input:');

/** A queued turn may begin in the millisecond in which the one before it ends. */
function precedes(a: UnifiedTurn, b: UnifiedTurn): boolean {
  const [end, next] = [timeOf(a.completedAt) ?? Infinity, timeOf(b.startedAt) ?? -Infinity];
  return end < next || (end === next && (timeOf(a.startedAt) ?? end) < end);
}
