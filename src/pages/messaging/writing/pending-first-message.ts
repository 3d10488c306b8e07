/*
 * Keeps a single message of the guide page in memory and as JSON in the page's storage while it
 * waits to be sent. `save` begins its way, `setPhase` and `setTransitionTarget` move it on, and
 * `hydrate` brings it back after a reload, once the stored record has been checked for its form,
 * its user and its age. All changes go through `keep`, so memory and storage are written together.
 * Starting, reading again or clearing also aborts the signal of whoever was moving the message on.
 */
import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { parseJson, readStored, writeStored } from '#pages/kit/page-storage.ts';
import type { MessageSendSnapshot } from './draft.ts';

/**
 * A list and not just a type, because a stored record is checked against it at run time.
 */
const phases = ['awaiting_onboarding', 'draft', 'waiting_readiness', 'transitioning', 'sending'] as const;
/** "draft": back in the user's hands. From "waiting_readiness" on it goes its way by itself. */
export type FirstMessagePhase = (typeof phases)[number];

/** A message from the guide page that cannot be sent at once. */
export interface PendingFirstMessage {
  readonly version: 1;
  readonly userId: string;
  readonly phase: FirstMessagePhase;
  /** Where it goes, once that is known. */
  readonly channelId?: string;
  /**
   * Milliseconds since the message was saved. Later phases carry it along unchanged, so moving on
   * does not prolong the `lifetime`.
   */
  readonly createdAt: number;
  readonly snapshot: MessageSendSnapshot;
}

const storageKey = 'varlune_pending_first_message';
const lifetime = 30 * 60_000;
/**
 * The two phases that cannot be without a `channelId`. `setPhase` and the check of a stored record
 * both hold to this.
 */
const hasPlace = (phase: unknown): boolean => phase === 'transitioning' || phase === 'sending';
const isUnderWay = (phase: unknown): boolean => phase === 'waiting_readiness' || hasPlace(phase);

/** The first message outlives a reload of the page, on its way through onboarding to its conversation. */
export const usePendingFirstMessageStore = defineStore('pendingFirstMessage', () => {
  const pending = shallowRef<PendingFirstMessage | null>(null);
  const hydrationIssue = shallowRef<'invalid_record' | 'account_mismatch' | null>(null);
  let coordination = new AbortController();

  function keep(record: PendingFirstMessage | null): PendingFirstMessage | null {
    pending.value = record;
    // With null for the record the `&&` passes null on in place of a JSON text.
    writeStored(storageKey, record && JSON.stringify(record), 'page');
    return record;
  }

  /** Whoever moves the message on holds the answer: it is aborted when the message has got another way. */
  function beginCoordination(): AbortSignal {
    // The earlier holder is aborted before a new signal is given out, so at most one of them may
    // still move the message.
    coordination.abort();
    coordination = new AbortController();
    return coordination.signal;
  }
  // Leaves the aborted controller in place. The next `beginCoordination` makes a fresh one.
  const invalidateCoordination = (): void => coordination.abort();

  function save(
    userId: string,
    snapshot: MessageSendSnapshot,
    phase: FirstMessagePhase = 'awaiting_onboarding',
    createdAt = Date.now(),
  ): PendingFirstMessage | null {
    invalidateCoordination();
    hydrationIssue.value = null;
    // The record is built from nothing, so a `channelId` of an earlier message does not pass to
    // this one.
    return keep({ version: 1, userId, phase, createdAt, snapshot });
  }

  /** Null, and nothing changes, without a message or without the place that the phase needs. */
  function setPhase(phase: FirstMessagePhase): PendingFirstMessage | null {
    if (!pending.value || (hasPlace(phase) && !pending.value.channelId)) return null;
    return keep({ ...pending.value, phase });
  }

  // Sets place and phase in one step, since `setPhase` would refuse "transitioning" as long as the
  // place is missing.
  function setTransitionTarget(channelId: string): PendingFirstMessage | null {
    if (!pending.value || !channelId) return null;
    return keep({ ...pending.value, phase: 'transitioning', channelId });
  }

  function updateSnapshot(snapshot: MessageSendSnapshot): PendingFirstMessage | null {
    // The request id tells whether it is still the same message. Without a pending one the left
    // side is undefined, and the result is null as well.
    if (pending.value?.snapshot.clientRequestId !== snapshot.clientRequestId) return null;
    return keep({ ...pending.value, snapshot });
  }

  /** What this user's page held before it was loaded anew. */
  function hydrate(userId: string, now = Date.now()): PendingFirstMessage | null {
    invalidateCoordination();
    hydrationIssue.value = null;
    const text = readStored(storageKey, 'page');
    // When the storage has nothing, the record in memory is taken and goes through the same
    // checks.
    const record = text === null ? pending.value : parseJson(text);
    if (record === null) return null;
    if (!isPendingFirstMessageRecord(record)) return refuse('invalid_record');
    if (record.userId !== userId) return refuse('account_mismatch');
    // A message saved at 10:00 that is still "sending" at 10:30 returns as "draft", so it does not
    // leave by itself long after it was written. "awaiting_onboarding" does not expire.
    const isExpired = isUnderWay(record.phase) && now - record.createdAt >= lifetime;
    return keep(isExpired ? { ...record, phase: 'draft' } : record);
  }

  // The record is dropped from the storage too, so the next `hydrate` does not meet it again. Only
  // `hydrationIssue` still tells why.
  function refuse(issue: 'invalid_record' | 'account_mismatch'): null {
    hydrationIssue.value = issue;
    keep(null);
    return null;
  }

  function clear(): void {
    invalidateCoordination();
    hydrationIssue.value = null;
    keep(null);
  }
  // A message must not wait on for whoever signs in next.
  onAccountEnd(clear);

  return {
    pending,
    hydrationIssue,
    isLocked: computed(() => isUnderWay(pending.value?.phase)),
    save,
    setPhase,
    setTransitionTarget,
    updateSnapshot,
    hydrate,
    beginCoordination,
    invalidateCoordination,
    clear,
  };
});

type Fields = Readonly<Record<string, unknown>>;
/**
 * Gives null, a number or a text an object without fields, so that the checks can take any value
 * apart and then fail on what is missing.
 */
const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});
const isText = (value: unknown): boolean => typeof value === 'string';
const isName = (value: unknown): boolean => isText(value) && value !== '';
/**
 * An empty list passes, as a message need not have attachments or mentions.
 */
const isListOf = (value: unknown, isEntry: (entry: Fields) => boolean): boolean =>
  Array.isArray(value) && value.every((entry) => isEntry(fieldsOf(entry)));

/**
 * The content may be empty, as with a message of attachments only, but the request id may not.
 * `Number.isFinite` converts nothing, so a size of "12" is refused.
 */
export function isPendingFirstMessageSnapshot(value: unknown): value is MessageSendSnapshot {
  const { content, clientRequestId, attachments, mentionedAgents, mentionedSkills } = fieldsOf(value);
  return (
    isText(content) &&
    isName(clientRequestId) &&
    isListOf(
      attachments,
      ({ id, filename, mimeType, sizeBytes }) => [id, filename, mimeType].every(isText) && Number.isFinite(sizeBytes),
    ) &&
    isListOf(mentionedAgents, ({ id, name }) => isName(id) && isText(name)) &&
    Array.isArray(mentionedSkills) &&
    mentionedSkills.every(isText)
  );
}

/**
 * A `channelId` may be missing only in the phases before "transitioning". When it is there, it
 * must be a text that is not empty, whatever the phase.
 */
export function isPendingFirstMessageRecord(value: unknown): value is PendingFirstMessage {
  const { version, userId, phase, channelId, createdAt, snapshot } = fieldsOf(value);
  return (
    version === 1 &&
    isName(userId) &&
    phases.some((known) => known === phase) &&
    (channelId === undefined ? !hasPlace(phase) : isName(channelId)) &&
    Number.isFinite(createdAt) &&
    (createdAt as number) >= 0 &&
    isPendingFirstMessageSnapshot(snapshot)
  );
}

/** What the guide page shows while it becomes the conversation. */
const guideTransitionContent = shallowRef('');
/**
 * Every caller gets the same ref, so what one component sets another one shows. It is not stored
 * and ends with the page.
 */
export const useGuideTransition = () => ({
  guideTransitionContent,
  setGuideTransitionContent: (text: string) => void (guideTransitionContent.value = text),
  clearGuideTransitionContent: () => void (guideTransitionContent.value = ''),
});
