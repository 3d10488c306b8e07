/** What the service sells, as the cards of the plan dialog. */
import { useTranslation } from '#pages/messages/locale.ts';
import { packNames, planNames } from '#pages/stores/billing/plan-family.ts';
import type { Paywall, PaywallProduct, PaywallSku, SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';

/**
 * Turns the paywall answer of the service into sorted plan cards and the tabs above them.
 * Subscription, trial and credit pack cards all pass through mapPaywallSku, so the rest of the
 * dialog handles one shape. periodTabs decides which tabs exist, and cardsOf takes one of them to
 * pick its cards; credit packs belong to no tab. A null paywall gives no cards but still the three
 * period tabs.
 */
const { t } = useTranslation();

/**
 * These words are compared with the billingPeriod of each SKU and are also part of the translation
 * keys; their order is the order of the tabs.
 */
const billingPeriods = ['monthly', 'quarterly', 'yearly'] as const;
export type PlanTab = 'trial' | (typeof billingPeriods)[number];

/** Its name in the catalog; a tier that has none counts as the first. */
export const tierName = (tier = ''): string => t(planNames[tier.toLowerCase()] ?? 'subscription.planPro');

/**
 * Both id and planType become the SKU code, so a card can be found again by either. monthlyCredits
 * takes the SKU's total for its term, while productMonthlyCredits keeps the product's monthly
 * figure for comparing tiers. Trials sort by product, others by SKU.
 */
function mapPaywallSku(product: PaywallProduct, sku: PaywallSku): SubscriptionPlan {
  const { isTrial, tier } = product;
  return {
    id: sku.skuCode,
    planType: sku.skuCode,
    displayName: textOf(sku.displayName) ?? (isTrial ? t('subscription.paywall.trialTitle') : tierName(tier)),
    displayBadge: textOf(sku.displayBadge),
    displayGroupName: textOf(sku.displayGroupName),
    displayHighlights: (sku.displayHighlights ?? []).map((text) => text.trim()).filter(Boolean),
    amount: sku.priceAmount,
    monthlyPriceUsd: sku.priceAmount,
    originalPriceAmount: sku.originalPriceAmount,
    pricePerResetPeriod: sku.pricePerResetPeriod,
    currency: sku.currency,
    durationValue: sku.periodCount,
    durationUnit: sku.periodUnit,
    creditResetPeriodCount: sku.creditResetPeriodCount,
    creditResetPeriodUnit: sku.creditResetPeriodUnit,
    monthlyCredits: sku.totalCredits,
    productMonthlyCredits: product.monthlyCredits,
    fiveHourWindowCredits: product.fiveHourWindowCredits,
    popular: sku.popular || product.highlight,
    launched: sku.launched,
    purchasable: sku.saleable,
    refundable: sku.refundable,
    isTrial,
    purchaseLimit: sku.purchaseLimit,
    sortOrder: isTrial ? product.sortOrder : sku.sortOrder,
  };
}

/**
 * Blank text becomes null, not an empty string, so that the ?? fallbacks behind it take effect.
 */
const textOf = (text?: string | null): string | null => text?.trim() || null;

type Offers = Paywall | null;
/**
 * toSorted returns a new array and leaves the given one alone; cards with equal sortOrder keep the
 * order of the service.
 */
const inOrder = (cards: readonly SubscriptionPlan[]) => cards.toSorted((one, other) => one.sortOrder - other.sortOrder);

const trialPlanCards = (paywall: Offers): readonly SubscriptionPlan[] =>
  inOrder(trialsOf(paywall).flatMap((product) => product.skus.map((sku) => mapPaywallSku(product, sku))));

const paywallPlanCards = (paywall: Offers, billingPeriod: string): readonly SubscriptionPlan[] =>
  inOrder(
    lastingOf(paywall).flatMap((product) => {
      // A product gives at most one card per tab, its first SKU with that billing period, and none
      // when it has no such SKU.
      const sku = product.skus.find((each) => each.billingPeriod === billingPeriod);
      return sku ? [mapPaywallSku(product, sku)] : [];
    }),
  );

export const creditPackCards = (paywall: Offers): readonly SubscriptionPlan[] =>
  inOrder(
    (paywall?.packs ?? []).flatMap((product) => {
      // Only the first SKU of a pack is sold, and a pack without SKUs is left out.
      const [sku] = product.skus;
      if (!sku) return [];
      const name = packNames[product.productCode] ?? 'subscription.paywall.packsTitle';
      // The overrides must follow the spread. The mapped name would fall back to a tier name, and
      // a pack can be bought only if the user is eligible as well as the SKU saleable; a missing
      // eligible counts as no.
      return {
        ...mapPaywallSku(product, sku),
        displayName: textOf(sku.displayName) ?? t(name),
        isTrafficPack: true,
        purchasable: product.eligible === true && sku.saleable,
      };
    }),
  );

const trialsOf = (paywall: Offers) => (paywall?.plans ?? []).filter(({ isTrial }) => isTrial);
const lastingOf = (paywall: Offers) => (paywall?.plans ?? []).filter(({ isTrial }) => !isTrial);

// ---- Tabs ----

const badges = { trial: 'hot', monthly: undefined, quarterly: 'quarterlyDiscount', yearly: 'yearlyDiscount' };

/**
 * The trial tab appears only if there is at least one trial card, and then stands first. The
 * period tabs stay even when empty.
 */
export function periodTabs(paywall: Offers) {
  const tabs: readonly PlanTab[] = trialPlanCards(paywall).length > 0 ? ['trial', ...billingPeriods] : billingPeriods;
  return tabs.map((tab) => {
    const lasting = lastingOf(paywall).flatMap(({ skus }) => skus);
    // The first matching SKU lends the tab its label: a displayGroupName of " Each month " gives
    // "Each month", a blank or missing one the translated name.
    const example = tab === 'trial' ? trialsOf(paywall)[0]?.skus[0] : lasting.find((sku) => sku.billingPeriod === tab);
    const name = tab === 'trial' ? 'trialTitle' : `periods.${tab}`;
    return {
      tab,
      label: textOf(example?.displayGroupName) ?? t(`subscription.paywall.${name}`),
      badge: badges[tab] && t(`subscription.paywall.tabBadges.${badges[tab]}`),
    };
  });
}

export const cardsOf = (paywall: Offers, tab: PlanTab): readonly SubscriptionPlan[] =>
  tab === 'trial' ? trialPlanCards(paywall) : paywallPlanCards(paywall, tab);
