/** The plan dialog's view of the purchase that is being paid. */
import { computed, shallowRef, type ShallowRef } from 'vue';
import type { StoreError } from '#pages/client/service-answers.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { useCheckout } from '#pages/stores/billing/checkout.ts';
import { subscriptionErrorMessage, type SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { cardsOf, creditPackCards, periodTabs } from './plan-offers.ts';

/** Without a word from the service nobody was charged, and the user can try again. */
const tellFailure = (failure: StoreError | null): void =>
  void uiToast.error(failure?.code ? failure.message : translate('subscription.errors.checkoutSessionFailed'));

export function usePurchase<Order extends { readonly plan: SubscriptionPlan }>(
  order: ShallowRef<Order | undefined>,
  canBuy: (plan: SubscriptionPlan) => boolean,
) {
  const subscription = useSubscriptionStore();
  const checkout = computed(() => useCheckout().checkout.value);
  const isPricing = shallowRef(false);

  /** Today's price of what is ordered, so that nobody pays another one than he has seen. */
  async function readOffer(plan: SubscriptionPlan): Promise<SubscriptionPlan | undefined> {
    const paywall = await subscription.fetchPaywall({ includeUnavailable: true });
    const cards = [...periodTabs(paywall).flatMap(({ tab }) => cardsOf(paywall, tab)), ...creditPackCards(paywall)];
    return cards.find(({ planType }) => planType === plan.planType);
  }

  async function buy(): Promise<void> {
    const ordered = order.value;
    if (!ordered || isPricing.value) return;
    const { plan } = ordered;
    isPricing.value = true;
    const [offer] = await Promise.all([
      useCheckout().hasPageFor(plan) ? plan : readOffer(plan),
      // The news of a purchase elsewhere may have been lost.
      subscription.fetchCurrentSubscription(),
    ]);
    isPricing.value = false;
    if (order.value !== ordered) return;
    if (!offer && subscription.paywall) return void uiToast.error(translate('subscription.errors.planNotPurchasable'));
    if (!offer) return tellFailure(subscription.error);
    // It may have been bought on another device since the order was opened.
    if (!canBuy(plan)) {
      order.value = undefined;
      return void uiToast.error(translate('subscription.errors.invalidPurchaseMode'));
    }
    if (offer.amount !== plan.amount || offer.currency !== plan.currency) {
      order.value = { ...ordered, plan: offer };
      return void uiToast.warn(translate('subscription.priceChanged'));
    }
    await useCheckout()
      .start(plan)
      .catch((failure: unknown) => tellFailure(subscriptionErrorMessage(failure)));
  }

  return {
    checkout,
    isStarting: computed(() => isPricing.value || checkout.value?.state === 'starting'),
    isWaiting: computed(() => checkout.value?.state === 'waiting'),
    result: computed(() =>
      checkout.value && ['confirming', 'succeeded', 'failed'].includes(checkout.value.state)
        ? checkout.value
        : undefined,
    ),
    buy,
    leave: () => useCheckout().leave(),
  };
}
