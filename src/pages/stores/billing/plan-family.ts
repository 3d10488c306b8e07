/** "plus" for "plus-monthly" as for "plus-yearly". The week to try has a family of its own. */
export function planFamily(planType: string): string {
  if (planType === 'pro-week' || planType.startsWith('trial-')) return 'pro-week';
  return /^(pro|plus|max)-/.exec(planType)?.[1] ?? planType;
}
