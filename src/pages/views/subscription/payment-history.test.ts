// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import UiDateRange from '#pages/kit/controls/UiDateRange.vue';
import { UiPager, UiSelect } from '#pages/kit/controls/index.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import PaymentHistoryView from './PaymentHistoryView.vue';

// Unmounts each view after its test, so that it cannot react to events of the next one.
enableAutoUnmount(afterEach);

const record = { id: 'one', type: 'charge', status: 'disputed', amountUsd: 20, currency: 'EUR', creationTime: '' };

async function open(totalCount: number) {
  startTestPage();
  // Keeps the address of each request, from which the tests read paging and filters.
  const read = vi.fn(async (_address: URL) => reply(200, { items: totalCount ? [record] : [], totalCount }));
  vi.stubGlobal('fetch', read);
  const view = mount(PaymentHistoryView);
  await flushPromises();
  const lastQuery = () => Object.fromEntries(read.mock.lastCall![0].searchParams);
  return { view, read, lastQuery };
}

it('a filter leads back to the first page, in one request; the last day counts whole', async () => {
  const { view, read, lastQuery } = await open(21);
  // Page 3 at 20 a page skips (3 - 1) * 20 = 40 records.
  view.getComponent(UiPager).vm.$emit('update:page', 3);
  await flushPromises();
  expect(lastQuery()).toEqual({ skipCount: '40', maxResultCount: '20' });
  view.getComponent(UiSelect).vm.$emit('update:modelValue', 'failed');
  await flushPromises();
  expect(lastQuery()).toEqual({ skipCount: '0', maxResultCount: '20', status: 'failed' });
  const [first, last] = [new Date(2026, 2, 1), new Date(2026, 2, 31)];
  view.getComponent(UiDateRange).vm.$emit('update:modelValue', [first, last]);
  await flushPromises();
  // The picker gives midnight at the start of 31 March, so the query has to reach one millisecond
  // before 1 April. Months count from zero here.
  const end = new Date(new Date(2026, 3, 1).getTime() - 1);
  expect(lastQuery()).toMatchObject({ startTime: first.toISOString(), endTime: end.toISOString() });
  // First load, page, status and dates make four; resetting the page along with a filter must not
  // add a fifth.
  expect(read).toHaveBeenCalledTimes(4);
});

it('one page needs no pager, and what is not known is shown as it is', async () => {
  const { view } = await open(20);
  expect(view.findComponent(UiPager).exists()).toBe(false);
  // The status "disputed" has no label and appears raw, while the empty creation time becomes a
  // dash.
  expect(view.findAll('td').map((cell) => cell.text())).toEqual(['-', 'Charge', '€20.00', 'disputed', '-', '-']);
});

it('after an outage the payments are there, and until then nobody reads that there are none', async () => {
  startTestPage();
  const down = vi.fn(async () => reply(503, {}));
  vi.stubGlobal('fetch', down);
  const view = mount(PaymentHistoryView);
  await flushPromises();
  // Clearing the store's shared error must not turn the failed load into an empty history.
  useSubscriptionStore().clearError();
  await flushPromises();
  expect(view.text()).toContain('Failed to load subscription info');
  vi.stubGlobal('fetch', async () => reply(200, { items: [record], totalCount: 1 }));
  window.dispatchEvent(new Event('online'));
  await flushPromises();
  expect(view.text()).toContain('€20.00');

  // What is paid meanwhile changes the subscription.
  vi.stubGlobal('fetch', async () => reply(200, { items: [record, { ...record, id: 'two', amountUsd: 50 }] }));
  // The stub ignores the address, so this read gets the same body. The changed subscription is
  // what makes the view load its payments again.
  await useSubscriptionStore().fetchCurrentSubscription();
  await flushPromises();
  expect(view.text()).toContain('€50.00');

  // Any request after the account has ended would land here, and none may.
  const late = vi.fn(async () => reply(401, {}));
  vi.stubGlobal('fetch', late);
  await endAccount();
  await flushPromises();
  expect(late).not.toHaveBeenCalled();
});
