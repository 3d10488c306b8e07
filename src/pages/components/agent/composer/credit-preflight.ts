/** A message for one of the service's own models leaves only when the plan of the user pays for it. */
import { watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { translate } from '#pages/messages/locale.ts';
import type { PreflightResult } from '#pages/stores/billing/credit-guidance.ts';
import { uiToast } from '#pages/stores/ui-feedback.ts';
import type { ModelOption } from './model-groups.ts';

/** What the composer needs of billing, which says in a banner why a plan does not pay. */
export interface CreditGuidance {
  readonly bannerCategory: string | null;
  handleSupplierKind(kind: 'official' | 'custom'): void;
  preflightOfficialSend(accountId: string, isCurrent: () => boolean): Promise<PreflightResult>;
}

const hints: Readonly<Record<string, string>> = {
  pending: 'creditGuidance.activating',
  unavailable: 'creditGuidance.unavailable',
};

/** `remind`: the banner says already why, and the user has not seen it. */
export function useCreditPreflight(
  guidance: () => CreditGuidance | undefined,
  target: () => ModelOption | undefined,
  remind: () => void,
): () => Promise<boolean> {
  const auth = useAuthStore();
  watch(
    () => target()?.supplier.supplierKind,
    (kind) => kind && guidance()?.handleSupplierKind(kind),
    { immediate: true },
  );

  return async () => {
    const [credits, asked, { userId }] = [guidance(), target(), auth];
    if (!credits || asked?.supplier.supplierKind !== 'official') return true;
    if (userId === null) return false;
    const { bannerCategory } = credits;
    const { state, stale } = await credits.preflightOfficialSend(userId, () => {
      const { supplier, model } = target() ?? {};
      return supplier?.supplierId === asked.supplier.supplierId && model?.modelId === asked.model.modelId;
    });
    if (stale) return false;
    const hint = hints[state];
    if (hint) uiToast.warn(translate(hint));
    if (state !== 'available' && bannerCategory !== null && credits.bannerCategory !== null) remind();
    return state === 'available';
  };
}
