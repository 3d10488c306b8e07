/*
 * Holds what the signed-in account may have refunded, the quote for it and the requests made so
 * far, for pages to show. The requests live in `createRefunds`, one set for an account, while this
 * store adds the capability, the quote, the last error and a loading count. User actions pass
 * through `attempt`, which turns a failure into `error` and a null. News from the notification hub
 * goes straight to the requests, and a reconnection reads everything again. Whatever outlasts its
 * account is dropped by means of a ticket taken before the wait.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { newestAnswer } from '#pages/client/service-answers.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { persist } from '#pages/kit/recovery.ts';
import { notificationHub } from '#pages/workspace/notices/notice-api.ts';
import { askForRefund, refundPorts, type RefundCapability, type RefundQuote } from './refund-api.ts';
import { createRefunds, type RefundRequest, type RefundStatusChange } from './refunds.ts';

/**
 * Stands in when the capability cannot be read: submission stays closed instead of being left open
 * by a failure.
 */
const unavailable: RefundCapability = {
  submissionEnabled: false,
  refundWindowDays: 7,
  disabledReasonCode: 'unavailable',
};

/** What the user can have refunded, and what became of the requests for it. */
export const useSubscriptionRefundStore = defineStore('subscription-refund', () => {
  const capability = shallowRef<RefundCapability | null>(null);
  const quote = shallowRef<RefundQuote | null>(null);
  // The id and not the request itself, so that `currentRefund` follows each change in `items`.
  const currentRefundId = ref<string | null>(null);
  // A count and not a flag, because a quote and a submission may overlap: the first to end must
  // not hide the other.
  const running = ref(0);
  /** As it was raised by the last call that failed. */
  const error = shallowRef<unknown>(null);
  // Widens the port of the same name: a settled refund also changes what can be refunded next, so
  // the capability is read again.
  const onSettled = (): void => {
    refundPorts.onSettled();
    void loadCapability();
  };
  const refunds = accountState((account) => createRefunds({ ...refundPorts, onSettled }, account));

  /** Nothing after a failure, and nothing for an account that has left. */
  async function attempt<Answer>(call: () => Promise<Answer>): Promise<Answer | null> {
    const account = accountTicket();
    error.value = null;
    try {
      const answer = await call();
      return account.isCurrent ? answer : null;
    } catch (failure) {
      if (account.isCurrent) error.value = failure;
      return null;
    }
  }

  async function whileLoading<Answer>(call: () => Promise<Answer>): Promise<Answer> {
    const account = accountTicket();
    running.value += 1;
    try {
      return await call();
    } finally {
      // The end of an account sets the count to 0. A late call of the former account would take it
      // to -1, and the next account's first call would then show as 0, not loading.
      if (account.isCurrent) running.value -= 1;
    }
  }

  const capabilityAnswer = newestAnswer();
  async function loadCapability(billingOrderId?: string): Promise<void> {
    // Taken before the request, so that an older answer arriving late cannot overwrite a newer
    // one.
    const isNews = capabilityAnswer();
    const answer = await askForRefund<RefundCapability>('capability', billingOrderId).catch(() => unavailable);
    if (isNews()) capability.value = answer;
  }

  const quoteAnswer = newestAnswer();
  const loadQuote = (billingOrderId = capability.value?.targetOrderId): Promise<RefundQuote | null> =>
    whileLoading(async () => {
      const isNews = quoteAnswer();
      const answer = await attempt(() => askForRefund<RefundQuote>('quote', billingOrderId));
      // A failed quote leaves the former one in place. An overtaken answer is not stored either,
      // but its caller still receives it.
      if (answer && isNews()) quote.value = answer;
      return answer;
    });

  async function loadDetail(id?: string | null): Promise<void> {
    // Set before the request is loaded: until it arrives, `currentRefund` is null unless the list
    // already has it. Without an id the selection is cleared.
    currentRefundId.value = id ?? null;
    if (id) await refunds.value.load(id);
  }

  async function loadHistory(): Promise<void> {
    await attempt(() => refunds.value.loadHistory());
  }

  /** The request that the service has taken; nothing when it has not, or when nobody knows (`isUndecided`). */
  const submit = (
    reason: string,
    reasonNote: string | null,
    billingOrderId = quote.value?.billingOrderId ?? quote.value?.targetOrderId ?? capability.value?.targetOrderId,
    quoteVersion = quote.value?.quoteVersion,
  ): Promise<RefundRequest | null> =>
    whileLoading(async () => {
      // Undefined fields would vanish from the JSON body, so missing values are sent as null.
      const application = {
        reason,
        reasonNote,
        billingOrderId: billingOrderId ?? null,
        quoteVersion: quoteVersion ?? null,
      };
      const refund = await attempt(() => refunds.value.submit(application));
      if (refund) currentRefundId.value = refund.id;
      return refund;
    });

  // False covers a failure, with the reason in `error`, and an account that left meanwhile.
  const withdraw = async (refund: RefundRequest): Promise<boolean> =>
    (await attempt(async () => {
      await refunds.value.withdraw(refund);
      return true;
    })) ?? false;

  const handleStatusChanged = (news: RefundStatusChange): Promise<void> => refunds.value.receiveStatus(news);

  /** Something may have been missed. */
  async function reconcileAfterReconnect(): Promise<void> {
    // Calls the port itself and not the local `onSettled`, which would read the capability a
    // second time beside the next line.
    refundPorts.onSettled();
    await Promise.all([loadHistory(), loadCapability()]);
  }

  /** For the time of the sign-in. */
  async function follow(): Promise<void> {
    const account = accountTicket();
    const isWanted = (): boolean => account.isCurrent;
    await persist(() => notificationHub.start().then(() => true), isWanted);
    // The account may have left during the wait; handlers registered now would serve nobody.
    if (!isWanted()) return;
    notificationHub.on('OnRefundStatusChanged', (news) => void handleStatusChanged(news));
    notificationHub.onReconnected(() => void reconcileAfterReconnect());
    // A page that was faster has missed what came before.
    if (capability.value) await reconcileAfterReconnect();
  }

  function reset(): void {
    capability.value = quote.value = currentRefundId.value = error.value = null;
    running.value = 0;
  }
  onAccountEnd(reset);

  return {
    capability,
    quote,
    /** The one that is looked at. */
    currentRefund: computed(() => refunds.value.items.value.find(({ id }) => id === currentRefundId.value) ?? null),
    /** The newest first. */
    items: computed(() => refunds.value.items.value),
    loading: computed(() => running.value > 0),
    error,
    submissionProcessing: computed(() => refunds.value.isProcessing.value),
    submissionEnabled: computed(() => capability.value?.submissionEnabled === true),
    // A function and not a computed value: it is asked at the moment of the call.
    isUndecided: () => refunds.value.isUndecided(),

    loadCapability,
    loadQuote,
    loadDetail,
    loadHistory,
    submit,
    withdraw,
    handleStatusChanged,
    reconcileAfterReconnect,
    follow,
    reset,
  };
});
