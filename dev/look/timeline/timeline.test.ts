/** In a browser, because all of it is about what stands where. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { chromium, type Page } from 'playwright-core';
import { build, preview } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '#desktop/chromium/program.ts';
import type { ConversationPage } from './main.ts';

declare const conversation: ConversationPage;

const cleanup = new AsyncDisposableStack();
let page: Page;

beforeAll(async () => {
  const outDir = await mkdtemp(join(tmpdir(), 'timeline-page-'));
  cleanup.defer(() => rm(outDir, { recursive: true, force: true }));
  const root = fileURLToPath(new URL('.', import.meta.url));
  const common = { configFile: false, logLevel: 'error', root } as const;
  const target = { outDir, emptyOutDir: true, target: 'es2024', minify: false, chunkSizeWarningLimit: 8192 } as const;
  await build({ ...common, plugins: [vue()], build: target });
  const server = await preview({ ...common, build: target, preview: { host: '127.0.0.1', port: 0 } });
  cleanup.defer(() => server.close());
  const browser = await chromium.launch({ executablePath: findBrowser(process.env), args: ['--no-sandbox'] });
  cleanup.defer(() => browser.close());
  page = await browser.newPage({ viewport: { width: 900, height: 800 } });
  await page.goto(server.resolvedUrls!.local[0]!);
  await page.waitForFunction(() => 'conversation' in globalThis);
}, 120_000);
afterAll(() => cleanup.disposeAsync());

const rest = () => page.evaluate(() => conversation.rest());

const distanceToEnd = () =>
  page.locator('[role=region]').evaluate((view) => Math.round(view.scrollHeight - view.scrollTop - view.clientHeight));
const moveTo = (fromEnd: number) =>
  page.locator('[role=region]').evaluate((view, distance) => {
    view.scrollTop = view.scrollHeight - view.clientHeight - distance;
  }, fromEnd);
const scrollTo = async (fromEnd: number) => {
  await moveTo(fromEnd);
  await rest();
};
const topOf = (text: string) =>
  page.getByText(text, { exact: true }).evaluate((element) => Math.round(element.getBoundingClientRect().top));

test.each([
  ['later', false],
  ['in the moment in which its process has folded', true],
])('an answer stays where it is while it is found to be one, and when its turn ends %s', async (_, isSudden) => {
  const places = await page.evaluate(async (isSudden) => {
    const { open, host, sessions, nextFrame, rest } = conversation;
    await open('long');
    const session = sessions.long;
    const turn = () => session.turns.at(-1)!;
    const change = (stage: 'progress' | 'final') => {
      const answer = turn().items.at(-1)!;
      if (answer.type !== 'assistant_message') throw new Error('The agent has not spoken');
      host.publish(session, { ...turn(), items: turn().items.with(-1, { ...answer, stage }) });
    };

    host.submit(session, crypto.randomUUID(), [{ type: 'text', text: 'Work a lot' }]);
    const work = Array.from({ length: 12 }, (_, place) => ({
      type: 'reasoning' as const,
      itemId: `thought${place}`,
      turnId: turn().turnId,
      status: 'completed' as const,
      summaries: [`Thought ${place}`],
    }));
    host.publish(session, { ...turn(), items: [...turn().items, ...work] });
    host.speak(session, 'word '.repeat(100), { anew: true });
    change('progress');
    await rest();

    const seen = new Set<number>();
    const messages = document.getElementsByClassName('local-cli-markdown-content');
    // Observers hear of a new size last before a frame is painted, and this one after those of the page.
    const probe = document.body.appendChild(document.createElement('div'));
    probe.style.cssText = 'position: fixed; height: 1px';
    const observer = new ResizeObserver(() => {
      seen.add(Math.round(messages[messages.length - 1]!.getBoundingClientRect().bottom));
      requestAnimationFrame(() => (probe.style.width = `${(probe.clientWidth % 2) + 1}px`));
    });
    observer.observe(probe);
    const view = document.querySelector('[role=region]')!;
    const { scrollHeight: unfolded } = view;
    change('final');
    if (isSudden) {
      while (view.scrollHeight > unfolded - 100) await nextFrame();
      const isFold = ({ effect }: Animation) => effect?.getTiming().iterations === 1;
      for (const fold of document.getAnimations().filter(isFold)) fold.finish();
    } else await rest();
    host.finish(session);
    await rest();
    observer.disconnect();
    probe.remove();
    return [...seen];
  }, isSudden);
  expect(Math.max(...places) - Math.min(...places)).toBeLessThanOrEqual(1);
});

test.each([
  ['follows', 32, 0],
  ['leaves alone', 33, 33],
])('new text %s a reader %i px above the end', async (_, distance, expected) => {
  await page.evaluate(() => {
    const { host, sessions } = conversation;
    host.submit(sessions.long, crypto.randomUUID(), [{ type: 'text', text: 'More' }]);
    host.speak(sessions.long, 'Beginning.', { anew: true });
  });
  await scrollTo(distance);
  const grown = await page.evaluate(async () => {
    const { host, sessions } = conversation;
    const view = document.querySelector('[role=region]')!;
    const before = view.scrollHeight;
    host.speak(sessions.long, '\n\nmore'.repeat(10));
    await conversation.rest();
    return view.scrollHeight - before;
  });
  expect(grown).toBeGreaterThan(100);
  expect(await distanceToEnd()).toBe(expected && expected + grown);
  await page.evaluate(() => conversation.host.finish(conversation.sessions.long));
});

test('a reader catches up with a quick answer, and a press into it does not leave him behind', async () => {
  const stream = await page.evaluate(() => {
    const { host, sessions } = conversation;
    host.submit(sessions.long, 'quick', [{ type: 'text', text: 'Quick' }]);
    host.speak(sessions.long, 'Beginning.', { anew: true });
    return window.setInterval(() => host.speak(sessions.long, '\n\nmore'), 50);
  });
  const back = page.getByRole('button', { name: 'Return to latest response' });
  await moveTo(600);
  await back.waitFor();
  // Within the frame that tells the page of it, so that no text comes in between.
  await page.locator('[role=region]').evaluate((view) => {
    view.scrollTop = view.scrollHeight;
    view.dispatchEvent(new Event('scroll'));
  });
  await page.mouse.click(450, 400);
  await page.evaluate(() => conversation.moment());
  await page.evaluate((timer) => clearInterval(timer), stream);
  await expect.poll(distanceToEnd).toBe(0);
  expect(await back.count()).toBe(0);
  await page.evaluate(() => conversation.host.finish(conversation.sessions.long));
});

test('the end stays in view when the view grows and more comes below in the same moment', async () => {
  await page.evaluate(async () => {
    const { open, rest } = conversation;
    const place = document.querySelector('main')!;
    place.style.height = '600px';
    await open('long');
    await rest();
    place.style.height = '100vh';
    // Whoever measures here has the browser move the view, of which it tells when there is more.
    place.getBoundingClientRect();
    const more = document.createElement('p');
    more.style.height = '300px';
    [...document.querySelectorAll('[data-turn-id]')].at(-1)!.append(more);
    document.querySelector('[role=region]')!.dispatchEvent(new Event('scroll'));
    await rest();
  });
  expect(await distanceToEnd()).toBe(0);
});

test('the end stays in view when a process folds and the next turn comes in the same moment', async () => {
  await page.evaluate(async () => {
    const { open, rest } = conversation;
    await open('long');
    await rest();
    const turns = [...document.querySelectorAll<HTMLElement>('[data-turn-id]')];
    const [process, more] = ['40px', '300px'].map((height) => {
      const element = document.createElement('p');
      element.style.height = height;
      return element;
    });
    turns.at(-1)!.append(process!);
    await rest();
    process!.style.height = '20px';
    // Whoever measures here has the browser move the view.
    process!.getBoundingClientRect();
    turns.at(-1)!.append(more!);
    document.querySelector('[role=region]')!.dispatchEvent(new Event('scroll'));
    await rest();
  });
  expect(await distanceToEnd()).toBe(0);
});

test('the end is still followed when it was out of view for a moment only, as beside files that unfold', async () => {
  await page.evaluate(async () => {
    await conversation.open('long');
    await conversation.rest();
    const view = document.querySelector('[role=region]')!;
    const wrapped = document.createElement('p');
    wrapped.style.height = '100px';
    view.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    dispatchEvent(new PointerEvent('pointerup'));
    [...document.querySelectorAll('[data-turn-id]')].at(-1)!.append(wrapped);
    view.scrollTop -= 10;
    await conversation.nextFrame();
    await conversation.nextFrame();
    wrapped.remove();
    await conversation.rest();
  });
  expect(await page.getByRole('button', { name: 'Return to latest response' }).count()).toBe(0);
});

test('the reader finds his place again, after a look elsewhere and when earlier turns appear', async () => {
  await page.evaluate(() => conversation.open('long'));
  await scrollTo(5000);
  const text = await page.evaluate(() => {
    const isInView = (element: Element) => element.getBoundingClientRect().top > 0;
    return [...document.querySelectorAll('.ui-bubble')].find(isInView)!.textContent.trim();
  });
  const place = await topOf(text);

  await page.evaluate(() => conversation.open('everything'));
  await rest();
  await page.evaluate(() => conversation.open('long'));
  await rest();
  expect(await topOf(text)).toBe(place);

  // Whoever has left it for the end, in a single movement, is not brought back.
  await scrollTo(0);
  await page.setViewportSize({ width: 700, height: 800 });
  await rest();
  expect(await distanceToEnd()).toBe(0);
  await page.setViewportSize({ width: 900, height: 800 });

  await page.locator('[role=region]').evaluate((view) => (view.scrollTop = 0));
  await rest();
  const first = (await page.locator('.ui-bubble').first().textContent())!.trim();
  const firstPlace = await topOf(first);
  await page.getByRole('button', { name: 'Show earlier history' }).click();
  await rest();
  expect(await topOf(first)).toBe(firstPlace);
});

test('whoever only passes through by Tab is still at the end', async () => {
  await page.evaluate(async () => {
    await conversation.open('long');
    const before = document.body.insertAdjacentElement('afterbegin', document.createElement('button'));
    (before as HTMLButtonElement).focus();
  });
  await scrollTo(0);
  await page.keyboard.press('Tab');
  await page.locator('[role=region] button').first().focus();
  await rest();
  expect(await distanceToEnd()).toBeGreaterThan(1000);
  for (const key of ['Shift+Tab', 'Shift+Tab']) await page.keyboard.press(key);
  await rest();
  expect(await distanceToEnd()).toBe(0);
});

test('the browser searches all turns, also those that the reader has not been near', async () => {
  await page.evaluate(() => conversation.open('everything'));
  await page.evaluate(() => conversation.open('long'));
  const isUndrawn = () => page.locator('[data-turn-id]:empty').count();
  expect(await isUndrawn()).toBeGreaterThan(20);
  await page.keyboard.press('Control+f');
  await expect.poll(isUndrawn).toBe(0);
});

test('the reader finds his place deep in an answer that takes many frames to draw', async () => {
  await page.evaluate(async () => {
    const { host, sessions, open } = conversation;
    await open('long');
    for (const length of [1000, 1]) {
      host.submit(sessions.long, `deep${length}`, [{ type: 'text', text: 'Go on' }]);
      const text = Array.from({ length }, (_, place) => `Paragraph ${place} of ${length}`).join('\n\n');
      host.speak(sessions.long, text, { anew: true });
      host.finish(sessions.long);
    }
    await open('everything');
    await open('long');
  });
  await scrollTo(0);
  const words = 'Paragraph 900 of 1000';
  await page.getByText(words).evaluate((element) => element.scrollIntoView({ block: 'center' }));
  await rest();
  const place = await topOf(words);
  await page.evaluate(() => conversation.open('everything'));
  await rest();
  await page.evaluate(() => conversation.open('long'));
  await expect.poll(() => topOf(words)).toBe(place);
});

test('words that the reader has marked stay marked while their paragraph grows', async () => {
  const marked = await page.evaluate(async () => {
    const { open, host, sessions, rest } = conversation;
    await open('empty');
    host.submit(sessions.empty, 'mark', [{ type: 'text', text: 'Speak' }]);
    host.speak(sessions.empty, 'Some words to copy', { anew: true });
    await rest();
    const paragraph = [...document.querySelectorAll('.local-cli-markdown-content p')].at(-1)!;
    const text = [...paragraph.childNodes].find((node) => node.textContent)!;
    getSelection()!.setBaseAndExtent(text, 10, text, 5);
    host.speak(sessions.empty, ' and more');
    await rest();
    host.finish(sessions.empty);
    await rest();
    return [getSelection()!.toString(), paragraph.textContent];
  });
  expect(marked).toEqual(['words', 'Some words to copy and more']);
});

test('what an agent did on the way folds once, when its answer comes, and then stays as the reader leaves it', async () => {
  const process = page.locator('[data-turn-id]').last().getByRole('button', { name: 'Execution process' });
  const isOpen = async () => (await process.getAttribute('aria-expanded')) === 'true';
  await page.evaluate(async () => {
    const { open, host, sessions } = conversation;
    await open('empty');
    host.submit(sessions.empty, 'fold', [{ type: 'text', text: 'Think' }]);
    const turn = sessions.empty.turns.at(-1)!;
    const thought = { type: 'reasoning', itemId: 'thought', turnId: turn.turnId, status: 'completed' } as const;
    host.publish(sessions.empty, { ...turn, items: [...turn.items, { ...thought, summaries: ['Hm'] }] });
  });
  await rest();
  expect(await isOpen()).toBe(true);
  await page.evaluate(() => conversation.host.speak(conversation.sessions.empty, 'So', { anew: true }));
  await rest();
  expect(await isOpen()).toBe(false);

  await process.click();
  await page.evaluate(async () => {
    const { open, host, sessions } = conversation;
    host.speak(sessions.empty, ' it is.');
    host.finish(sessions.empty);
    await open('long');
    await open('empty');
  });
  await rest();
  expect(await isOpen()).toBe(true);
});
