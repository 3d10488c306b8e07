import type { MessageKey } from '#pages/messages/locale.ts';

/** "plus" for "plus-monthly" as for "plus-yearly". The week to try has a family of its own. */
export function planFamily(planType: string): string {
  if (planType === 'pro-week' || planType.startsWith('trial-')) return 'pro-week';
  return /^(pro|plus|max)-/.exec(planType)?.[1] ?? planType;
}

/** By family. */
export const planNames: Readonly<Record<string, MessageKey>> = {
  pro: 'subscription.planPro',
  plus: 'subscription.planPlus',
  max: 'subscription.planMax',
};

/** By product. */
export const packNames: Readonly<Record<string, MessageKey>> = {
  'pack-small': 'subscription.paywall.packNames.small',
  'pack-medium': 'subscription.paywall.packNames.medium',
  'pack-large': 'subscription.paywall.packNames.large',
};
