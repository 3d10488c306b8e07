import { randomUUID } from 'node:crypto';
import type { Account, UpgradeOrder } from './records/account.ts';
import { hoursFromNow } from './records/ids.ts';
import { cents, planOf, type SubscriptionPlan } from './records/plans.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';
import { subscribe } from './subscription-routes.ts';

const IN_PROGRESS = new Set(['created', 'freezing', 'stripe_processing']);

export const upgradeRoutes: Routes<AccountCall> = {
  'GET /subscription-upgrade/active': ({ account }) => activeOrder(account),

  'POST /subscription-upgrade/preview'({ account }, { targetPlanId }: { targetPlanId: string }) {
    const { plan, money, paidQuota, sourcePlan } = estimate(account, targetPlanId);
    return {
      targetPlan: {
        id: plan.id,
        skuCode: plan.id,
        name: plan.displayName,
        grossAmount: plan.amount,
        totalUnits: plan.productMonthlyCredits,
      },
      sourcePlan,
      currency: money.currency,
      paidQuota,
      estimatedCreditAmount: money.creditAmount,
      estimatedAmountDue: money.amountDue,
    };
  },

  'POST /subscription-upgrade/confirm'({ account, hubs, paymentLink }, request: Confirmation) {
    const repeated = account.upgradeOrders.find(({ idempotencyKey }) => idempotencyKey === request.idempotencyKey);
    if (repeated) return { order: repeated.order, paymentAction: repeated.order.paymentAction };
    if (activeOrder(account)) throw refusal(409, 'ACTIVE_UPGRADE_EXISTS');

    const { plan, ...amounts } = estimate(account, request.targetPlanId);
    const tellChange = (): void =>
      hubs.push('subscription', account.id, 'OnSubscriptionChanged', { changeType: 'upgraded' });
    const url = paymentLink({
      ...request,
      isOpen: () => IN_PROGRESS.has(order.status),
      onPaid() {
        advance(order, 'completed');
        subscribe(account, plan, order.money.amountDue);
        tellChange();
      },
      onDeclined() {
        advance(order, 'failed');
        tellChange();
      },
    });
    const order: UpgradeOrder = {
      id: randomUUID(),
      status: 'stripe_processing',
      stateVersion: 1,
      targetPlan: { id: plan.id, skuCode: plan.id, code: plan.planType, name: plan.displayName },
      ...amounts,
      paymentAction: { type: 'hosted_payment_action', url, expiresAt: hoursFromNow(1) },
    };
    account.upgradeOrders.push({ idempotencyKey: request.idempotencyKey, order });
    return { order, paymentAction: order.paymentAction };
  },

  'GET /subscription-upgrade/{id}': ({ account, parameters }) => orderOf(account, parameters.id),
  'POST /subscription-upgrade/{id}/cancel'({ account, parameters }) {
    const order = orderOf(account, parameters.id);
    if (!IN_PROGRESS.has(order.status)) throw refusal(409, 'ORDER_NOT_CANCELLABLE');
    return advance(order, 'failed');
  },
};

interface Confirmation {
  targetPlanId: string;
  idempotencyKey: string;
  successUrl: string;
  cancelUrl: string;
}

const refusal = (status: number, reason: string) => new ServiceError(status, `App:SubscriptionUpgrade:${reason}`);

const activeOrder = ({ upgradeOrders }: Account): UpgradeOrder | undefined =>
  upgradeOrders.find(({ order }) => IN_PROGRESS.has(order.status))?.order;

function orderOf({ upgradeOrders }: Account, id?: string): UpgradeOrder {
  const found = upgradeOrders.find(({ order }) => order.id === id);
  if (!found) throw refusal(404, 'ORDER_NOT_FOUND');
  return found.order;
}

const advance = (order: UpgradeOrder, status: string): UpgradeOrder =>
  Object.assign(order, { status, stateVersion: order.stateVersion + 1, paymentAction: null });

/** What is left of the paid credits is taken off the price of the new plan. */
function estimate({ subscription, credits }: Account, targetPlanId: string) {
  const source = planOf(subscription.planType);
  const plan: SubscriptionPlan | undefined = planOf(targetPlanId);
  if (!plan || !source || plan.sortOrder <= source.sortOrder) throw refusal(400, 'INVALID_TARGET_PLAN');
  const { subscriptionTotalQuota: totalUnits, subscriptionUsedQuota: usedUnits } = credits.summary;
  const remainingUnits = totalUnits - usedUnits;
  const creditAmount = cents((subscription.amount * remainingUnits) / totalUnits);
  return {
    plan,
    sourcePlan: { name: source.displayName },
    paidQuota: { totalUnits, usedUnits, remainingUnits },
    money: {
      grossAmount: plan.amount,
      currency: plan.currency,
      creditAmount,
      amountDue: cents(plan.amount - creditAmount),
    },
  };
}
