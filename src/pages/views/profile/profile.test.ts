// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount, type VueWrapper } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useUserStore } from '#pages/stores/account/user.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import ProfileEditView from './ProfileEditView.vue';

// Without this, the pages of earlier tests would stay mounted and go on reacting to window events
// and store changes.
enableAutoUnmount(afterEach);

/**
 * Months count from 0, so this is June 3 at noon in local time. The expected clock times below are
 * local too and don't depend on the time zone of the machine.
 */
const now = new Date(2026, 5, 3, 12, 0);
const inMinutes = (minutes: number): string => new Date(now.getTime() + minutes * 60_000).toISOString();
/**
 * The default window is open, 12.4 percent used, and whole again at 14:05, 125 minutes after
 * `now`.
 */
const usage = (changes: object = {}) => ({
  enabled: true,
  usedPercent: 12.4,
  reached: false,
  resetAt: inMinutes(125),
  ...changes,
});

/**
 * A settled plan with 300 of 500 credits left. The tests state only what differs from it. Its
 * month ends 36 hours after `now`, at midnight before June 5.
 */
const paidSummary = {
  pending: false,
  remainingQuota: 300,
  hasRealPaymentHistory: true,
  hasActivePaidSubscription: true,
  subscriptionStatus: 'active',
  subscriptionTotalQuota: 500,
  subscriptionUsedQuota: 200,
  planDisplayName: 'Plus',
  accountCreditBalance: 0,
  fiveHourWindow: usage(),
  monthlyWindow: usage({ resetAt: inMinutes(36 * 60) }),
};
const paidSubscription = {
  planType: 'plus-monthly',
  status: 'active',
  credentialStatus: 'active',
  hasActivePaidSubscription: true,
  currentPeriodEnd: inMinutes(36 * 60),
};
/**
 * The undefined balance has a purpose: spread over `paidSummary` it removes the 0 there. A balance
 * of 0 would count as known and hide the 30 of the promotion.
 */
const promotion = {
  promoRemainingQuota: 30,
  promoCreditsActive: true,
  accountCreditBalance: undefined,
  promoTotalQuota: 30,
};

/**
 * The answers have to be in place before the view is mounted, because it asks for them at once.
 * Each argument is laid over a default answer, so an empty call opens the page of a paid plan.
 */
async function openPage({
  summary = {},
  subscription = {},
  refund,
}: { summary?: object; subscription?: object; refund?: object } = {}) {
  // Only the date and the intervals are faked. The other timers stay real, so that `flushPromises`
  // can still wait for a turn of the event loop.
  vi.useFakeTimers({ now, toFake: ['Date', 'setInterval', 'clearInterval'] });
  const page = startTestPage();
  const profile = { displayName: 'Ann', email: 'ann@example.com', avatarUrl: null };
  // The PUT answers with the profile and the sent fields laid over it, as a service that accepts
  // each change would. The refund has no status unless the test gives one.
  Object.assign(page.service, {
    'GET /api/app/account-self-service/profile': () => profile,
    'PUT /api/app/account-self-service/profile': ({ body }: { body: string }) => ({
      ...profile,
      ...(JSON.parse(body) as object),
    }),
    'POST /api/app/account-self-service/avatar': () => ({ avatarUrl: '/attachments/1' }),
    'GET /api/app/token-metering/usage-summary': () => ({ ...paidSummary, ...summary }),
    'GET /api/app/subscription/current': () => ({ ...paidSubscription, ...subscription }),
    'GET /api/app/subscription/current-plan': () => ({ displayName: 'Plus' }),
    'GET /api/app/subscription/plans': () => [],
    'GET /api/app/subscription-refund/capability': () => ({ submissionEnabled: false, refundWindowDays: 7 }),
    'GET /api/app/subscription-refund/r1': () => ({
      id: 'r1',
      stateVersion: 1,
      totalCredits: 500,
      remainingCredits: 0,
      ...refund,
    }),
  });
  const view = mount(ProfileEditView);
  await flushPromises();
  return { ...page, view };
}

const part = (view: VueWrapper, id: string) => view.find(`[data-skin-id="profileEditView-${id}"]`);
/**
 * A part that is not on the page gives undefined, so one comparison checks both the texts and what
 * must be absent. Runs of white space become one space, since line breaks in a template mean
 * nothing here.
 */
const textsOf = (view: VueWrapper, ids: readonly string[]) =>
  ids.map((id) => (part(view, id).exists() ? part(view, id).text().replaceAll(/\s+/g, ' ') : undefined));
const toasts = () => useUiFeedbackStore().toasts.map(({ message }) => message);

// The expected values follow the order of `ids` in the test body: name, badge, button, title of
// the limit, note on used credits. In the case of the new period the old one ended at 11:51 and
// the new one began at 11:55, which makes the plan activating instead of expired. The plan that
// has run out has the same end but no later start.
it.each([
  ['a paid plan', {}, ['Plus', undefined, 'Upgrade', undefined, undefined]],
  [
    'a summary that is not settled',
    { summary: { pending: true, subscriptionStatus: 'expired' } },
    ['Plus', 'Activating', undefined, undefined, undefined],
  ],
  [
    'a new period that the summary does not know yet',
    {
      summary: { subscriptionStatus: 'expired', currentPeriodEnd: inMinutes(-9) },
      subscription: { credentialStatus: 'pending', currentPeriodStart: inMinutes(-5) },
    },
    ['Plus', 'Activating', undefined, undefined, undefined],
  ],
  [
    'a plan that has been withdrawn',
    { summary: { hasActivePaidSubscription: false }, subscription: { hasActivePaidSubscription: false } },
    ['Plus', 'Invalidated', undefined, undefined, undefined],
  ],
  [
    'no plan',
    { summary: { hasActivePaidSubscription: false, planDisplayName: 'Free' }, subscription: { planType: 'free' } },
    ['Free', 'Not subscribed', 'Upgrade', undefined, undefined],
  ],
  [
    'a plan that has run out',
    { summary: { subscriptionStatus: 'expired', currentPeriodEnd: inMinutes(-9), ...promotion } },
    ['Plus', undefined, 'Upgrade', 'Subscription expired on June 3; plan usage is no longer available', undefined],
  ],
  [
    'everything used up',
    { summary: { subscriptionUsedQuota: 500, monthlyWindow: usage({ reached: true }) } },
    [
      'Plus',
      undefined,
      'Upgrade',
      'Monthly usage limit reached',
      'All credits for your Plus plan have been used this period.',
    ],
  ],
])('the plan card of %s', async (_, given, expected) => {
  const { view } = await openPage(given);
  const ids = [
    'subscription-card-title-row-strong',
    'varlune-card-status-badge',
    'plan-upgrade-button',
    'limit-reached-alert-title',
    'subscription-credits-exhausted-summary',
  ];
  expect(textsOf(view, ids)).toEqual(expected);
});

// Minutes are rounded up: two thirds of a minute, 40 seconds, reads as 1m. A reset that is 3
// minutes past stays at 0m instead of going negative. A window that is reached shows 100% even
// though its figure says 12.4. A date that can't be read, or a window that is switched off, shows
// no reset at all.
it.each([
  [usage(), '12%', 'Resets at 14:05 · in 2h 5m'],
  [usage({ resetAt: inMinutes(120) }), '12%', 'Resets at 14:00 · in 2h'],
  [usage({ resetAt: inMinutes(2 / 3) }), '12%', 'Resets at 12:00 · in 1m'],
  [usage({ resetAt: inMinutes(-3), reached: true }), '100%', 'Resets at 11:57 · in 0m'],
  [usage({ resetAt: 'soon', usedPercent: null }), '-', undefined],
  [usage({ enabled: false }), '-', undefined],
])('a window of five hours: %o', async (fiveHourWindow, value, reset) => {
  const { view } = await openPage({ summary: { fiveHourWindow } });
  expect(textsOf(view, ['five-hour-window-value', 'five-hour-window-reset'])).toEqual([value, reset]);
  // The monthly window is the same in each row and must not be touched by the other one. Its 36
  // hours are one and a half days, and days are rounded down to 1.
  expect(textsOf(view, ['monthly-window-reset'])).toEqual(['Resets Jun 5 at 00:00 · in 1d']);
});

// The same 30 credits are in reserve while the plan pays, and in use once the five-hour window is
// reached or the plan has expired. The hint names the reason.
it.each([
  [{}, undefined, undefined, 'No account credits yet.'],
  [promotion, 'Never expires', '30', 'Used automatically after plan usage'],
  [{ ...promotion, fiveHourWindow: usage({ reached: true }) }, 'In use', '30', 'Automatically used when 5-hour usage'],
  [{ ...promotion, subscriptionStatus: 'expired' }, 'In use', '30', 'Automatically used when the plan expires'],
])('the credits of an account with %o', async (summary, badge, amount, hint) => {
  const { view } = await openPage({ summary });
  expect(textsOf(view, ['promo-credit-badge', 'credit-label'])).toEqual([badge, amount]);
  expect(part(view, 'promo-credit-hint').text()).toContain(hint);
});

it('a plan that is being refunded can be restored while nobody has decided', async () => {
  // The ID has to match that of the refund the service returns; otherwise the page would not tie
  // the two together and would offer no way back.
  const subscription = { status: 'refund_pending', refundRequestId: 'r1' };
  const { view, service, requests } = await openPage({
    subscription,
    refund: { status: 'pending', concurrencyStamp: 's' },
  });
  // The windows still have their figures in the summary, but a frozen plan can't be used, so the
  // page shows neither percentage nor reset time.
  expect(textsOf(view, ['credit-card-refund-status', 'five-hour-window-value', 'monthly-window-reset'])).toEqual([
    'Refunding',
    'Disabled',
    'Plan usage is unavailable while the subscription is frozen',
  ]);
  // Nothing answers the withdrawal yet, so this first press has to fail with a general message.
  await part(view, 'plan-upgrade-button').trigger('click');
  await flushPromises();
  expect(toasts()).toEqual(['Operation failed, please try again later']);

  service['POST /api/app/subscription-refund/r1/withdraw'] = () => ({ id: 'r1', status: 'withdrawn', stateVersion: 2 });
  // The page reads the subscription again after a withdrawal. This answer has to be there before
  // the second press, or the plan would still look frozen.
  service['GET /api/app/subscription/current'] = () => paidSubscription;
  // The failed attempt must leave the button as it was, so that the user can try again.
  expect(part(view, 'plan-upgrade-button').text()).toBe('Restore plan');
  await part(view, 'plan-upgrade-button').trigger('click');
  await flushPromises();
  // The stamp that came with the refund goes back with the request. `findLast` is needed because
  // the failed first press may have left a POST as well.
  expect(requests.findLast(({ method }) => method === 'POST')!.body).toBe('{"concurrencyStamp":"s"}');
  expect(textsOf(view, ['credit-card-refund-status', 'plan-upgrade-button'])).toEqual([undefined, 'Upgrade']);
});

// The refund is there from the start, but the subscription does not name it, so the page opens as
// one of an ordinary plan.
it('a refund that was asked for on another device can be taken back here', async () => {
  const { view, service } = await openPage({ refund: { status: 'pending' } });
  service['GET /api/app/subscription/current'] = () => ({
    ...paidSubscription,
    status: 'refund_pending',
    refundRequestId: 'r1',
  });
  // The store is asked directly and not through the view: the view has to notice a change that it
  // did not start itself.
  await useSubscriptionStore().fetchCurrentSubscription();
  await flushPromises();
  expect(part(view, 'plan-upgrade-button').text()).toBe('Restore plan');
});

it('a profile that was out of reach appears when the service answers again', async () => {
  const { service } = await openPage();
  // The working answer is kept aside, so that the very same one can be put back after the outage.
  const answer = service['GET /api/app/account-self-service/profile']!;
  service['GET /api/app/account-self-service/profile'] = () => reply(503);
  const another = mount(ProfileEditView);
  await flushPromises();
  expect(part(another, 'profile-load-error').exists()).toBe(true);
  service['GET /api/app/account-self-service/profile'] = answer;
  // No button is pressed: the browser's report that it is online again is enough to load the
  // profile.
  window.dispatchEvent(new Event('online'));
  await flushPromises();
  expect((part(another, 'nameInput').element as HTMLInputElement).value).toBe('Ann');
});

it('a name is saved when its field is left, but never an empty one or before the profile is there', async () => {
  const { view, service, requests } = await openPage();
  const field = part(view, 'nameInput');
  const saved = () => requests.filter(({ method }) => method === 'PUT').map(({ body }) => JSON.parse(body) as object);
  // Leaving the field unchanged saves too; it accounts for the first entry, `Ann`, in the list of
  // saved names below.
  await field.trigger('blur');
  await flushPromises();
  // A name of spaces alone is not sent. The field goes back to the stored name as soon as it is
  // left, without waiting for an answer.
  await field.setValue('  ');
  await field.trigger('blur');
  expect((field.element as HTMLInputElement).value).toBe('Ann');
  await field.setValue('Ann Lee');
  await field.trigger('blur');
  await flushPromises();
  expect(saved()).toEqual([{ displayName: 'Ann' }, { displayName: 'Ann Lee' }]);
  // The saved name has to reach the user store too, from which other parts of the page can read
  // it.
  expect(useUserStore().username).toBe('Ann Lee');

  service['PUT /api/app/account-self-service/profile'] = () => reply(400, { error: { message: 'That name is taken' } });
  await field.setValue('Bob');
  await field.trigger('blur');
  await flushPromises();
  expect(toasts()).toEqual(['Profile saved', 'Profile saved', 'That name is taken']);
  // After a refusal the store keeps the last name that was accepted, while the field keeps `Bob`,
  // so that the user can correct it instead of typing it again.
  expect([useUserStore().username, (field.element as HTMLInputElement).value]).toEqual(['Ann Lee', 'Bob']);

  service['GET /api/app/account-self-service/profile'] = () => reply(500);
  const another = mount(ProfileEditView);
  // The field is left before the profile has been answered. Saving now would send a name that
  // nobody has seen loaded.
  await part(another, 'nameInput').trigger('blur');
  await flushPromises();
  // The three are `Ann`, `Ann Lee` and the refused `Bob`; the second page has added none.
  expect(saved()).toHaveLength(3);
  // With the error on display there is no name field, which rules out a save over a profile that
  // never loaded.
  expect(textsOf(another, ['profile-load-error-span', 'nameInput'])).toEqual(['Failed to load profile', undefined]);
  service['GET /api/app/account-self-service/profile'] = () => ({ displayName: 'Ann', email: '', avatarUrl: null });
  await part(another, 'setting-button-profileRetry').trigger('click');
  await flushPromises();
  expect((part(another, 'nameInput').element as HTMLInputElement).value).toBe('Ann');
  expect(part(another, 'profile-email-section-p').text()).toBe('Email not set');
});

// The limit is inclusive: 2 times 1024 times 1024 is 2,097,152 bytes, which pass, and one byte
// more is refused. The GIF is far below it, so its type alone must be the reason.
it.each([
  ['image/png', 2_097_152, 'Avatar updated successfully'],
  ['image/png', 2_097_153, 'Only JPG/PNG/WebP up to 2 MB are supported'],
  ['image/gif', 1, 'Only JPG/PNG/WebP up to 2 MB are supported'],
])('a picture of type %s with %d bytes', async (type, size, message) => {
  const { view } = await openPage();
  const input = view.find('input[type=file]');
  const files = [new File([new Uint8Array(size)], 'face', { type })];
  // A script can't assign a plain array to the `files` of an input, so a property of the element's
  // own is laid over the built-in one.
  Object.defineProperty(input.element, 'files', { value: files });
  await input.trigger('change');
  await flushPromises();
  expect(toasts()).toEqual([message]);
});
