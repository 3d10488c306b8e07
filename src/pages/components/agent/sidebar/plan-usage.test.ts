/*
 * Feeds planUsage one case per row and compares three readings of the result: what the label
 * names, the text of the credits and whether more is offered. A row states only what differs from
 * an active Pro plan with a balance of 12.5; a window that it leaves out stays undefined and does
 * not compete.
 */
import { expect, it } from 'vitest';
import type { UsageWindow } from '#pages/stores/account/account-self-service-api.ts';
import { planUsage } from './plan-usage.ts';

const used = (usedPercent: number, more: Partial<UsageWindow> = {}) => ({
  enabled: true,
  usedPercent,
  reached: false,
  resetAt: null,
  ...more,
});

// 90.5 becomes 91 before it is compared with the limit, so text and offer rest on the same number.
it.each([
  { name: 'the fuller window', five: used(60), month: used(75), shows: ['monthlyLabel', '75%', false] },
  { name: 'the shorter of two equal ones', five: used(75), month: used(75), shows: ['fiveHourLabel', '75%', false] },
  { name: 'a reached window as full', five: used(40, { reached: true }), shows: ['fiveHourLabel', '100%', true] },
  { name: 'no offer at 90 percent', month: used(90), shows: ['monthlyLabel', '90%', false] },
  { name: 'an offer above it', month: used(90.5), shows: ['monthlyLabel', '91%', true] },
  { name: 'the balance without windows', five: used(50, { enabled: false }), shows: ['Pro', '12.5', false] },
  { name: 'the balance of a free plan', plan: 'free', five: used(50), shows: ['Free plan', '12.5', true] },
  { name: 'an offer after the end of a plan', status: 'expired' as const, shows: ['Pro', '12.5', true] },
])('shows $name', ({ plan = 'pro', status = 'active' as const, five, month, shows }) => {
  const { label, creditsText, showUpgrade } = planUsage(
    { creditSummary: { fiveHourWindow: five, monthlyWindow: month }, accountCreditsText: '12.5' },
    { currentSubscription: { planType: plan, status }, plans: [{ planType: 'pro', displayName: 'Pro' }] },
  );
  // A window label also carries its percentage, so only its key is compared.
  expect(['key' in label ? label.key : label.name, creditsText, showUpgrade]).toEqual(shows);
});
