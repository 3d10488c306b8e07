import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';

/* A first message goes through everything that can come between the guide page and its conversation. */

const EMAIL = 'ann@example.com';
const TEXT = 'say: Here is your plan.';

let desk: Desk;
const account = () => desk.surroundings.service.accountOf(EMAIL);
const arrived = (): number =>
  account()
    .workspace.channels.flatMap(({ messages }) => messages)
    .filter(({ content }) => content === TEXT).length;

const field = () => desk.page.locator('.ui-main textarea');
const answer = (text: string) => desk.workbench.part('messageList-item', { hasText: text }).last();
const dialog = () => desk.workbench.part('onboardingGuideDialog-shell');

async function reload(): Promise<void> {
  await desk.page.reload();
  await expect.poll(() => field().inputValue(), PATIENT).toBe(TEXT);
}

/** Until the page has its connection, it says so instead. */
async function sendUntilAsked(): Promise<void> {
  await expect
    .poll(async () => {
      if (!(await dialog().isVisible())) await field().press('Enter');
      return dialog().isVisible();
    }, PATIENT)
    .toBe(true);
}

async function openGuide(): Promise<void> {
  await desk.page.evaluate(() => history.pushState(history.state, '', '/workspace/guide'));
  await desk.page.reload();
  await field().waitFor(PATIENT);
}

beforeAll(async () => {
  desk = await Desk.fresh();
  const hasPlan = { hasActivePaidSubscription: false, hasVarluneEntitlement: false };
  Object.assign(account().subscription, { planType: 'free', activeTokenMode: 'local', ...hasPlan });
  await desk.workbench.part('localCliWorkspaceSidebar-login').waitFor(PATIENT);
  await desk.workbench.speakEnglish();
  await openGuide();
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

test('what was written before the sign-in is still there when the way of paying is chosen', async () => {
  await field().fill(TEXT);
  await field().press('Enter');
  await desk.workbench.signInOnPanel(EMAIL);
  await expect.poll(() => field().inputValue(), PATIENT).toBe(TEXT);
  await reload();

  await sendUntilAsked();
  await reload();
  await sendUntilAsked();
  await desk.workbench.part('onboardingGuideDialog-ogd-close').click(PATIENT);
  await dialog().waitFor({ state: 'detached' });
  expect(await field().inputValue()).toBe(TEXT);
  expect(arrived()).toBe(0);
});

test('it waits for the plan through a reload, and arrives once', async () => {
  const { subscription } = account();
  await sendUntilAsked();
  const hasPlan = { hasActivePaidSubscription: true, hasVarluneEntitlement: true };
  Object.assign(subscription, { planType: 'pro-monthly', credentialStatus: 'pending', ...hasPlan });
  const { faults, requests } = desk.surroundings.service;
  // The reload breaks off the question whether everything is ready.
  faults.set('GET /api/app/subscription/current', { delayMs: 1000 });
  await desk.workbench.part('trackCard-root').first().click();
  await expect.poll(() => field().isDisabled(), PATIENT).toBe(true);
  await reload();
  await expect.poll(() => field().isDisabled(), PATIENT).toBe(true);

  faults.clear();
  faults.set('POST /api/app/message', { delayMs: 3000 });
  subscription.credentialStatus = 'active';
  const isPosted = () => requests.some(({ method, path }) => method === 'POST' && path === '/api/app/message');
  await expect.poll(isPosted, PATIENT).toBe(true);
  await desk.page.reload();
  await answer('Here is your plan.').waitFor(PATIENT);
  const pending = () => desk.page.evaluate(() => sessionStorage.getItem('varlune_pending_first_message'));
  await expect.poll(pending, PATIENT).toBeNull();
  expect([arrived(), await field().inputValue()]).toEqual([1, '']);
  await desk.page.locator('.ui-main textarea:focus').waitFor(PATIENT);
});

test('with everything ready a template begins the conversation at once', async () => {
  await openGuide();
  const template = desk.workbench.part('onboardingTemplateCard-root', { hasText: 'Plan my week' });
  await template.waitFor(PATIENT);
  expect(await field().inputValue()).toBe('');
  await expect
    .poll(async () => {
      // A second click may find it gone with the page.
      if (await template.isVisible()) await template.click({ timeout: 2000 }).catch(() => {});
      return desk.page.url();
    }, PATIENT)
    .toMatch(/\/channels\//);
  await desk.workbench.part('messageList-item', { hasText: 'Plan my week with me.' }).first().waitFor(PATIENT);
  expect(await field().inputValue()).toBe('');
});
