import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';

/* One user's way through one program: each test goes on where the one before has ended. */

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

let desk: Desk;

beforeAll(async () => {
  desk = await Desk.fresh();
  writeFileSync(join(desk.project, 'notes.txt'), 'one\n');
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

async function restart(): Promise<void> {
  expect(await desk.quit()).toBe(0);
  await expect.poll(() => desk.processes, { timeout: 8000 }).toEqual([]);
  await desk.start();
}

const fileInProject = (name: string): string => readFileSync(join(desk.project, name), 'utf8');

test('a first start installs the agents, and somebody signs in, in his language and colours', async () => {
  const { page, workbench } = desk;
  await workbench.part('splashView-splash-status', { hasText: '正在安装' }).waitFor();
  await workbench.part('localCliWorkspaceSidebar-login', { hasText: '登录' }).waitFor({ timeout: 100_000 });
  await workbench.signIn('ann@example.com');
  await workbench.speakEnglish();

  const background = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  const light = await background();
  await workbench.part('localCliWorkspaceSidebar-account').click();
  await page.getByRole('menuitem', { name: 'Appearance' }).click();
  await page.getByRole('menuitemradio', { name: 'Dark' }).click();
  await expect.poll(background).not.toBe(light);
  await page.keyboard.press('Escape');
});

test('the models of an own provider are found, and one is chosen', async () => {
  const { workbench, profile } = desk;
  await workbench.addProvider('Workshop', 'key-of-the-workshop');
  await workbench.chooseModel('Workshop', 'claude-sonnet-5');
  const found = () => execFileSync('grep', ['-rl', 'key-of-the-workshop', join(profile, 'home/.config')]);
  expect(found).toThrow(expect.objectContaining({ status: 1 }));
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
  await workbench.question.getByText('notes.txt').waitFor();
  expect([fileInProject('made.txt'), fileInProject('notes.txt')]).toEqual(['hello\n', 'one\n']);
  await workbench.question.getByRole('button', { name: 'Allow once' }).click();

  await workbench.question.getByRole('checkbox', { name: 'Blue' }).check();
  await workbench.question.getByRole('checkbox', { name: 'Small' }).check();
  await workbench.question.getByRole('button', { name: 'Submit answers' }).click();

  const turn = workbench.turns.first();
  await turn.getByText('It is ready.').waitFor();
  await turn.getByText('+2 -1').waitFor();
  expect(fileInProject('notes.txt')).toBe('two\nthree\n');
  for (const sent of ['list.txt', 'dot.png']) expect(await turn.innerHTML()).toContain(sent);
  await workbench.turns.nth(1).getByText('The background task has ended.').waitFor();
});

test('messages wait behind a turn, one stop ends them all, and the talk goes on', async () => {
  const { workbench } = desk;
  const before = await workbench.turns.count();
  await workbench.send('slow: 200');
  await workbench.turns.last().getByText('word5').waitFor();
  await workbench.send('say: The second.');
  await workbench.send('say: The third.');
  await workbench.part('localCliChatView-queue', { hasText: 'Queued inputs: 2' }).waitFor();
  await workbench.part('localCliDraftComposer-send', { hasText: '' }).click();
  await expect.poll(() => workbench.turns.getByText('Cancelled').count()).toBe(3);

  await workbench.send('slow: 10');
  await workbench.send('say: The next one.');
  await workbench.turns.last().getByText('The next one.', { exact: true }).waitFor();
  expect(await workbench.turns.count()).toBe(before + 5);
  await workbench.turns
    .nth(before + 3)
    .getByText('word10')
    .waitFor();
});

test('a turn that was cut off by the end of the program is there after the next start, and goes on', async () => {
  await desk.workbench.send('say: I begin.', '+ run: sleep 100');
  await desk.workbench.turns.last().getByText('sleep 100').waitFor();
  await restart();

  const { workbench } = desk;
  await workbench.session('run: echo hello').click();
  await workbench.turns.first().getByText('It is ready.').waitFor();
  await workbench.turns.first().getByText('+2 -1').waitFor();
  await workbench.turns.last().getByText('Interrupted').waitFor();
  await workbench.send('say: I go on.');
  await workbench.turns.last().getByText('I go on.', { exact: true }).waitFor();
});
