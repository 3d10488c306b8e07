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
  readonly state: string;
  handleSupplierKind(kind: 'official' | 'custom'): void;
  preflightOfficialSend(accountId: string, isCurrent: () => boolean): Promise<PreflightResult>;
}

const hints: Readonly<Record<string, string>> = {
  pending: 'creditGuidance.activating',
  unavailable: 'creditGuidance.unavailable',
};

interface Composer {
  /** Another one after each change, and in each conversation. */
  readonly content: () => object;
  readonly send: () => void;
  /** The banner says already why, and the user has not seen it. */
  readonly remind: () => void;
}

export function useCreditPreflight(
  guidance: () => CreditGuidance | undefined,
  target: () => ModelOption | undefined,
  { content, send, remind }: Composer,
): () => Promise<boolean> {
  const auth = useAuthStore();

  /** What was sent when credits were lacking. It leaves when they come, unless the user has thought better of it. */
  let waiting: object | undefined;
  watch(
    () => guidance()?.state === 'available',
    (isPaidFor) => {
      if (isPaidFor && waiting && waiting === content()) send();
    },
  );

  watch(
    () => target()?.supplier.supplierKind,
    (kind) => kind && guidance()?.handleSupplierKind(kind),
    { immediate: true },
  );

  return async () => {
    const [credits, asked, { userId }] = [guidance(), target(), auth];
    const sent = content();
    waiting = undefined;
    if (!credits || asked?.supplier.supplierKind !== 'official') return true;
    if (userId === null) return false;
    const { bannerCategory } = credits;
    const { state, stale } = await credits.preflightOfficialSend(userId, () => {
      const { supplier, model } = target() ?? {};
      return supplier?.supplierId === asked.supplier.supplierId && model?.modelId === asked.model.modelId;
    });
    if (stale) return false;
    if (state !== 'available' && state !== 'unavailable') waiting = sent;
    const hint = hints[state];
    if (hint) uiToast.warn(translate(hint));
    if (state !== 'available' && bannerCategory !== null && credits.bannerCategory !== null) remind();
    return state === 'available';
  };
}
