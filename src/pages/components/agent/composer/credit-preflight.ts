/** A message for one of the service's own models leaves only when the plan of the user pays for it. */
import { onMounted, shallowRef, watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { translate } from '#pages/messages/locale.ts';
import type { PreflightResult } from '#pages/stores/billing/credit-guidance.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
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

interface Content {
  readonly text: string;
}

interface Composer {
  /** Another one after each change, and in each conversation. */
  readonly content: () => Content;
  /** Names the conversation, unless nothing of it may be written down. */
  readonly place: () => string | undefined;
  readonly canSend: () => boolean;
  readonly send: () => void;
  /** The banner says already why, and the user has not seen it. */
  readonly remind: () => void;
}

export function useCreditPreflight(
  guidance: () => CreditGuidance | undefined,
  target: () => ModelOption | undefined,
  { content, place, canSend, send, remind }: Composer,
): () => Promise<boolean> {
  const auth = useAuthStore();
  const kept = useKeptTextStore();

  /**
   * What was sent when credits were lacking. It leaves when they come, be it after a restart, unless the user has thought
   * better of it.
   */
  const waiting = shallowRef<Content>();
  const addressOf = (at: string): string => `chat-credits:${at}`;

  function wait(sent: Content | undefined): void {
    waiting.value = sent;
    const at = place();
    if (at) kept.keep(addressOf(at), sent?.text ?? '');
  }

  watch(
    [content, place, () => kept.readings],
    ([now, at, readings], [, formerAt, formerReadings]) => {
      const isOpened = at !== formerAt || readings !== formerReadings;
      const wasSent = at !== undefined && now.text !== '' && kept.texts.get(addressOf(at)) === now.text;
      wait((isOpened ? wasSent : now === waiting.value) ? now : undefined);
    },
    { immediate: true },
  );
  onMounted(() =>
    watch(
      () => waiting.value !== undefined && guidance()?.state === 'available' && canSend(),
      (isPaidFor) => isPaidFor && send(),
      { immediate: true },
    ),
  );

  watch(
    () => target()?.supplier.supplierKind,
    (kind) => kind && guidance()?.handleSupplierKind(kind),
    { immediate: true },
  );

  return async () => {
    const [credits, asked, { userId }] = [guidance(), target(), auth];
    const sent = content();
    wait(undefined);
    if (!credits || asked?.supplier.supplierKind !== 'official') return true;
    if (userId === null) return false;
    const { bannerCategory } = credits;
    const { state, stale } = await credits.preflightOfficialSend(userId, () => {
      const { supplier, model } = target() ?? {};
      return supplier?.supplierId === asked.supplier.supplierId && model?.modelId === asked.model.modelId;
    });
    if (stale) return false;
    if (state !== 'available' && state !== 'unavailable' && sent === content()) wait(sent);
    const hint = hints[state];
    if (hint) uiToast.warn(translate(hint));
    if (state !== 'available' && bannerCategory !== null && credits.bannerCategory !== null) remind();
    return state === 'available';
  };
}
