/*
 * Connects the refund flow to the service: each port is one request below a common path, and a
 * settled refund has the plan and the credits read again.
 */
import { apiClient } from '#pages/client/index.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import type { RefundPorts } from './refunds.ts';
import { useSubscriptionStore } from './subscription.ts';

export interface RefundApplication {
  readonly reason: string;
  readonly reasonNote: string | null;
  readonly billingOrderId: string | null;
  readonly quoteVersion: unknown;
}

const path = '/subscription-refund';
/**
 * The list is a single page, so only the 50 latest applications are seen.
 */
const newest = { maxResultCount: 50, sorting: 'submittedAt desc' };

export const refundPorts: RefundPorts<RefundApplication> = {
  submit: (application) => apiClient.post(`${path}/submit`, application),
  readOperation: (operationId) => apiClient.get(`${path}/operation/${encodeURIComponent(operationId)}`),
  list: async () => (await apiClient.get<{ items: [] }>(path, { params: newest })).items,
  get: (id) => apiClient.get(`${path}/${encodeURIComponent(id)}`),
  // Sends back the stamp that came with the application being withdrawn.
  withdraw: ({ id, concurrencyStamp }) =>
    apiClient.post(`${path}/${encodeURIComponent(id)}/withdraw`, { concurrencyStamp }),
  onSettled() {
    // Both reads are started without waiting, so onSettled returns before either has answered.
    void useSubscriptionStore().fetchCurrentSubscription();
    void useAccountSelfServiceStore().loadCreditSummary();
  },
};
