/** What becomes of the messages that have left: the host's events tell it, its state, or the histories. */
import type { Ref } from 'vue';
import { type Clock, delay } from '#app-shared/base/clock.ts';
import {
  errorResult,
  type RuntimeSnapshot,
  type SessionHistory,
  type SessionRef,
  type UnifiedEventOf,
  type WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls } from './bridge-calls.ts';
import { mayHaveArrived, type Conversation, type Message } from './conversations/conversation.ts';
import type { Conversations } from './conversations/conversations.ts';
import { runtimeOf } from './mirror.ts';
import type { createHistories } from './timeline/histories.ts';
import { isSince, isTurnOf, tellsOf } from './timeline/timeline.ts';
import { userMessagesOf } from './timeline/turn-content.ts';
import { isUnsent } from './timeline/turn-matching.ts';

/** Among these is a chat that began right before the program ended. */
const LATEST_SESSIONS = 10;
/** What has ended the program may still keep the disk busy. */
const LIST_TRIES = 6;
const START_LOOK_MS = 1000;
const inputDeliveryFailed = errorResult('input_delivery_failed').error;

export interface MessageOutcomesPorts {
  readonly clock: Clock;
  readonly calls: BridgeCalls;
  readonly conversations: Conversations;
  readonly histories: ReturnType<typeof createHistories>;
  readonly snapshot: Readonly<Ref<WorkspaceSnapshot | null>>;
  /** Asks the host for its state. */
  readSnapshot(): Promise<boolean>;
}

export function createMessageOutcomes(ports: MessageOutcomesPorts) {
  const { calls, clock, conversations, histories, snapshot, readSnapshot } = ports;
  const { messages } = conversations;

  /** The message left the queue without a turn: after a stop, with the agent, or because it was refused. */
  function noteSettled({ operationId, session, parts, status, ...event }: UnifiedEventOf<'input.settled'>): void {
    const error = event.error ?? (status === 'failed' ? inputDeliveryFailed : undefined);
    const waited = runtimeOf(snapshot.value, session)?.queue.find((item) => item.operationId === operationId);
    const message = messages.value.get(operationId) ?? conversations.learn(session, { ...waited, operationId, parts });
    if (isUnstored(session)) void leaveEnded(session);
    if (!message) return;
    const isReturned = message.outcome === 'failed';
    if (!isReturned && error?.code !== 'input_acceptance_unknown') return conversations.takeBack(message, error);
    message.isGivenUp = true;
    if (isReturned || !error) return;
    conversations.doubt(message, error);
    void lookFor(message);
  }

  /** The agents have ended with the former sign-in, and their queues with them. */
  function takeBackQueued(): void {
    for (const message of messages.value.values()) {
      if (message.outcome !== 'arrived') continue;
      const session = message.conversation.session.value;
      conversations.takeBack(message, inputDeliveryFailed);
      if (session && isUnstored(session)) void leaveEnded(session);
    }
  }

  /** No event tells of a cancelled queue: its messages are gone from it, and no turn has come of them. */
  function dropCancelled({ queue: former }: RuntimeSnapshot, { queue }: RuntimeSnapshot): void {
    for (const { operationId, state } of former) {
      const message = messages.value.get(operationId);
      const isGone = state === 'queued' && !queue.some((item) => item.operationId === operationId);
      if (isGone && message?.outcome === 'arrived' && message.submission.queueItemId) conversations.withdraw(message);
    }
  }

  /** A paired browser has sent it. It is kept like the page's own until the agent has stored it. */
  function learnTurn({ session, persistenceMode, currentTurn }: RuntimeSnapshot): void {
    if (persistenceMode === 'ephemeral' || (currentTurn && isUnsent(currentTurn.turnId))) return;
    const { unstored } = conversations.ofSession(session);
    for (const { itemId, parts } of currentTurn ? userMessagesOf(currentTurn) : []) {
      const [, operationId] = /^user:(.+)$/.exec(itemId) ?? [];
      if (operationId === undefined || messages.value.has(operationId) || unstored.has(operationId)) continue;
      conversations.learn(session, { operationId, parts, enqueuedAt: currentTurn!.startedAt });
    }
  }

  /** `isPast`: a message in doubt may have left that queue since. */
  function findIn({ session, currentTurn, queue }: RuntimeSnapshot, { isPast = false } = {}): void {
    for (const message of messages.value.values()) {
      const { submission, outcome } = message;
      const { operationId } = submission;
      const isKnown = !isPast || outcome !== 'doubtful';
      const waiting = isKnown ? queue.find((item) => item.operationId === operationId) : undefined;
      if (currentTurn && isTurnOf(currentTurn, submission)) {
        const { startedAt = submission.submittedAt } = currentTurn;
        // In the agent's store it is found by its time, which equal ones before it do not have.
        message.submission = { ...submission, submittedAt: startedAt };
        conversations.see(operationId, session, true);
      } else if (waiting) conversations.see(operationId, session, false, waiting);
    }
    if (!currentTurn) return;
    const { status, startedAt } = currentTurn;
    const isOver = status === 'completed' || status === 'cancelled';
    for (const { unstored } of conversations.find({ session })) {
      for (const [operationId, message] of unstored) {
        const { submission } = message;
        if (!isTurnOf(currentTurn, submission)) continue;
        // Not every command that was obeyed is told by the history.
        if (isOver && submission.text.startsWith('/')) unstored.delete(operationId);
        // The time that the agent stores it may tell a moment after the host's.
        else if (startedAt && startedAt !== submission.submittedAt)
          unstored.set(operationId, { ...message, submission: { ...submission, submittedAt: startedAt } });
      }
    }
  }

  /** What the history tells is not told a second time. */
  function dropStored({ session, turns }: SessionHistory): void {
    const conversation = conversations.ofSession(session);
    // Codex may know of a turn, and no longer of its message, when it was killed right after it had begun.
    const isStored = ({ submission }: Message): boolean =>
      turns.some((turn) => turn.items.length > 0 && tellsOf(turn, submission));
    for (const [operationId, message] of conversation.unstored) {
      if (isStored(message)) conversation.unstored.delete(operationId);
    }
    const queue = runtimeOf(snapshot.value, session)?.queue ?? [];
    for (const message of conversations.messagesOf(conversation)) {
      const isQueued = queue.some(({ operationId }) => operationId === message.submission.operationId);
      if (!isQueued && mayHaveArrived(message) && isStored(message)) conversations.drop(message);
    }
  }

  /** Its agent is gone, and had stored nothing. */
  const hasEnded = (session: SessionRef): boolean =>
    histories.of(session).isMissing() && !runtimeOf(snapshot.value, session);

  /** A chat may end with its first message. */
  const isUnstored = (session: SessionRef): boolean => !histories.of(session).stored.value;

  /** What was written for a session that is no more is a new chat's. */
  async function leaveEnded(session: SessionRef): Promise<void> {
    if (!(await readSnapshot())) return;
    histories.of(session).outdate();
    await histories.open(session);
    if (hasEnded(session)) conversations.find({ session }).forEach(conversations.leaveSession);
  }

  /** What became of a message stands in the host's state, or else in its history. */
  async function lookFor(message: Message | undefined): Promise<void> {
    if (!(await readSnapshot()) || !message) return;
    snapshot.value?.runtimes.forEach((runtime) => findIn(runtime));
    if (isStarting(message)) return followStart(message);
    const { conversation } = message;
    const session = conversation.session.value;
    if (session) histories.of(session).outdate();
    const isTold = !session || (await histories.open(session));
    if (!isTold && !hasEnded(session)) return;
    const isUnderWay = messages.value.has(message.submission.operationId);
    if (!isUnderWay || message.outcome !== 'doubtful') return;
    if (!isTold) conversations.leaveSession(conversation);
    conversations.fail(message, message.submission.error ?? inputDeliveryFailed);
  }

  /** The host still starts an agent for it. */
  const isStarting = ({ submission: { operationId } }: Message): boolean =>
    snapshot.value?.sendingOperationIds?.includes(operationId) ?? false;

  /** The host's answer goes to a page that is gone, or no longer waits. */
  async function followStart(message: Message): Promise<void> {
    const { error } = message.submission;
    while (message.outcome === 'doubtful' && isStarting(message) && !calls.hasEnded()) {
      // Nothing has failed yet: the user may have been asked whether he trusts the folder.
      if (message.submission.error) conversations.doubt(message);
      await delay(START_LOOK_MS, clock);
      await readSnapshot();
    }
    if (message.outcome !== 'doubtful' || calls.hasEnded()) return;
    conversations.doubt(message, error);
    await lookForLeft([message], []);
  }

  function lookForDoubtful(): void {
    for (const message of messages.value.values()) {
      if (message.outcome === 'doubtful') void lookFor(message);
    }
  }

  /** Nobody listened for a while: what no longer waits has become a turn since, or was given up. */
  function lookForMissed(): void {
    for (const message of messages.value.values()) {
      const queue = runtimeOf(snapshot.value, message.conversation.session.value)?.queue ?? [];
      const isWaiting = queue.some(({ operationId }) => operationId === message.submission.operationId);
      if (message.outcome !== 'arrived' || isWaiting) continue;
      message.outcome = 'doubtful';
      void lookFor(message);
    }
  }

  /**
   * What the host does not have returns to its composer; while a history cannot be read nobody knows. Of these
   * conversations some have ended with their agent, before it had stored anything.
   */
  async function lookForLeft(left: readonly Message[], places: Iterable<Conversation>): Promise<void> {
    snapshot.value?.runtimes.forEach((runtime) => findIn(runtime));
    const starting = left.filter(isStarting);
    for (const message of starting) {
      conversations.noteBeginning(message);
      void followStart(message);
    }
    const others = left.filter((message) => !starting.includes(message));
    for (const message of others) if (!message.conversation.session.value) await lookForSession(message);
    const unknown = new Set<Conversation>();
    for (const conversation of places) {
      const session = conversation.session.value;
      if (!session || (await histories.open(session))) continue;
      if (!histories.of(session).isMissing()) unknown.add(conversation);
      else if (hasEnded(session)) conversations.leaveSession(conversation);
    }
    for (const message of others.toReversed()) {
      const isUnderWay = messages.value.get(message.submission.operationId) === message;
      if (isUnderWay && message.outcome === 'doubtful' && !unknown.has(message.conversation))
        conversations.fail(message);
    }
  }

  /** The host may have ended before it could tell which session the chat has become. */
  async function lookForSession({ submission }: Message): Promise<void> {
    const { operationId, submittedAt, workingDirectory } = submission;
    const list = workingDirectory
      ? ({ scope: 'working_directory', workingDirectory } as const)
      : { scope: 'recent' as const };
    const read = () => calls.plain((api) => api.listSessions({ ...list, pageSize: LATEST_SESSIONS }));
    let reply = await read();
    for (let tries = 1; tries < LIST_TRIES && !reply.ok && reply.error.retryable; tries++) {
      await delay(tries * 500);
      reply = await read();
    }
    for (const { session, updatedAt } of reply.ok ? reply.data.items : []) {
      if ((updatedAt && !isSince(updatedAt, submittedAt)) || !(await histories.open(session))) continue;
      const history = histories.of(session);
      if (!history.stored.value?.turns.some((turn) => tellsOf(turn, submission))) continue;
      history.outdate();
      return conversations.see(operationId, session, false);
    }
  }

  return {
    noteSettled,
    takeBackQueued,
    dropCancelled,
    learnTurn,
    leaveEnded,
    findIn,
    dropStored,
    lookFor,
    lookForDoubtful,
    lookForMissed,
    lookForLeft,
  };
}
