import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';

/* What people would lose if the program did not hold on to it. Each test goes on where the one before has ended. */

const TOKEN_SECONDS = 20;
const PATIENT = { timeout: 60_000 };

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

test('a page that crashes or loads anew ends no work, and the conversation is there again', async () => {
  await desk.workbench.send('slow: 300');
  await desk.workbench.turns.last().getByText('word5').waitFor();
  await desk.crashPage();
  await waitForWord('word50');
  await desk.page.reload();
  await waitForWord('word300');
});

test('sessions of a deleted provider wait, with their messages, until the user has chosen', async () => {
  const { workbench } = desk;
  const question = workbench.part('localCliWorkspaceComposer-modelGone', { hasText: 'claude-sonnet-5' });
  await workbench.startNewChat();
  await workbench.send('say: Another one.');
  await workbench.waitForAnswer('Another one.');
  await workbench.startNewChat();
  await workbench.send('slow: 60');
  await workbench.turns.last().getByText('word5').waitFor();
  await workbench.send('say: I waited.');
  await workbench.deleteProvider('Workshop');
  await waitForWord('word60');
  await question.waitFor();
  await workbench.part('localCliChatView-queue', { hasText: 'Queued inputs: 1' }).waitFor();

  await workbench.session('Another one').click();
  await question.waitFor();
  await workbench.session('slow: 60').click();
  await workbench.chooseModel('Claude', 'Claude Sonnet 5');
  await workbench.waitForAnswer('I waited.');
  await question.waitFor({ state: 'detached' });
});
