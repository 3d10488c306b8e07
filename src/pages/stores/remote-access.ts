/*
 * Keeps what the settings page shows of remote access, and carries out its changes through the
 * host's bridge. Reads and operations both get the bridge from `findBridge`, which checks the
 * sign-in and subscribes to the host's news, and full states from the host go through `accept`. An
 * operation outdates a running read, and while it is busy no read or second operation starts; news
 * that come meanwhile are kept for afterwards. Closing the page or ending the account renews the
 * visit, and answers still on their way are then dropped.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { allOf, Scope, type Ticket } from '#app-shared/base/scope.ts';
import { errorResult, type ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type { RemoteAccessPairingLink, RemoteAccessState } from '#shared-types/local-cli-chat/remote-access.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { getOptionalPlatformAdapter, type RemoteAccessApi } from '#pages/platform/index.ts';

export type RemoteAccessOperation = 'enable' | 'disable' | 'generate' | 'revoke';
export type ExchangeStatus = 'consumed' | 'expired' | 'invalidated';

/**
 * The most that a pairing link is shown as valid for, in milliseconds, however late the host's
 * expiry date lies.
 */
const exchangeMs = 180_000;

/** Remote access as the host knows it, and the pairing link that this page has asked for. */
export const useRemoteAccessStore = defineStore('remoteAccess', () => {
  const state = shallowRef<RemoteAccessState>();
  const exchange = shallowRef<RemoteAccessPairingLink>();
  const exchangeStatus = ref<ExchangeStatus>();
  /** On the monotonic clock of the page. */
  const exchangeDeadline = ref(0);
  const loading = ref(false);
  const busy = ref(false);
  const errorCode = ref<string>();
  const operation = ref<RemoteAccessOperation>();
  const targetAuthorizationId = ref<string>();
  const failedOperation = ref<RemoteAccessOperation>();
  const failedAuthorizationId = ref<string>();
  /** The list is the last known one; what the host has saved could not be confirmed. */
  const stale = ref(false);

  /** Ends when the settings close and when the account changes. */
  const visit = new Scope();
  // Renewed for each read and when an operation starts, so that a read can be outdated without
  // ending the visit.
  const reads = new Scope();
  let reading: Promise<boolean> | undefined;
  // The id in the link that this page created. `accept` compares it with the host's current
  // exchange to learn what became of the link.
  let exchangeId: string | undefined;
  let isChangePending = false;
  let unfollow: (() => void) | undefined;

  const supported = computed(() => {
    const adapter = getOptionalPlatformAdapter();
    return adapter?.getPlatform() === 'desktop' && Boolean(adapter.remoteAccess);
  });

  /** Whether the host would take another browser now. */
  const canPair = computed(() => {
    // Before the first state arrives all three are undefined, and the answer is false.
    const { enabled, accepting, issue } = state.value ?? {};
    return Boolean(enabled && accepting && !issue && !stale.value);
  });

  /** Nothing when the host cannot be asked; `errorCode` tells why. */
  async function findBridge(ticket: Ticket): Promise<RemoteAccessApi | undefined> {
    const bridge = supported.value ? getOptionalPlatformAdapter()?.remoteAccess : undefined;
    if (!bridge) {
      errorCode.value = 'platform_unsupported';
      return undefined;
    }
    const isSignedIn = await useAuthStore().ensureLocalCliAuthentication();
    // The page may have been closed during the sign-in check. Going on would subscribe again after
    // `closePage` has unsubscribed.
    if (!ticket.isCurrent) return undefined;
    if (!isSignedIn) {
      errorCode.value = 'authentication_required';
      return undefined;
    }
    // Subscribes once per visit; `closePage` empties `unfollow`, so the next visit subscribes
    // anew.
    unfollow ??= bridge.onStateChanged?.(() => {
      isChangePending = true;
      readChange();
    });
    return bridge;
  }

  /** News that come during a question are read once it is answered. */
  function readChange(): void {
    // The flag stays set when this returns early. Both the end of a read and the end of an
    // operation call here again, so several news in between lead to one read.
    if (!isChangePending || busy.value || reading) return;
    isChangePending = false;
    void refresh();
  }

  function accept(next: RemoteAccessState): void {
    const { enabled, accepting, computerId, issue, currentExchange } = next;
    // A link is worthless once the host is off, takes no browsers or has become another computer.
    if (!enabled || !accepting || computerId !== state.value?.computerId) clearExchange();
    // Without a computer id the host could not read what it has saved. Taking this state over
    // would empty the list, so the last one stays, marked as stale and not accepting.
    if ((issue === 'storage_unavailable' || issue === 'key_ring_unavailable') && !computerId) {
      if (state.value) state.value = { ...state.value, accepting: false, issue };
      stale.value = true;
      errorCode.value = issue;
      return;
    }
    state.value = next;
    if (exchangeId && currentExchange) {
      // Another exchange at the host means that this page's link has been replaced. With `a` here
      // and `b` there, the status becomes `invalidated`; with `a` on both sides, the host's own
      // status counts.
      const status = currentExchange.exchangeId === exchangeId ? currentExchange.status : 'invalidated';
      if (status !== 'pending') {
        clearExchange();
        // Must follow `clearExchange`, which empties the status too.
        exchangeStatus.value = status;
      }
    }
    stale.value = false;
    // Keeps the error of a failed operation when a later read finds no issue; otherwise the next
    // refresh would wipe the message.
    if (issue || !failedOperation.value) errorCode.value = issue;
  }

  function clearExchange(): void {
    exchange.value = exchangeStatus.value = exchangeId = undefined;
    exchangeDeadline.value = 0;
  }

  function refresh(): Promise<boolean> {
    if (busy.value) return Promise.resolve(false);
    if (reading) return reading;
    // Current only while both the visit and this read are; either one ending is enough to discard
    // the answer.
    const current = allOf(visit.ticket(), reads.renew());
    loading.value = true;
    reading = read(current).finally(() => {
      // An outdated read must not touch these fields: `stopReading` has reset them already, and a
      // newer read may own them by now.
      if (!current.isCurrent) return;
      loading.value = false;
      reading = undefined;
      readChange();
    });
    return reading;
  }

  async function read(current: Ticket): Promise<boolean> {
    const bridge = await findBridge(current);
    const answer = bridge && (await settled(bridge.getState()));
    if (!answer || !current.isCurrent) return false;
    if (answer.ok) accept(answer.data);
    else {
      errorCode.value = answer.error.code;
      // The last known state stays on display, but `canPair` turns false.
      stale.value = true;
    }
    return answer.ok;
  }

  /** One at a time. What a running refresh brings is older than what this does. */
  async function operate<Answer>(
    name: RemoteAccessOperation,
    call: (bridge: RemoteAccessApi) => Promise<ResultEnvelope<Answer>>,
    take: (answer: Answer) => void,
    authorizationId?: string,
  ): Promise<boolean> {
    if (busy.value) return false;
    const ticket = visit.ticket();
    // Otherwise a state read before the change could arrive after it and overwrite its result.
    stopReading();
    busy.value = true;
    operation.value = name;
    targetAuthorizationId.value = authorizationId;
    // Comes before `findBridge`, which may set a new error code.
    errorCode.value = failedOperation.value = failedAuthorizationId.value = undefined;

    const bridge = await findBridge(ticket);
    const answer = bridge && (await settled(call(bridge)));
    // No cleaning up here: `closePage` has ended the operation, and another may be running since.
    if (!ticket.isCurrent) return false;
    if (answer?.ok) take(answer.data);
    else {
      if (answer) {
        // After a refusal the state is read again, to show what the host really has. Without a
        // bridge this is skipped, and the code set by `findBridge` stands.
        const now = await settled(bridge.getState());
        if (!ticket.isCurrent) return false;
        if (now.ok) accept(now.data);
        else stale.value = true;
        // Set after `accept`, which puts the state's issue, or nothing, into the same field.
        errorCode.value = answer.error.code;
      }
      failedOperation.value = name;
      failedAuthorizationId.value = authorizationId;
    }
    // Must come before `readChange`, which does nothing while `busy` is set.
    endOperation();
    readChange();
    return answer?.ok === true;
  }

  function stopReading(): void {
    reads.renew();
    reading = undefined;
    loading.value = false;
  }

  function endOperation(): void {
    busy.value = false;
    operation.value = targetAuthorizationId.value = undefined;
  }

  async function setEnabled(enabled: boolean): Promise<boolean> {
    // `operate` checks this too, but by then the link of a running operation would already be
    // cleared.
    if (busy.value) return false;
    if (!enabled) clearExchange();
    return operate(enabled ? 'enable' : 'disable', (bridge) => bridge.setEnabled({ enabled }), accept);
  }

  async function createExchange(): Promise<boolean> {
    if (busy.value || !canPair.value) return false;
    // Taken before the call, so that the time the host needs for its answer counts against the
    // limit.
    const askedAt = performance.now();
    clearExchange();
    return operate(
      'generate',
      (bridge) => bridge.createExchange(),
      (created) => {
        // The expiry is a wall clock date, so it is turned into a remaining time and added to the
        // page's monotonic clock. With 60 s left and an answer after 4 s, the deadline is 64 s
        // after asking; with 200 s left, it is capped at 180 s after asking.
        const leftMs = Math.min(exchangeMs, Math.max(0, Date.parse(created.expiresAt) - Date.now()));
        exchangeDeadline.value = Math.min(askedAt + exchangeMs, performance.now() + leftMs);
        exchangeId = exchangeIdOf(created.url);
        exchange.value = created;
      },
    );
  }

  const revokeAuthorization = (authorizationId: string): Promise<boolean> =>
    operate('revoke', (bridge) => bridge.revokeAuthorization({ authorizationId }), accept, authorizationId);

  /** The list stays, so that the settings open with it the next time. */
  function closePage(): void {
    unfollow?.();
    unfollow = undefined;
    isChangePending = false;
    // Outdates every answer on its way. A dropped operation does not reset its own fields, which
    // is why `endOperation` is called below.
    visit.renew();
    stopReading();
    endOperation();
    failedOperation.value = failedAuthorizationId.value = undefined;
    clearExchange();
  }

  function resetAccountScope(): void {
    closePage();
    // Unlike a closed page, an ended account also loses the list and the last error.
    state.value = errorCode.value = undefined;
    stale.value = false;
  }
  onAccountEnd(resetAccountScope);

  return {
    state,
    exchange,
    exchangeStatus,
    exchangeDeadline,
    loading,
    busy,
    supported,
    canPair,
    errorCode,
    operation,
    targetAuthorizationId,
    failedOperation,
    failedAuthorizationId,
    stale,
    refresh,
    setEnabled,
    createExchange,
    revokeAuthorization,
    clearExchange,
    closePage,
    resetAccountScope,
  };
});

/**
 * Turns a rejected call into a failed result, so that callers handle one kind of failure and an
 * operation still gets to its end.
 */
const settled = <Answer>(answer: Promise<ResultEnvelope<Answer>>): Promise<ResultEnvelope<Answer>> =>
  answer.catch(() => errorResult('remote_access_unavailable'));

/**
 * Reads the id from the fragment: a link ending in `#exchangeId=abc` gives `abc`. A link that
 * cannot be parsed, or has no such entry, gives undefined, and `accept` then skips the comparison.
 */
const exchangeIdOf = (link: string): string | undefined =>
  new URLSearchParams(URL.parse(link)?.hash.slice(1)).get('exchangeId') ?? undefined;
