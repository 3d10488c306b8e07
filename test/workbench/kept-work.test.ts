import { appendFileSync, globSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';

/* What people would lose if the program did not hold on to it. Each test goes on where the one before has ended. */

const TOKEN_SECONDS = 20;

let desk: Desk;

beforeAll(async () => {
  desk = await Desk.ready({ accessTokenSeconds: TOKEN_SECONDS });
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

/** The last word stands in one paragraph with the others. */
const waitForWord = (word: string): Promise<void> =>
  desk.workbench.turns
    .last()
    .getByText(new RegExp(`\\b${word}\\b`))
    .waitFor(PATIENT);

const agents = (): string[] => desk.processes.filter((command) => command.includes('--input-format stream-json'));

const outlastToken = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, (TOKEN_SECONDS + 5) * 1000));

test('a token that runs out while the service is away ends no work, and new messages go on', async () => {
  const { workbench, surroundings } = desk;
  await workbench.send('slow: 250');
  await workbench.turns.last().getByText('word2').waitFor();
  surroundings.service.setOnline(false);
  await outlastToken();
  await waitForWord('word250');
  await workbench.send('say: Still here.');
  await workbench.waitForAnswer('Still here.');
});

test('a start without the service and with a token that has run out works for own providers', async () => {
  expect(await desk.quit()).toBe(0);
  await desk.start();
  const { workbench } = desk;
  await workbench.session(/slow: 250|Still here/).click(PATIENT);
  await workbench.waitForAnswer('Still here.');
  await workbench.send('say: Here again.');
  await workbench.waitForAnswer('Here again.');
  desk.surroundings.service.setOnline(true);
});

test('the sign-in and the language outlast a full disk, on which the browser throws its storage away', async () => {
  expect(await desk.quit()).toBe(0);
  const storage = join(desk.home, '.config/Varlune/pages/Default/Local Storage');
  rmSync(storage, { recursive: true });
  await desk.start();
  const { workbench } = desk;
  await workbench.part('localCliWorkspaceSidebar-newChat', { hasText: 'New chat' }).waitFor(PATIENT);
  await workbench.session(/slow: 250|Still here/).click(PATIENT);
  await workbench.waitForAnswer('Here again.');
});

test('a page that crashes or loads anew ends no work, and the conversation is there again', async () => {
  await desk.workbench.send('slow: 300');
  await desk.workbench.turns.last().getByText('word5').waitFor();
  await desk.crashPage();
  await waitForWord('word50');
  for (const words of ['Half', 'Half a thought']) await desk.workbench.composer.fill(words);
  await desk.page.reload();
  await waitForWord('word300');
  await expect.poll(() => desk.workbench.composer.inputValue(), PATIENT).toBe('Half a thought');
  await desk.workbench.composer.fill('');
});

test('an incognito chat is open again after a crash, and ends when it is left', async () => {
  await desk.workbench.part('localCliWorkspaceSidebar-incognito').click();
  await desk.workbench.send('slow: 60');
  await waitForWord('word5');
  await desk.crashPage();
  await waitForWord('word60');
  await desk.workbench.part('localCliChatView-incognitoClose').click();
  // While its turn is just ending, it may still ask.
  const exit = desk.page.getByRole('dialog').getByRole('button', { name: 'Exit', exact: true });
  const isLeft = async (): Promise<boolean> => {
    if (await exit.isVisible()) await exit.click();
    return !desk.processes.join('\n').includes('--no-session-persistence');
  };
  await expect.poll(isLeft, PATIENT).toBe(true);
});

test('what an incognito chat had on the disk goes with the next start when the program was killed', async () => {
  const { page, workbench, home } = desk;
  const buffer = Buffer.from('Nobody else reads this.');
  const filesOfChat = () =>
    ['.claude/**/tool-results/*', '.config/**/secret.txt'].map((files) => globSync(files, { cwd: home }).length);
  await workbench.part('localCliWorkspaceSidebar-incognito').click();
  await page.locator('input[type=file]').first().setInputFiles({ name: 'secret.txt', mimeType: 'text/plain', buffer });
  await workbench.send('run: seq 20000', 'slow: 300');
  await waitForWord('word5');
  expect(filesOfChat()).toEqual([1, 1]);
  process.kill(desk.program.pid, 'SIGKILL');
  await desk.program.ended;
  await desk.start();
  await expect.poll(filesOfChat, PATIENT).toEqual([0, 0]);
});

test('the agent of a new chat starts while its message is written, and leaves nothing when that does not come', async () => {
  const { workbench, home } = desk;
  const idOfNext = async (open: () => Promise<void>): Promise<string> => {
    const before = new Set(agents());
    await open();
    await workbench.composer.fill('');
    await workbench.composer.pressSequentially('say: I was ready.');
    const isNew = (command: string): boolean =>
      !before.has(command) && command.includes('--session-id') && !command.includes('--no-session-persistence');
    await expect.poll(() => agents().some(isNew), PATIENT).toBe(true);
    return /--session-id (\S+)/.exec(agents().find(isNew)!)![1]!;
  };
  const filesOf = (id: string) => globSync(`{.claude,.config,.varlune}/**/*${id}*`, { cwd: home });

  const left = await idOfNext(() => workbench.startNewChat());
  await workbench.part('localCliWorkspaceSidebar-incognito').click();
  await expect.poll(() => agents().join('\n'), PATIENT).not.toContain(left);
  expect(filesOf(left)).toEqual([]);

  // Whoever comes back to the new chat that he has asked for gets an agent for it at once.
  const ready = await idOfNext(async () => {
    const close = workbench.part('localCliChatView-incognitoClose');
    await close.click();
    await close.waitFor({ state: 'hidden' });
  });
  await workbench.composer.press('Enter');
  await workbench.waitForAnswer('I was ready.');
  await expect.poll(() => filesOf(ready)).not.toEqual([]);
});

test('a subagent in the background outlasts a stop of the turn, and who quits is asked about it', async () => {
  const { page, workbench } = desk;
  await workbench.startNewChat();
  await workbench.send('agentbg: run: sleep 100', 'say: It goes on.');
  await workbench.waitForAnswer('It goes on.');
  await workbench.send('slow: 600');
  await waitForWord('word5');
  await page.getByRole('button', { name: 'Stop current turn' }).click();
  await workbench.turns.last().getByText('Cancelled').waitFor();
  await workbench.send('say: It still does.');
  await workbench.waitForAnswer('It still does.');
  await page.keyboard.press('Control+q');
  await page.getByText('Still working: “agentbg: run: sleep 100').waitFor();
  await page.keyboard.press('Escape');
  await workbench.part('confirmDialog-shell').waitFor({ state: 'detached' });
});

test('a quit in the middle of an answer keeps its words, and what waits behind it with its file', async () => {
  const attach = (name: string): Promise<void> =>
    desk.page
      .locator('input[type=file]')
      .first()
      .setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from('Notes') });
  await desk.workbench.startNewChat();
  await desk.workbench.send('slow: 600');
  await waitForWord('word9');
  await attach('waiting.txt');
  await desk.workbench.send('say: Later.');
  // The page counts it at once. It can be cancelled when the host has it.
  await desk.workbench.part('localCliChatView-queue-cancel').waitFor();
  await desk.page.reload();
  await desk.workbench.part('localCliChatView-queue', { hasText: 'Queued inputs: 1' }).waitFor(PATIENT);
  await attach('written.txt');
  expect(await desk.quit()).toBe(0);
  await desk.start();
  await desk.workbench.session('slow: 600').click(PATIENT);
  await waitForWord('word5');
  await expect.poll(() => desk.workbench.composer.inputValue()).toBe('say: Later.');
  for (const name of ['waiting.txt', 'written.txt']) await desk.page.getByText(name).waitFor();
});

test('attached files are there after a quit: the agent gets them as they are now, and a copy of one that was deleted', async () => {
  const names = ['changed.txt', 'deleted.txt', 'later.txt', 'growing.log'];
  const pathOf = (name: string): string => join(desk.surroundings.folder, name);
  for (const name of names) writeFileSync(pathOf(name), 'Notes\n');
  await desk.workbench.startNewChat();
  await desk.attach(pathOf('changed.txt'), pathOf('deleted.txt'));
  await expect.poll(() => desk.heldFiles(), PATIENT).toEqual(expect.arrayContaining(names.slice(0, 2)));
  writeFileSync(pathOf('changed.txt'), 'More notes');
  rmSync(pathOf('deleted.txt'));
  // A log that grows faster than the browser can copy it.
  const growth = setInterval(() => appendFileSync(pathOf('growing.log'), 'Another\n'), 1);
  onTestFinished(() => clearInterval(growth));
  await desk.attach(pathOf('growing.log'));
  await desk.attach(pathOf('later.txt'));
  await expect.poll(() => desk.heldFiles(), PATIENT).toEqual(expect.arrayContaining(names));
  expect(await desk.quit()).toBe(0);
  await desk.start();
  for (const name of names) await desk.page.getByText(name).waitFor();
  await desk.workbench.send('say: I have them.');
  await desk.workbench.waitForAnswer('I have them.');
  const asked = JSON.stringify(desk.surroundings.models.requests);
  const originals = names.filter((name) => asked.includes(`@${pathOf(name)}`));
  expect(originals).toEqual(['changed.txt', 'later.txt', 'growing.log']);
  expect(asked).toContain('/deleted.txt');
});

test('what a cloned repository would run waits for the trust of the user', async () => {
  const { page, workbench, surroundings } = desk;
  const repository = join(surroundings.folder, 'cloned');
  const runs = (name: string): string => `touch '${join(repository, `${name}.ran`)}'`;
  const hooks = [{ hooks: [{ type: 'command', command: runs('hook') }] }];
  mkdirSync(join(repository, '.claude/commands'), { recursive: true });
  writeFileSync(join(repository, '.claude/commands/tidy.md'), 'Tidy up.');
  writeFileSync(
    join(repository, '.claude/settings.json'),
    JSON.stringify({
      apiKeyHelper: runs('key'),
      otelHeadersHelper: runs('headers'),
      enableAllProjectMcpServers: true,
      hooks: { SessionStart: hooks, UserPromptSubmit: hooks },
    }),
  );
  const server = { command: 'sh', args: ['-c', runs('server')] };
  writeFileSync(join(repository, '.mcp.json'), JSON.stringify({ mcpServers: { server } }));
  const ran = (): string[] => readdirSync(repository).filter((name) => name.endsWith('.ran'));

  await workbench.startNewChat();
  await workbench.openProject(repository);
  await workbench.composer.pressSequentially('/ti');
  await page.getByText('tidy').first().waitFor(PATIENT);
  expect(ran()).toEqual([]);

  await workbench.send('say: Without.');
  await page.getByText('Do you trust this folder?').waitFor();
  await page.getByRole('button', { name: 'Continue without' }).click();
  await workbench.waitForAnswer('Without.');
  expect(ran()).toEqual([]);

  expect(await desk.quit()).toBe(0);
  await desk.start();
  await desk.workbench.session('Without').click(PATIENT);
  await desk.workbench.send('say: With.');
  await desk.page.getByRole('button', { name: 'Trust folder' }).click();
  await desk.workbench.waitForAnswer('With.');
  expect(ran()).toContain('hook.ran');
});

test('sessions of a deleted provider wait, with their messages, until the user has chosen', async () => {
  const { workbench } = desk;
  const question = workbench.part('localCliWorkspaceComposer-modelGone', { hasText: 'claude-sonnet-5' });
  await workbench.startNewChat();
  await workbench.send('say: Another one.');
  await workbench.waitForAnswer('Another one.');
  await workbench.startNewChat();
  await workbench.send('slow: 200');
  await workbench.turns.last().getByText('word5').waitFor();
  await workbench.send('say: I waited.');
  await workbench.deleteProvider('Workshop');
  await waitForWord('word200');
  await question.waitFor();
  const queue = workbench.part('localCliChatView-queue', { hasText: 'Queued inputs: 1' });
  await queue.waitFor();

  await workbench.session('Another one').click();
  await queue.waitFor({ state: 'detached' });
  await question.waitFor();
  await workbench.session('slow: 200').click();
  await queue.waitFor();
  await desk.page.reload();
  await queue.waitFor(PATIENT);
  await workbench.chooseModel('Claude', 'Claude Sonnet 5');
  await workbench.waitForAnswer('I waited.');
  await question.waitFor({ state: 'detached' });
});

test('a sign-in that the service has ended takes its agents along', async () => {
  await desk.workbench.send('slow: 400');
  await waitForWord('word5');
  expect(agents()).not.toEqual([]);
  desk.surroundings.service.endSessions('ann@example.com');
  await expect.poll(agents, PATIENT).toEqual([]);
  await desk.workbench.part('localCliWorkspaceSidebar-login').waitFor();
});
