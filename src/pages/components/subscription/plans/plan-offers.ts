/** What the service sells, as the cards of the plan dialog. */
import { useTranslation } from '#pages/messages/locale.ts';
import type { Paywall, PaywallProduct, PaywallSku, SubscriptionPlan } from '#pages/stores/billing/subscription-api.ts';

const { t } = useTranslation();

export const billingPeriods = ['monthly', 'quarterly', 'yearly'] as const;
export type PlanTab = 'trial' | (typeof billingPeriods)[number];

/** Its name in the catalog; a tier that has none counts as the first. */
export function tierName(tier?: string): string {
  const names: Readonly<Record<string, string>> = { plus: 'planPlus', max: 'planMax' };
  return t(`subscription.${names[tier?.toLowerCase() ?? ''] ?? 'planPro'}`);
}

export function mapPaywallSku(product: PaywallProduct, sku: PaywallSku): SubscriptionPlan {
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

const textOf = (text?: string | null): string | null => text?.trim() || null;

type Offers = Paywall | null;
const inOrder = (cards: readonly SubscriptionPlan[]) => cards.toSorted((one, other) => one.sortOrder - other.sortOrder);

export const trialPlanCards = (paywall: Offers): readonly SubscriptionPlan[] =>
  inOrder(trialsOf(paywall).flatMap((product) => product.skus.map((sku) => mapPaywallSku(product, sku))));

export const paywallPlanCards = (paywall: Offers, billingPeriod: string): readonly SubscriptionPlan[] =>
  inOrder(
    lastingOf(paywall).flatMap((product) => {
      const sku = product.skus.find((each) => each.billingPeriod === billingPeriod);
      return sku ? [mapPaywallSku(product, sku)] : [];
    }),
  );

const packNames: Readonly<Record<string, string>> = {
  'pack-small': 'packNames.small',
  'pack-medium': 'packNames.medium',
  'pack-large': 'packNames.large',
};

export const creditPackCards = (paywall: Offers): readonly SubscriptionPlan[] =>
  inOrder(
    (paywall?.packs ?? []).flatMap((product) => {
      const [sku] = product.skus;
      if (!sku) return [];
      const name = `subscription.paywall.${packNames[product.productCode] ?? 'packsTitle'}`;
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

export function periodTabs(paywall: Offers) {
  const tabs: readonly PlanTab[] = trialPlanCards(paywall).length > 0 ? ['trial', ...billingPeriods] : billingPeriods;
  return tabs.map((tab) => {
    const lasting = lastingOf(paywall).flatMap(({ skus }) => skus);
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
