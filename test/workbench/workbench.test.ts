/*
 * Walks a single user through the whole program, from the first start and sign-in over agent
 * turns, restarts and session handling to outages of the services. The tests share one desk, one
 * project folder and one account, and later tests look for sessions, files and answers that
 * earlier ones left, so they cannot be reordered or run alone. Messages are scripts that the
 * playing models carry out line by line, which makes the expected text and file contents exact.
 * restart, queueStopAndGoOn and quitInMidTurnAndGoOn hold the longer passages; the last two are
 * run for both agents.
 */
import { spawnSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';
import { storeCodexSession } from './stored-codex-session.ts';

/* One user's way through one program: each test goes on where the one before has ended. */

const USER = 'ann@example.com';
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const TALL_PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAADCAAAAAB3tjpeAAAAC0lEQVR4nGNgAAEAAAYAAf6MZ8gAAAAASUVORK5CYII=';

let desk: Desk;

beforeAll(async () => {
  desk = await Desk.untouched();
  writeFileSync(join(desk.project, 'notes.txt'), 'one\n');
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

/**
 * Anything that must change on disk while the program is closed goes into meanwhile, which runs
 * between the end of the old processes and the new start.
 */
async function restart(meanwhile?: () => Promise<void>): Promise<void> {
  expect(await desk.quit()).toBe(0);
  // The window's exit does not yet mean that its child processes are gone. The list has to be
  // empty before files are touched or a second instance starts.
  await expect.poll(() => desk.processes).toEqual([]);
  await meanwhile?.();
  await desk.start();
}

const fileInProject = (name: string): string => readFileSync(join(desk.project, name), 'utf8');

/** Those of the program, its browser and its agents. */
const filesWith = (text: string): string =>
  spawnSync('grep', ['-rlsF', '--exclude-dir=node_modules', text, desk.surroundings.folder], { encoding: 'utf8' })
    .stdout;

test('a first start installs the agents, and somebody signs in, in his language and colours', async () => {
  const { page, workbench } = desk;
  // The first texts are awaited in Chinese, since the language is switched to English only after
  // the sign-in below.
  await workbench.part('splashView-splash-status', { hasText: '正在安装' }).waitFor();
  await workbench.part('localCliWorkspaceSidebar-login', { hasText: '登录' }).waitFor();
  await workbench.signIn(USER);
  await workbench.speakEnglish();

  const background = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  const light = await background();
  await workbench.part('localCliWorkspaceSidebar-account').click();
  await page.getByRole('menuitem', { name: 'Appearance' }).click();
  await page.getByRole('menuitemradio', { name: 'Dark' }).click();
  // The skin may change a moment after the click, so the colour is polled until it differs from
  // the light one.
  await expect.poll(background).not.toBe(light);
  // One Escape for the Appearance submenu and one for the account menu around it; a menu left open
  // would catch the next test's clicks.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.getByRole('menu').first().waitFor({ state: 'detached' });
});

test('a tall picture of oneself stays in its circle', async () => {
  const { page, workbench, surroundings } = desk;
  const me = join(surroundings.folder, 'me.png');
  writeFileSync(me, Buffer.from(TALL_PICTURE, 'base64'));
  await workbench.part('localCliWorkspaceSidebar-account').click();
  await page.getByRole('menuitem', { name: 'Account', exact: true }).click();
  await page.getByRole('dialog').locator('input[type=file]').setInputFiles(me);
  const picture = workbench.part('localCliWorkspaceSidebar-account').locator('img');
  await picture.waitFor();
  // naturalHeight is 0 until the image has loaded, so the poll sees 0 and goes on instead of
  // dividing sizes that are not there yet. A result of 1 means that it is drawn as high as it is
  // wide.
  const shape = () => picture.evaluate((image: HTMLImageElement) => image.naturalHeight && image.height / image.width);
  await expect.poll(shape).toBe(1);
  await workbench.part('settingsDialog-close').click();
});

test('the models of an own provider are found, and one is chosen', async () => {
  const { workbench } = desk;
  await workbench.addProvider('Workshop', 'key-of-the-workshop');
  await workbench.chooseModel('Workshop', 'claude-sonnet-5');
  // filesWith lists the files below the run's folder that contain the text, so this fails as soon
  // as the key lies anywhere there in plain form.
  expect(filesWith('key-of-the-workshop')).toBe('');
});

test('an agent works on a project, asks, and shows what it has done', async () => {
  const { page, workbench, surroundings, project } = desk;
  writeFileSync(join(surroundings.folder, 'list.txt'), 'a list');
  writeFileSync(join(surroundings.folder, 'dot.png'), Buffer.from(PICTURE, 'base64'));
  await workbench.openProject(project);
  await page
    .locator('input[type=file]')
    .setInputFiles(['list.txt', 'dot.png'].map((name) => join(surroundings.folder, name)));
  await workbench.part('localCliDraftComposer-root', { hasText: 'list.txt' }).waitFor();
  // The lines are played in this order, and the questions below come in the same order: the
  // command, the edit, then the one with checkboxes.
  await workbench.send(
    'run: echo hello > made.txt',
    'edit: notes.txt one => two\\nthree',
    'plan',
    'ask',
    'agent: say: The errand is done.',
    'bg: sleep 3',
    'say: It is **ready**.',
  );

  await workbench.question.getByText('echo hello > made.txt').waitFor();
  await workbench.question.getByRole('button', { name: 'Allow once' }).click();
  await workbench.question.getByText('+three').waitFor();
  // The command was allowed and has run, while the edit is only proposed: notes.txt must still
  // hold its old line until the second "Allow once".
  expect([fileInProject('made.txt'), fileInProject('notes.txt')]).toEqual(['hello\n', 'one\n']);
  await workbench.question.getByRole('button', { name: 'Allow once' }).click();

  await workbench.question.getByRole('checkbox', { name: 'Blue' }).check();
  await workbench.question.getByRole('checkbox', { name: 'Small' }).check();
  // However much he writes meanwhile, what he could press stays in the window.
  await workbench.composer.fill('A line\n'.repeat(30));
  const stop = workbench.part('localCliDraftComposer-send');
  // While a turn runs, the send button is also the one that stops it. Thirty lines must not push
  // its lower edge below the window's height.
  expect(await stop.evaluate((button) => button.getBoundingClientRect().bottom < innerHeight)).toBe(true);
  // The long text was only there to stretch the field, and it must not be sent or left for the
  // next message.
  await workbench.composer.fill('');
  await workbench.question.getByRole('button', { name: 'Submit answers' }).click();

  const turn = workbench.turns.first();
  await turn.getByText('It is ready.').waitFor();
  // The edit replaced the line "one" by "two" and "three", which counts as two lines added and one
  // removed.
  await turn.getByText('+2 -1').waitFor();
  expect(fileInProject('notes.txt')).toBe('two\nthree\n');
  for (const sent of ['list.txt', 'dot.png']) expect(await turn.innerHTML()).toContain(sent);
  // The background command outlives the first turn, and its end is told in a turn of its own,
  // hence index 1.
  await workbench.turns.nth(1).getByText('The background task has ended.').waitFor();

  // Maps the row to press in the summary to a text that its detail panel must show; the three come
  // from the plan, agent and bg lines sent above.
  const details = { 'Task list': 'Second step', 'Subagent sessions': 'errand', 'Background tasks': 'sleep 3' };
  for (const [row, shown] of Object.entries(details)) {
    await workbench.part('localCliSessionActions-summary').click();
    await workbench.part('localCliSessionSummaryPopover-row', { hasText: row }).click();
    await workbench.part('localCliSessionDetailPanel-root', { hasText: shown }).waitFor();
    // The row that was pressed has gone.
    await page.locator('[data-skin-id="localCliChatView-pane"]:focus-within').waitFor();
    await workbench.part('localCliSessionDetailPanel-close').click();
  }
});

test('text that is copied in the dark skin is black on white elsewhere', async () => {
  const { page, workbench } = desk;
  // Three clicks select the whole paragraph, as a user would before copying.
  await workbench.turns.first().getByText('It is ready.').click({ clickCount: 3 });
  await page.keyboard.press('Control+c');
  // Deliberately not awaited here: the promise resolves only with the paste, which is pressed
  // below. The listener has to be in place before that key, and once removes it afterwards.
  const pasted = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        const read = ({ clipboardData }: ClipboardEvent) => resolve(clipboardData!.getData('text/html'));
        addEventListener('paste', read, { once: true });
      }),
  );
  await workbench.composer.press('Control+v');
  expect(await pasted).toContain('color: rgb(0, 0, 0)');
  await workbench.composer.fill('');
});

/** Both agents are put through these. */
async function queueStopAndGoOn(): Promise<void> {
  const { workbench } = desk;
  await workbench.send('slow: 400');
  // The fifth word proves that the answer is under way, so the next two messages have to queue.
  // With 400 words it is far from its end.
  await workbench.turns.last().getByText('word5').waitFor();
  await workbench.send('say: The second.');
  await workbench.send('say: The third.');
  await workbench.part('localCliChatView-queue', { hasText: 'Queued inputs: 2' }).waitFor();
  await desk.page.getByRole('button', { name: 'Stop current turn' }).click();
  await workbench.turns.last().getByText('Cancelled').waitFor();
  // Stopping does not send the queued messages but puts them back into the field, in order and
  // with a blank line between them.
  await expect.poll(() => workbench.composer.inputValue()).toBe('say: The second.\n\nsay: The third.');

  // send fills the field anew, so the two messages that came back are dropped. The one after it
  // waits behind this short turn and then leaves by itself.
  await workbench.send('slow: 10');
  await workbench.send('say: The next one.');
  await workbench.waitForAnswer('The next one.');
  // The last three turns are the stopped one, the short one and the next one. Had either queued
  // message been sent after all, it would stand among them.
  const lastTurns = (await workbench.turns.allTextContents()).slice(-3);
  expect(lastTurns).toEqual([/word5.*Cancelled/s, /word10/, /The next one/].map((text) => expect.stringMatching(text)));
}

async function quitInMidTurnAndGoOn(session: string, earlier: string[]): Promise<void> {
  await desk.workbench.send('say: I begin.', '+ run: sleep 100');
  await desk.workbench.turns.last().getByText('I begin.', { exact: true }).waitFor();
  // The first occurrence is the sent message itself; the second shows that the command has reached
  // the conversation, so the program is closed in the middle of it.
  await desk.page.getByRole('main').getByText('sleep 100').nth(1).waitFor();
  await restart();

  // Taken from the desk only after the restart, so that a workbench replaced by the new start is
  // not used any longer.
  const { workbench } = desk;
  await workbench.session(session).click();
  // Either word will do, because a turn that was cut off may be marked in one way or the other.
  await workbench.turns
    .last()
    .getByText(/Interrupted|Cancelled/)
    .waitFor();
  // Checks that history from before the restart is back: texts of the caller's own turns and the
  // end of queueStopAndGoOn, which therefore has to run first.
  for (const text of [...earlier, 'word10', 'The next one.'])
    await workbench.conversation.getByText(text).last().waitFor();
  await workbench.send('say: I go on.');
  await workbench.waitForAnswer('I go on.');
}

test('messages wait behind a turn, one stop ends them all, and the talk goes on', queueStopAndGoOn);

test('a turn that was cut off by the end of the program is there after the next start, and goes on', () =>
  quitInMidTurnAndGoOn('run: echo hello', ['It is ready.', '+2 -1']));

test('a stored session of Codex does all that too', async () => {
  // The session is stored while no process of the program is running, so the next start has to
  // find it on disk.
  await restart(() => storeCodexSession(desk, USER, 'say: Codex was here.'));
  const { workbench } = desk;
  await workbench.session('Codex was here').click();
  await workbench.waitForAnswer('Codex was here.');

  await workbench.send('run: echo hello > codex.txt', 'plan', 'edit: notes.txt two => four', 'say: Codex is ready.');
  // Two of the four lines ask for permission, the command and the edit. They are answered in the
  // order in which they were sent.
  for (const asked of ['echo hello > codex.txt', 'notes.txt']) {
    await workbench.question.getByText(asked).first().waitFor();
    await workbench.question.getByRole('button', { name: 'Allow once' }).click();
  }
  await workbench.waitForAnswer('Codex is ready.');
  // Only the line "two" became "four", so one line is added and one removed, and "three" from the
  // earlier edit stays.
  await workbench.turns.last().getByText('+1 -1').waitFor();
  expect([fileInProject('codex.txt'), fileInProject('notes.txt')]).toEqual(['hello\n', 'four\nthree\n']);

  await queueStopAndGoOn();
  await quitInMidTurnAndGoOn('Codex was here', ['Codex is ready.', '+1 -1']);
});

test('sessions are renamed, pinned, forked, deleted, archived and brought back', async () => {
  const { page, workbench } = desk;
  // The session still goes by its first message, which began with this command. From here on the
  // tests find it as Parser.
  await workbench.chooseInSessionMenu('run: echo hello', 'Rename');
  await workbench.part('localCliWorkspaceSidebar-renameInput').fill('Parser');
  await page.keyboard.press('Enter');
  await workbench.chooseInSessionMenu('Parser', 'Pin');
  await page.getByRole('heading', { name: 'Pinned' }).waitFor();

  await workbench.session('Parser').click();
  await workbench.waitForAnswer('It is ready.');
  // Whatever he had pressed before, he writes in the fork at once.
  await workbench.part('localCliDraftComposer-add').focus();
  // Forking at the first response takes over that turn alone. With the message sent next the fork
  // has two turns, however long the original is.
  await workbench.turns.first().getByRole('button', { name: 'Create new session from this response' }).click();
  await page.getByRole('heading', { name: 'Parser (fork)' }).waitFor();
  await page.locator('[data-skin-id="localCliDraftComposer-input"]:focus').waitFor();
  await workbench.send('say: Only in the fork.');
  await workbench.waitForAnswer('Only in the fork.');
  expect(await workbench.turns.count()).toBe(2);
  // The space closes the list of commands, which would take the key.
  await workbench.send('/compact ');
  await workbench.waitForAnswer('Compacted');
  const forkButtons = page.getByRole('button', { name: 'Create new session from this response' });
  // The compaction adds no answer that could be forked, so the number of buttons stays at two.
  expect(await forkButtons.count()).toBe(2);
  await workbench.chooseInSessionMenu('Parser (fork)', 'Delete');
  await page.getByRole('button', { name: 'Delete record' }).press('Enter');
  await workbench.session('Parser (fork)').waitFor({ state: 'detached' });
  // Whoever tidies up by keyboard goes on in the list, also after the chat on the screen.
  await page.locator('.ui-sidebar :focus').waitFor();
  // This text was said only in the fork, so any file that still holds it would be a remnant of the
  // deleted session. Removal may lag behind the list, hence the poll.
  await expect.poll(() => filesWith('Only in the fork')).toBe('');

  await workbench.chooseInSessionMenu('Codex was here', 'Archive session');
  const archive = workbench.part('localCliWorkspaceSidebar-project', { hasText: 'Archived' });
  await archive.click();
  await workbench.chooseInSessionMenu('Codex was here', 'Restore session');
  // The Archived group is there only while it holds something; restoring its one session makes it
  // disappear.
  await archive.waitFor({ state: 'detached' });
  await workbench.session('Codex was here').click();
  await workbench.waitForAnswer('Codex is ready.');
  await workbench.send('say: I am back.');
  await workbench.waitForAnswer('I am back.');
});

test('a temporary chat leaves nothing', async () => {
  const { workbench } = desk;
  await workbench.part('localCliWorkspaceSidebar-incognito').click();
  await workbench.part('localCliChatView-incognitoIntroduction').waitFor();
  await workbench.send('say: Between the two of us.');
  await workbench.waitForAnswer('Between the two of us.');
  await workbench.part('localCliChatView-incognitoClose').click();
  await workbench.part('localCliChatView-welcome').waitFor();
  await expect.poll(() => filesWith('Between the two of us')).toBe('');
  // The chat must be missing from the sidebar as well as from the disk.
  expect(await workbench.session('Between').count()).toBe(0);
});

test('a turn that ends in the background marks its session and raises a notice', async () => {
  const { page, workbench, surroundings } = desk;
  await workbench.send('slow: 60');
  // The turn must have begun before the user moves to another session, so that it ends out of
  // sight.
  await workbench.turns.last().getByText('word2').waitFor();
  await workbench.session('Parser').click();
  // The session's accessible name ends in ", unread" as long as the mark is there. Once it is
  // opened the pattern no longer matches, which the last wait relies on.
  const unread = page.getByRole('button', { name: /^slow: 60.*, unread$/ });
  await unread.waitFor();
  // Of what was on screen there were none.
  await expect.poll(() => surroundings.notices).toEqual([expect.stringContaining('slow: 60: word1')]);
  await unread.click();
  await workbench.turns.last().getByText('word60').waitFor();
  await unread.waitFor({ state: 'detached' });
});

test('without the online service own models go on, and a message for its models is kept until it is back', async () => {
  const { page, workbench, surroundings } = desk;
  surroundings.service.setOnline(false);
  // The model chosen so far belongs to the user's own provider, so this turn does not need the
  // online service.
  await workbench.send('say: My own key.');
  await workbench.waitForAnswer('My own key.');

  await workbench.chooseModel('Claude', 'Claude Sonnet 5');
  await workbench.composer.fill('say: On the plan.');
  await workbench.composer.press('Enter');
  await page.getByText('Your input is still here').waitFor();
  // The refused message must remain in the field word for word, because the Enter after the
  // service's return sends it without typing it again.
  expect(await workbench.composer.inputValue()).toBe('say: On the plan.');
  surroundings.service.setOnline(true);
  await workbench.composer.press('Enter');
  await workbench.waitForAnswer('On the plan.');
});

test('without the model service a turn says that it tries again, and ends when the service is back', async () => {
  const { workbench, surroundings } = desk;
  surroundings.models.setOnline(false);
  await workbench.send('say: The models are back.');
  // The service comes back only after the retry is visible; otherwise the turn might succeed
  // without ever having failed.
  await workbench.turns.last().getByText('Retrying').waitFor();
  surroundings.models.setOnline(true);
  await workbench.waitForAnswer('The models are back.');
});

test('undoing takes back what was written since the last message, and nothing comes back from before', async () => {
  const { page, workbench } = desk;
  await workbench.startNewChat();
  await workbench.send('say: It has left.');
  // Typed key by key into the field that still has the focus after sending, because undo should
  // work on real keystrokes.
  await page.keyboard.type('The next');
  for (const key of ['Control+z', 'Control+Shift+z'])
    for (let times = 0; times < 5; times++) {
      await page.keyboard.press(key);
      // Read the other way round: what is in the field must be a piece of "The next". "The"
      // passes, while the sent "say: It has left." fails, on any of the five undos or five redos.
      expect('The next').toContain(await workbench.composer.inputValue());
    }
  // Five redos must have restored everything that the undos took away.
  expect(await workbench.composer.inputValue()).toBe('The next');
});
