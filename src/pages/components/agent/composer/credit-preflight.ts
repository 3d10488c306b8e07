/** A message for one of the service's own models leaves only when the plan of the user pays for it. */
import { onMounted, shallowRef, watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { parseJson } from '#pages/kit/page-storage.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import type { PreflightResult } from '#pages/stores/billing/credit-guidance.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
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

/** Later nobody expects any more that the message leaves by itself: it stays where it was written. */
const PATIENCE_MS = 24 * 3_600_000;

interface Content {
  readonly text: string;
}
interface Kept {
  readonly text: string;
  readonly since: number;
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
   * What was sent when credits were lacking. It leaves when they come within a day, be it after a restart, unless the
   * user has thought better of it.
   */
  const waiting = shallowRef<{ readonly content: Content; readonly since: number }>();
  const addressOf = (at: string): string => `chat-credits:${at}`;

  function wait(content: Content, since: number | undefined): void {
    waiting.value = since === undefined ? undefined : { content, since };
    const at = place();
    const record: Kept | undefined = since === undefined ? undefined : { text: content.text, since };
    if (at) kept.keep(addressOf(at), record ? JSON.stringify(record) : '');
  }

  /** Since when it has been waiting, if it was sent as it stands there now. */
  function keptSince(at: string | undefined, { text }: Content): number | undefined {
    const record = parseJson(at && kept.texts.get(addressOf(at))) as Kept | undefined;
    return text !== '' && record?.text === text ? record.since : undefined;
  }

  watch(
    [content, place, () => kept.readings],
    ([now, at, readings], [, formerAt, formerReadings]) => {
      const isOpened = at !== formerAt || readings !== formerReadings;
      const held = waiting.value?.content === now ? waiting.value.since : undefined;
      wait(now, isOpened ? keptSince(at, now) : held);
    },
    { immediate: true },
  );
  onMounted(() =>
    watch(
      () => waiting.value !== undefined && guidance()?.state === 'available' && canSend(),
      (isPaidFor) => {
        if (!isPaidFor || !waiting.value) return;
        const { content: sent, since } = waiting.value;
        if (Date.now() < since + PATIENCE_MS) send();
        else wait(sent, undefined);
      },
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
    wait(sent, undefined);
    if (!credits || asked?.supplier.supplierKind !== 'official') return true;
    if (userId === null) return false;
    const { bannerCategory } = credits;
    const { state, stale } = await credits.preflightOfficialSend(userId, () => {
      const { supplier, model } = target() ?? {};
      return supplier?.supplierId === asked.supplier.supplierId && model?.modelId === asked.model.modelId;
    });
    if (stale) return false;
    if (state !== 'available' && state !== 'unavailable' && sent === content()) wait(sent, Date.now());
    const hint = hints[state];
    if (hint) uiToast.warn(translate(hint));
    if (state !== 'available' && bannerCategory !== null && credits.bannerCategory !== null) remind();
    return state === 'available';
  };
}
