import { apiClient } from '#pages/client/index.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import type { CheckoutPorts } from './hosted-checkout.ts';
import type { RefundPorts } from './refunds.ts';
import { subscriptionApi } from './subscription-api.ts';
import { useSubscriptionStore } from './subscription.ts';

export const checkoutPorts: CheckoutPorts = {
  async createSession(planType) {
    const addresses = await getPlatformAdapter().prepareCheckoutReturn();
    const session = await subscriptionApi.createCheckoutSession({ ...addresses, planType });
    // The way back stays open as long as the payment can be made.
    await getPlatformAdapter()
      .updateCheckoutReturnExpiry(session.expiresAt)
      .catch(() => false);
    return session;
  },
  readStatus: async (sessionId) => (await subscriptionApi.getCheckoutSessionStatus(sessionId)).status,
  async isOnPlan(planType) {
    const current = await subscriptionApi.getCurrent();
    return current.status === 'active' && current.planType === planType;
  },
  open: ({ checkoutUrl }) => getPlatformAdapter().launchCheckout(checkoutUrl),
};

export interface RefundApplication {
  readonly reason: string;
  readonly reasonNote: string | null;
  readonly billingOrderId: string | null;
  readonly quoteVersion: unknown;
}

const path = '/subscription-refund';
const newest = { maxResultCount: 50, sorting: 'submittedAt desc' };

export const refundPorts: RefundPorts<RefundApplication> = {
  submit: (application) => apiClient.post(`${path}/submit`, application),
  readOperation: (operationId) => apiClient.get(`${path}/operation/${encodeURIComponent(operationId)}`),
  list: async () => (await apiClient.get<{ items: [] }>(path, { params: newest })).items,
  get: (id) => apiClient.get(`${path}/${encodeURIComponent(id)}`),
  withdraw: ({ id, concurrencyStamp }) =>
    apiClient.post(`${path}/${encodeURIComponent(id)}/withdraw`, { concurrencyStamp }),
  onSettled() {
    void useSubscriptionStore().fetchCurrentSubscription();
    void useAccountSelfServiceStore().loadCreditSummary();
  },
};
