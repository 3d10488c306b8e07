// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { provideAccountServices } from '#pages/stores/billing/account-services.ts';
import type { RevealedCredential } from '#pages/stores/billing/subscription-api.ts';
import { subscriptionHub } from '#pages/stores/billing/subscription-hub.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { claudeLines, codexLine } from './shell-lines.ts';
import { timeLeft } from './subscription-facts.ts';
import SubscriptionView from './SubscriptionView.vue';

// Dialogs are searched for in the whole document, so a view left mounted could answer for the next
// test.
enableAutoUnmount(afterEach);

/**
 * A yearly price: 552 is twelve times the 46 that the plan below names per month.
 */
const active = { planType: 'plus-yearly', status: 'active', amount: 552, currency: 'EUR', credentialStatus: 'active' };
/**
 * The second plan ranks higher and can be bought, which gives a "plus" user something to upgrade
 * to and a "max" user nothing.
 */
const plans = [
  { planType: 'plus-yearly', sortOrder: 2, amount: 552, pricePerResetPeriod: 46, creditResetPeriodUnit: 'month' },
  { planType: 'max-yearly', sortOrder: 3, launched: true, purchasable: true },
];
const key: RevealedCredential = {
  apiKey: 'key',
  claude: { baseUrl: 'https://models', authEnv: 'TOKEN', model: 'one' },
  codex: { baseUrl: 'https://models', envKey: 'KEY', model: 'two' },
  scopes: [],
};

/**
 * Mounts the view against a faked service and hub. A test can pass its own hubStart to hold the
 * connection open while it does something else.
 */
async function open(subscription: object = active, hubStart = Promise.resolve()) {
  const page = startTestPage();
  provideAccountServices({ PlanSelectDialog: {} });
  const handlers = new Set<(change: object) => void>();
  vi.spyOn(subscriptionHub, 'start').mockReturnValue(hubStart);
  // The set mirrors which handlers are registered at the moment, so push reaches exactly those the
  // view has added and not yet removed. The event name is ignored.
  vi.spyOn(subscriptionHub, 'on').mockImplementation((_, handler) => void handlers.add(handler));
  vi.spyOn(subscriptionHub, 'off').mockImplementation((_, handler) => void handlers.delete(handler));
  Object.assign(page.service, {
    'GET /api/app/subscription/current': () => subscription,
    'GET /api/app/subscription/plans': () => plans,
    'GET /api/app/subscription-refund/capability': () => ({ submissionEnabled: true }),
    'POST /api/app/subscription/reveal-credential': () => key,
  });
  // Can be called again within a test to visit the page a second time with the same stores and
  // service.
  const show = async () => {
    const view = mount(SubscriptionView);
    await flushPromises();
    return view;
  };
  const view = await show();
  // With no handler registered this does nothing, which is how a test can tell that a page has let
  // go of the hub.
  const push = async (changeType: string): Promise<void> => {
    for (const handler of handlers) handler({ changeType });
    await flushPromises();
  };
  const reveals = () => page.requests.filter(({ path }) => path.endsWith('reveal-credential')).length;
  return { ...page, view, show, push, reveals };
}
/**
 * Read from the document because the dialog is not looked for inside the mounted view. Undefined
 * means that no key is on the screen.
 */
const shownKey = () => document.querySelector('[data-skin-id="credentialRevealDialog-secret"] pre')?.textContent;

it.each([
  ['a paying user', active, 'Active', 'Upgrade plan,Request refund,Cancel Subscription,Manage Billing'],
  ['one on the highest plan', { ...active, planType: 'max-yearly' }, 'Active', 'Request refund,Cancel Subscription'],
  ['the free plan', { planType: 'free', status: 'active', hasPaymentHistory: true }, 'Active', 'Upgrade,View Payment'],
  ['a frozen plan', { ...active, status: 'refund_pending', hasPaymentHistory: true }, 'Refunding', 'View Payment'],
  ['time to pay', { ...active, status: 'grace_period' }, 'Grace Period', 'Cancel Subscription'],
  ['a plan that is over', { ...active, status: 'expired' }, 'Expired', 'Resubscribe'],
])('%s sees what he can do', async (_, subscription, status, buttons) => {
  const { view } = await open(subscription);
  expect(view.get('.legacy-target--subscriptionView-status .ui-tag').text()).toBe(status);
  const shown = view.findAll('.legacy-target--subscriptionView-actions button').map((button) => button.text());
  // Anchored at the start only: the column fixes the first buttons and their order, and leaves
  // open what follows. The last label may be cut short.
  expect(shown.join()).toMatch(new RegExp(`^${buttons}`));
});

it('the price of a month is that of a month, in its currency', async () => {
  const { view } = await open();
  // The yearly amount of 552 must not appear as the price of one month.
  expect(view.get('dl').text()).toContain('€46.00/mo');
});

it('nobody is asked whether to keep a plan that has been cancelled meanwhile', async () => {
  const { view, service } = await open();
  const isAsked = () => document.querySelector('[role=dialog]')?.textContent.includes('Keep my plan') ?? false;
  const cancel = view.findAll('button').find((button) => button.text() === 'Cancel Subscription')!;
  await cancel.trigger('click');
  expect(isAsked()).toBe(true);
  // The cancellation happens elsewhere, and this page learns of it only through the next read,
  // with its question still open.
  service['GET /api/app/subscription/current'] = () => ({ ...active, status: 'cancelled' });
  await useSubscriptionStore().fetchCurrentSubscription();
  await flushPromises();
  expect(isAsked()).toBe(false);
});

it('a new subscription shows its key; a page that was left while it loaded fetches none', async () => {
  const hubStart = Promise.withResolvers<void>();
  const { view, show, push, reveals } = await open(active, hubStart.promise);
  // The page goes before the hub has started, so whatever waits for the start must notice that and
  // register nothing.
  view.unmount();
  hubStart.resolve();
  await flushPromises();
  await push('created');
  expect(reveals()).toBe(0);
  await show();
  // Only a created subscription brings a new key; a renewal keeps the old one and must not use up
  // a request.
  await push('renewed');
  expect(reveals()).toBe(0);
  await push('created');
  expect([reveals(), shownKey()]).toEqual([1, 'key']);
});

it('a key that comes when the page has been left is shown on the next visit, for there is no second one', async () => {
  const { view, show, service, reveals } = await open();
  // Holds the answer back until the page is gone, so the key arrives with nobody there to see it.
  const answer = Promise.withResolvers<object>();
  service['POST /api/app/subscription/reveal-credential'] = () => answer.promise;
  const reveal = '.legacy-target--subscriptionView-key button';
  await view.get(reveal).trigger('click');
  view.unmount();
  answer.resolve(key);
  await flushPromises();
  // From now on the service has nothing more to give, so the key can only come from what was kept.
  service['POST /api/app/subscription/reveal-credential'] = () => reply(204);
  const next = await show();
  // The kept key does not open by itself; it waits for the button.
  expect(shownKey()).toBeUndefined();
  await next.get(reveal).trigger('click');
  // Still one request in total: the second click found the kept key and asked for nothing.
  expect([reveals(), shownKey()]).toEqual([1, 'key']);
});

it('lines for the shell say what the service says, and run nothing', () => {
  expect(claudeLines(key)).toBe(
    'export ANTHROPIC_BASE_URL="https://models"\nexport TOKEN="key"\nexport ANTHROPIC_MODEL="one"',
  );
  const codex = { ...key.codex, envKey: 'KEY' };
  // The quote, dollar sign, backtick and backslash each get a backslash. The brackets stay bare,
  // since without a live dollar sign they mean nothing inside double quotes.
  expect(codexLine({ ...key, apiKey: '"$(rm)`\\', codex })).toBe('export KEY="\\"\\$(rm)\\`\\\\"');
  // A name that is no plain identifier cannot be escaped in an export, so the whole line is
  // dropped.
  expect(codexLine({ ...key, codex: { ...codex, envKey: 'A;rm' } })).toBe('');
});

it('time that is left is told in days and hours', () => {
  // With now set to 0, the deadline itself is the time left. At exactly 0 the time is over, hence
  // undefined.
  const after = (minutes: number) => timeLeft(new Date(minutes * 60_000).toISOString(), 0);
  expect([after(29 * 60 + 59), after(59), after(0)]).toEqual(['1d 5h', '0d 0h', undefined]);
});
