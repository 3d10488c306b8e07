/*
 * Checks what the workbench shows and saves beside a conversation: the file tree with its git
 * marks, previews and edits, sound, notices, pictures of answers and the place to which a chat is
 * scrolled. The setup commits a few files and then renames, deletes and adds some, so that the
 * tree has a mark of each kind to show. All tests share this one repository and window, so later
 * ones find the files, drafts, sessions and window size that earlier ones have left. Files are
 * changed from outside through write, and the results are read from the page or from the disk.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';

/* The files of a session beside its conversation. Each test goes on where the one before has ended. */

let desk: Desk;

beforeAll(async () => {
  desk = await Desk.ready();
  for (const name of ['文档/旧名.txt', 'gone/a.txt', 'src/app.ts', 'notes.txt']) write(name, `${name}\n`.repeat(200));
  write('silence #1.wav', silence(60));
  git('add', '.');
  git('commit', '--message', 'All');
  // All that follows happens after the commit: a staged rename, a deletion that git has not been
  // told of, and an untracked file with a line break in its name.
  git('mv', '文档/旧名.txt', '文档/新名.txt');
  rmSync(join(desk.project, 'gone'), { recursive: true });
  write('line\nbreak.txt', 'new\n');
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

function write(name: string, content: string | Buffer): void {
  mkdirSync(dirname(join(desk.project, name)), { recursive: true });
  writeFileSync(join(desk.project, name), content);
}

/**
 * Brings its own name and address, because a commit fails on a computer where git has none
 * configured.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.com', ...args], { cwd: desk.project });

const row = (name: string) =>
  desk.page.getByRole('treeitem').filter({ has: desk.page.getByText(name, { exact: true }) });
const press = (name: string) => desk.page.getByRole('button', { name, exact: true }).click();

/** Longer than one answer of the host holds. */
function silence(seconds: number): Buffer {
  const rate = 48_000;
  // A header of 44 bytes and one byte for each sample: 60 seconds make 44 + 60 × 48,000 =
  // 2,880,044 bytes. Unsigned 8-bit samples rest at 128, so this value is silence, while 0 would
  // be the lowest point of the wave.
  const sound = Buffer.alloc(44 + seconds * rate, 128);
  // The dots only keep the place of the numbers, which are written over them. The name data ends
  // at byte 40, where its size belongs.
  sound.write('RIFF....WAVEfmt ....................data');
  // Sizes, then one channel of plain 8-bit samples.
  const numbers = { 4: sound.length - 8, 16: 16, 20: 0x1_0001, 24: rate, 28: rate, 32: 0x8_0001, 40: seconds * rate };
  // Each value takes four bytes, lowest first, so one value can fill two fields of 16 bits.
  // 0x1_0001 at 20 gives format 1 and one channel, and 0x8_0001 at 32 gives one byte per frame and
  // 8 bits per sample.
  for (const [place, value] of Object.entries(numbers)) sound.writeUInt32LE(value, Number(place));
  return sound;
}

test('a place that the agent names is shown in its file, beside the marks of git', async () => {
  const { page, workbench, project } = desk;
  await workbench.send(`say: Look [there](${project}/src/app.ts:120:3)`);
  const link = workbench.turns.getByText('there', { exact: true });
  const marker = workbench.part('localCliFilePreview-lineMarker').and(page.getByLabel('120'));
  await link.click();
  await marker.waitFor();
  // Whoever closes the file goes on where he was, also when the sidebar comes back.
  await press('Close');
  // The focus must be back on the link, or the Enter below would not open the file again.
  await expect.poll(() => link.evaluate((element) => element === document.activeElement), PATIENT).toBe(true);
  await page.keyboard.press('Enter');
  await marker.waitFor();

  // The folder src needs no click: it is open already, since the link led into it.
  await row('文档').click();
  await row('gone').click();
  // Runs of white space become one blank, so the file with a line break in its name reads as line
  // break.txt. The deleted folder keeps its rows, marked D, though it is gone from the disk.
  const rows = async () => (await page.getByRole('treeitem').allInnerTexts()).join(', ').replace(/\s+/g, ' ');
  await expect
    .poll(rows, PATIENT)
    .toBe(
      'project, .git, gone D, a.txt D, src, app.ts, 文档 M, 新名.txt R, line break.txt U, notes.txt, silence #1.wav',
    );

  await row('新名.txt').click();
  await page.getByText('Previous path: 文档/旧名.txt').waitFor();
  await press('Back to files');
  await row('a.txt').click();
  await workbench.part('localCliDiffPreview-stats', { hasText: '+0 / -200' }).waitFor();
  await press('Back to files');
});

test('a file that was changed outside is not saved over, and both texts stay', async () => {
  const { page, workbench, project } = desk;
  const onDisk = () => readFileSync(join(project, 'notes.txt'), 'utf8');
  const editor = workbench.part('localCliFilePreview-editor');
  await row('notes.txt').click();
  await workbench.part('localCliFilePreview-title', { hasText: 'notes.txt' }).waitFor();
  await press('Edit file');
  await editor.fill('mine\n');
  // Falls between the start of the edit and the save, so the editor's text rests on a file that no
  // longer exists in that form.
  write('notes.txt', 'theirs\n');
  await press('Save file');
  await page.getByText('This file changed externally. Reload it before saving.').waitFor();
  expect([onDisk(), await editor.inputValue()]).toEqual(['theirs\n', 'mine\n']);

  await press('Refresh file workbench');
  await workbench.part('localCliFilePreview-content', { hasText: 'theirs' }).waitFor();
  // The refresh has renewed the preview but left the editor's text alone, so the two are joined by
  // hand: theirs, then mine. This time the save goes through.
  await editor.fill(`theirs\n${await editor.inputValue()}`);
  await press('Save file');
  await editor.waitFor({ state: 'detached' });
  expect(onDisk()).toBe('theirs\nmine\n');
  await row('notes.txt').getByTitle('Modified').waitFor();

  // What is begun in a changed file is found before its changes.
  await press('Edit file');
  await editor.fill('half');
  await row('silence #1.wav').click();
  await editor.waitFor({ state: 'detached' });
  // Coming back to the file must lead straight into the editor with the unsaved text, though the
  // file also has changes that could be shown.
  await row('notes.txt').click();
  expect(await editor.inputValue()).toBe('half');
  await press('Cancel edit');
  await press('Discard');
});

test('a sound can be played from anywhere in it', async () => {
  await row('silence #1.wav').click();
  const player = desk.page.locator('audio');
  // The duration is not a number until the header has been read. Then 2,880,000 samples at 48,000
  // a second give 60.
  await expect.poll(() => player.evaluate((audio: HTMLAudioElement) => audio.duration), PATIENT).toBe(60);
  await player.evaluate((audio: HTMLAudioElement) => void (audio.currentTime = 55));
  // Answers false while the player still seeks, so the poll cannot take the wished time for one
  // that has been reached.
  const place = () => player.evaluate((audio: HTMLAudioElement) => !audio.seeking && audio.currentTime);
  await expect.poll(place, PATIENT).toBe(55);
});

test('a click on the notice of a turn that ended elsewhere opens its session', async () => {
  const { workbench, project } = desk;
  await workbench.send('run: until [ -e go ]; do sleep 0.1; done; touch went', 'say: It has ended.');
  await workbench.question.getByRole('button', { name: 'Allow once' }).click();
  // Leaves the session before the file go lets its command end, so that the turn ends out of sight
  // and is marked as unread.
  await workbench.startNewChat();
  writeFileSync(join(project, 'go'), '');
  const unread = desk.page.getByRole('button', { name: /, unread$/i });
  await unread.waitFor();
  // Puts the focus away from the composer. The typing below then shows that the click on the
  // notice has moved it there.
  await unread.focus();
  await desk.clickNotice('It has ended.');
  await workbench.waitForAnswer('It has ended.');
  await unread.waitFor({ state: 'detached' });
  await desk.page.keyboard.type('Well done');
  expect(await workbench.composer.inputValue()).toBe('Well done');
  await workbench.composer.fill('');
});

test('an answer with a diagram is saved as a picture', async () => {
  const { page, workbench, surroundings } = desk;
  const file = join(surroundings.folder, 'answer.png');
  // The line breaks of the diagram are sent as a backslash and an n, so the message itself stays
  // on one line.
  await workbench.send('say: ```mermaid\\ngraph TD; Draft-->Sent\\n```');
  await page.getByAltText('Mermaid diagram').waitFor(PATIENT);
  await page.getByRole('button', { name: 'Share conversation' }).last().click();
  await workbench.part('localCliShareImageTemplate-root').locator('img').waitFor({ state: 'attached' });
  // The path is laid ready before the click that makes the program ask for one.
  surroundings.choosePath(file);
  await press('Download locally');
  await page.getByText('Image saved').waitFor(PATIENT);
  // A PNG file begins with one byte that is no letter, followed by these three.
  expect(readFileSync(file).toString('latin1', 1, 4)).toBe('PNG');
});

test('a long answer is saved as a picture in its full size', async () => {
  const { page, workbench, surroundings } = desk;
  const file = join(surroundings.folder, 'long-answer.png');
  await workbench.send('pour: 40000 list');
  await workbench.turns
    .filter({ hasText: 'pour: 40000 list' })
    .getByRole('button', { name: 'Share conversation' })
    .click(PATIENT);
  surroundings.choosePath(file);
  await press('Download locally');
  await page.getByText('Image saved').waitFor(PATIENT);
  const picture = readFileSync(file);
  // In a PNG file the width stands at byte 16 and the height at byte 20, highest byte first. The
  // picture must be 768 wide and more than 16,384 high.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20) > 16_384]).toEqual([768, true]);
});

test('a chat that was left at its end for a new one is found there, not where it was left before', async () => {
  const { workbench } = desk;
  await workbench.startNewChat();
  await workbench.send('say: Other.');
  await workbench.waitForAnswer('Other.');
  await workbench.startNewChat();
  await workbench.send(`say: ${'Long.\\n\\n'.repeat(40)}First.`);
  await workbench.waitForAnswer('First.');
  // Leaves the long chat a first time. The four answers that follow the return make this place
  // outdated, and the second leave happens at the new end.
  await workbench.session('Other.').click();
  await workbench.turns.getByText('Other.', { exact: true }).waitFor();
  await workbench.session('Long.').click();
  for (const answer of ['Second.', 'Third.', 'Fourth.', 'Fifth.']) {
    await workbench.send(`say: ${answer}`);
    await workbench.waitForAnswer(answer);
  }
  await workbench.startNewChat();
  await workbench.session('Long.').click();
  // The lower edge of the last turn lies above the lower edge of the window.
  const isInView = () => workbench.turns.last().evaluate((turn) => turn.getBoundingClientRect().bottom < innerHeight);
  await workbench.turns.getByText('Fifth.', { exact: true }).waitFor();
  await expect.poll(isInView).toBe(true);

  // Also in a window that has become lower meanwhile.
  await workbench.startNewChat();
  // Changed while the chat is not shown, so a scroll position remembered in pixels would no longer
  // be its end. The window keeps this size for the next test.
  await desk.page.setViewportSize({ width: 1000, height: 520 });
  await workbench.session('Long.').click();
  await workbench.turns.getByText('Fifth.', { exact: true }).waitFor();
  await expect.poll(isInView).toBe(true);
});

test('a file that a tool hands over is in view below the last words', async () => {
  const { workbench } = desk;
  await workbench.startNewChat();
  await workbench.send(`say: ${'Much.\\n\\n'.repeat(40)}Before.`);
  await workbench.waitForAnswer('Before.');
  const handOver = { path: join(desk.project, 'notes.txt') };
  // The words are there for a while before the turn ends.
  await workbench.send(`tool: mcp__varlune_products__register_product ${JSON.stringify(handOver)}`, 'slow: 8');
  await workbench.question.getByRole('button', { name: 'Allow once' }).click(PATIENT);
  await workbench.waitForAnswer('word1 word2 word3 word4 word5 word6 word7 word8');
  await workbench.part('localCliFileChangeSummary-row', { hasText: 'notes.txt' }).waitFor();
  const view = workbench.part('localCliHistoryTimeline-local-cli-history-scroller');
  // How far the view is from its end: a content of 3,000 pixels scrolled by 2,480 in a view of 520
  // leaves 0. Less than 1 is enough, because scrollTop can be a fraction.
  const belowView = () => view.evaluate((element) => element.scrollHeight - element.scrollTop - element.clientHeight);
  await expect.poll(belowView).toBeLessThan(1);
});
