import { randomUUID } from 'node:crypto';
import type { Account, PaymentRecord } from './records/account.ts';
import { daysFromNow, hoursFromNow } from './records/ids.ts';
import { creditPackOf, type Language, paywallIn, planOf, plansIn, type SubscriptionPlan } from './records/plans.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';

export const subscriptionRoutes: Routes<AccountCall> = {
  /** The host refuses members that it does not know, and the pages read more than it does: only they name a language. */
  'GET /token-metering/usage-summary': ({ account: { credits }, headers }) =>
    /^(en|zh)/.test(headers['accept-language'] ?? '') ? { ...credits.summary, ...credits.forPages } : credits.summary,
  'POST /token-metering/report-limit-failure': ({ account }) => classifyLimit(account),

  'GET /subscription/current': ({ account }) => account.subscription,
  'GET /subscription/current-plan': ({ account }) => planOf(account.subscription.planType),
  'GET /subscription/plans': ({ headers }) => plansIn(languageOf(headers)),
  'GET /billing/paywall': ({ account, headers }) =>
    paywallIn(languageOf(headers), account.subscription.hasActivePaidSubscription),
  'GET /subscription/payment-records'({ account: { paymentRecords }, query }) {
    const wanted = paymentRecords.filter(
      ({ type, status, creationTime }) =>
        type === (query.get('type') || type) &&
        status === (query.get('status') || status) &&
        creationTime >= (query.get('startTime') ?? '') &&
        creationTime <= (query.get('endTime') || '9'),
    );
    const start = Number(query.get('skipCount') ?? 0);
    return {
      items: wanted.slice(start, start + Number(query.get('maxResultCount') ?? 20)),
      totalCount: wanted.length,
    };
  },

  'POST /subscription/checkout-session'({ account, hubs, paymentLink }, order: CheckoutOrder) {
    const pack = creditPackOf(order.planType);
    const plan = pack ?? planOf(order.planType);
    if (!plan?.purchasable) throw new ServiceError(400, 'App:Subscription:PlanNotPurchasable');
    const sessionId = randomUUID();
    account.checkouts.set(sessionId, 'open');
    const checkoutUrl = paymentLink({
      ...order,
      isOpen: () => account.checkouts.get(sessionId) === 'open',
      onPaid() {
        account.checkouts.set(sessionId, 'succeeded');
        const record = pack ? addCredits(account, pack) : subscribe(account, plan, plan.amount);
        hubs.push('subscription', account.id, 'OnPaymentSucceeded', { paymentRecordId: record.id });
        if (pack) hubs.push('subscription', account.id, 'OnUsageSummaryChanged');
        else hubs.push('subscription', account.id, 'OnSubscriptionChanged', { changeType: 'created' });
      },
      onDeclined() {
        account.checkouts.set(sessionId, 'failed');
        hubs.push('subscription', account.id, 'OnPaymentFailed');
      },
    });
    return { sessionId, checkoutUrl, expiresAt: hoursFromNow(1) };
  },
  'GET /subscription/checkout-session/{id}/status': ({ account, parameters }) => ({
    status: account.checkouts.get(parameters.id ?? '') ?? 'failed',
  }),
  'POST /subscription/cancel'({ account: { id, subscription }, hubs }) {
    const { status } = subscription;
    if (status !== 'active' && status !== 'grace_period') throw new ServiceError(400, 'App:Subscription:CannotCancel');
    Object.assign(subscription, { status: 'cancelled', cancelledAt: new Date().toISOString(), nextBillingDate: null });
    if (status === 'grace_period') Object.assign(subscription, { status: 'active', planType: 'free', amount: 0 });
    hubs.push('subscription', id, 'OnSubscriptionChanged', { changeType: 'cancelled' });
  },
  'PUT /subscription/overage-policy'({ account }, { overagePolicy }: { overagePolicy: string }) {
    account.subscription.overagePolicy = overagePolicy;
  },
  'POST /subscription/switch-token-mode'({ account }, { mode, force }: { mode: string; force: boolean }) {
    const working = account.workspace.agents.filter(({ workStatus }) => workStatus !== 'idle');
    if (working.length > 0 && !force) {
      const runningAgents = working.map(({ name }) => ({ name }));
      return { switched: false, requiresConfirmation: true, runningAgents };
    }
    account.subscription.activeTokenMode = mode;
    return { switched: true, requiresConfirmation: false, runningAgents: [] };
  },
  'POST /subscription/customer-portal-session': ({ paymentLink }, { returnUrl }: { returnUrl: string }) => {
    const nothing = (): void => {};
    const visit = { successUrl: returnUrl, cancelUrl: returnUrl, isOpen: () => true };
    return { portalUrl: paymentLink({ ...visit, onPaid: nothing, onDeclined: nothing }) };
  },
  'POST /subscription/retry-credential-provisioning'({ account: { subscription } }) {
    if (subscription.credentialStatus !== 'failed') throw new ServiceError(400, 'App:Subscription:CredentialNotFailed');
    subscription.credentialStatus = 'active';
  },
  'POST /subscription/reveal-credential': ({ account, modelsUrl }) => ({
    apiKey: account.apiKey,
    claude: { baseUrl: modelsUrl, authEnv: 'ANTHROPIC_API_KEY', model: 'claude-sonnet-5' },
    codex: { baseUrl: `${modelsUrl}/v1`, envKey: 'OPENAI_API_KEY', model: 'gpt-5.2' },
    scopes: ['models'],
  }),
};

interface CheckoutOrder {
  planType: string;
  successUrl: string;
  cancelUrl: string;
}

const languageOf = (headers: { 'accept-language'?: string }): Language =>
  headers['accept-language'] === 'zh-Hans' ? 'zh-Hans' : 'en';

const DAYS: Readonly<Record<string, number>> = { day: 1, month: 30, quarter: 91, year: 365 };

const CREDITS_PER_USD = 100;

/** Puts the account on a plan that has just been paid. */
export function subscribe(account: Account, plan: SubscriptionPlan, amountUsd: number): PaymentRecord {
  const { subscription, credits } = account;
  const start = new Date().toISOString();
  const end = daysFromNow(plan.durationValue * DAYS[plan.durationUnit]!);
  Object.assign(subscription, {
    planType: plan.planType,
    status: 'active',
    amount: plan.amount,
    computeQuotaUsd: plan.productMonthlyCredits / CREDITS_PER_USD,
    currentPeriodStart: start,
    currentPeriodEnd: end,
    nextBillingDate: end,
    cancelledAt: null,
    hasActivePaidSubscription: true,
    hasPaymentHistory: true,
  });
  Object.assign(credits.summary, {
    totalQuota: plan.productMonthlyCredits,
    usedQuota: 0,
    remainingQuota: plan.productMonthlyCredits,
    usagePercent: 0,
    subscriptionTotalQuota: plan.productMonthlyCredits,
    subscriptionUsedQuota: 0,
    subscriptionStatus: 'active',
    hasActivePaidSubscription: true,
    hasRealPaymentHistory: true,
    currentPeriodEnd: end,
    subscriptionExpiresAt: end,
  });
  credits.forPages.planDisplayName = plan.displayName;
  return recordPayment(account, plan, amountUsd, end);
}

function addCredits(account: Account, pack: SubscriptionPlan): PaymentRecord {
  const { summary, forPages } = account.credits;
  summary.totalQuota += pack.monthlyCredits;
  summary.remainingQuota += pack.monthlyCredits;
  forPages.accountCreditBalance += pack.monthlyCredits;
  return recordPayment(account, pack, pack.amount, account.subscription.currentPeriodEnd);
}

function recordPayment(
  { subscription, paymentRecords }: Account,
  { currency }: SubscriptionPlan,
  amountUsd: number,
  billingPeriodEnd: string,
): PaymentRecord {
  const creationTime = new Date().toISOString();
  const record: PaymentRecord = {
    id: randomUUID(),
    subscriptionId: subscription.id,
    type: 'charge',
    status: 'success',
    amountUsd,
    currency,
    creationTime,
    billingPeriodStart: creationTime,
    billingPeriodEnd,
    reason: null,
  };
  paymentRecords.unshift(record);
  return record;
}

function classifyLimit({ credits: { summary } }: Account) {
  const { fiveHourWindow, remainingQuota, currentPeriodEnd, upgradeAvailable } = summary;
  const limitScope = fiveHourWindow.reached ? 'five_hour' : remainingQuota === 0 ? 'monthly' : null;
  return {
    classification: limitScope ? 'classified' : 'unclassified',
    limitScope,
    fiveHourResetAt: limitScope === 'five_hour' ? fiveHourWindow.resetAt : null,
    monthlyResetAt: limitScope === 'monthly' ? currentPeriodEnd : null,
    weeklyResetAt: null,
    upgradeAvailable,
  };
}
