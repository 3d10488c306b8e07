/**
 * One conversation out of its overlapping sources: the stored history, turns that were seen live and are not in it yet,
 * and the current turn of the running agent.
 */
import type { UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { isCoveredBy, isMainMessage, mainMessageIds } from './turn-content.ts';
import {
  findMatchingHistoryTurn,
  isKnownAs,
  isLiveLooseMatch,
  isPeerEcho,
  isRetriedSuccess,
  isSpoken,
  isUnsent,
  type TerminalTurnAnchor,
  type TurnAnchors,
} from './turn-matching.ts';
import { mergeMatchedTurns, mergeTurnVersions, withEvidence } from './turn-merge.ts';

/** The stored turns with those that were seen, each once. */
export function mergeSeenTurns(
  historyTurns: readonly UnifiedTurn[],
  seenTurns: readonly UnifiedTurn[],
  anchors: TurnAnchors = {},
): readonly UnifiedTurn[] {
  const turns = [...historyTurns];
  const claimed = new Set<string>();
  let waiting = seenTurns;
  for (let before = Infinity; waiting.length < before;) {
    before = waiting.length;
    waiting = waiting.filter((turn) => {
      const anchor = anchors[turn.turnId];
      const match = findMatchingHistoryTurn(turn, historyTurns, anchor, claimed);
      if (match) {
        claimed.add(match.turnId);
        turns[placeOf(turns, match.turnId)] = mergeMatchedTurns(turn, match);
      } else if (!isUnsent(turn.turnId) && isPlaceable(turns, turn, anchor)) insertTurn(turns, turn, anchor);
      else return true;
      return false;
    });
  }
  for (const turn of waiting) insertTurn(turns, turn);
  return turns;
}

/** The last turn of the agent after its end: it may be any version of a turn that the list has. */
export function mergeEndedTurn(turns: readonly UnifiedTurn[], ended: UnifiedTurn): readonly UnifiedTurn[] {
  const known = placeOf(turns, ended.turnId);
  if (known >= 0) return replaced(turns, known, (turn) => mergeTurnVersions(ended, turn), ended);
  const retried = turns.findIndex((turn) => isRetriedSuccess(ended, turn));
  if (retried >= 0) return replaced(turns, retried, (turn) => mergeMatchedTurns(ended, turn), ended);
  if (turns.some((turn) => isPeerEcho(ended, turn))) return turns;
  const shared = turns.findLastIndex((turn) => isKnownAs(ended, turn));
  if (shared >= 0) return replaced(turns, shared, (turn) => mergeMatchedTurns(ended, turn), ended);
  const alike = turns.findLastIndex((turn) => isLiveLooseMatch(ended, turn));
  if (alike >= 0) return replaced(turns, alike, (turn) => mergeTurnVersions(turn, ended), ended);
  return turns.toSpliced(placeByTime(turns, ended), 0, ended);
}

function replaced(
  turns: readonly UnifiedTurn[],
  place: number,
  merge: (turn: UnifiedTurn) => UnifiedTurn,
  ended: UnifiedTurn,
): readonly UnifiedTurn[] {
  const turn = turns[place]!;
  return turns.with(place, withEvidence(merge(turn), ended, turn));
}

/** Which stored turn an answer belongs to. */
export function ownersOfMessages(historyTurns: readonly UnifiedTurn[]): ReadonlyMap<string, string | undefined> {
  const owners = new Map<string, string | undefined>();
  for (const turn of historyTurns) {
    for (const id of mainMessageIds(turn)) {
      owners.set(id, owners.has(id) && owners.get(id) !== turn.turnId ? undefined : turn.turnId);
    }
  }
  return owners;
}

/** Leaves out answers that the history has in another turn. */
export function withoutForeignMessages(
  turn: UnifiedTurn,
  owners: ReadonlyMap<string, string | undefined>,
): UnifiedTurn {
  const isOwn = (itemId: string): boolean => (owners.get(itemId) ?? turn.turnId) === turn.turnId;
  const items = turn.items.filter((item) => !isMainMessage(item) || isOwn(item.itemId));
  return items.length === turn.items.length ? turn : { ...turn, items };
}

/** Whether the stored conversation of a subagent tells all that was seen of it live. */
export function subagentTurnsCover(turns: readonly UnifiedTurn[], live: UnifiedTurn): boolean {
  const last = turns.at(-1);
  if (last?.status !== live.status) return false;
  const whole = { ...last, items: turns.flatMap(({ items }) => items) };
  const isAnswered = whole.items.some((item) => item.type === 'assistant_message' && item.parts.some(isSpoken));
  return isAnswered && isCoveredBy(live, whole, 'assistant_message') && isCoveredBy(live, whole, 'reasoning');
}

// ---- Places ----

const placeOf = (turns: readonly UnifiedTurn[], turnId: string | undefined): number =>
  turnId === undefined ? -1 : turns.findLastIndex((turn) => turn.turnId === turnId);

function isPlaceable(turns: readonly UnifiedTurn[], turn: UnifiedTurn, anchor: TerminalTurnAnchor = {}): boolean {
  const { afterTurnId, beforeTurnId } = anchor;
  const isFree = afterTurnId === undefined && beforeTurnId === undefined;
  return isFree || [turn.turnId, afterTurnId, beforeTurnId].some((id) => placeOf(turns, id) >= 0);
}

function insertTurn(turns: UnifiedTurn[], turn: UnifiedTurn, anchor: TerminalTurnAnchor = {}): void {
  const known = placeOf(turns, turn.turnId);
  if (known >= 0) {
    turns[known] = mergeTurnVersions(turn, turns[known]!);
    return;
  }
  const [after, before] = [placeOf(turns, anchor.afterTurnId), placeOf(turns, anchor.beforeTurnId)];
  turns.splice(after >= 0 ? after + 1 : before >= 0 ? before : placeByTime(turns, turn), 0, turn);
}

/** Behind the last one that did not begin later. */
function placeByTime(turns: readonly UnifiedTurn[], { startedAt = '' }: UnifiedTurn): number {
  const start = Date.parse(startedAt);
  return turns.findLastIndex((turn) => !(Date.parse(turn.startedAt ?? '') > start)) + 1;
}
