import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { answeredInTime, newestAnswer, type StoreError } from '#pages/client/service-answers.ts';
import {
  subscriptionApi,
  subscriptionErrorMessage,
  type CurrentSubscription,
  type OveragePolicy,
  type PaymentRecord,
  type PaymentRecordQuery,
  type Paywall,
  type SubscriptionPlan,
  type TokenMode,
  type TokenModeSwitchResult,
} from './subscription-api.ts';

type Body<Call extends keyof typeof subscriptionApi> = Parameters<(typeof subscriptionApi)[Call]>[0];

/** The user's plan, what else could be bought, and everything that can be asked of the service about it. */
export const useSubscriptionStore = defineStore('subscription', () => {
  const currentSubscription = shallowRef<CurrentSubscription | null>(null);
  const currentPlan = shallowRef<SubscriptionPlan | null>(null);
  const plans = shallowRef<readonly SubscriptionPlan[]>([]);
  const paywall = shallowRef<Paywall | null>(null);
  const paymentRecords = shallowRef<readonly PaymentRecord[]>([]);
  const paymentRecordsTotalCount = ref(0);
  const runningLoads = ref(0);
  /** Of the last call that failed, until the next one begins. */
  const error = ref<StoreError | null>(null);

  /** Nothing after a failure, which stays in `error`, and nothing for an account that has left. */
  async function attempt<T>(call: () => Promise<T>): Promise<T | null> {
    const account = accountTicket();
    try {
      const answer = await call();
      return account.isCurrent ? answer : null;
    } catch (failure) {
      if (account.isCurrent) error.value = subscriptionErrorMessage(failure);
      return null;
    }
  }

  function ask<T>(call: () => Promise<T>): Promise<T | null> {
    clearError();
    return attempt(call);
  }

  async function load<T>(call: () => Promise<T>): Promise<T | null> {
    const account = accountTicket();
    runningLoads.value += 1;
    const answer = await ask(call);
    if (account.isCurrent) runningLoads.value -= 1;
    return answer;
  }

  // ---- Reading ----

  const answers = {
    subscription: newestAnswer(),
    plan: newestAnswer(),
    plans: newestAnswer(),
    paywall: newestAnswer(),
    paymentRecords: newestAnswer(),
  };

  async function fetchCurrentSubscription(): Promise<CurrentSubscription | null> {
    const isNews = answers.subscription();
    const answer = await load(subscriptionApi.getCurrent);
    if (!answer) return null;
    const subscription = { ...answer, planType: answer.planType || freePlan };
    if (isNews()) currentSubscription.value = subscription;
    return subscription;
  }

  async function fetchCurrentPlan(): Promise<SubscriptionPlan | null> {
    const isNews = answers.plan();
    currentPlan.value = null;
    const plan = (await attempt(subscriptionApi.getCurrentPlan)) ?? null;
    if (plan && isNews()) currentPlan.value = plan;
    return plan;
  }

  async function fetchPlans(): Promise<readonly SubscriptionPlan[]> {
    const isNews = answers.plans();
    const list = await load(subscriptionApi.getPlans);
    if (list && isNews()) plans.value = list;
    return list ?? [];
  }

  /** After a failure there is none, so that nobody buys at yesterday's price. */
  async function fetchPaywall(options?: Body<'getPaywall'>): Promise<Paywall | null> {
    const isNews = answers.paywall();
    const answer = await load(() => subscriptionApi.getPaywall(options));
    if (isNews()) paywall.value = answer;
    return answer;
  }

  let shownRecords: PaymentRecordQuery = {};
  /** Without a query the page on the screen is read anew. */
  async function fetchPaymentRecords(query = shownRecords): Promise<readonly PaymentRecord[]> {
    shownRecords = query;
    const isNews = answers.paymentRecords();
    const page = await load(() => subscriptionApi.getPaymentRecords(query));
    if (page && isNews()) {
      paymentRecords.value = page.items;
      paymentRecordsTotalCount.value = page.totalCount;
    }
    return page?.items ?? [];
  }

  // ---- Changing ----

  /**
   * Whether the service did it. A subscription that cannot be read afterwards changes nothing about that. After a failure
   * the subscription tells: the answer may have been lost, and a request that was sent again is refused because of the
   * first one.
   */
  async function change(
    call: () => Promise<void>,
    isDone: (subscription: CurrentSubscription) => boolean,
  ): Promise<boolean> {
    const account = accountTicket();
    clearError();
    const answer = call();
    const failure = await answeredInTime(answer).then(
      () => null,
      (reason: unknown) => subscriptionErrorMessage(reason),
    );
    if (!account.isCurrent) return false;
    const now = await fetchCurrentSubscription();
    if (!failure || (now && isDone(now))) return true;
    if (account.isCurrent) error.value = failure;
    // It may be done after all, when nobody waits for it any more.
    void answer.then(
      () => void (account.isCurrent && fetchCurrentSubscription()),
      () => {},
    );
    return false;
  }

  /** The service may want a confirmation first; the same call with `force` gives it. */
  async function switchTokenMode(mode: TokenMode, force = false): Promise<TokenModeSwitchResult | null> {
    const account = accountTicket();
    let result: TokenModeSwitchResult | null = null;
    const isDone = await change(
      async () => void (result = await subscriptionApi.switchTokenMode({ mode, force })),
      ({ activeTokenMode }) => activeTokenMode === mode,
    );
    if (!account.isCurrent) return null;
    return result ?? (isDone ? { switched: true, requiresConfirmation: false, runningAgents: [] } : null);
  }

  function clearError(): void {
    error.value = null;
  }

  /** Plans and prices are the same for everybody. */
  function reset(): void {
    currentSubscription.value = currentPlan.value = error.value = null;
    paymentRecords.value = [];
    paymentRecordsTotalCount.value = runningLoads.value = 0;
    shownRecords = {};
  }
  onAccountEnd(reset);

  const is = (status: CurrentSubscription['status']) => computed(() => currentSubscription.value?.status === status);
  const isActive = is('active');
  const isGracePeriod = is('grace_period');

  return {
    currentSubscription,
    currentPlan,
    plans,
    paywall,
    paymentRecords,
    paymentRecordsTotalCount,
    loading: computed(() => runningLoads.value > 0),
    error,

    isTrackB: computed(() => currentSubscription.value?.track === 'track_b'),
    isActive,
    isGracePeriod,
    canCancel: computed(() => isActive.value || isGracePeriod.value),
    isPendingDowngrade: is('pending_downgrade'),
    isRefundPending: is('refund_pending'),
    hasUpgradablePlan: computed(() => {
      const current = currentSubscription.value?.planType ?? freePlan;
      const order = plans.value.find(({ planType }) => planType === current)?.sortOrder ?? 0;
      return plans.value.some(({ launched, purchasable, sortOrder }) => launched && purchasable && sortOrder > order);
    }),
    isActivatingSubscription: computed(
      () =>
        currentSubscription.value?.hasActivePaidSubscription === true &&
        currentSubscription.value.credentialStatus === 'pending',
    ),

    fetchCurrentSubscription,
    fetchCurrentPlan,
    fetchPlans,
    fetchPaywall,
    fetchPaymentRecords,

    createCheckoutSession: (order: Body<'createCheckoutSession'>) =>
      ask(() => subscriptionApi.createCheckoutSession(order)),
    getCheckoutSessionStatus: (sessionId: string) => ask(() => subscriptionApi.getCheckoutSessionStatus(sessionId)),
    cancelSubscription: (cancellation: Body<'cancel'>) =>
      change(
        () => subscriptionApi.cancel(cancellation),
        ({ status, planType }) => status === 'cancelled' || status === 'pending_downgrade' || planType === freePlan,
      ),
    updateOveragePolicy: (overagePolicy: OveragePolicy) =>
      change(
        () => subscriptionApi.updateOveragePolicy({ overagePolicy }),
        (subscription) => subscription.overagePolicy === overagePolicy,
      ),
    switchTokenMode,
    createCustomerPortalSession: (visit: Body<'createCustomerPortalSession'>) =>
      ask(() => subscriptionApi.createCustomerPortalSession(visit)),
    retryCredentialProvisioning: () =>
      change(subscriptionApi.retryCredentialProvisioning, ({ credentialStatus }) => credentialStatus !== 'failed'),
    revealCredential: () => ask(subscriptionApi.revealCredential),

    handlePaymentSucceeded: fetchCurrentSubscription,
    handlePaymentFailed: fetchCurrentSubscription,
    handleGracePeriodExpired: fetchCurrentSubscription,
    handleSubscriptionChanged: fetchCurrentSubscription,
    clearError,
    reset,
  };
});

const freePlan = 'free';
