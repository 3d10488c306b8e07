/*
 * Measures the real program in its window, from the first start to a choice in a menu, and reports
 * each time beside a limit, a bare browser window or an agent run alone. One desk goes through all
 * the benches, and their order matters: conversations are stored while the program is down, two
 * benches start it anew, and the rest work in the program that the second one leaves running.
 * Later benches count on the sessions and answers of the earlier ones. The clocks for opening,
 * scrolling, answers, keys and choices run inside the page, so the way between the test and the
 * browser is not counted.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { delay } from '#app-shared/base/clock.ts';
import { traceTasks } from '#dev/look/markdown/markdown.bench.ts';
import { idOf, storeSession } from '#main/local-cli-chat/history/history.bench.ts';
import { SessionOwnershipStore } from '#main/local-cli-chat/history/session-ownership.ts';
import installAgents from '../installed-agents.ts';
import { Desk } from '../workbench/desk.ts';
import { startProgram } from '../workbench/program.ts';
import { storeCodexSession } from '../workbench/stored-codex-session.ts';
import { Workbench } from '../workbench/workbench.ts';
import * as inPage from './in-page.ts';
import type { Report } from './report.ts';
import { type AgentAlone, agentsAlone, bareWindowMs, memoryOf } from './yardsticks.ts';

const EMAIL = 'ann@example.com';
/** Four stored messages make three items. */
const ITEMS = 5000;
const FRAME_MS = 50;
const KEY_MS = 16;
/** The host has done what it does after its start. */
const IDLE_AFTER_MS = 5000;
/** From the mouse to Ctrl+V and Enter nobody is faster. */
const HAND_MS = 500;
/**
 * No character occurs twice, so the text that arrives tells which key was the first to be taken.
 */
const KEYS = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789';

/** What the user waits for in the real window, with the real agents. */
export async function benchWindow(report: Report): Promise<void> {
  await installAgents();
  const desk = await Desk.ready();
  try {
    // The first start leaves its marks in the profile, so the measured starts below are not first
    // ones. The program then quits before the conversations are written.
    await untilFirstComposer(desk);
    await desk.quit();
    await storeLongConversation(desk);
    await storeCodexSession(desk, EMAIL, 'say: Stored by Codex.');
    // The agents are measured while the program is down, so that they do not share the processor
    // with it.
    const agents = await agentsAlone(desk);

    await benchFirstKey(report, desk);
    await benchStart(report, desk, agents);
    await delay(IDLE_AFTER_MS);
    reportMemory(report, desk, 'when idle', agents);
    await benchLongConversation(report, desk);
    await benchFirstText(report, desk, agents);
    await benchStreaming(report, desk);
    await benchTyping(report, desk);
    // Five are alive by now.
    await desk.page.evaluate(inPage.startSessions, Array<string>(5).fill('say: Ready.'));
    reportMemory(report, desk, 'with ten sessions', agents);
    await benchChoices(report, desk);
  } catch (error) {
    // Comes before the quit in the finally block, while the program still stands as it failed.
    await desk.tellFailure('bench');
    throw error;
  } finally {
    await desk.quit();
    await desk.close();
  }
}

async function storeLongConversation({ home, project, surroundings }: Desk): Promise<void> {
  // Each character that is neither a letter nor a digit becomes a dash: /home/ann/my_app gives
  // -home-ann-my-app.
  const transcripts = join(home, '.claude/projects', project.replaceAll(/[^a-z\d]/gi, '-'));
  await mkdir(transcripts, { recursive: true });
  await storeSession(transcripts, 1, (ITEMS / 3) * 4, project);
  // Ties the session stored under number 1 to the account, with the same id and the same folder.
  await new SessionOwnershipStore(join(home, '.config/Varlune')).upsert(surroundings.service.accountOf(EMAIL).id, {
    session: { vendorType: 'claude_code', nativeSessionId: idOf(1) },
    workingDirectory: project,
  });
}

async function benchStart(report: Report, desk: Desk, agents: readonly AgentAlone[]): Promise<void> {
  // The quicker of two starts, so that one slow start does not flatter the program.
  const bare = Math.min(await bareWindowMs(desk), await bareWindowMs(desk));
  const start = performance.now();
  desk.program = await startProgram(desk.surroundings, desk.profile, ['npm', 'start', '--']);
  report('from npm start to the window with its page, of 3 s', (performance.now() - start) / 3000, 1);
  // The page is a new one after each start, so the workbench has to be made again.
  desk.workbench = new Workbench(desk.page, desk.surroundings);
  // The model can be chosen as soon as a message can be sent.
  await desk.page.waitForSelector('[data-skin-id="localCliExecutionSelector-trigger"]:enabled');
  const time = performance.now() - start;
  const what = 'from npm start to a message that can be sent, beside the start of';
  report(`${what} a bare Chromium window`, time / bare);
  for (const { name, readyMs } of agents) report(`${what} ${name} alone`, time / readyMs);
}

/** The window has been started in this language before. */
async function untilFirstComposer({ page }: Desk): Promise<void> {
  await page.goto(new URL('/', page.url()).href);
  await page.waitForFunction(() => localStorage.getItem('varlune_first_composer'));
}

/** Somebody writes from the first moment on. Until a page has drawn something, the browser throws keys away. */
async function benchFirstKey(report: Report, desk: Desk): Promise<void> {
  const bare = Math.min(await bareWindowMs(desk), await bareWindowMs(desk));
  const start = performance.now();
  desk.program = await startProgram(desk.surroundings, desk.profile, ['npm', 'start', '--']);
  desk.workbench = new Workbench(desk.page, desk.surroundings);
  const times: number[] = [];
  for (const key of KEYS) {
    await desk.page.keyboard.press(key, { delay: 10 });
    times.push(performance.now() - start);
  }
  // Keys may be lost at the beginning alone. What arrived has to be the end of the row of keys; a
  // gap or a changed order fails the bench.
  const arrived = await desk.workbench.composer.inputValue();
  if (arrived === '' || !KEYS.endsWith(arrived)) throw new Error(`Of the keys only "${arrived}" has arrived`);
  // If 50 of the 62 characters arrive, the first 12 were lost, and index 12, the letter m, gives
  // the time.
  const time = times[KEYS.length - arrived.length]!;
  report('from npm start to the first key that the composer takes, beside a bare Chromium window', time / bare);
  await desk.workbench.composer.fill('');
  await desk.quit();
}

function reportMemory(report: Report, { program }: Desk, when: string, agents: readonly AgentAlone[]): void {
  // Counts the one process with this pid. The browser and the agents that it may have started are
  // not added.
  const host = memoryOf(program.pid);
  for (const { name, memory } of agents) report(`memory of the host ${when}, beside ${name} alone`, host / memory);
}

async function benchLongConversation(report: Report, { page, workbench }: Desk): Promise<void> {
  const row = workbench.session('Look into the parser');
  await page.getByText('project', { exact: true }).first().waitFor();
  // The click is made only while the row is hidden, since a click on an open project could fold it
  // up.
  if (!(await row.isVisible())) await page.getByText('project', { exact: true }).first().click();
  const opened = await row.getByText('Look into the parser').evaluate(inPage.openSession, 'one line at a time');
  report(`opening a conversation of ${ITEMS} items, of 1 s`, opened / 1000, 1);

  const stopTrace = await traceTasks(page);
  // 600 frames of 200 pixels go back 120,000 pixels at most; frames that press the button for
  // earlier turns do not move.
  const holes = await workbench.conversation.getByRole('region').evaluate(inPage.scrollBack, 600);
  // A goal of 0 allows no hole at all. One frame in 600 would print as 0.00 and still be marked
  // OVER.
  report('frames with a hole while scrolling back through it, of all', holes, 0);
  const longest = Math.max(...(await stopTrace()));
  report(`processor time of the longest pause, when its beginning arrives, of ${FRAME_MS} ms`, longest / FRAME_MS);
}

/**
 * The agents are taken by position, in the order in which agentsAlone answers them. Each
 * measurement ends idle, so the next message meets a session at rest.
 */
async function benchFirstText(report: Report, desk: Desk, [claude, codex]: readonly AgentAlone[]): Promise<void> {
  const { page, workbench } = desk;
  const measure = async (word: string, what: string, { name, firstTextMs }: AgentAlone, keyMs = 0): Promise<void> => {
    if (keyMs > 0) await workbench.composer.pressSequentially(`say: ${word}`, { delay: keyMs });
    else await workbench.composer.fill(`say: ${word}`);
    await page.waitForSelector('[data-skin-id="localCliDraftComposer-send"]:enabled');
    // The promise travels inside an object. As a bare result it would be awaited here, and the
    // Enter that it waits for would not be pressed.
    const timing = await page.evaluateHandle(inPage.timeFirstText, word);
    await workbench.composer.press('Enter');
    const time = await timing.evaluate(({ result }) => result);
    report(`from Enter to the first text ${what}, beside ${name} alone`, time / firstTextMs);
    await workbench.waitForAnswer(word);
    await untilIdle(desk);
  };

  await workbench.session('Stored by Codex').click();
  await workbench.waitForAnswer('Stored by Codex.');
  await measure('Resumed', 'in a stored Codex session', codex!);
  await measure('Again', 'of its next message', codex!);
  await workbench.part('localCliWorkspaceSidebar-newChat').click();
  // The 19 characters of the message, at 160 ms each, make the three seconds.
  await measure('Written slowly', 'of a new chat that was written for three seconds', claude!, 160);
  await workbench.part('localCliWorkspaceSidebar-newChat').click();
  await delay(HAND_MS);
  await measure('Pasted', 'of a new chat that was pasted by hand', claude!);
  await workbench.part('localCliWorkspaceSidebar-newChat').click();
  await measure('First', 'of a new chat that was pasted at once', claude!);
  await measure('Next', 'of its next message', claude!);
}

/**
 * Also true before an answer has begun, so callers first wait for the answer or for the stop
 * button.
 */
const untilIdle = ({ page }: Desk): Promise<unknown> =>
  page.waitForFunction(() => !document.querySelector('.ui-stop'), undefined, { polling: 200, timeout: 120_000 });

async function benchStreaming(report: Report, desk: Desk): Promise<void> {
  const { page, workbench } = desk;
  const stopTrace = await traceTasks(page);
  await workbench.send('pour: 100000');
  const recording = await page.evaluateHandle(inPage.recordFrames);
  await page.waitForSelector('.ui-stop');
  await untilIdle(desk);
  // The stored turn takes the place of the live one.
  await delay(1000);
  const frames = await recording.evaluate(({ lengths, stop }) => (stop(), lengths));
  // Frames last whole beats of the screen, and three of them are a hair over the limit.
  const longest = Math.floor(Math.max(...frames));
  report(`longest frame while 100 kB of markdown stream in, of ${FRAME_MS} ms`, longest / FRAME_MS, 1);
  report(`processor time of the longest one, of ${FRAME_MS} ms`, Math.max(...(await stopTrace())) / FRAME_MS, 1);
}

/** One of the three sessions is the one on screen. */
async function benchTyping(report: Report, desk: Desk): Promise<void> {
  const { page, workbench } = desk;
  await page.evaluate(inPage.startSessions, ['pour: 150000', 'pour: 150000']);
  await workbench.send('pour: 150000');
  // Counted from zero, this is the fourth turn of the chat, after First, Next and the 100 kB. The
  // typing begins once its text is on screen.
  await workbench.turns.nth(3).getByText('Duplicate invoices').first().waitFor();
  const recording = await page.evaluateHandle(inPage.recordKeys);
  await page.keyboard.type('While they work, I write down what they are to do next. '.repeat(2), { delay: 50 });
  const keys = (await recording.jsonValue()).toSorted((a, b) => a - b);
  // The text has 112 keys, so the shares 0.5 and 0.95 pick the sorted places 55 and 105. The six
  // slowest keys lie beyond the second.
  const at = (share: number): number => keys[Math.floor((keys.length - 1) * share)]! / KEY_MS;
  report(`a key in the composer while three sessions stream, of ${KEY_MS} ms`, at(0.5), 1);
  report('the slowest of twenty keys, of the same', at(0.95), 1);
  await untilIdle(desk);
}

async function benchChoices(report: Report, { page, workbench }: Desk): Promise<void> {
  await workbench.session('Stored by Codex').click();
  await workbench.waitForAnswer('Again');
  await workbench.part('localCliWorkspaceSidebar-account').click();
  // The language comes last, because both menus are looked up by their English names.
  for (const [what, menu, name] of [
    ['skin', 'Appearance', 'Dark'],
    ['language', 'Language', '中文'],
  ]) {
    await page.getByRole('menuitem', { name: menu }).click();
    const time = await page.getByRole('menuitemradio', { name }).evaluate(inPage.choose);
    report(`another ${what} with a conversation open, of 100 ms`, time / 100, 1);
  }
}
