/** What is drawn of the conversation on screen: its turns, and the messages that no turn tells yet. */
import { computed, type Ref } from 'vue';
import type { QueueItem, RuntimeSnapshot, UnifiedError, UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { mayHaveArrived, type Message } from '../conversations/conversation.ts';
import type { OptimisticSubmission } from '../records.ts';
import type { History } from './history.ts';
import { userMessagesOf, userTextOf } from './turn-content.ts';
import { isKnownAs, isUnsent } from './turn-matching.ts';

export function createTimeline(
  runtime: Readonly<Ref<RuntimeSnapshot | undefined>>,
  history: Readonly<Ref<History | undefined>>,
  messages: Readonly<Ref<readonly Message[]>>,
) {
  const currentTurn = computed(() => runtime.value?.currentTurn);

  const activeTimelineTurns = computed<readonly UnifiedTurn[]>(() =>
    (history.value?.lastTurns(currentTurn.value) ?? []).filter((turn, place, turns) => !isReturned(turn, place, turns)),
  );

  /** The message is in the composer again. */
  const isGivenBack = (operationId: string): boolean =>
    messages.value.some(({ outcome, submission }) => outcome === 'failed' && submission.operationId === operationId);

  /** The history may be ahead of the runtime, and tell behind its turn what the queue still holds. */
  const activeQueue = computed<readonly QueueItem[]>(() => {
    const [turns, current, queue] = [activeTimelineTurns.value, currentTurn.value, runtime.value?.queue ?? []];
    if (queue.length === 0) return queue;
    const place = current
      ? turns.findLastIndex((turn) => turn.turnId === current.turnId || isKnownAs(current, turn))
      : -1;
    const later = turns.slice(place + 1);
    return queue.filter(({ operationId, parts, enqueuedAt: submittedAt }) => {
      if (isGivenBack(operationId)) return false;
      const text = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
      const sent = { operationId, text, submittedAt };
      return !turns.some((turn) => isTurnOf(turn, sent)) && !later.some((turn) => tellsOf(turn, sent));
    });
  });

  const activeSubmissions = computed<readonly OptimisticSubmission[]>(() => {
    if (messages.value.length === 0) return [];
    const [turns, queue] = [activeTimelineTurns.value, runtime.value?.queue ?? []];
    const isTold = (message: Message): boolean => {
      const { submission } = message;
      if (message.outcome === 'failed' && (!submission.error || wasCutOff(turns, submission.error))) return true;
      if (queue.some(({ operationId }) => operationId === submission.operationId)) return true;
      return turns.some(
        (turn) => isSettledAs(turn, submission) || (mayHaveArrived(message) && tellsOf(turn, submission)),
      );
    };
    return messages.value.filter((message) => !isTold(message)).map(({ submission }) => submission);
  });

  const storedTotals = computed(() => totalsOf(history.value?.settled.value.turns ?? []));
  const activeSessionFileDiffTotals = computed(() => {
    const current = currentTurn.value;
    if (!current) return storedTotals.value;
    if (current.status !== 'running') return totalsOf(history.value?.turnsWith(current) ?? [current]);
    return current.fileDiffStats
      ? totalsOf([...(history.value?.settled.value.turns ?? []), current])
      : storedTotals.value;
  });

  return { activeTimelineTurns, activeQueue, activeSubmissions, activeSessionFileDiffTotals };
}

type Sent = Pick<OptimisticSubmission, 'operationId' | 'acceptedTurnId' | 'text' | 'submittedAt'>;

/** The turn is what came of the message. */
export const isTurnOf = ({ turnId, items }: UnifiedTurn, { operationId, acceptedTurnId }: Sent): boolean =>
  turnId === acceptedTurnId || (!isUnsent(turnId) && items.some(({ itemId }) => itemId === `user:${operationId}`));

/** The message never became a turn, and the conversation says so. */
const isSettledAs = ({ turnId }: UnifiedTurn, { operationId }: OptimisticSubmission): boolean =>
  turnId === `input:${operationId}`;

/** It waited when a stop, or the end of its agent, cut off the turn before it: its text is in the composer again. */
const isReturned = ({ turnId, status, error }: UnifiedTurn, place: number, turns: readonly UnifiedTurn[]): boolean =>
  isUnsent(turnId) && (status === 'cancelled' || wasCutOff(turns.slice(0, place), error));

/** With the last turn that an agent got, which tells the reason. An agent's store does not know how the agent ended. */
function wasCutOff(turns: readonly UnifiedTurn[], error: UnifiedError | undefined): boolean {
  const last = turns.findLast(({ turnId }) => !isUnsent(turnId));
  return last?.status === 'interrupted' && (last.error?.code ?? 'process_exited_unexpectedly') === error?.code;
}

/** An agent's store numbers turns and messages anew; there the message is known by its time and text. */
export const tellsOf = (turn: UnifiedTurn, submission: Sent): boolean =>
  isTurnOf(turn, submission) ||
  (isSince(turn.startedAt, submission.submittedAt) &&
    userMessagesOf(turn).some(
      (message) =>
        !message.itemId.startsWith('user:') && normalized(userTextOf(message)) === normalized(submission.text),
    ));

/** Some agents tell whole seconds only. */
export const isSince = (time: string | undefined, submittedAt: string): boolean =>
  Date.parse(time ?? '') > Date.parse(submittedAt) - 1000;

/** No earlier turn is since then, nor is this one if it is equal: the agent's store may let it begin a moment later. */
export function afterStartOf(turn: UnifiedTurn | undefined, text: string): string {
  if (!turn?.startedAt) return '';
  const isEqual = userMessagesOf(turn).some((message) => normalized(userTextOf(message)) === normalized(text));
  return new Date(Date.parse(turn.startedAt) + (isEqual ? 2000 : 999)).toISOString();
}

const normalized = (text: string): string => text.replace(/\s+/g, ' ').trim();

function totalsOf(turns: readonly UnifiedTurn[]): { added: number; removed: number } {
  const totals = { added: 0, removed: 0 };
  for (const { added, removed } of turns.flatMap(({ fileDiffStats }) => fileDiffStats ?? [])) {
    totals.added += added;
    totals.removed += removed;
  }
  return totals;
}
