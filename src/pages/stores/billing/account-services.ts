/** What the sidebar shows of the account beside plan and credits. Each part of the program gives what it keeps. */
import { shallowReactive, type Component } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';

export interface AccountServices {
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
  /** Which of them are visible. */
  readonly bellFilter: 'all' | 'unread';
  loadBellFilter(filter: 'all' | 'unread'): Promise<unknown>;
  refresh(): Promise<unknown>;
  recover(): Promise<unknown>;
  markRead(id: string): Promise<unknown>;
  markVisibleRead(): Promise<unknown>;
}

const services = shallowReactive<Partial<AccountServices>>({});

/** Called once by each owner; stores are given as the functions that find them. */
export const provideAccountServices = (given: Partial<AccountServices>): void => void Object.assign(services, given);

/** A button that opens one of them is shown only while it is given. */
export const useAccountServices = (): Readonly<Partial<AccountServices>> => services;

/** Dialogs of the account that several places open. */
export const accountDialogs = shallowReactive({ plans: false, plansTitle: '', paidMode: false, promotion: false });
onAccountEnd(() => void Object.assign(accountDialogs, { plans: false, promotion: false }));

/** `paidMode` for screens that know that the user pays already: only higher plans can be chosen. */
export function openPlans(plansTitle = '', paidMode = false): void {
  Object.assign(accountDialogs, { plans: true, plansTitle, paidMode });
}
