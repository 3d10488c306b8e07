import { randomUUID } from 'node:crypto';
import type { Account, PaymentRecord } from './records/account.ts';
import { daysFromNow, hoursFromNow } from './records/ids.ts';
import { PAYWALL, PLANS, type SubscriptionPlan } from './records/plans.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';

export const subscriptionRoutes: Routes<AccountCall> = {
  /** The host refuses members that it does not know, and the pages read more than it does: only they name a language. */
  'GET /token-metering/usage-summary': ({ account: { credits }, headers }) =>
    /^(en|zh)/.test(headers['accept-language'] ?? '') ? { ...credits.summary, ...credits.forPages } : credits.summary,
  'POST /token-metering/report-limit-failure': ({ account }) => classifyLimit(account),

  'GET /subscription/current': ({ account }) => account.subscription,
  'GET /subscription/current-plan': ({ account }) => planOf(account.subscription.planType),
  'GET /subscription/plans': () => PLANS,
  'GET /billing/paywall': () => PAYWALL,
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
    const plan = planOf(order.planType);
    if (!plan?.purchasable) throw new ServiceError(400, 'App:Subscription:PlanNotPurchasable');
    const sessionId = randomUUID();
    account.checkouts.set(sessionId, 'open');
    const checkoutUrl = paymentLink({
      ...order,
      isOpen: () => account.checkouts.get(sessionId) === 'open',
      onPaid() {
        account.checkouts.set(sessionId, 'succeeded');
        const record = subscribe(account, plan, plan.amount);
        hubs.push('subscription', account.id, 'OnPaymentSucceeded', { paymentRecordId: record.id });
        hubs.push('subscription', account.id, 'OnSubscriptionChanged', { changeType: 'created' });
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
  'POST /subscription/cancel'({ account: { subscription } }) {
    if (subscription.status !== 'active') throw new ServiceError(400, 'App:Subscription:CannotCancel');
    Object.assign(subscription, { status: 'cancelled', cancelledAt: new Date().toISOString(), nextBillingDate: null });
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

export const planOf = (planType: string): SubscriptionPlan | undefined =>
  PLANS.find((plan) => plan.planType === planType);

/** Puts the account on a plan that has just been paid. */
export function subscribe(
  { subscription, credits, paymentRecords }: Account,
  plan: SubscriptionPlan,
  amountUsd: number,
) {
  const start = new Date().toISOString();
  const end = daysFromNow(30);
  Object.assign(subscription, {
    planType: plan.planType,
    status: 'active',
    amount: plan.amount,
    currentPeriodStart: start,
    currentPeriodEnd: end,
    nextBillingDate: end,
    cancelledAt: null,
    hasActivePaidSubscription: true,
    hasPaymentHistory: true,
  });
  Object.assign(credits.summary, {
    totalQuota: plan.monthlyCredits,
    usedQuota: 0,
    remainingQuota: plan.monthlyCredits,
    usagePercent: 0,
    subscriptionTotalQuota: plan.monthlyCredits,
    subscriptionUsedQuota: 0,
    subscriptionStatus: 'active',
    hasActivePaidSubscription: true,
    hasRealPaymentHistory: true,
    currentPeriodEnd: end,
    subscriptionExpiresAt: end,
  });
  credits.forPages.planDisplayName = plan.displayName;
  const record: PaymentRecord = {
    id: randomUUID(),
    subscriptionId: subscription.id,
    type: 'charge',
    status: 'success',
    amountUsd,
    currency: plan.currency,
    creationTime: start,
    billingPeriodStart: start,
    billingPeriodEnd: end,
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
