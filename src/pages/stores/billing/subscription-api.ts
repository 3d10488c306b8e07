/*
 * Describes what the service tells of a subscription, its plans, the paywall, payments and the
 * credential, and gathers the requests for them in one object. Nothing is kept here: each request
 * hands back the promise of `apiClient`, so order, repetition and storage are up to the caller.
 * Two predicates read a subscription that was fetched and settle what an absent or ended plan
 * means. A failure passes through unchanged until a caller gives it to `subscriptionErrorMessage`,
 * which pairs the service's error codes with translation keys.
 */
import { apiClient } from '#pages/client/index.ts';
import { storeErrorOf, type StoreError } from '#pages/client/service-answers.ts';

export interface CurrentSubscription {
  readonly id: string;
  /** The account that it belongs to. */
  readonly userId: string;
  /** "free" without a paid plan. */
  readonly planType: string;
  /**
   * Only "expired" counts as being without a plan in `lacksPaidPlan`. A plan that is "cancelled",
   * in its "grace_period" or "refund_pending" still counts as one, unless `planType` is "free".
   */
  readonly status: 'active' | 'grace_period' | 'pending_downgrade' | 'cancelled' | 'expired' | 'refund_pending';
  /** "track_b" is served through the credential of the subscription. */
  readonly track?: string;
  readonly amount?: number;
  readonly currency?: string;
  readonly computeQuotaUsd?: number | null;
  readonly currentPeriodStart?: string | null;
  readonly currentPeriodEnd?: string | null;
  readonly nextBillingDate?: string | null;
  readonly graceDeadlineAt?: string | null;
  readonly cancelledAt?: string | null;
  /**
   * Decides `isEntitled` only while `hasVarluneEntitlement` is absent.
   */
  readonly hasActivePaidSubscription?: boolean;
  readonly hasPaymentHistory?: boolean;
  /**
   * Goes before `hasActivePaidSubscription` in `isEntitled` even when it is false: false here and
   * true there give false. With both absent the answer is false as well.
   */
  readonly hasVarluneEntitlement?: boolean;
  readonly activeTokenMode?: TokenMode;
  /** How far the service is with the credential. */
  readonly credentialStatus?: 'pending' | 'active' | 'failed';
  readonly overagePolicy?: OveragePolicy;
  readonly refundRequestId?: string | null;
}

/** Whether the service's models are paid for. */
export const isEntitled = ({ hasVarluneEntitlement, hasActivePaidSubscription }: CurrentSubscription): boolean =>
  hasVarluneEntitlement ?? hasActivePaidSubscription ?? false;

/**
 * Either sign is enough: an expired subscription may still carry the name of its former paid plan.
 * It asks for two fields only, so a caller needs no whole subscription.
 */
export const lacksPaidPlan = ({ planType, status }: Pick<CurrentSubscription, 'planType' | 'status'>): boolean =>
  planType === 'free' || status === 'expired';

/** The service's metered models, or the agents' own sign-in. */
export type TokenMode = 'varlune' | 'local';
export type OveragePolicy = 'cap' | 'auto_track_a_fallback';

/**
 * One flat entry for a plan with its price and period, whereas the paywall nests its SKUs under a
 * product.
 */
export interface SubscriptionPlan {
  readonly id: string;
  readonly planType: string;
  readonly displayName?: string;
  readonly displayBadge?: string | null;
  readonly displayGroupName?: string | null;
  readonly displayHighlights?: readonly string[];
  readonly amount: number;
  readonly originalPriceAmount?: number | null;
  /** 0 marks the free plan. */
  readonly monthlyPriceUsd: number;
  readonly pricePerResetPeriod?: number | null;
  readonly currency: string;
  readonly durationValue?: number;
  readonly durationUnit?: PeriodUnit;
  readonly creditResetPeriodCount?: number;
  readonly creditResetPeriodUnit?: PeriodUnit;
  readonly monthlyCredits?: number;
  readonly productMonthlyCredits?: number;
  readonly fiveHourWindowCredits?: number;
  readonly popular?: boolean;
  readonly launched: boolean;
  readonly purchasable: boolean;
  readonly refundable?: boolean;
  readonly isTrial?: boolean;
  /** Credits that are bought beside a plan. */
  readonly isTrafficPack?: boolean;
  readonly purchaseLimit?: number | null;
  /** Higher for a higher plan. */
  readonly sortOrder: number;
}
/**
 * The number beside a unit counts it: a `durationValue` of 3 with the `durationUnit` "month" is
 * three months.
 */
export type PeriodUnit = 'day' | 'week' | 'month' | 'quarter' | 'year';

/**
 * Plans and packs come as separate lists of one shape, so the same code can show both.
 */
export interface Paywall {
  readonly plans: readonly PaywallProduct[];
  readonly packs: readonly PaywallProduct[];
}
export interface PaywallProduct {
  readonly productCode: string;
  readonly tier: string;
  readonly isTrial: boolean;
  readonly monthlyCredits: number;
  readonly fiveHourWindowCredits: number;
  readonly highlight: boolean;
  readonly sortOrder: number;
  /** Of packs only. */
  readonly eligible?: boolean;
  /**
   * Price, period and saleability belong to the SKU, while the allowances per month and per five
   * hours belong to the product.
   */
  readonly skus: readonly PaywallSku[];
}
export interface PaywallSku {
  readonly skuCode: string;
  readonly billingPeriod: string;
  readonly displayName: string;
  readonly displayBadge: string | null;
  readonly displayGroupName: string | null;
  readonly displayHighlights: readonly string[];
  readonly priceAmount: number;
  readonly originalPriceAmount: number | null;
  readonly pricePerResetPeriod: number | null;
  readonly currency: string;
  readonly periodCount: number;
  readonly periodUnit: PeriodUnit;
  readonly creditResetPeriodCount: number;
  readonly creditResetPeriodUnit: PeriodUnit;
  readonly grantMode: string;
  readonly totalCredits: number;
  readonly popular: boolean;
  readonly launched: boolean;
  readonly saleable: boolean;
  readonly enabled: boolean;
  readonly refundable: boolean;
  readonly purchaseLimit: number | null;
  readonly sortOrder: number;
}

export interface PaymentRecord {
  readonly id: string;
  readonly subscriptionId: string;
  readonly type: 'charge' | 'refund';
  readonly status: 'success' | 'failed' | 'refunded';
  readonly amountUsd: number;
  readonly currency: string;
  readonly creationTime: string;
  readonly billingPeriodStart: string | null;
  readonly billingPeriodEnd: string | null;
  readonly reason: string | null;
}
/**
 * A filter that is not set may be left out or be an empty string, as a form gives it; `givenOf`
 * drops both before the request.
 */
export interface PaymentRecordQuery {
  readonly skipCount?: number;
  readonly maxResultCount?: number;
  readonly status?: PaymentRecord['status'] | '';
  readonly type?: PaymentRecord['type'] | '';
  readonly startTime?: string;
  readonly endTime?: string;
}

export interface CheckoutOrder {
  readonly successUrl: string;
  readonly cancelUrl: string;
  readonly planType: string;
}
export interface CheckoutSession {
  readonly sessionId: string;
  /** The payment gateway's page. */
  readonly checkoutUrl: string;
  readonly expiresAt: string;
}
/**
 * A call that succeeds is not yet a switch. Look at `switched` first, since the service may answer
 * with `requiresConfirmation` and the agents that are running instead.
 */
export interface TokenModeSwitchResult {
  readonly switched: boolean;
  readonly requiresConfirmation: boolean;
  readonly runningAgents: readonly { readonly name: string }[];
}
/** The service tells it once; it is shown and never kept. */
export interface RevealedCredential {
  readonly apiKey: string;
  readonly claude: { readonly baseUrl: string; readonly authEnv: string; readonly model: string };
  readonly codex: { readonly baseUrl: string; readonly envKey: string; readonly model: string };
  readonly scopes: readonly string[];
}

/**
 * The paths are relative, and `apiClient` puts its own prefix before them. No method catches
 * anything, so a caller has to handle each rejection.
 */
export const subscriptionApi = {
  getCurrent: () => apiClient.get<CurrentSubscription>('/subscription/current'),
  getCurrentPlan: () => apiClient.get<SubscriptionPlan>('/subscription/current-plan'),
  getPlans: () => apiClient.get<SubscriptionPlan[]>('/subscription/plans'),
  // Both the argument and its field have a default: `getPaywall()` and `getPaywall({})` ask for
  // unavailable products too, and only an explicit false leaves them out.
  getPaywall: ({ includeUnavailable = true } = {}) =>
    apiClient.get<Paywall>('/billing/paywall', { params: { includeUnavailable } }),
  // `givenOf` is a constant declared further down. That works because it is looked up when the
  // method is called, by which time the module has been evaluated.
  getPaymentRecords: (query: PaymentRecordQuery) =>
    apiClient.get<{ readonly items: readonly PaymentRecord[]; readonly totalCount: number }>(
      '/subscription/payment-records',
      { params: givenOf(query) },
    ),
  createCheckoutSession: (order: CheckoutOrder) =>
    apiClient.post<CheckoutSession>('/subscription/checkout-session', order),
  /** "succeeded" and "failed" are final. */
  getCheckoutSessionStatus: (sessionId: string) =>
    apiClient.get<{ readonly status: string }>(
      `/subscription/checkout-session/${encodeURIComponent(sessionId)}/status`,
    ),
  // No answer type is declared, so the state after the cancellation has to be read again with
  // `getCurrent`.
  cancel: (cancellation: { readonly reason: string; readonly note?: string }) =>
    apiClient.post('/subscription/cancel', cancellation),
  updateOveragePolicy: (change: { readonly overagePolicy: OveragePolicy }) =>
    apiClient.put('/subscription/overage-policy', change),
  // `force` has no default, so a caller has to decide on it each time.
  switchTokenMode: (change: { readonly mode: TokenMode; readonly force: boolean }) =>
    apiClient.post<TokenModeSwitchResult>('/subscription/switch-token-mode', change),
  createCustomerPortalSession: (visit: { readonly returnUrl: string }) =>
    apiClient.post<{ readonly portalUrl: string }>('/subscription/customer-portal-session', visit),
  retryCredentialProvisioning: () => apiClient.post('/subscription/retry-credential-provisioning'),
  // A POST although it reads: the key is told once, so a repeated call cannot be counted on to
  // bring it back.
  revealCredential: () => apiClient.post<RevealedCredential>('/subscription/reveal-credential'),
};

/**
 * Compares with undefined and the empty string instead of testing for truth, because 0 is a valid
 * `skipCount`. From a `skipCount` of 0, an empty `status` and the `type` "charge", the first and
 * the last remain.
 */
const givenOf = (query: PaymentRecordQuery): Record<string, string | number> =>
  Object.fromEntries(Object.entries(query).filter(([, value]) => value !== undefined && value !== ''));

/**
 * From the service's error code to a translation key, not to a text. The limits under
 * `Subscription` and `BillingOrder` are separate codes with separate keys, so a new code needs its
 * own entry here.
 */
const errorKeys = {
  'App:Subscription:AlreadyActive': 'subscription.errors.alreadyActive',
  'App:Subscription:NotFound': 'subscription.errors.notFound',
  'App:Subscription:CannotCancel': 'subscription.errors.cannotCancel',
  'App:Subscription:InvalidOveragePolicy': 'subscription.errors.invalidOveragePolicy',
  'App:Subscription:OveragePolicyReadOnly': 'subscription.errors.overagePolicyReadOnly',
  'App:Subscription:CredentialRetryExhausted': 'subscription.errors.credentialRetryExhausted',
  'App:Subscription:CheckoutSessionFailed': 'subscription.errors.checkoutSessionFailed',
  'App:Subscription:CredentialNotFailed': 'subscription.errors.credentialNotFailed',
  'App:Subscription:PlanNotPurchasable': 'subscription.errors.planNotPurchasable',
  'App:Subscription:PlanPurchaseLimitExceeded': 'subscription.errors.planPurchaseLimitExceeded',
  'App:BillingOrder:InvalidPurchaseMode': 'subscription.errors.invalidPurchaseMode',
  'App:BillingOrder:PurchaseLimitExceeded': 'subscription.errors.purchaseLimitExceeded',
};

/**
 * Gives a `StoreError`, not a plain string, whatever was thrown; the generic key goes along for
 * `storeErrorOf` to use beside the table.
 */
export const subscriptionErrorMessage = (error: unknown): StoreError =>
  storeErrorOf(error, 'subscription.errors.generic', errorKeys);
