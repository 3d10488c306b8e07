import { translate } from '#pages/messages/locale.ts';
import type { CreditSummary } from '#pages/stores/account/account-self-service-api.ts';
import { planFamily, planNames } from '#pages/stores/billing/plan-family.ts';
import { lacksPaidPlan, type CurrentSubscription } from '#pages/stores/billing/subscription-api.ts';
import { usedPercent } from '#pages/stores/billing/subscription-card.ts';

const FREE = 'free';
/** From here on the user is offered more. */
const NEARLY_USED_UP = 90;

interface Credits {
  readonly creditSummary: Pick<CreditSummary, 'fiveHourWindow' | 'monthlyWindow' | 'promoTotalQuota'> | null;
  /** The balance. */
  readonly accountCreditsText: string;
}
interface Subscription {
  readonly currentSubscription: Pick<CurrentSubscription, 'planType' | 'status'> | null;
  readonly plans: readonly { readonly planType: string; readonly displayName?: string }[];
}

/** The service names the plans that it sells. */
export function planNameOf({ currentSubscription, plans }: Subscription): string {
  const planType = currentSubscription?.planType ?? FREE;
  const given = plans.find((plan) => plan.planType === planType)?.displayName;
  const known = planType === FREE ? 'profile.freePlan' : planNames[planFamily(planType)];
  return given || (known ? translate(known) : planType);
}

export interface PlanUsage {
  /** What is counted: a window of time by its key in the catalog, or the plan by its name. */
  readonly label: { readonly key: 'fiveHourLabel' | 'monthlyLabel' } | { readonly name: string };
  readonly creditsText: string;
  readonly promoCreditsText: string;
  readonly showUpgrade: boolean;
}

/** Of a paid plan the window that is closest to its end counts, of any other plan the balance. */
export function planUsage({ creditSummary, accountCreditsText }: Credits, subscription: Subscription): PlanUsage {
  const { currentSubscription } = subscription;
  const planType = currentSubscription?.planType ?? FREE;
  const windows = [
    { key: 'fiveHourLabel', percent: usedPercent(creditSummary?.fiveHourWindow) },
    { key: 'monthlyLabel', percent: usedPercent(creditSummary?.monthlyWindow) },
  ] as const;
  const [tightest] = windows
    .flatMap(({ key, percent }) => (percent === undefined ? [] : { key, percent }))
    .toSorted((a, b) => b.percent - a.percent);
  const window = planType === FREE ? undefined : tightest;
  const promotion = creditSummary?.promoTotalQuota ?? 0;
  return {
    label: window ?? { name: planNameOf(subscription) },
    creditsText: window ? `${window.percent}%` : accountCreditsText,
    promoCreditsText:
      Number.isFinite(promotion) && promotion > 0
        ? new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 }).format(promotion)
        : '0',
    showUpgrade:
      !currentSubscription ||
      lacksPaidPlan(currentSubscription) ||
      (window !== undefined && window.percent > NEARLY_USED_UP),
  };
}
