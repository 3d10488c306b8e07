/** The change to a higher plan in the middle of a paid period, as the service words it. */
import { ApiError } from '#pages/auth/index.ts';
import { apiClient } from '#pages/client/index.ts';

export interface UpgradeOrder {
  readonly id: string;
  readonly status: UpgradeOrderStatus;
  /** Rises with every change of the order. */
  readonly stateVersion: number;
  readonly targetPlan: { readonly id: string; readonly skuCode: string; readonly code: string; readonly name: string };
  readonly sourcePlan: { readonly name: string };
  readonly paidQuota: PaidQuota;
  /** The final amounts, as soon as there are any. */
  readonly money?: {
    readonly grossAmount: number;
    readonly currency: string;
    readonly creditAmount: number;
    readonly amountDue: number;
  } | null;
  /** What the user has to do to pay. */
  readonly paymentAction: PaymentAction | null;
  /** For the support. */
  readonly caseId?: string | null;
}
interface PaidQuota {
  readonly totalUnits: number;
  readonly usedUnits: number;
  readonly remainingUnits: number;
}
export interface PaymentAction {
  readonly type: 'hosted_payment_action' | 'hosted_checkout_action' | 'stripe_confirm_payment';
  /** Of the hosted kinds. */
  readonly url?: string;
  readonly clientSecret?: string;
  readonly expiresAt?: string | null;
}

export interface UpgradePreview {
  readonly targetPlan: {
    readonly id: string;
    readonly skuCode: string;
    readonly name: string;
    readonly grossAmount: number;
    readonly totalUnits: number;
  };
  readonly sourcePlan: { readonly name: string };
  readonly currency: string;
  readonly paidQuota: PaidQuota;
  readonly estimatedCreditAmount: number;
  readonly estimatedAmountDue: number;
}
export interface UpgradeConfirmation {
  readonly targetPlanId: string;
  /** The same for each repetition of one attempt, which makes one order. */
  readonly idempotencyKey: string;
  readonly paymentActionMode: 'hosted';
  readonly successUrl: string;
  readonly cancelUrl: string;
}
export interface UpgradeConfirmResult {
  readonly order: UpgradeOrder;
  readonly paymentAction: PaymentAction | null;
}

const path = '/subscription-upgrade';
const orderPath = (id: string): string => `${path}/${encodeURIComponent(id)}`;

export const subscriptionUpgradeApi = {
  getActive: async () => (await apiClient.get<UpgradeOrder | undefined>(`${path}/active`)) ?? null,
  preview: (targetPlanId: string) => apiClient.post<UpgradePreview>(`${path}/preview`, { targetPlanId }),
  confirm: (confirmation: UpgradeConfirmation) => apiClient.post<UpgradeConfirmResult>(`${path}/confirm`, confirmation),
  get: (id: string) => apiClient.get<UpgradeOrder>(orderPath(id)),
  cancel: (id: string) => apiClient.post<UpgradeOrder>(`${orderPath(id)}/cancel`),
};

// ---- Rules ----

/** Orders two records of the same version. */
export const upgradeOrderStateRank = {
  created: 0,
  freezing: 1,
  stripe_processing: 2,
  payment_confirmed: 3,
  gateway_finalizing: 4,
  restoring: 5,
  compensation_pending: 6,
  completed: 7,
  failed: 7,
  manual_review: 7,
} as const;
export type UpgradeOrderStatus = keyof typeof upgradeOrderStateRank;

const terminalRank = 7;
const rankOf = ({ status }: UpgradeOrder): number => upgradeOrderStateRank[status];

/** The service changes it no more. */
export const isTerminal = (order: UpgradeOrder): boolean => rankOf(order) === terminalRank;

/** Nothing has been paid yet, so that the user can still pay or give up. */
export const awaitsPayment = (order: UpgradeOrder): boolean => rankOf(order) <= upgradeOrderStateRank.stripe_processing;

/** Credits and plan are about to change. */
export const isInFlight = (order: UpgradeOrder | null): boolean =>
  order !== null && rankOf(order) > 0 && order.status !== 'completed' && order.status !== 'failed';

/** Of two records of one order. */
export const isOutdated = (record: UpgradeOrder, held: UpgradeOrder): boolean =>
  record.stateVersion === held.stateVersion ? rankOf(record) < rankOf(held) : record.stateVersion < held.stateVersion;

/** So close to its end that the user would not get through. */
export const isPaymentActionExpiring = ({ expiresAt }: PaymentAction): boolean =>
  Date.parse(expiresAt ?? '') <= Date.now() + 5_000;

// ---- Failures ----

export interface UpgradeError {
  readonly code: string | null;
  readonly messageKey: string;
}

const codePrefix = 'App:SubscriptionUpgrade:';
export const activeUpgradeExists = `${codePrefix}ACTIVE_UPGRADE_EXISTS`;
export const idempotencyKeyConflict = `${codePrefix}IDEMPOTENCY_KEY_CONFLICT`;

const errorKeys: Readonly<Record<string, string>> = {
  INVALID_TARGET_PLAN: 'invalidTargetPlan',
  SOURCE_PAYMENT_NOT_FOUND: 'sourcePaymentNotFound',
  PAID_QUOTA_NOT_FOUND: 'paidQuotaNotFound',
  UPGRADE_OPERATION_CONFLICT: 'operationConflict',
  ACTIVE_UPGRADE_EXISTS: 'activeUpgradeExists',
  IDEMPOTENCY_KEY_CONFLICT: 'idempotencyKeyConflict',
  AMOUNT_INVARIANT_VIOLATION: 'amountInvariantViolation',
  ORDER_NOT_CANCELLABLE: 'orderNotCancellable',
  ORDER_NOT_FOUND: 'orderNotFound',
  FINANCIAL_SNAPSHOT_CONFLICT: 'financialSnapshotConflict',
  DISABLED: 'disabled',
};

export function upgradeErrorOf(error: unknown): UpgradeError {
  const code = error instanceof ApiError ? error.code : null;
  const reason = code?.startsWith(codePrefix) ? code.slice(codePrefix.length) : '';
  return { code, messageKey: `subscriptionUpgrade.errors.${errorKeys[reason] ?? 'generic'}` };
}
