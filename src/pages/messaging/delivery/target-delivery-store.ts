/*
 * Holds the delivery records of messages, one per agent and receipt. A message is followed once
 * `fetchTargetDeliveries` has been called for it; from then on hub news and the answers to the
 * user's decisions are merged into the same list. All three ways compare `publicStatusRevision`,
 * so whatever arrives late cannot put an older state back. `catchUp` repeats the reads after an
 * outage with the workspace ids remembered from the first ones.
 */
import { defineStore } from 'pinia';
import { reactive, shallowReactive } from 'vue';
import { apiClient } from '#pages/client/index.ts';
import { answerForAccount, onAccountEnd } from '#pages/kit/account-scope.ts';
import type { DeliveryStatus, TargetDelivery } from './target-delivery.ts';

export type DeliveryResolution = 'retry' | 'assume_delivered' | 'terminate';
export type TargetDeliverySummary = { readonly total: number } & Readonly<Record<DeliveryStatus, number>>;

interface ResolutionAnswer {
  readonly effectiveSnapshot: TargetDelivery;
  readonly originalSnapshot: TargetDelivery;
}

const statuses: readonly DeliveryStatus[] = ['pending', 'delivered', 'ambiguous', 'failed', 'cancelled', 'terminated'];

/**
 * "ambiguous" and "failed" are not among these, so `catchUp` asks for such deliveries again, as it
 * does for pending ones.
 */
const settled: ReadonlySet<DeliveryStatus> = new Set(['delivered', 'cancelled', 'terminated']);

const pathOf = (messageId: string): string => `/messages/${encodeURIComponent(messageId)}/target-deliveries`;

/** How far messages have come to each agent. Only those are followed that somebody has asked for. */
export const useTargetDeliveryStore = defineStore('targetDelivery', () => {
  const snapshotsByMessage = shallowReactive(new Map<string, readonly TargetDelivery[]>());
  const workspaceIds = new Map<string, string>();
  const loading = reactive(new Set<string>());
  const failed = reactive(new Set<string>());
  const resolving = reactive(new Set<string>());
  const clearAll = (): void => {
    for (const state of [snapshotsByMessage, workspaceIds, loading, failed, resolving]) state.clear();
  };
  onAccountEnd(clearAll);

  // A second call during a read returns at once, without waiting for the first. Failure does not
  // reject but shows in `hasError`.
  async function fetchTargetDeliveries(messageId: string, workspaceId: string): Promise<void> {
    if (loading.has(messageId)) return;
    workspaceIds.set(messageId, workspaceId);
    loading.add(messageId);
    failed.delete(messageId);
    try {
      const answer = await answerForAccount(
        apiClient.get<TargetDelivery[]>(pathOf(messageId), { params: { workspaceId } }),
      );
      // Taken after the wait, so that news which came during the request takes part in the merge.
      // If revision 5 of a record is held and the answer brings revision 4, 5 stays.
      const held = snapshotsByMessage.get(messageId) ?? [];
      const known = answer.map((snapshot) => laterOf(held.find(isSame(snapshot)), snapshot));
      // Records that news has brought and the answer does not contain are kept behind the others.
      const toldMeanwhile = held.filter((snapshot) => !answer.some(isSame(snapshot)));
      snapshotsByMessage.set(messageId, [...known, ...toldMeanwhile]);
      loading.delete(messageId);
    } catch (error) {
      // The answer belongs to an account that has ended. `clearAll` has emptied the marks, and the
      // next account's must not be touched.
      if ((error as Error).name === 'OutdatedError') return;
      loading.delete(messageId);
      failed.add(messageId);
    }
  }

  /** A message whose deliveries nobody has asked for is not followed. */
  function handleTargetDeliveryStatusChanged(snapshot: TargetDelivery, choose: Choice = laterOf): void {
    // During the first read there is no list yet; the empty one lets news be kept for the merge
    // instead of being dropped.
    const held = snapshotsByMessage.get(snapshot.messageId) ?? (loading.has(snapshot.messageId) ? [] : undefined);
    if (!held) return;
    const isKnown = held.some(isSame(snapshot));
    const next = isKnown
      ? held.map((each) => (isSame(snapshot)(each) ? choose(each, snapshot) : each))
      : [...held, snapshot];
    // The map is only shallowly reactive, so a change shows by setting a new array, not by
    // altering the held one.
    snapshotsByMessage.set(snapshot.messageId, next);
  }

  /** What the user has decided counts, unless there is later news. */
  const takeAnswer = (snapshot: TargetDelivery): void =>
    handleTargetDeliveryStatusChanged(snapshot, (held) => laterOf(snapshot, held));

  /** After an outage: what was on its way may have arrived. */
  async function catchUp(): Promise<void> {
    // A record with a settled status still counts as under way while its `secondaryStatus` is
    // "pending". A failed read is repeated whatever is held.
    const underWay = Array.from(workspaceIds).filter(
      ([messageId]) =>
        failed.has(messageId) ||
        snapshotsByMessage
          .get(messageId)
          ?.some(({ status, secondaryStatus }) => !settled.has(status) || secondaryStatus === 'pending'),
    );
    await Promise.all(underWay.map((message) => fetchTargetDeliveries(...message)));
  }

  /** `expectedStatusRevision` is the one that the user has seen: nobody decides about something else. */
  async function resolve(
    messageId: string,
    agentId: string,
    targetReceiptId: string,
    workspaceId: string,
    expectedStatusRevision: number,
    resolution: DeliveryResolution,
    confirmed: boolean,
    retryAttemptId: string | null = null,
  ): Promise<ResolutionAnswer> {
    // Marked by receipt, so other deliveries of the same message can still be decided meanwhile.
    // Unlike a fetch, a failure here rejects to the caller.
    resolving.add(targetReceiptId);
    try {
      const answer = await answerForAccount(
        apiClient.post<ResolutionAnswer>(`${pathOf(messageId)}/${encodeURIComponent(agentId)}/resolve`, {
          workspaceId,
          requestId: crypto.randomUUID(),
          targetReceiptId,
          expectedStatusRevision,
          resolution,
          confirmed,
          retryAttemptId,
        }),
      );
      // A retry has a receipt of its own, so the two may be different records; one that is not yet
      // held is added to the list.
      for (const snapshot of [answer.originalSnapshot, answer.effectiveSnapshot]) takeAnswer(snapshot);
      return answer;
    } finally {
      resolving.delete(targetReceiptId);
    }
  }

  /** What was sent once more counts as its retry does. */
  function getSummary(messageId: string): TargetDeliverySummary | null {
    const held = snapshotsByMessage.get(messageId);
    if (!held?.length) return null;
    // If A has failed and B is its retry and still pending, A is left out: the total is 1, with 1
    // pending and 0 failed. Records that are no retry add `undefined` to this set, which matches
    // no receipt.
    const retried = new Set(held.map(({ retryOfTargetReceiptId }) => retryOfTargetReceiptId));
    const snapshots = held.filter(({ targetReceiptId }) => !retried.has(targetReceiptId));
    const counts = statuses.map((status) => [status, snapshots.filter((each) => each.status === status).length]);
    return { total: snapshots.length, ...(Object.fromEntries(counts) as Record<DeliveryStatus, number>) };
  }

  return {
    getSnapshots: (messageId: string) => snapshotsByMessage.get(messageId) ?? [],
    getSummary,
    isLoading: (messageId: string) => loading.has(messageId),
    hasError: (messageId: string) => failed.has(messageId),
    isResolving: (targetReceiptId: string) => resolving.has(targetReceiptId),
    fetchTargetDeliveries,
    handleTargetDeliveryStatusChanged,
    catchUp,
    resolve,
    // `workspaceIds` keeps its entry, but `catchUp` passes over it because neither a failure nor a
    // snapshot is left.
    clearMessage(messageId: string): void {
      for (const state of [snapshotsByMessage, loading, failed]) state.delete(messageId);
    },
    clearAll,
  };
});

type Choice = (held: TargetDelivery, snapshot: TargetDelivery) => TargetDelivery;

const isSame =
  ({ agentId, targetReceiptId }: TargetDelivery) =>
  (other: TargetDelivery): boolean =>
    other.agentId === agentId && other.targetReceiptId === targetReceiptId;

/**
 * On equal revisions the first argument wins. News therefore loses a tie against the held record,
 * while `takeAnswer` swaps the two so that the answer wins: 5 against 5 takes the answer, a held 6
 * stays.
 */
const laterOf = (held: TargetDelivery | undefined, snapshot: TargetDelivery): TargetDelivery =>
  held && held.publicStatusRevision >= snapshot.publicStatusRevision ? held : snapshot;
