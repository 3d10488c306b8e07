/*
 * Pure rules that turn a credit summary into a category and a model catalog into a yes, a no or a
 * null for "not known". Incomplete input gives 'unavailable' or null and is not taken for an empty
 * account or a missing provider.
 */
import type { ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { CreditSummary } from '#pages/stores/account/account-self-service-api.ts';

/** "pending": the service still settles the credits. "unavailable": nobody can tell. The last three ask for guidance. */
export type CreditGuidanceCategory = 'pending' | 'unavailable' | 'available' | GuidanceCategory;
export type GuidanceCategory = 'never_paid' | 'credits_exhausted' | 'plan_expired';

export function classifyCreditState(summary: CreditSummary | null): CreditGuidanceCategory {
  if (!summary) return 'unavailable';
  if (summary.pending) return 'pending';
  const { remainingQuota, hasRealPaymentHistory, hasActivePaidSubscription } = summary;
  // Checked at run time, because the answer may lack fields or carry other types than declared.
  const isJudgeable =
    Number.isFinite(remainingQuota) &&
    typeof hasRealPaymentHistory === 'boolean' &&
    typeof hasActivePaidSubscription === 'boolean';
  if (!isJudgeable) return 'unavailable';
  if (remainingQuota! > 0) return 'available';
  if (!hasRealPaymentHistory) return 'never_paid';
  // With 0 credits and an earlier payment, a plan that still runs gives 'credits_exhausted', and
  // one that has ended gives 'plan_expired'.
  return hasActivePaidSubscription ? 'credits_exhausted' : 'plan_expired';
}

/**
 * Works by exclusion: a new category that asks for no guidance has to join this list, or it would
 * open dialogs and banners.
 */
export const isGuidanceCategory = (category: CreditGuidanceCategory): category is GuidanceCategory =>
  !['pending', 'unavailable', 'available'].includes(category);

export interface ModelCatalogState {
  readonly supported: boolean;
  readonly loading: boolean;
  readonly error: unknown;
  readonly snapshot: ModelCatalogSnapshot | null;
}

/** Whether the user can work without the service's own models; null while the catalog does not tell. */
export function hasConfiguredCustomProvider({
  supported,
  loading,
  error,
  snapshot,
}: ModelCatalogState): boolean | null {
  if (!supported || loading || error || !snapshot) return null;
  return snapshot.suppliers.some(
    ({ supplierKind, credentialState, models }) =>
      supplierKind === 'custom' && credentialState === 'configured' && models.length > 0,
  );
}
