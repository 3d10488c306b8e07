/*
 * Plays one user's day on a desk whose program, online service and models stay the same from test
 * to test, with a second browser as the phone and as the payment page. The tests depend on their
 * order: the phone authorized at noon is still open in the evening, and the last test looks for
 * traces that the earlier ones have left. Changes on the service's side are made directly on the
 * account's objects, while all else goes through the pages as a user would do it. Where a turn
 * must outlast something, the test holds it open with a file that it writes later.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowser } from '#desktop/chromium/program.ts';
import { fillChannel } from '#dev/online-service/fill.ts';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';

/* One user's day, from the first skill to the sign-out. Each test goes on where the one before has ended. */

const EMAIL = 'ann@example.com';

let desk: Desk;
let browser: Browser;
let phone: Page;
beforeAll(async () => {
  desk = await Desk.ready({ secure: true });
  browser = await chromium.launch({ executablePath: findBrowser(process.env), args: ['--no-sandbox'] });
  phone = await browser.newPage({ ignoreHTTPSErrors: true });
  phone.setDefaultTimeout(PATIENT.timeout);
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(async () => {
  // The setup may have failed before the browser or the desk was there.
  await browser?.close();
  await desk?.close();
});

const account = () => desk.surroundings.service.accountOf(EMAIL);
/**
 * Several buttons may bear the same name, and Playwright refuses to click when more than one
 * matches, so the first is taken.
 */
const press = (name: string) => desk.page.getByRole('button', { name, exact: true }).first().click(PATIENT);
const openPlace = (name: string) => desk.workbench.part('localCliWorkspaceSidebar-place', { hasText: name }).click();
const chooseInAccountMenu = async (name: string): Promise<void> => {
  await desk.workbench.part('localCliWorkspaceSidebar-account').click();
  await desk.page.getByRole('menuitem', { name, exact: true }).click();
};

test('in the morning a skill and a plugin help in a chat', async () => {
  const { page, workbench, surroundings } = desk;
  await openPlace('Skills');
  await page.getByRole('tab', { name: 'Recommended' }).click();
  const skill = workbench.part('localCliSkillCard-root', { hasText: 'plain-words' });
  await skill.getByRole('button', { name: 'Enable' }).click(PATIENT);
  await skill.getByRole('button', { name: 'Remove' }).waitFor(PATIENT);
  await openPlace('Plugins');
  await page.getByRole('tab', { name: 'Local plugins' }).click();
  const plugin = workbench.part('connectorBuiltInCard-root', { hasText: 'Words' });
  await plugin.getByRole('button', { name: 'Install', exact: true }).click(PATIENT);
  await plugin.getByRole('button', { name: 'Start', exact: true }).click(PATIENT);
  await plugin.getByText('Disconnect').waitFor(PATIENT);

  await workbench.startNewChat();
  // Typed key by key, as a user does, so that the list of commands opens and its entry can be
  // clicked.
  await workbench.composer.pressSequentially('/plain-words');
  await workbench.part('localCliDraftComposer-commandOption', { hasText: 'plain-words' }).click();
  await workbench.composer.press('Enter');
  const asked = (): string => JSON.stringify(surroundings.models.requests);
  // All requests so far are searched, because the text need not be in the latest one. Once it is
  // there, the plugin's tool is checked without further waiting.
  await expect.poll(asked, PATIENT).toContain('Revision 1.');
  expect(asked()).toContain('__count_words');
});

test('at noon the same chat is read and answered from a phone', async () => {
  const { page, workbench } = desk;
  await chooseInAccountMenu('Settings');
  await press('Remote management');
  await workbench.part('remoteAccessSettings-switch').click();
  await workbench.part('remoteAccessSettings-add').click();
  await phone.goto(await workbench.part('remoteAccessSettings-link').inputValue());
  await phone.getByRole('button', { name: 'Authorize' }).click();
  await workbench.part('remoteAccessSettings-pairing', { hasText: 'Device authorized' }).waitFor(PATIENT);
  // One Escape may not be enough to close the dialog, so the key is pressed again on each poll
  // until no close button is left.
  await expect
    .poll(async () => {
      await page.keyboard.press('Escape');
      return workbench.part('settingsDialog-close').count();
    })
    .toBe(0);

  await workbench.send('write: menu.md Soup', 'say: Lunch is planned.');
  // The question is on the desk's screen first and is then answered on the phone, so the turn can
  // go on only through the phone's click.
  await workbench.question.waitFor(PATIENT);
  await phone.getByRole('navigation').getByRole('button').nth(1).click(PATIENT);
  await phone.getByRole('button', { name: 'Allow', exact: true }).click(PATIENT);
  await phone.getByText('Lunch is planned.', { exact: true }).waitFor(PATIENT);
  await workbench.waitForAnswer('Lunch is planned.');
});

test('while one agent works here, another one answers in a channel, and a notice leads back', async () => {
  const { workbench } = desk;
  const { devices, workspace } = account();
  // Waits until an agent of this very computer is known to the workspace, since the channel needs
  // it for an answer.
  await expect.poll(() => workspace.agents.map(({ machineId }) => machineId), PATIENT).toContain(devices[0]?.machineId);
  // The command looks for this file every 0.1 seconds, so the turn lasts until the test writes it.
  const end = join(desk.project, 'end-of-the-task');
  await workbench.send(`run: until [ -e ${end} ]; do sleep 0.1; done; touch went`, 'say: The long task is over.');
  await workbench.question.getByRole('button', { name: 'Allow once' }).click(PATIENT);
  await chooseInAccountMenu('Channels');
  const group = workspace.channels.find(({ type }) => type !== 'dm')!;
  await workbench.part('channelMenu-channel-item', { hasText: group.name }).click(PATIENT);
  await workbench.writeInChannel('@Writer say: The letter is ready');
  // The user's own message contains these words too. It is the match with index 0, and the agent's
  // answer is the one with index 1.
  await workbench.part('messageList-item', { hasText: 'The letter is ready' }).nth(1).waitFor(PATIENT);
  // Written only now, with the channel open, so that the long turn ends while its chat is out of
  // sight.
  writeFileSync(end, '');
  await desk.clickNotice('The long task is over.');
  await workbench.waitForAnswer('The long task is over.');
});

test('in the afternoon the credits are used up, and the message that was held leaves with a new plan', async () => {
  const { page, workbench, surroundings } = desk;
  const { subscription, credits, id } = account();
  const hasPlan = { hasActivePaidSubscription: false };
  Object.assign(subscription, { planType: 'free', currentPeriodStart: null, currentPeriodEnd: null, ...hasPlan });
  Object.assign(credits.summary, { remainingQuota: 0, ...hasPlan });
  // Comes after both objects are changed, so whoever asks again because of it finds the plan gone
  // and the quota at 0.
  surroundings.service.hubs.push('subscription', id, 'OnUsageSummaryChanged');
  await workbench.startNewChat();
  await workbench.chooseModel('Claude', 'Claude Sonnet 5');
  await workbench.composer.fill('say: It is paid for.');
  // The message is sent this once. The answer at the end of the test can therefore come only from
  // the message that was held through the purchase.
  await workbench.composer.press('Enter');
  await press('Renew');
  await press('Choose plan');
  await press('Confirm');
  await expect.poll(() => surroundings.openedPages().length, PATIENT).toBe(1);
  const payment = await browser.newPage({ ignoreHTTPSErrors: true });
  payment.setDefaultTimeout(PATIENT.timeout);
  // Goes on as soon as the navigation is committed, without waiting for the page to load. The
  // outcome is checked in the program instead.
  await payment.goto(`${surroundings.openedPages()[0]}?outcome=paid`, { waitUntil: 'commit' });
  await page.getByText('is now active').waitFor(PATIENT);
  await press('Use now');
  await workbench.waitForAnswer('It is paid for.');
});

test('an hour without the online service costs nothing but the hour', async () => {
  const { workbench, surroundings } = desk;
  const { workspace } = account();
  const group = workspace.channels.find(({ type }) => type !== 'dm')!;
  surroundings.service.setOnline(false);
  // The messages come in while the service is offline, so the program has to catch up on them
  // afterwards.
  fillChannel(group, 250);
  await workbench.startNewChat();
  // The user's own provider, unlike the Claude model of the test before, answers without the
  // online service.
  await workbench.chooseModel('Workshop', 'claude-sonnet-5');
  await workbench.send('say: I do not need it.');
  await workbench.waitForAnswer('I do not need it.');
  surroundings.service.setOnline(true);
  await chooseInAccountMenu('Channels');
  await workbench.part('channelMenu-channel-item', { hasText: group.name }).click(PATIENT);
  await workbench.part('messageList-item', { hasText: '(250)' }).waitFor(PATIENT);
  // The phone's page has been open since noon and was not loaded again, so it has to find its way
  // back by itself.
  await phone.getByText('I do not need it.').first().waitFor(PATIENT);
});

test('in the evening the next user of the computer sees nothing of it', async () => {
  const { page, workbench } = desk;
  await press('Local chat');
  await chooseInAccountMenu('Log out');
  await workbench.signIn('eve@example.com');
  await workbench.part('localCliChatView-welcome').waitFor(PATIENT);
  await phone.getByRole('status').getByText('connecting').waitFor(PATIENT);
  // Counting does not wait. The number means something because the welcome view of the new user is
  // already there.
  expect(await workbench.part('localCliWorkspaceSidebar-session').count()).toBe(0);
  // Traces of the day: the session from noon, the provider added during the setup and the first
  // user's address.
  expect(await page.content()).not.toMatch(/Lunch|Workshop|ann@example\.com/);
});
