import { apiClient } from '#pages/client/index.ts';
import { readPlanAndCredits } from './plan-and-credits.ts';
import type { RefundPorts } from './refunds.ts';

/** What a refund would apply to. The quote's word goes before that of the capability. */
interface RefundTarget {
  readonly targetOrderId?: string | null;
  /** "active_plan", or "pending_plan" for one that has not begun. */
  readonly targetKind?: string | null;
  readonly skuCode?: string | null;
  readonly billingPeriod?: string | null;
  /** Of the plan that has not begun and is refunded along with the target. */
  readonly pendingCoupledRefundAmount?: number | null;
  readonly pendingCoupledSkuCode?: string | null;
}

export interface RefundCapability extends RefundTarget {
  readonly submissionEnabled: boolean;
  readonly refundWindowDays: number;
  readonly disabledReasonCode?: string | null;
}

export interface RefundQuote extends RefundTarget {
  readonly eligible: boolean;
  /** Nothing is left that could be refunded. */
  readonly zeroRefund?: boolean;
  readonly ineligibilityCode?: string | null;
  readonly quoteVersion?: unknown;
  readonly billingOrderId?: string | null;
  /** US dollars when absent. */
  readonly currency?: string | null;
  readonly actualPaidAmount?: number;
  readonly feeAmount?: number;
  readonly estimatedRefundAmount?: number;
  readonly refundWindowEndsAt?: string | null;
  readonly remainingPoints?: number | null;
  readonly totalPoints?: number | null;
  readonly currentCycleRemainingCredits?: number | null;
  readonly creditsPerCycle?: number | null;
  /** From 0 to 1. */
  readonly unusedQuotaRatio?: number | null;
}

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
  onSettled: readPlanAndCredits,
};

export const askForRefund = <Answer extends RefundCapability | RefundQuote>(
  what: 'capability' | 'quote',
  billingOrderId?: string | null,
): Promise<Answer> => apiClient.get(`${path}/${what}`, { params: billingOrderId ? { billingOrderId } : {} });
