/*
 * Judges whether an account's credits cover the service's own models and turns the result into a
 * category, a dialog after the sign-in and a banner for messages. The sign-in and each message
 * share one evaluation, which reads the credit summary and a running upgrade side by side and
 * passes its category to conclude. Between evaluations, watchers on the credit and upgrade stores
 * feed conclude too. beginLoginLifecycle has to come first, since other accounts get
 * 'unavailable'. A generation number, raised whenever a sign-in begins or ends, keeps late answers
 * out of the next one.
 */
import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import {
  classifyCreditState,
  hasConfiguredCustomProvider,
  isGuidanceCategory,
  type CreditGuidanceCategory,
  type GuidanceCategory,
  type ModelCatalogState,
} from './credit-state.ts';
import { answeredInTime } from '#pages/client/service-answers.ts';
import { useSubscriptionUpgradeStore } from './subscription-upgrade.ts';
import { isInFlight, subscriptionUpgradeApi } from './upgrade-orders.ts';

/**
 * A stale result carries the state 'unavailable' whatever the credits were, so `stale` has to be
 * looked at first.
 */
export interface PreflightResult {
  readonly state: CreditGuidanceCategory;
  /** Account or selection have changed meanwhile: nobody waits for the answer any more. */
  readonly stale: boolean;
}

/** Whether the credits pay for the service's own models, and what the user is told when they do not. */
export const useCreditGuidanceStore = defineStore('creditGuidance', () => {
  const credits = useAccountSelfServiceStore();
  const upgrade = useSubscriptionUpgradeStore();

  const accountId = ref<string | null>(null);
  /** Counts the sign-ins. */
  const accountGeneration = ref(0);
  const state = ref<CreditGuidanceCategory>('unavailable');
  const dialogCategory = ref<GuidanceCategory | null>(null);
  const dialogDismissed = ref(false);
  /** The sign-in still has to learn whether the dialog is called for. */
  const loginEvaluationPending = ref(false);
  const bannerCategory = ref<GuidanceCategory | null>(null);

  // Serves the start and the end of a sign-in alike. Raising the generation also gives the next
  // evaluation a new key, so it cannot join one that still runs for the sign-in before.
  function begin(account: string | null): void {
    accountGeneration.value += 1;
    accountId.value = account;
    state.value = 'unavailable';
    dialogCategory.value = bannerCategory.value = null;
    dialogDismissed.value = loginEvaluationPending.value = false;
  }

  function beginLoginLifecycle(account: string): number {
    begin(account);
    return accountGeneration.value;
  }

  const reset = (): void => begin(null);
  onAccountEnd(reset);

  /** Whether it is still the same sign-in. */
  function lifecycleOf(account: string): () => boolean {
    // The number is taken when the work starts. If 'mara' signs in as 1, leaves (2) and returns as
    // 3, the name matches again but 1 does not equal 3.
    const generation = accountGeneration.value;
    return () => accountId.value === account && accountGeneration.value === generation;
  }

  // ---- Judging ----

  function conclude(category: CreditGuidanceCategory): void {
    state.value = category;
    // 'unavailable' is left out on purpose of this reset: not knowing is no reason to take down a
    // banner that an earlier answer has put up.
    if (category === 'available' || category === 'pending') dialogCategory.value = bannerCategory.value = null;
    // 'pending' keeps the sign-in question open for a later call to answer. Any other category
    // closes it, even 'unavailable', and then later news no longer opens the dialog.
    if (category !== 'pending' && loginEvaluationPending.value) {
      loginEvaluationPending.value = false;
      dialogCategory.value = isGuidanceCategory(category) && !dialogDismissed.value ? category : null;
    }
  }

  function heldState(): CreditGuidanceCategory {
    // The error comes first so that a summary from an earlier read is not judged after a failed
    // one. A running order comes before the quota: 0 credits during an upgrade mean 'pending', not
    // 'credits_exhausted'.
    if (credits.creditSummaryError) return 'unavailable';
    return isInFlight(upgrade.order) ? 'pending' : classifyCreditState(credits.creditSummary);
  }

  const evaluations = new SingleFlight<number, CreditGuidanceCategory>();

  /** All who ask at the same time share the answer. */
  const evaluate = (account: string): Promise<CreditGuidanceCategory> =>
    evaluations.run(accountGeneration.value, async () => {
      const isCurrent = lifecycleOf(account);
      const [failure, isUpgrading] = await Promise.all([credits.loadCreditSummary(), hasUpgradeInFlight()]);
      // Returns before conclude, so the state of a newer sign-in is not touched.
      if (!isCurrent()) return 'unavailable';
      // The upgrade found by the read need not be in the upgrade store, where heldState looks, so
      // it is weighed here. When the credits could not be read, it does not count.
      const category = !failure && isUpgrading ? 'pending' : heldState();
      conclude(category);
      return category;
    });

  /** An order that the page holds may have ended since it was last read. */
  async function hasUpgradeInFlight(): Promise<boolean> {
    // A failed or late read of the active order counts as none. The held order is read again only
    // if it still seems to run; otherwise that entry is just false.
    const [active] = await Promise.all([
      answeredInTime(subscriptionUpgradeApi.getActive()).catch(() => null),
      isInFlight(upgrade.order) && upgrade.handleSubscriptionUpgradeChanged(),
    ]);
    return isInFlight(active) || isInFlight(upgrade.order);
  }

  watch(
    [() => credits.creditSummary, () => credits.creditSummaryError],
    () => {
      // A running evaluation concludes by itself once it knows about the upgrade as well; judging
      // the credits alone could open the dialog too early. The synchronous flush makes this check
      // at the moment of the change, not after the evaluation has ended.
      const isBeingJudged = evaluations.has(accountGeneration.value);
      if (accountId.value !== null && !isBeingJudged) conclude(heldState());
    },
    { flush: 'sync' },
  );
  // Only the start of an upgrade is concluded. When it ends, 'pending' stays until the credits
  // change or are evaluated again.
  watch(
    () => isInFlight(upgrade.order),
    (isUpgrading) => isUpgrading && conclude('pending'),
    { flush: 'sync' },
  );

  // ---- For the sign-in and for each message ----

  async function evaluateLogin(account: string, catalog: ModelCatalogState): Promise<CreditGuidanceCategory> {
    if (accountId.value !== account) return 'unavailable';
    const hasOwnProvider = hasConfiguredCustomProvider(catalog);
    // Set before the evaluation starts, because conclude opens the dialog only while this is true.
    loginEvaluationPending.value = hasOwnProvider === false;
    if (hasOwnProvider === false) return evaluate(account);
    dialogCategory.value = null;
    if (hasOwnProvider === null) state.value = 'unavailable';
    return state.value;
  }

  async function preflightOfficialSend(account: string, isSendCurrent: () => boolean): Promise<PreflightResult> {
    const isCurrent = lifecycleOf(account);
    // An account that is not signed in costs no request. Both checks follow after the wait, as the
    // sign-in or the caller's choice may have changed during it.
    const category = isCurrent() ? await evaluate(account) : 'unavailable';
    if (!isCurrent() || !isSendCurrent()) return { state: 'unavailable', stale: true };
    if (category === 'available') clearBanner();
    if (isGuidanceCategory(category)) bannerCategory.value = category;
    return { state: category, stale: false };
  }

  function dismissDialog(): void {
    // The mark lasts until the next begin, so a second evaluation in the same sign-in cannot bring
    // the dialog back.
    dialogDismissed.value = true;
    dialogCategory.value = null;
  }

  function clearBanner(): void {
    bannerCategory.value = null;
  }

  /** A provider of the user's own needs no credits. */
  function handleSupplierKind(kind: 'official' | 'custom'): void {
    if (kind === 'custom') clearBanner();
  }

  return {
    accountId,
    accountGeneration,
    state,
    dialogCategory,
    dialogDismissed,
    dialogVisible: computed(() => dialogCategory.value !== null && !dialogDismissed.value),
    loginEvaluationPending,
    bannerCategory,
    beginLoginLifecycle,
    evaluateLogin,
    preflightOfficialSend,
    dismissDialog,
    clearBanner,
    handleSupplierKind,
    reset,
  };
});
