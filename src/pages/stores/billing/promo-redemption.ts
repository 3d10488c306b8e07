import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { ApiError } from '#pages/auth/index.ts';
import { apiClient } from '#pages/client/index.ts';
import { answeredInTime, isRefusal } from '#pages/client/service-answers.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { followOrder, type FollowedOrder } from '#pages/kit/followed-order.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';

export interface PromoRedemption {
  readonly redemptionId: string;
  /** "processing" while the service looks into the code; everything else is final. */
  readonly status: string;
  readonly resultCode: string;
  /** The credits that were added. */
  readonly nominalGrant: number;
}

const path = '/promo-redemptions';
const promoRedemptionApi = {
  create: (code: string) => apiClient.post<PromoRedemption>(path, { code }),
  get: (id: string) => apiClient.get<PromoRedemption>(`${path}/${encodeURIComponent(id)}`),
  getLatest: async () => (await apiClient.get<PromoRedemption | undefined>(`${path}/latest`)) ?? null,
};

const refusals: Readonly<Record<string, string>> = {
  'App:Promo:InvalidCode': 'invalid',
  'App:Promo:CodeDisabled': 'disabled',
  'App:Promo:CampaignDisabled': 'disabled',
  'App:Promo:CampaignArchived': 'disabled',
  'App:Promo:AlreadyRedeemed': 'already_redeemed',
  'App:Promo:CapacityFull': 'capacity_full',
};
export const promoResultCode = (failure: unknown): string =>
  (failure instanceof ApiError && refusals[failure.code ?? '']) || 'failed';

const pollInterval = 3000;

/** The promotion code that a panel redeems, and what came of it. */
export const usePromoRedemptionStore = defineStore('promoRedemption', () => {
  const current = shallowRef<PromoRedemption | null>(null);
  /** What is shown: the record's own result, or why the code was refused. */
  const resultCode = ref<string | null>(null);
  /** Nobody knows what became of the code. */
  const isUnanswered = ref(false);
  const submitting = ref(false);
  const restoring = ref(false);
  const polling = ref(false);
  let order: FollowedOrder | undefined;
  let creditsReadFor: string | undefined;

  /** One for each panel that opens. */
  const panels = new Scope();

  function show(redemption: PromoRedemption | null, result = redemption?.resultCode ?? null): void {
    current.value = redemption;
    resultCode.value = result;
    isUnanswered.value = false;
  }

  function apply(redemption: PromoRedemption): void {
    const { redemptionId, status } = redemption;
    show(redemption);
    if (status !== 'processing') stopPolling();
    else if (!polling.value) follow(redemptionId);
    if (status !== 'succeeded' || creditsReadFor === redemptionId) return;
    creditsReadFor = redemptionId;
    void useAccountSelfServiceStore().loadCreditSummary();
  }

  function follow(id: string): void {
    polling.value = true;
    order = followOrder({
      read: () =>
        promoRedemptionApi.get(id).catch((failure: unknown) => {
          if (failure instanceof ApiError && failure.status === 401) stopPolling();
          throw failure;
        }),
      isOver: ({ status }) => status !== 'processing',
      onNews: apply,
    });
    order.poll({ delay: pollInterval, interval: pollInterval });
  }

  function stopPolling(): void {
    order?.end();
    order = undefined;
    polling.value = false;
  }

  // ---- Redeeming ----

  /** A code that was sent, and the newest redemption before it: a newer one is its. */
  let sent: { readonly code: string; readonly earlierId: string | undefined } | undefined;

  let underWay: Promise<unknown> | undefined;

  async function submit(text: string): Promise<PromoRedemption | null> {
    if (submitting.value) return current.value;
    const code = text.trim();
    const panel = allOf(accountTicket(), panels.ticket());
    submitting.value = true;
    stopPolling();
    show(null);
    try {
      const redemption = await (underWay = redeem(code));
      if (!panel.isCurrent) return null;
      apply(redemption);
      return redemption;
    } catch (failure) {
      if (!panel.isCurrent) return null;
      show(null, promoResultCode(failure));
      isUnanswered.value = !isRefusal(failure);
      return null;
    } finally {
      if (panel.isCurrent) submitting.value = false;
    }
  }

  /** The answer may be lost, and a code that is sent again, be it by the browser, is refused because of the first time. */
  async function redeem(code: string): Promise<PromoRedemption> {
    const account = accountTicket();
    if (sent?.code !== code) {
      const latest = await promoRedemptionApi.getLatest();
      account.check();
      sent = { code, earlierId: latest?.redemptionId };
    }
    const { earlierId } = sent;
    const redemption = await answeredInTime(promoRedemptionApi.create(code)).catch(async (failure: unknown) => {
      account.check();
      const latest = await promoRedemptionApi.getLatest();
      if (latest && latest.redemptionId !== earlierId) return latest;
      if (isRefusal(failure)) forget();
      throw failure;
    });
    forget();
    return redemption;

    function forget(): void {
      if (account.isCurrent) sent = undefined;
    }
  }

  /** Shows what came of the account's last code. */
  async function restoreLatest(): Promise<PromoRedemption | null> {
    reset();
    const panel = allOf(accountTicket(), panels.ticket());
    restoring.value = true;
    // What a panel that was left has sent is about to be the last one.
    await underWay?.catch(() => {});
    const latest = await promoRedemptionApi.getLatest().catch(() => null);
    if (!panel.isCurrent) return null;
    restoring.value = false;
    if (latest) apply(latest);
    return latest;
  }

  /** Begins for another panel: what was asked for before starts nothing any more. */
  function reset(): void {
    panels.renew();
    stopPolling();
    show(null);
    submitting.value = restoring.value = false;
    creditsReadFor = undefined;
  }
  onAccountEnd(() => {
    reset();
    sent = underWay = undefined;
  });

  return {
    current,
    resultCode,
    isUnanswered,
    submitting,
    restoring,
    polling,
    submit,
    restoreLatest,
    stopPolling,
    reset,
  };
});
