import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';

const EMAIL = 'ann@example.com';

let desk: Desk;
beforeAll(async () => {
  desk = await Desk.fresh();
  const { subscription, credits } = desk.surroundings.service.accountOf(EMAIL);
  const hasPlan = { hasActivePaidSubscription: false };
  Object.assign(subscription, { planType: 'free', currentPeriodStart: null, currentPeriodEnd: null, ...hasPlan });
  Object.assign(credits.summary, { remainingQuota: 0, hasRealPaymentHistory: false, ...hasPlan });
  await desk.workbench.part('localCliWorkspaceSidebar-login').waitFor();
  await desk.workbench.speakEnglish();
  await desk.workbench.signIn(EMAIL);
  await desk.workbench.part('creditGuidanceDialog-close').click();
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

const press = (name: string) => desk.page.getByRole('button', { name, exact: true }).first().click();

/** In the user's browser, on the page that the program has opened there. */
async function pay(count: number): Promise<void> {
  const { openedPages } = desk.surroundings;
  await expect.poll(() => openedPages().length).toBe(count);
  await fetch(`${openedPages().at(-1)}?outcome=paid`, { redirect: 'manual' });
}

test('a message that credits are lacking for leaves when a plan is paid', async () => {
  const { page, workbench } = desk;
  await workbench.composer.fill('say: It is paid for.');
  await workbench.composer.press('Enter');
  await press('View plans');
  await press('Choose plan');
  expect(await workbench.part('planSelectDialog-order-total').textContent()).toBe('$20');
  await press('Confirm');
  await pay(1);
  await page.getByText('Pro is now active').waitFor();
  await press('Use now');
  await workbench.waitForAnswer('It is paid for.');
});

test('an upgrade that was begun before the program was closed is paid once, and no credits are sold meanwhile', async () => {
  const { service } = desk.surroundings;
  const account = service.accountOf(EMAIL);
  account.credits.summary.fiveHourWindow.usedPercent = 95;
  service.hubs.push('subscription', account.id, 'OnUsageSummaryChanged');
  await press('Upgrade');
  await press('Choose plan');
  await press('Confirm upgrade');
  await expect.poll(() => desk.surroundings.openedPages().length).toBe(2);
  await desk.quit();

  await desk.start();
  const { page, workbench } = desk;
  await press('Upgrade');
  await page.getByRole('button', { name: 'Continue payment' }).waitFor();
  await press('Buy credits');
  expect(await workbench.part('planSelectDialog-pack-card').first().isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  await press('Continue payment');
  await desk.workbench.part('planSelectDialog-order-summary').waitFor();
  await desk.page.getByRole('button', { name: 'Continue payment' }).last().click();
  await pay(3);
  await desk.page.getByText('Your subscription and quota have been upgraded.').waitFor();
  expect([account.subscription.planType, account.upgradeOrders.length]).toEqual(['plus-monthly', 1]);
});

test('who pays again after a refusal, and then with the program closed, finds his message answered', async () => {
  const { service, openedPages } = desk.surroundings;
  const account = service.accountOf(EMAIL);
  const { summary } = account.credits;
  Object.assign(summary, { remainingQuota: 0, fiveHourWindow: { ...summary.fiveHourWindow, usedPercent: 0 } });
  service.hubs.push('subscription', account.id, 'OnUsageSummaryChanged');
  await desk.workbench.part('planSelectDialog-plan-dialog-close').click();
  await desk.workbench.startNewChat();
  await desk.workbench.composer.fill('say: Credits have come.');
  await desk.workbench.composer.press('Enter');
  await press('Upgrade');
  await press('Buy credits');
  await desk.workbench.part('planSelectDialog-pack-card').first().click();
  await desk.page.getByRole('button', { name: /^Pay / }).click();
  await press('Confirm');
  await expect.poll(() => openedPages().length).toBe(4);
  await fetch(`${openedPages().at(-1)}?outcome=declined`);
  await press('Retry payment');
  await press('Confirm');
  await desk.workbench.part('planSelectDialog-plan-payment-title').waitFor();
  await expect.poll(() => openedPages().length).toBe(5);
  await desk.quit();

  await desk.start();
  await desk.workbench.part('localCliWorkspaceSidebar-account').waitFor();
  const goodbye = await fetch(`${openedPages().at(-1)}?outcome=paid`);
  expect(await goodbye.text()).toContain('Payment Successful');
  await desk.workbench.waitForAnswer('Credits have come.');
});
