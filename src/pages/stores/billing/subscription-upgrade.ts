import { defineStore } from 'pinia';
import { computed, ref, shallowRef, type Ref } from 'vue';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { followOrder, type FollowedOrder } from '#pages/kit/followed-order.ts';
import { createLastWords } from '#pages/kit/last-words.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { openHostedPaymentAction } from './hosted-payment.ts';
import { answeredInTime, newestAnswer } from '#pages/client/service-answers.ts';
import { useSubscriptionStore } from './subscription.ts';
import {
  activeUpgradeExists,
  awaitsPayment,
  idempotencyKeyConflict,
  isOutdated,
  isPaymentActionExpiring,
  isTerminal,
  subscriptionUpgradeApi,
  upgradeErrorOf,
  type PaymentAction,
  type UpgradeConfirmResult,
  type UpgradeError,
  type UpgradeOrder,
  type UpgradePreview,
} from './upgrade-orders.ts';

const pollInterval = 2_000;
const pollWindow = 120_000;

/** The user's way to a higher plan: estimate, order, payment, and what the service makes of it. */
export const useSubscriptionUpgradeStore = defineStore('subscriptionUpgrade', () => {
  const preview = shallowRef<UpgradePreview | null>(null);
  const order = shallowRef<UpgradeOrder | null>(null);
  /** Of the last call that failed, until the next one begins. */
  const error = ref<UpgradeError | null>(null);
  const previewing = ref(false);
  const confirming = ref(false);
  const cancelling = ref(false);
  /** Why the user was not led to the payment. */
  const paymentErrorKey = ref<string | null>(null);

  /** Repeated until its order is known to have failed, so that one wish never makes two orders. */
  let attempt: { readonly targetPlanId: string; readonly idempotencyKey: string } | undefined;
  let followedUpOrder: string | undefined;

  const canStartAttempt = computed(
    () =>
      !order.value ||
      order.value.status === 'failed' ||
      (order.value.status === 'compensation_pending' && !order.value.paymentAction),
  );
  const isAsking = computed(() => confirming.value || cancelling.value);
  const canConfirm = computed(() => canStartAttempt.value && !isAsking.value);
  const canCancel = computed(() => order.value !== null && awaitsPayment(order.value) && !isAsking.value);

  /** Nothing after a failure, which stays in `error`, and nothing once nobody wants the answer any more. */
  async function ask<T>(call: () => Promise<T>, busy?: Ref<boolean>, wanted = accountTicket()): Promise<T | undefined> {
    error.value = null;
    if (busy) busy.value = true;
    try {
      const answer = await call();
      return wanted.isCurrent ? answer : undefined;
    } catch (failure) {
      if (wanted.isCurrent) error.value = upgradeErrorOf(failure);
      return undefined;
    } finally {
      if (busy && wanted.isCurrent) busy.value = false;
    }
  }

  // ---- The held order ----

  /** Also of orders that are held no more, for an answer may be on its way from before that. */
  const lastWords = createLastWords<UpgradeOrder>((record, held) => (isOutdated(record, held) ? -1 : 0));

  function hold(record: UpgradeOrder): void {
    if (!lastWords.tell(record.id, record)) return;
    const earlier = order.value?.id === record.id ? order.value : undefined;
    if (!earlier) {
      release();
      followed = follow(record.id);
    }
    // The service does not repeat the way to pay with every record.
    const paymentAction = (record.paymentAction ?? (awaitsPayment(record) && earlier?.paymentAction)) || null;
    order.value = { ...record, paymentAction: isTerminal(record) ? null : paymentAction };
    if (record.status === 'failed') attempt = undefined;
    if (isTerminal(record)) {
      stopPolling();
      paymentErrorKey.value = null;
    }
    if (record.status === 'completed') void followUp(record.id);
  }

  /** For answers about the held order, which may cross. */
  function update(record: UpgradeOrder): void {
    if (order.value?.id === record.id) hold(record);
  }

  /** What the service calls the account's active order. Only one that has ended gives way to another. */
  function adopt(active: UpgradeOrder): void {
    if (!order.value || (order.value.id !== active.id && isTerminal(order.value))) hold(active);
    else update(active);
    if (order.value?.id === active.id) pollOrder();
  }

  function release(): void {
    stopPolling();
    followed?.end();
    followed = undefined;
    order.value = null;
    paymentErrorKey.value = null;
    followedUpOrder = undefined;
  }

  function drop(): void {
    release();
    attempt = undefined;
  }

  /** Once for each order: the plan has changed, and with it what the screens show. */
  async function followUp(id: string): Promise<void> {
    if (followedUpOrder === id) return;
    followedUpOrder = id;
    const account = accountTicket();
    const subscription = useSubscriptionStore();
    await Promise.all([
      subscription.fetchCurrentSubscription(),
      subscription.fetchPlans(),
      subscription.fetchPaymentRecords(),
    ]);
    const active = account.isCurrent && (await readActive().catch(() => null));
    if (active === undefined || !account.isCurrent || order.value?.id !== id) return;
    if (active) adopt(active);
    else drop();
  }

  // ---- Reading it ----

  let followed: FollowedOrder | undefined;
  let isPolled = false;

  const follow = (id: string): FollowedOrder =>
    followOrder({
      read: () => answeredInTime(subscriptionUpgradeApi.get(id)),
      isOver: isTerminal,
      onNews: update,
    });

  async function queryOrder(): Promise<UpgradeOrder | null> {
    const reading = followed?.look();
    if (reading) await ask(() => reading);
    return order.value;
  }

  function pollOrder(): void {
    if (isPolled || !order.value || isTerminal(order.value)) return;
    isPolled = true;
    followed?.poll({ interval: pollInterval, timeLimit: pollWindow, onGivenUp: stopPolling });
  }

  function stopPolling(): void {
    isPolled = false;
    followed?.stopPolling();
  }

  const activeReads = newestAnswer();

  /** Undefined when a later read has been answered before. */
  async function readActive(): Promise<UpgradeOrder | null | undefined> {
    const isNews = activeReads();
    const active = await answeredInTime(subscriptionUpgradeApi.getActive());
    return isNews() ? active : undefined;
  }

  async function restoreActive(): Promise<UpgradeOrder | null> {
    const held = order.value?.id;
    const active = await ask(readActive);
    if (active) adopt(active);
    else if (active === null && held && order.value?.id === held) drop();
    return active ?? null;
  }

  /** An order under review is read as the active one: it is over when the service has none any more. */
  const readAgain = (): Promise<UpgradeOrder | null> =>
    order.value?.status === 'manual_review' ? restoreActive() : queryOrder();

  function refreshStatus(): Promise<UpgradeOrder | null> {
    paymentErrorKey.value = null;
    return readAgain();
  }

  // ---- What the user does ----

  const previews = new Scope();

  async function loadPreview(targetPlanId: string): Promise<UpgradePreview | null> {
    const hasEnded = order.value?.status === 'completed' || order.value?.status === 'failed';
    if (hasEnded && order.value?.targetPlan.id !== targetPlanId) drop();
    const latest = allOf(accountTicket(), previews.renew());
    const estimate = await ask(() => answeredInTime(subscriptionUpgradeApi.preview(targetPlanId)), previewing, latest);
    if (estimate) preview.value = estimate;
    return estimate ?? null;
  }

  async function confirmForCurrentPlatform(targetPlanId: string): Promise<UpgradeConfirmResult | null> {
    if (!canConfirm.value) return null;
    if (attempt?.targetPlanId !== targetPlanId) attempt = { targetPlanId, idempotencyKey: crypto.randomUUID() };
    const confirmation = { ...attempt, paymentActionMode: 'hosted' } as const;
    const account = accountTicket();
    const result = await ask(async () => {
      const { successUrl, cancelUrl } = await getPlatformAdapter().prepareCheckoutReturn();
      account.check();
      return answeredInTime(subscriptionUpgradeApi.confirm({ ...confirmation, successUrl, cancelUrl }));
    }, confirming);
    if (!result) {
      const code = error.value?.code;
      if (code === activeUpgradeExists || code === idempotencyKeyConflict || code === null) await showActive();
      // Only the answer was lost.
      if (code === null && order.value?.targetPlan.id === targetPlanId && awaitsPayment(order.value))
        error.value = null;
      return null;
    }
    const record = { ...result.order, paymentAction: result.order.paymentAction ?? result.paymentAction };
    if (order.value?.id === record.id) update(record);
    else hold(record);
    if (!order.value?.paymentAction) pollOrder();
    return result;
  }

  /** Beside the refusal: the order that the user can continue or cancel. */
  async function showActive(): Promise<void> {
    const account = accountTicket();
    const active = await readActive().catch(() => undefined);
    if (!account.isCurrent) return;
    if (active) adopt(active);
    // The order of this key is over: another attempt needs a key of its own.
    else if (active === null && error.value?.code === idempotencyKeyConflict) attempt = undefined;
  }

  async function cancel(): Promise<UpgradeOrder | null> {
    const id = order.value?.id;
    if (!id || !canCancel.value) return null;
    const record = await ask(() => answeredInTime(subscriptionUpgradeApi.cancel(id)), cancelling);
    if (record) update(record);
    return record ?? null;
  }

  /** Whether the user is on the way to the payment. */
  async function executePaymentAction(given?: PaymentAction | null): Promise<boolean> {
    const account = accountTicket();
    let action = given ?? order.value?.paymentAction;
    if (action && isPaymentActionExpiring(action)) {
      await refreshStatus();
      if (!account.isCurrent) return false;
      action = order.value?.paymentAction;
    }
    const isUsable = order.value && !isTerminal(order.value) && action && !isPaymentActionExpiring(action);
    if (!action || !isUsable) {
      paymentErrorKey.value = paymentErrorKeys.action_unavailable;
      return false;
    }
    const failure = await openPaymentPage(action);
    if (!account.isCurrent) return false;
    paymentErrorKey.value = failure && paymentErrorKeys[failure];
    stopPolling();
    pollOrder();
    return failure === null;
  }

  function reset(): void {
    drop();
    previews.renew();
    preview.value = error.value = null;
    previewing.value = confirming.value = cancelling.value = false;
  }
  onAccountEnd(reset);

  return {
    preview,
    order,
    error,
    previewing,
    confirming,
    cancelling,
    paymentErrorKey,
    canStartAttempt,
    canConfirm,
    canCancel,
    loadPreview,
    confirmForCurrentPlatform,
    queryOrder,
    restoreActive,
    stopPolling,
    cancel,
    executePaymentAction,
    refreshStatus,
    handleSubscriptionUpgradeChanged: readAgain,
    reset,
  };
});

const paymentErrorKeys = {
  hosted_url_invalid: 'subscriptionUpgrade.errors.hostedUrlInvalid',
  action_unavailable: 'subscriptionUpgrade.errors.paymentActionUnavailable',
};

async function openPaymentPage({ type, url, expiresAt }: PaymentAction): Promise<keyof typeof paymentErrorKeys | null> {
  if (type !== 'hosted_payment_action' && type !== 'hosted_checkout_action') return 'action_unavailable';
  // The way back stays open as long as the payment can be made.
  if (expiresAt)
    await getPlatformAdapter()
      .updateCheckoutReturnExpiry(expiresAt)
      .catch(() => false);
  const result = openHostedPaymentAction(url ?? '');
  return result.accepted ? null : result.error;
}
