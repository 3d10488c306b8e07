import type { CDPSession } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';

/* Who writes before the program is loaded. Here that waits for the test, and then takes its time as on a slow computer. */

const TEXT = 'Whoever begins to write at once loses no letter and gets none twice, however long the program takes.';
const SLOWER = 4;

let desk: Desk;
let session: CDPSession;
let load: () => void;

const startAnew = (): Promise<unknown> => desk.page.goto(new URL('/', desk.page.url()).href, { waitUntil: 'commit' });
const offered = (): Promise<string | null> => desk.page.evaluate(() => localStorage.getItem('varlune_first_composer'));
const written = () =>
  desk.workbench.composer.evaluate((field: HTMLTextAreaElement) => {
    const { value, selectionStart, selectionEnd } = field;
    return { value, caret: [selectionStart, selectionEnd], isFocused: field === document.activeElement };
  });
const endingWith = (value: string, place = value.length) => ({ value, caret: [place, place], isFocused: true });

beforeAll(async () => {
  desk = await Desk.ready();
  // The start before was in another language.
  await startAnew();
  session = await desk.page.context().newCDPSession(desk.page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWER });
});
beforeEach(async ({ onTestFailed, task }) => {
  onTestFailed(() => desk.tellFailure(task.name));
  await desk.workbench.composer.fill('');
  await expect.poll(offered).not.toBeNull();
  const { promise: isDue, resolve } = Promise.withResolvers<void>();
  load = resolve;
  await desk.page.route('**/assets/start-*.js', async (route) => {
    await isDue;
    await route.continue();
  });
  await startAnew();
  // Before it has drawn something, a browser takes no key.
  await desk.page.waitForFunction(() => performance.getEntriesByName('first-contentful-paint').length > 0);
  expect(await desk.workbench.composer.count()).toBe(0);
});
afterAll(() => desk?.close());

test('keys arrive once and in their order', async () => {
  await desk.page.keyboard.type(TEXT.slice(0, 20));
  load();
  await desk.page.keyboard.type(TEXT.slice(20), { delay: 40 });
  await desk.workbench.composer.waitFor();
  expect(await written()).toEqual(endingWith(TEXT));
  // The next start has this text to show.
  await expect.poll(offered).toBeNull();
});

test('the caret stays where it is, and Enter sends nothing yet', async () => {
  const { keyboard } = desk.page;
  await keyboard.type('ac');
  for (const key of ['Enter', 'ArrowLeft']) await keyboard.press(key);
  load();
  await desk.workbench.composer.waitFor();
  await keyboard.type('b');
  expect(await written()).toEqual(endingWith('abc', 2));
});

test('an input method finishes its word', async () => {
  const compose = (text: string) =>
    session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await compose('ni');
  load();
  await desk.workbench.composer.waitFor();
  await compose('nihao');
  await session.send('Input.insertText', { text: '你好' });
  await expect.poll(written).toEqual(endingWith('你好'));
  await desk.page.keyboard.type('!');
  expect(await written()).toEqual(endingWith('你好!'));
});
