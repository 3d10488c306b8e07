/*
 * Runs end-to-end checks of the workspace pages with two programs signed in to one account: a desk
 * and a laptop with its own profile. One setup serves the whole file, and the tests change the
 * shared state, so their order matters. The first needs both devices and ends the laptop's
 * program; the second still needs ann signed in; the last signs her out and brings in another
 * account. The tests drive the pages through the browser, but also read and change the service's
 * records directly.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { fillChannel } from '#dev/online-service/fill.ts';
import { createAuditLog } from '#dev/online-service/records/audit.ts';
import { placeAgents } from '../installed-agents.ts';
import { keepAgentsAtHome } from './agent-settings.ts';
import { Desk } from './desk.ts';
import { PATIENT, type RunningProgram, startProgram } from './program.ts';
import { Workbench } from './workbench.ts';

/* Two computers of one user. */

let desk: Desk;
let laptop: RunningProgram;
let ann: Workbench;
let onLaptop: Workbench;

beforeAll(async () => {
  desk = await Desk.fresh();
  const { surroundings } = desk;
  const profile = join(surroundings.folder, 'laptop');
  // The profile's home is prepared before the program starts on it.
  keepAgentsAtHome(join(profile, 'home'));
  placeAgents(join(profile, 'home'));
  laptop = await startProgram(surroundings, profile);
  ann = desk.workbench;
  onLaptop = new Workbench(laptop.page, surroundings);
  // Both windows sign in to the same account, which gives it two devices. English is set because
  // the tests find buttons and messages by their English text.
  for (const window of [ann, onLaptop]) {
    await window.part('localCliWorkspaceSidebar-login').waitFor(PATIENT);
    await window.signIn('ann@our.team');
    await window.speakEnglish();
  }
}, 240_000);
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(async () => {
  // The optional chaining lets cleanup run when setup failed halfway. The desk closes only once
  // the laptop's program has ended.
  laptop?.process.kill();
  await laptop?.ended;
  await desk?.close();
});

/** No menu leads to some of the pages. */
const visit = (path: string): Promise<void> =>
  ann.page.evaluate((address) => {
    // Keeps the router's other fields in the history state and replaces only `current`, the
    // address that vue-router reads from there.
    history.pushState({ ...history.state, current: address }, '', address);
    // `pushState` fires no `popstate` by itself, so without this event the router would not notice
    // the new address.
    dispatchEvent(new PopStateEvent('popstate', { state: history.state }));
  }, path);

test('a computer is logged out from another one, and its program ends', async () => {
  const { service } = desk.surroundings;
  const { devices, workspace } = service.accountOf('ann@our.team');
  // `devices` is taken once, so the poll sees a new device only because the service changes that
  // same array.
  await expect.poll(() => devices.length, PATIENT).toBe(2);
  await ann.part('localCliWorkspaceSidebar-account').click();
  await ann.page.getByRole('menuitem', { name: 'Team & Device' }).click();
  await ann.part('teamCards-team').first().waitFor(PATIENT);
  await ann.page.getByRole('radio', { name: 'Devices' }).click();
  const cards = ann.part('deviceCards-device');
  await cards.first().getByText('This device').waitFor(PATIENT);
  expect(await cards.count()).toBe(2);

  expect(workspace.agents.some(({ isMain }) => isMain)).toBe(true);
  // The first card is this device, so the last of the two is the laptop.
  await cards.last().getByRole('button', { name: 'Log out' }).click(PATIENT);
  await ann.page.getByRole('button', { name: 'Confirm log out' }).click(PATIENT);
  await expect.poll(() => cards.count(), PATIENT).toBe(1);
  expect(await laptop.ended).toBe(0);
});

test('a log of 10,000 events is filtered, saved as a file, and leads to what was written', async () => {
  const { service } = desk.surroundings;
  const { workspace } = service.accountOf('ann@our.team');
  const group = workspace.channels.find(({ type }) => type !== 'dm')!;
  fillChannel(group, 200);
  // The events point to the channel's first message, so the channel is filled beforehand.
  workspace.auditLog = createAuditLog(10_000, group.messages[0]!.id);
  // Gives one event a formula-like name and a comma, quotes and a newline, to test CSV escaping.
  // The search for `TWO` then finds it regardless of case.
  Object.assign(workspace.auditLog[0]!, { actorName: '=1+1', description: 'One, "two"\nthree' });
  await visit('/workspace/audit-log');
  await ann.page.getByText('Showing 1-50 of 10000 events').waitFor(PATIENT);
  await ann.page.getByRole('button', { name: 'Load more...' }).click(PATIENT);
  await ann.page.getByText('Showing 51-100 of 10000 events').waitFor(PATIENT);
  await ann.page.getByPlaceholder('Search events...').fill('TWO');
  await expect.poll(() => ann.part('auditLogView-event').count(), PATIENT).toBe(1);
  // Waiting starts before the click, so a quick download is not missed.
  const [file] = await Promise.all([
    ann.page.waitForEvent('download'),
    ann.page.getByRole('button', { name: 'Export CSV' }).click(),
  ]);
  expect(file.suggestedFilename()).toMatch(/^audit-log-\d{4}-\d\d-\d\d\.csv$/);
  // The newline inside the description splits its record too, so the lines are joined again below.
  const [header, ...lines] = readFileSync(await file.path(), 'utf8').split('\n');
  expect(header).toBe('Time,Actor,Action,Target,Description');
  // `=1+1` gains a leading apostrophe, which keeps spreadsheets from computing it, and `"two"`
  // becomes `""two""` inside a quoted field.
  expect(lines.join('\n')).toMatch(/Z,'=1\+1,created,task:Compare three calendars,"One, ""two""\nthree"$/);

  await ann.part('auditLogView-event').click();
  await ann.page.getByRole('button', { name: 'Go to source message' }).click();
  await ann.part('threadPanel-root').getByText('(1)').waitFor(PATIENT);
});

test('the next account finds nothing of the last one', async () => {
  // Opens pages with ann's data first, so that there is something to leave behind when she signs
  // out.
  await visit('/workspace/devices');
  await ann.part('teamCards-team').first().waitFor(PATIENT);
  await visit('/workspace/channels');
  await ann.page.locator('.ui-main textarea').waitFor(PATIENT);
  await ann.page.getByRole('button', { name: 'Account menu' }).click();
  await ann.page.getByRole('menuitem', { name: 'Sign Out' }).click();
  await ann.part('localCliWorkspaceSidebar-login').waitFor(PATIENT);
  await ann.signIn('carol@elsewhere.example');
  await visit('/workspace/audit-log');
  await ann.page.getByText('No audit events yet.').waitFor(PATIENT);
});
