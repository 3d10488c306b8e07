import { join } from 'node:path';
import type { Route } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { fillChannel } from '#dev/online-service/fill.ts';
import { linkMachine } from '#dev/online-service/machine-routes.ts';
import { writeNotice } from '#dev/online-service/notice-routes.ts';
import type { Channel } from '#dev/online-service/records/conversations.ts';
import { recallMessage, storeMessage, writeMessage } from '#dev/online-service/write-message.ts';
import { placeAgents } from '../installed-agents.ts';
import { keepAgentsAtHome } from './agent-settings.ts';
import { Desk } from './desk.ts';
import { PATIENT, type RunningProgram, startProgram } from './program.ts';
import { Workbench } from './workbench.ts';

/* Two people of one workspace, each in a window of their own. */

let desk: Desk;
let guest: RunningProgram;
let ann: Workbench;
let bob: Workbench;
let group: Channel;

beforeAll(async () => {
  desk = await Desk.fresh();
  const { surroundings } = desk;
  const profile = join(surroundings.folder, 'guest');
  keepAgentsAtHome(join(profile, 'home'));
  placeAgents(join(profile, 'home'));
  guest = await startProgram(surroundings, profile);
  const workspace = surroundings.service.shareWorkspace('ann@our.team', 'bob@our.team');
  group = workspace.channels.find(({ type }) => type !== 'dm')!;
  ann = desk.workbench;
  bob = new Workbench(guest.page, surroundings);
  await Promise.all([openConversations(ann, 'ann@our.team'), openConversations(bob, 'bob@our.team')]);
}, 240_000);
beforeEach(({ onTestFailed, task }) =>
  onTestFailed(async () => {
    await guest.page.screenshot({ path: 'dist/test-results/guest.png' }).catch(() => {});
    await desk.tellFailure(task.name);
  }),
);
afterAll(async () => {
  guest?.process.kill();
  await guest?.ended;
  await desk?.close();
});

async function openConversations(window: Workbench, email: string): Promise<void> {
  await window.part('localCliWorkspaceSidebar-login').waitFor(PATIENT);
  await window.signIn(email);
  await window.speakEnglish();
  await window.part('localCliWorkspaceSidebar-account').click();
  await window.page.getByRole('menuitem', { name: 'Channels', exact: true }).click();
  await window.part('channelMenu-channel-item', { hasText: group.name }).click(PATIENT);
}

const messages = (window: Workbench, text: string) => window.part('messageList-item', { hasText: text });
/** The main agent answers with a quotation. */
const message = (window: Workbench, text: string) => messages(window, text).first();

test('they write to each other and to an agent, and answer in a thread', async () => {
  await ann.writeInChannel('Good morning, Bob');
  await message(bob, 'Good morning, Bob').waitFor(PATIENT);
  await bob.writeInChannel('@Writer say: The letter is ready');
  await messages(ann, 'The letter is ready').nth(1).waitFor(PATIENT);

  await message(bob, 'Good morning, Bob').hover();
  await message(bob, 'Good morning, Bob').getByRole('button', { name: 'Reply in thread' }).click();
  await bob.page.locator('.ui-thread textarea:focus').waitFor(PATIENT);
  await bob.writeInChannel('And a good one to you', '.ui-thread');
  await message(ann, 'Good morning, Bob')
    .getByRole('button', { name: /\d repl/ })
    .click(PATIENT);
  await ann.part('threadPanel-root').getByText('And a good one to you').first().waitFor(PATIENT);

  // A reply leaves her where she writes.
  await ann.page.locator('.ui-main textarea').focus();
  await bob.writeInChannel('Did you sleep well?', '.ui-thread');
  await ann.part('threadPanel-root').getByText('Did you sleep well?').first().waitFor(PATIENT);
  expect(await ann.page.locator('.ui-main textarea:focus').count()).toBe(1);

  // Whoever opens a thread from the list writes there, also when something half written lies in its channel.
  await bob.page.locator('.ui-main textarea').fill('Half a thought');
  await bob.part('channelMenu-channel-item', { hasText: 'Varlune' }).first().click();
  await bob.part('channelMenu-channel-item-channelItemThread').click();
  await bob.page.locator('.ui-thread textarea:focus').waitFor(PATIENT);

  // The list makes room for it, and comes back beside it.
  await bob.page.getByRole('button', { name: 'Close list' }).click();
  await bob.page.getByRole('button', { name: 'Show list' }).click(PATIENT);
  await bob.part('channelMenu-channel-item-channelItemThread').waitFor(PATIENT);

  // By keyboard alone she looks into the details of the group, goes back step by step, and is where she was.
  const opener = ann.page.locator('[data-group-details-trigger]').first();
  await opener.press('Enter');
  await ann.page.locator('.ui-details:focus').waitFor();
  await ann.part('agentInfoRow-main', { hasText: 'Writer' }).press('Enter');
  await ann.page.locator('.ui-details:focus').press('Tab');
  await ann.page.locator('[data-skin-id="agentDetailsPanel-back"]:focus').press('Escape');
  await ann.page.locator('[data-skin-id="agentInfoRow-main"]:focus').waitFor();
  await ann.page.locator('.ui-details').getByRole('button', { name: 'Edit' }).press('Enter');
  await ann.page.locator('.ui-details input:focus').press('Escape');
  await ann.page.locator('.ui-details:focus').press('Escape');
  await expect.poll(() => opener.evaluate((button) => button === document.activeElement), PATIENT).toBe(true);
});

test('who reads a long thread upwards stays with the reply that he has reached', async () => {
  const { memberId: senderId, memberType: senderType, memberName: senderName } = group.members[0]!;
  const threadRootId = group.messages.find(({ content }) => content === 'Good morning, Bob')!.id;
  for (let place = 1; place <= 80; place++)
    storeMessage(group, { senderId, senderType, senderName, content: `Dream ${place}`, threadRootId });
  await bob.part('channelMenu-channel-item', { hasText: 'Varlune' }).first().click();
  await bob.part('channelMenu-channel-item-channelItemThread').click();
  const replies = bob.part('threadPanel-thread-scroll');
  await replies.getByText('Dream 80', { exact: true }).waitFor(PATIENT);
  const reached = replies.getByText('Dream 40', { exact: true });
  for (const viewsAbove of [1.5, 0.8]) {
    await replies.evaluate((element, views) => {
      element.scrollTop = (views + 1) * element.clientHeight - element.scrollHeight;
    }, viewsAbove);
    await reached.waitFor(PATIENT);
  }
  await replies.getByText('Dream 20', { exact: true }).waitFor(PATIENT);
  const isInView = (element: HTMLElement): boolean => {
    const { left, top } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(left + 2, top + 2));
  };
  expect(await reached.evaluate(isInView)).toBe(true);
});

test('what is sent in a row leaves also when another channel is opened meanwhile', async () => {
  const departure = Promise.withResolvers<void>();
  const hold = async (route: Route): Promise<void> => {
    await departure.promise;
    await route.continue();
  };
  await bob.page.route('**/api/app/message?*', hold);
  const field = bob.page.locator('.ui-main textarea');
  for (const words of ['One thing', 'And another']) {
    await field.fill(words);
    await field.press('Enter');
  }
  await bob.part('channelMenu-channel-item', { hasText: 'Varlune' }).first().click();
  await expect.poll(() => field.inputValue(), PATIENT).toBe('');
  departure.resolve();
  await message(ann, 'And another').waitFor(PATIENT);
  await bob.page.unroute('**/api/app/message?*', hold);
  await bob.part('channelMenu-channel-item', { hasText: group.name }).click();
});

test('the list of conversations tells of a message that was taken back', async () => {
  const { hubs, accountOf } = desk.surroundings.service;
  const channel = accountOf('ann@our.team').workspace.channels.find(({ type }) => type === 'dm')!;
  const { memberId: senderId, memberType: senderType, memberName: senderName } = channel.members[0]!;
  const written = writeMessage(hubs, channel, { senderId, senderType, senderName, content: 'To somebody else' });
  await ann.part('channelMenu-channel-item', { hasText: 'To somebody else' }).waitFor(PATIENT);
  recallMessage(hubs, channel, written);
  await ann.part('channelMenu-channel-item', { hasText: 'recalled a message' }).waitFor(PATIENT);
});

test('what was written while the line was down is there when it is back, and so is what was being typed', async () => {
  const { service } = desk.surroundings;
  await ann.page.locator('.ui-main textarea').fill('I was just saying');
  service.setOnline(false);
  fillChannel(group, 120);
  service.setOnline(true);
  await bob.writeInChannel('Is anybody there?');
  await message(ann, 'Is anybody there?').waitFor(PATIENT);
  // Only what is near the view is drawn.
  const list = ann.page.locator('.ui-main .ui-scroll');
  const countFirst = async (): Promise<number> => {
    await list.evaluate((element) => element.scrollTo(0, -element.scrollHeight));
    return message(ann, '(1)').count();
  };
  await expect.poll(countFirst, PATIENT).toBeGreaterThan(0);
  expect(await ann.page.locator('.ui-main textarea').inputValue()).toBe('I was just saying');

  // Who reads there is left there, until he wants to see what is new.
  await bob.writeInChannel('Nobody reads this yet');
  await ann.part('channelMenu-channel-item', { hasText: 'Nobody reads this yet' }).waitFor(PATIENT);
  expect(await message(ann, '(1)').isVisible()).toBe(true);
  await ann.page.getByRole('button', { name: 'Return to latest response' }).click();
  await message(ann, 'Nobody reads this yet').waitFor();
});

test('urgent news finds its reader everywhere, and a lost computer is told of until it is back', async () => {
  const { service } = desk.surroundings;
  const account = service.accountOf('ann@our.team');
  const write = (titleTextEn: string, more: object) =>
    writeNotice(service.hubs, account, { titleTextEn, messageTextEn: 'On **Sunday**', ...more });
  const banner = ann.part('globalNotificationHost-banner', { hasText: 'Maintenance' });
  const { machineId } = account.devices[0]!;

  // Only a link that the window has seen can be lost, and the daemon's next call brings it back.
  const lost = ann.part('daemonDisconnectBanner-root', { hasText: 'Connection to local client lost' });
  let isLinked = true;
  const loseAgain = async (): Promise<boolean> => {
    const isTold = await lost.isVisible();
    if (!isTold) linkMachine(service.hubs, account, machineId, (isLinked = !isLinked));
    return isTold;
  };
  await expect.poll(loseAgain, { ...PATIENT, interval: 1_000 }).toBe(true);
  linkMachine(service.hubs, account, machineId, true);
  await ann.part('daemonDisconnectBanner-root').waitFor({ state: 'detached', ...PATIENT });

  write('Maintenance', { severity: 'warning' });
  write('New terms', { type: 'terms', requiresAcknowledgement: true });
  await ann.page.getByRole('button', { name: 'Acknowledge' }).click(PATIENT);
  await banner.waitFor();
  await ann.page.getByRole('button', { name: 'Local chat', exact: true }).click();
  await banner.getByRole('button', { name: 'View details' }).click(PATIENT);
  await ann.page.getByRole('dialog', { name: 'Maintenance' }).getByText('Sunday').waitFor();
  await banner.waitFor({ state: 'detached' });
  expect(await bob.page.getByText('Maintenance').count()).toBe(0);
});

test('an agent is made, started, stopped though somebody else has moved it, and another one deleted by the main agent', async () => {
  const { agents } = desk.surroundings.service.accountOf('ann@our.team').workspace;
  const visit = (path: string) =>
    ann.page.evaluate((address) => {
      history.pushState(null, '', address);
      dispatchEvent(new PopStateEvent('popstate'));
    }, path);
  await visit('/workspace/agents');
  await ann.page.getByRole('button', { name: '管理 Agent' }).click(PATIENT);
  await ann.page.getByRole('button', { name: '创建 Agent' }).click();
  await ann.part('agentCreateDialog-name').fill('Archivist');
  await ann.part('agentCreateDialog-submit').click();
  const row = ann.part('agentManageView-row', { hasText: 'Archivist' });
  await row.getByRole('button', { name: 'Resume' }).click(PATIENT);
  await row.getByText('运行中').waitFor(PATIENT);

  await row.click();
  await ann.part('agentFacts-root', { hasText: 'Archivist' }).waitFor();
  await ann.page.keyboard.press('Escape');
  agents.find(({ name }) => name === 'Archivist')!.placementConcurrencyStamp = 'moved';
  await row.getByRole('button', { name: 'Kill' }).click();
  await row.getByRole('button', { name: 'Kill' }).click();
  await row.getByText('已停止').waitFor(PATIENT);

  // Whoever makes one from the list of channels writes to it at once.
  await visit(`/workspace/channels/${group.id}`);
  await ann.page.getByRole('button', { name: 'Open creation menu' }).click(PATIENT);
  await ann.part('channelMenu-channel-create-menu-item', { hasText: 'Create Agent' }).click();
  await ann.part('createEntryDialog-name').fill('Gardener');
  await ann.part('createEntryDialog-name').press('Enter');
  await ann.page.locator('.ui-main textarea:focus').waitFor(PATIENT);

  await visit(`/workspace/channels/${group.id}`);
  await ann.page.getByRole('button', { name: 'Open group details' }).click(PATIENT);
  await ann.part('agentInfoRow-main', { hasText: 'Researcher' }).click();
  await ann.page.getByRole('button', { name: 'Delete Sub-Agent' }).click(PATIENT);
  await ann.page.getByRole('button', { name: 'Delete', exact: true }).click();
  await message(ann, 'Please delete the sub-agent “Researcher”.').waitFor(PATIENT);
  await message(ann, 'That is done.').waitFor(PATIENT);
  expect(agents.find(({ name }) => name === 'Researcher')?.archiveStatus).toBe('archived');
});
