const CURRENCY = 'USD';

export type Language = 'en' | 'zh-Hans';
type Text = Record<Language, string>;

const text = (en: string, chinese: string): Text => ({ en, 'zh-Hans': chinese });
const ALL_MODELS = text('All models', '全部模型');

interface Tier {
  tier: string;
  name: string;
  price: number;
  monthlyCredits: number;
  fiveHourWindowCredits: number;
  highlights: Text[];
}

const TIERS: readonly Tier[] = [
  {
    tier: 'pro',
    name: 'Pro',
    price: 20,
    monthlyCredits: 2000,
    fiveHourWindowCredits: 200,
    highlights: [ALL_MODELS, text('For everyday work', '适合日常工作')],
  },
  {
    tier: 'plus',
    name: 'Plus',
    price: 50,
    monthlyCredits: 6000,
    fiveHourWindowCredits: 600,
    highlights: [ALL_MODELS, text('Three times the credits of Pro', '积分是 Pro 的三倍')],
  },
  {
    tier: 'max',
    name: 'Max',
    price: 150,
    monthlyCredits: 20000,
    fiveHourWindowCredits: 2000,
    highlights: [ALL_MODELS, text('For several agents at a time', '可同时运行多个智能体')],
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

export const cents = (amount: number): number => Math.round(amount * 100) / 100;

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

const tierProduct = (language: Language, { tier, name, price, highlights, ...credits }: Tier, index: number) => ({
  ...product(tier, tier, []),
  ...credits,
  highlight: tier === 'plus',
  sortOrder: index + 1,
  skus: PERIODS.map(({ billingPeriod, periodUnit, months, discount }, period) => ({
    ...sku(`${tier}-${billingPeriod}`, cents(price * months * (1 - discount)), credits.monthlyCredits * months),
    billingPeriod,
    periodUnit,
    displayName: name,
    displayHighlights: highlights.map((each) => each[language]),
    originalPriceAmount: price * months,
    pricePerResetPeriod: cents(price * (1 - discount)),
    popular: tier === 'plus',
    sortOrder: (index + 1) * 10 + period,
  })),
});

const trial = {
  ...product('trial', 'pro', [
    {
      ...sku('pro-trial', 1, 100),
      periodCount: 7,
      periodUnit: 'day',
      creditResetPeriodCount: 7,
      creditResetPeriodUnit: 'day',
      purchaseLimit: 1,
      refundable: false,
    },
  ]),
  isTrial: true,
  monthlyCredits: 100,
  fiveHourWindowCredits: 50,
};

const FREE_USE = [
  text('Your own model providers', '接入自己的模型供应商'),
  text('Several agents at a time', '并行执行任务'),
];

const freeProduct = (language: Language) =>
  product(
    'free',
    'free',
    PERIODS.map(({ billingPeriod }) => ({
      ...sku('free', 0, 0),
      billingPeriod,
      displayName: text('Free', '免费版')[language],
      displayHighlights: FREE_USE.map((each) => each[language]),
    })),
  );

/** Credits are sold to those who have a plan. */
export const paywallIn = (language: Language, hasPlan = true) => ({
  plans: [freeProduct(language), trial, ...TIERS.map((tier, index) => tierProduct(language, tier, index))],
  packs: PACKS.map(({ productCode, credits, price }, index) => ({
    ...product(productCode, 'pack', [{ ...sku(productCode, price, credits), grantMode: 'once', refundable: false }]),
    monthlyCredits: credits,
    sortOrder: index + 1,
    eligible: hasPlan,
  })),
});

type Product = ReturnType<typeof paywallIn>['plans'][number];

const planFor = (product: Product, offer: PaywallSku) => ({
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

export const plansIn = (language: Language): SubscriptionPlan[] =>
  paywallIn(language).plans.flatMap((entry) => {
    const plans = entry.skus.map((offer) => planFor(entry, offer));
    return entry.tier === 'free' ? [{ ...plans[0]!, purchasable: false }] : plans;
  });

const PLANS = plansIn('en');
const CREDIT_PACKS = paywallIn('en').packs.map((pack) => planFor(pack, pack.skus[0]!));

export const planOf = (planType: string): SubscriptionPlan | undefined =>
  PLANS.find((plan) => plan.planType === planType);
export const creditPackOf = (planType: string): SubscriptionPlan | undefined =>
  CREDIT_PACKS.find((pack) => pack.planType === planType);
