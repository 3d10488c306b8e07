const CURRENCY = 'USD';

interface Tier {
  tier: string;
  name: string;
  price: number;
  monthlyCredits: number;
  fiveHourWindowCredits: number;
  highlights: string[];
}

const TIERS: readonly Tier[] = [
  {
    tier: 'pro',
    name: 'Pro',
    price: 20,
    monthlyCredits: 2000,
    fiveHourWindowCredits: 200,
    highlights: ['All models', 'For everyday work'],
  },
  {
    tier: 'plus',
    name: 'Plus',
    price: 50,
    monthlyCredits: 6000,
    fiveHourWindowCredits: 600,
    highlights: ['All models', 'Three times the credits of Pro'],
  },
  {
    tier: 'max',
    name: 'Max',
    price: 150,
    monthlyCredits: 20000,
    fiveHourWindowCredits: 2000,
    highlights: ['All models', 'For several agents at a time'],
  },
];

const PERIODS = [
  { billingPeriod: 'monthly', periodUnit: 'month', months: 1, discount: 0 },
  { billingPeriod: 'quarterly', periodUnit: 'quarter', months: 3, discount: 0.05 },
  { billingPeriod: 'yearly', periodUnit: 'year', months: 12, discount: 0.08 },
] as const;

const PACKS = [
  { productCode: 'pack-small', credits: 500, price: 6 },
  { productCode: 'pack-medium', credits: 2000, price: 22 },
  { productCode: 'pack-large', credits: 5000, price: 50 },
] as const;

const cents = (amount: number): number => Math.round(amount * 100) / 100;

const sku = (skuCode: string, priceAmount: number, totalCredits: number) => ({
  skuCode,
  billingPeriod: 'monthly' as string,
  displayName: '',
  displayBadge: null as string | null,
  displayGroupName: null as string | null,
  displayHighlights: [] as string[],
  priceAmount,
  originalPriceAmount: priceAmount,
  pricePerResetPeriod: priceAmount,
  currency: CURRENCY,
  periodCount: 1,
  periodUnit: 'month' as string,
  creditResetPeriodCount: 1,
  creditResetPeriodUnit: 'month',
  grantMode: 'per_period',
  totalCredits,
  popular: false,
  launched: true,
  saleable: true,
  enabled: true,
  refundable: true,
  purchaseLimit: null as number | null,
  sortOrder: 0,
});

type PaywallSku = ReturnType<typeof sku>;

const product = (productCode: string, tier: string, skus: PaywallSku[]) => ({
  productCode,
  tier,
  isTrial: false,
  monthlyCredits: 0,
  fiveHourWindowCredits: 0,
  highlight: false,
  sortOrder: 0,
  eligible: true,
  skus,
});

const tierProduct = ({ tier, name, price, highlights, ...credits }: Tier, index: number) => ({
  ...product(tier, tier, []),
  ...credits,
  highlight: tier === 'plus',
  sortOrder: index + 1,
  skus: PERIODS.map(({ billingPeriod, periodUnit, months, discount }, period) => ({
    ...sku(`${tier}-${billingPeriod}`, cents(price * months * (1 - discount)), credits.monthlyCredits),
    billingPeriod,
    periodUnit,
    displayName: name,
    displayHighlights: highlights,
    originalPriceAmount: price * months,
    pricePerResetPeriod: cents(price * (1 - discount)),
    popular: tier === 'plus',
    sortOrder: (index + 1) * 10 + period,
  })),
});

const trial = {
  ...product('trial', 'pro', [
    { ...sku('pro-trial', 1, 100), periodCount: 7, periodUnit: 'day', purchaseLimit: 1, refundable: false },
  ]),
  isTrial: true,
  monthlyCredits: 100,
  fiveHourWindowCredits: 50,
};

export const PAYWALL = {
  plans: [trial, ...TIERS.map(tierProduct)],
  packs: PACKS.map(({ productCode, credits, price }, index) => ({
    ...product(productCode, 'pack', [{ ...sku(productCode, price, credits), grantMode: 'once', refundable: false }]),
    monthlyCredits: credits,
    sortOrder: index + 1,
  })),
};

const planFor = (product: (typeof PAYWALL.plans)[number], offer: PaywallSku) => ({
  id: offer.skuCode,
  planType: offer.skuCode,
  planFamily: product.tier,
  track: 'track_b',
  displayName: offer.displayName,
  displayBadge: offer.displayBadge,
  displayGroupName: offer.displayGroupName,
  displayHighlights: offer.displayHighlights,
  amount: offer.priceAmount,
  originalPriceAmount: offer.originalPriceAmount,
  monthlyPriceUsd: offer.pricePerResetPeriod,
  pricePerResetPeriod: offer.pricePerResetPeriod,
  currency: offer.currency,
  durationValue: offer.periodCount,
  durationUnit: offer.periodUnit,
  creditResetPeriodCount: offer.creditResetPeriodCount,
  creditResetPeriodUnit: offer.creditResetPeriodUnit,
  monthlyCredits: offer.totalCredits,
  productMonthlyCredits: product.monthlyCredits,
  fiveHourWindowCredits: product.fiveHourWindowCredits,
  popular: offer.popular,
  launched: offer.launched,
  purchasable: offer.saleable,
  refundable: offer.refundable,
  isTrial: product.isTrial,
  purchaseLimit: offer.purchaseLimit,
  sortOrder: offer.sortOrder,
});

export type SubscriptionPlan = ReturnType<typeof planFor>;

const FREE_PLAN: SubscriptionPlan = {
  ...planFor(product('free', 'free', []), sku('free', 0, 0)),
  displayName: 'Free',
  purchasable: false,
};

export const PLANS: SubscriptionPlan[] = [
  FREE_PLAN,
  ...PAYWALL.plans.flatMap((entry) => entry.skus.map((offer) => planFor(entry, offer))),
];
