/*
 * Drives the subscription page through a promotion code, refunds and a cancellation while the
 * service loses its answers, and checks on the page or in the service's account record that the
 * action took effect once. One desk is opened in beforeAll and shared, so the tests run in order
 * against the same account and window. startAgain closes and reopens the program and returns to
 * the page, which shows whether an interrupted request is picked up again. The lookup helpers go
 * through desk at the moment of the call, so they also work after a restart.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Locator } from 'playwright-core';
import { moveRefund } from '#dev/online-service/refund-routes.ts';
import { Desk } from './desk.ts';

/** What a subscriber can undo, with answers that are lost and a program that is closed before they come. */

let desk: Desk;
const email = 'ann@example.com';
const account = () => desk.surroundings.service.accountOf(email);

beforeAll(async () => {
  desk = await Desk.fresh();
  await desk.workbench.part('localCliWorkspaceSidebar-login').waitFor();
  await desk.workbench.signIn(email);
  await desk.workbench.speakEnglish();
  await openSubscription();
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

async function openSubscription(): Promise<void> {
  await desk.workbench.part('localCliWorkspaceSidebar-account').click();
  await desk.page.getByRole('menuitem', { name: 'Subscription & Billing' }).click();
  await status('').waitFor();
}

async function startAgain(): Promise<void> {
  // A quit that gives anything but 0 fails the test here, before a new start can hide it.
  expect(await desk.quit()).toBe(0);
  await desk.start();
  await openSubscription();
}

const status = (text: string): Locator =>
  desk.page.locator('.legacy-target--subscriptionView-status .ui-tag', { hasText: text });
const refund = (text: string): Locator => desk.workbench.part('refundHistory-row', { hasText: text });
/**
 * With exact, a longer button name that merely contains this one does not match. Passing a dialog
 * as within matters for "Cancel Subscription", which is pressed first on the page and then again
 * inside the dialog.
 */
const press = (name: string, within: Pick<Locator, 'getByRole'> = desk.page): Promise<void> =>
  within.getByRole('button', { name, exact: true }).click();

/** The browser sends a request once more when the connection breaks. */
const loseAnswers = (route: string): void =>
  desk.surroundings.service.faults.set(`POST /api/app${route}`, { ending: 'lose_answer', times: 2 });

async function askForRefund(): Promise<void> {
  await press('Request refund');
  const dialog = desk.page.getByRole('dialog', { name: 'Request refund' });
  await dialog.getByRole('combobox').click();
  await desk.page.getByRole('option', { name: 'No longer needed' }).click();
  await press('Submit refund request', dialog);
}

test('a promotion code is redeemed once, whatever is lost', async () => {
  loseAnswers('/promo-redemptions');
  await desk.page.getByPlaceholder('Enter promo code').fill('SLOW');
  await press('Redeem');
  await desk.page.getByText('Checking whether the promo code is valid').waitFor();
  await startAgain();
  await desk.page.getByText('200 credits have been added').waitFor();
  expect(account().redemptions).toHaveLength(1);
});

test('a refund is asked for once and can be withdrawn, whatever is lost', async () => {
  loseAnswers('/subscription-refund/submit');
  await askForRefund();
  await refund('Pending review').waitFor();
  await status('Refunding').waitFor();

  loseAnswers('/subscription-refund/{id}/withdraw');
  await press('Withdraw');
  await refund('Withdrawn').waitFor();
  await status('Active').waitFor();

  await askForRefund();
  await desk.page.getByText('Freezing subscription benefits').waitFor();
  await startAgain();
  await refund('Pending review').waitFor();
  // The withdrawn request stays in the list and the second one follows it. A submission that was
  // sent again and stored twice would show up as a third entry.
  expect(account().refunds.map((one) => one.status)).toEqual(['withdrawn', 'pending']);
  // The decision is made on the service's side without a click in the window, so the next two
  // waits show that the page follows it. Index 1 is the pending request from the list just
  // checked.
  moveRefund(desk.surroundings.service.hubs, account(), account().refunds[1]!, 'rejected', 'Too late');
  await refund('Rejected').waitFor();
  await status('Active').waitFor();
});

test('a cancelled plan stays cancelled', async () => {
  loseAnswers('/subscription/cancel');
  await press('Cancel Subscription');
  const dialog = desk.page.getByRole('dialog');
  await dialog.getByRole('radio', { name: 'Too expensive' }).click();
  await press('Cancel Subscription', dialog);
  await dialog.waitFor({ state: 'detached' });
  await status('Cancelled').waitFor();
  await startAgain();
  await status('Cancelled').waitFor();
});
