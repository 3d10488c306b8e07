/** What the local chat shows of the user's plan, credits and notices. Each part of the program gives what it keeps. */
import { shallowReactive, type Component } from 'vue';
import { useAccountSelfServiceStore } from '#pages/stores/account-self-service.ts';
import { useCreditGuidanceStore } from '#pages/stores/credit-guidance.ts';
import { useSubscriptionStore } from '#pages/stores/subscription.ts';
import type { CreditGuidance } from '../composer/index.ts';

export interface UsageWindow {
  readonly enabled: boolean;
  readonly usedPercent?: number | null;
  readonly reached?: boolean;
}

export interface AccountServices {
  credits(): {
    readonly creditSummary: {
      readonly fiveHourWindow?: UsageWindow | null;
      readonly monthlyWindow?: UsageWindow | null;
      readonly promoTotalQuota?: number | null;
    } | null;
    /** The balance, in words. */
    readonly accountCreditsText: string;
    loadCreditSummary(): Promise<unknown>;
  };
  subscription(): {
    readonly currentSubscription: { readonly planType: string; readonly currentPeriodEnd?: string | null } | null;
    readonly plans: readonly { readonly planType: string; readonly displayName?: string }[];
    fetchCurrentSubscription(): Promise<unknown>;
    fetchPlans(): Promise<unknown>;
  };
  creditGuidance(): CreditGuidance & {
    readonly bannerCategory: 'never_paid' | 'credits_exhausted' | 'plan_expired' | null;
  };
  notifications(): NotificationSource;
  /** Shows plans to choose from; open while its `modelValue` is true. */
  readonly PlanSelectDialog: Component;
  /** Takes a promotion code. */
  readonly PromoRedemptionPanel: Component;
}

export interface NotificationItem {
  readonly id: string;
  readonly type: string;
  readonly readAt?: string | null;
  readonly creationTime: string;
  readonly titleKey?: string | null;
  readonly messageKey?: string | null;
  readonly titleText?: string | null;
  readonly messageText?: string | null;
  readonly titleTextEn?: string | null;
  readonly messageTextEn?: string | null;
  readonly arguments?: Readonly<Record<string, string | number | boolean | null>> | null;
}

/** Its actions fail when the service does; `error` then says so. */
export interface NotificationSource {
  readonly visibleItems: readonly NotificationItem[];
  readonly unreadCount: number;
  readonly loading: boolean;
  readonly error: string | null;
  refresh(): Promise<unknown>;
  recover(): Promise<unknown>;
  markRead(id: string): Promise<unknown>;
  markVisibleRead(): Promise<unknown>;
}

const services = shallowReactive<Partial<AccountServices>>({
  credits: useAccountSelfServiceStore,
  subscription: useSubscriptionStore,
  creditGuidance: useCreditGuidanceStore,
});

/** Called once by each owner; stores are given as the functions that find them. */
export const provideAccountServices = (given: Partial<AccountServices>): void => void Object.assign(services, given);

export const useAccountServices = (): Readonly<Partial<AccountServices>> => services;

/** Dialogs of the account that several places open. */
export const accountDialogs = shallowReactive({ plans: false, plansTitle: '', promotion: false });

/** Only where there are plans to show. */
export function openPlans(plansTitle = ''): void {
  Object.assign(accountDialogs, { plans: true, plansTitle });
}
