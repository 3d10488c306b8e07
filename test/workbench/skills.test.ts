/*
 * Imports, uses, replaces, upgrades and removes skills as a user would, and checks the effect in
 * the window, on the disk and in what the model is sent. Sources are folders and archives written
 * below the desk's own folder, a local git host, and the packages that the service recommends. The
 * small helpers name single steps in the window, and the tests string them together. The
 * `greeting` skill and its chat from the first test are used again later, so the order of the
 * tests matters.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type GitHost, startGitHost } from '#dev/git-host.ts';
import { zipOf } from '#dev/kit/archives.ts';
import { published } from '#dev/online-service/records/packages.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';

/** In the page. */
declare const varlune: { localCliChat: LocalCliChatBridge };

let desk: Desk;
let repositories: string;
let gitHost: GitHost;
beforeAll(async () => {
  repositories = mkdtempSync(join(tmpdir(), 'repositories-'));
  gitHost = await startGitHost(repositories);
  // Set before the desk starts, so that the program can be started with the git host's variables
  // in its environment.
  for (const [name, value] of Object.entries(gitHost.environment)) vi.stubEnv(name, value);
  desk = await Desk.ready();
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(async () => {
  // The program goes first, as it may still use the host, and the folder goes last, when the host
  // no longer serves from it.
  await desk?.close();
  await gitHost?.stop();
  rmSync(repositories, { recursive: true });
});

// ---- What the user does ----

const skill = (name: string, text: string) => `---\nname: ${name}\ndescription: Greets people\n---\n${text}\n`;

/**
 * Returns the path of the file, not of the skill; callers that import a folder take its `dirname`.
 */
function write(path: string, content: string | Uint8Array): string {
  const place = join(desk.surroundings.folder, 'own', path);
  mkdirSync(dirname(place), { recursive: true });
  writeFileSync(place, content);
  return place;
}

const openSkills = () => desk.workbench.part('localCliWorkspaceSidebar-place', { hasText: 'Skills' }).click();
async function openRecommended(): Promise<void> {
  await openSkills();
  // Going by way of the other tab makes `Recommended` open anew even if it was already showing, as
  // when a new revision has been published.
  await desk.page.getByRole('tab', { name: 'Installed' }).click();
  await desk.page.getByRole('tab', { name: 'Recommended' }).click();
}
const openImport = () => desk.workbench.part('localCliSkillManagementView-import-button').click();
const candidate = (name: string) => desk.workbench.part('localCliSkillSourceDialog-candidate', { hasText: name });
const confirmImport = () => desk.page.getByRole('button', { name: 'Import', exact: true }).click();
const told = (text: string) => desk.page.getByText(text).waitFor();
const card = (name: string) => desk.workbench.part('localCliSkillCard-root', { hasText: name });
const installedText = (name: string) => readFileSync(join(desk.home, '.claude/skills', name, 'SKILL.md'), 'utf8');
const question = () => desk.workbench.part('confirmDialog-shell', { hasText: 'Overwrite and install?' });

async function findInFolder(folder: string): Promise<void> {
  // The answer of the folder picker must be set before the click that opens it.
  desk.surroundings.choosePath(folder);
  await openImport();
  await desk.workbench.part('localCliSkillSourceDialog-drop-zone').click();
}

async function dropFile(path: string): Promise<void> {
  const zone = await desk.workbench.part('localCliSkillSourceDialog-drop-zone').boundingBox();
  const session = await desk.page.context().newCDPSession(desk.page);
  // The point lies 20 pixels inside the corner of the zone. A mask of 1 allows copying.
  const place = { x: zone!.x + 20, y: zone!.y + 20, data: { items: [], files: [path], dragOperationsMask: 1 } };
  // The events go through the browser's debugging protocol, since a script in the page cannot drop
  // a file by its path. They follow the order of a real drag.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...place });
  }
  await session.detach();
}

const option = (name: string) => desk.workbench.part('localCliDraftComposer-commandOption', { hasText: name });

/** Picks the skill from the menu and waits until the model has been told its text. */
async function useSkill(name: string, text: string): Promise<void> {
  const { composer } = desk.workbench;
  await composer.fill('');
  // Typed key by key, so that the menu of commands reacts as it does to a user.
  await composer.pressSequentially(`/${name}`);
  await option(name).click();
  await composer.press('Enter');
  // Looks for the text of the skill and not its name, which shows that the instructions themselves
  // reached the model. This proves something only for a text that no earlier request held.
  await expect.poll(() => JSON.stringify(desk.surroundings.models.requests), PATIENT).toContain(text);
}

const returnToChat = () => desk.workbench.session('greeting').first().click();

// ---- What happens ----

test('a skill imported from a folder is on offer in the composer, and Claude Code follows it', async () => {
  const { workbench } = desk;
  const folder = dirname(write('greeting/SKILL.md', skill('greeting', 'Say hello to everybody.')));
  // Names the icon relative to the skill's folder, where the next line of the test puts the
  // picture. The following test loads it.
  write('greeting/agents/openai.yaml', 'interface:\n  icon_small: icon.png\n');
  cpSync('src/main/tray/taskbar-badges/1.png', join(folder, 'icon.png'));
  await openSkills();
  await findInFolder(folder);
  await candidate('greeting').waitFor();
  // The button that chose the folder has gone.
  await desk.page.locator('[role=dialog] :focus').waitFor();
  await confirmImport();
  await told('1 succeeded, 0 failed');
  await card('greeting').waitFor();

  await workbench.startNewChat();
  await useSkill('greeting', 'Say hello to everybody.');
  await workbench.part('localCliSessionActions-summary').click();
  await workbench.part('localCliSessionSummaryPopover-row', { hasText: 'Skill' }).click();
  await workbench.part('localCliSessionDetailPanel-skill', { hasText: 'greeting' }).waitFor();
  await workbench.part('localCliSessionDetailPanel-close').click();
});

test('its icon is shown', async () => {
  const width = await desk.page.evaluate(async () => {
    const listed = await varlune.localCliChat.listSkills({});
    const icon = listed.ok ? listed.data.items[0]?.icon : undefined;
    // `decode` rejects if the picture cannot be loaded, and a width above 0 shows that there is
    // something to draw.
    const image = new Image();
    image.src = icon?.kind === 'custom' ? icon.url : '';
    await image.decode();
    return image.naturalWidth;
  });
  expect(width).toBeGreaterThan(0);
});

test('the running conversation gets those of an archive and a repository, and loses what is removed', async () => {
  const { page, workbench } = desk;
  await openSkills();
  await openImport();
  await dropFile(
    write('a.zip', zipOf([{ path: 'farewell/SKILL.md', content: skill('farewell', 'Wave at the door.') }])),
  );
  await candidate('farewell').waitFor();
  await confirmImport();
  await card('farewell').waitFor();

  // A repository with two skills, of which `odd` has no header with a name and description.
  gitHost.publish('ann/tools', {
    'skills/thanks/SKILL.md': skill('thanks', 'Thank them for the visit.'),
    'skills/odd/SKILL.md': 'odd',
  });
  await openImport();
  const repository = workbench.part('localCliSkillSourceDialog-repository');
  await repository.fill('https://github.com/ann/nothing');
  await repository.press('Enter');
  // The dialog stays open after the failure, so the next address goes into the same field.
  await told('Skill operation failed: The source could not be read safely.');
  await repository.fill('https://github.com/ann/tools');
  await repository.press('Enter');
  await candidate('odd').getByRole('button').click();
  await confirmImport();
  await card('thanks').waitFor();

  // This chat began before the two skills were installed, so using them here shows that a running
  // conversation learns of them.
  await returnToChat();
  await useSkill('farewell', 'Wave at the door.');
  await useSkill('thanks', 'Thank them for the visit.');
  await openSkills();
  await card('farewell').hover();
  await card('farewell').getByRole('button').click();
  await page.getByRole('button', { name: 'Remove from device', exact: true }).click();
  // The removal must be finished before the composer's menu is asked for what is on offer.
  await card('farewell').waitFor({ state: 'detached' });
  await returnToChat();
  await workbench.composer.fill('');
  await workbench.composer.pressSequentially('/');
  // Waits for a skill that is still there, because the count on the next line does not wait and
  // would also be 0 with the menu closed.
  await option('thanks').waitFor();
  expect(await option('farewell').count()).toBe(0);
});

test("one's own skills are replaced after a question that names them, and only then", async () => {
  const { workbench } = desk;
  await openSkills();
  // The same name as the installed skill but another text, so that the file tells which of the two
  // is in place.
  const folder = dirname(write('new/greeting/SKILL.md', skill('greeting', 'Say good evening.')));
  await findInFolder(folder);
  await candidate('Name already exists').waitFor();
  await confirmImport();
  await question().getByText('greeting').waitFor();
  await question().getByRole('button', { name: 'Cancel' }).last().click();
  // Cancelling must leave the file untouched. The import dialog is still open, so the same import
  // can be confirmed again.
  expect(installedText('greeting')).toContain('hello');
  await confirmImport();
  await question().getByRole('button', { name: 'Confirm install' }).click();
  // The file is read only after the question has closed; before that the old text could still be
  // there.
  await workbench.part('confirmDialog-shell').first().waitFor({ state: 'detached' });
  expect(installedText('greeting')).toContain('evening');

  // The user's own skill has the name of a recommended one, so enabling the recommended one must
  // ask as well.
  await findInFolder(dirname(write('release-notes/SKILL.md', skill('release-notes', 'My own way.'))));
  await candidate('release-notes').waitFor();
  await confirmImport();
  await card('release-notes').waitFor();
  await openRecommended();
  await card('release-notes').getByRole('button', { name: 'Enable' }).click();
  await question().getByRole('button', { name: 'Cancel' }).last().click();
  // The button still offers `Enable`, so the card does not claim an installation that was
  // cancelled.
  await card('release-notes').getByRole('button', { name: 'Enable' }).waitFor();
  expect(installedText('release-notes')).toContain('My own way.');
});

test('an upgrade that fails leaves the old skill at work', async () => {
  const press = (name: string) => card('plain-words').getByRole('button', { name }).click();
  const canBeRemoved = () => card('plain-words').getByRole('button', { name: 'Remove' }).waitFor();
  await openRecommended();
  await press('Enable');
  // The `Remove` button appears once the skill is installed, and so marks the end of an
  // installation or upgrade.
  await canBeRemoved();

  // From here on the service offers revision 2, while revision 1 is installed.
  published.skillRevision = 2;
  await openRecommended();
  // Two downloads break off halfway. After that the fault is used up, so the second press of
  // `Upgrade` succeeds.
  desk.surroundings.service.faults.set('GET /packages/{file}', { half: true, times: 2 });
  await press('Upgrade');
  await told('could not be downloaded');
  await returnToChat();
  // The old text must still reach the model, not merely lie on the disk.
  await useSkill('plain-words', 'Revision 1.');
  await openRecommended();
  await press('Upgrade');
  await canBeRemoved();
  expect(installedText('plain-words')).toContain('Revision 2.');
});
