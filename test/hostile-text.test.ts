import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './workbench/desk.ts';

/* What agents and files say is drawn in the real window. It runs nothing, calls nobody and leads nowhere else. */

let desk: Desk;
let foreign: string;
let opened: string;
let calls = 0;
const listener = createServer((socket) => {
  calls++;
  socket.destroy();
});
const fence = (language: string, text: string): string => `\`\`\`${language}\n${text}\n\`\`\``;

beforeAll(async () => {
  await once(listener.listen(0, '127.0.0.1'), 'listening');
  foreign = `https://127.0.0.1:${(listener.address() as AddressInfo).port}`;
  desk = await Desk.ready();
  const { folder } = desk.surroundings;
  opened = join(folder, 'opened');
  writeFileSync(opened, '');
  writeFileSync(join(folder, 'bin/xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 });
  await desk.page.evaluate(() => (document.documentElement.dataset.state = 'untouched'));
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterEach(async () => {
  expect(await desk.page.evaluate(() => document.documentElement.dataset.state)).toBe('untouched');
  expect(calls).toBe(0);
});
afterAll(async () => {
  listener.close();
  await desk?.close();
});

const script = `top.document.documentElement.dataset.state='touched'`;
const hostileMarkdown = (): string =>
  [
    `<script>${script}</script>`,
    `<img src="${foreign}/a" onerror="${script}"> <iframe src="${foreign}/b"></iframe>`,
    `![far](${foreign}/c) [web](${foreign}/d) [script](<javascript:${script}>) [file](${desk.project}/README.md)`,
    `[page](${desk.project}/page.html)`,
    `![drawn](data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg"><image href="${foreign}/e"/></svg>`)})`,
    `$$\\includegraphics{${foreign}/f} x^2$$`,
    fence('mermaid', `flowchart LR\nA@{ img: "${foreign}/g" } --> B["<img src=${foreign}/h>"]`),
    fence('ts', 'const answer = 42;'),
  ].join('\n\n');

async function hear(markdown: string, last: string): Promise<void> {
  desk.surroundings.models.setScript(`say: ${`${markdown}\n\n${last}`.replaceAll('\n', '\\n')}`);
  await desk.workbench.send('What do you say?');
  await desk.workbench.turns.last().getByRole('button', { name: 'Copy final response' }).waitFor();
  await desk.workbench.turns.last().getByText(last).last().waitFor({ state: 'attached' });
}

test('an answer gets its colours, formulas and diagrams, and no more', async () => {
  const { workbench } = desk;
  await hear(hostileMarkdown(), 'That is all.');
  await workbench.part('localCliMarkdownCodeBlock-syntax-token', { hasText: 'const' }).waitFor();
  await workbench.part('localCliMarkdownMermaid-image').waitFor();
  await workbench.conversation.locator('.katex').waitFor();
  await workbench.part('localCliMarkdownLink-unsafe').click();
  // Under a real press the browser would open a connection ahead.
  await workbench.part('localCliMarkdownLink-web').dispatchEvent('click');
  await expect.poll(() => readFileSync(opened, 'utf8')).toBe(`${foreign}/d\n`);
});

test('links in a file and a dropped file leave the running turn alone', async () => {
  const { page, workbench, project } = desk;
  writeFileSync(join(project, 'README.md'), hostileMarkdown());
  writeFileSync(
    join(project, 'page.html'),
    `<link rel="preconnect" href="${foreign}"><meta http-equiv="refresh" content="0;url=${foreign}">
    <script>${script}</script><iframe src="${foreign}"></iframe><img src="${foreign}/a"><a href="${foreign}/b" target="_top">away</a>`,
  );
  await workbench.send('slow: 2000');
  await workbench.turns.last().getByText('word2').waitFor();

  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: [join(project, 'page.html')], dragOperationsMask: 1 };
  const dropAt = async (x: number): Promise<void> => {
    await page.mouse.move(0, 0);
    await session.send('Input.dispatchDragEvent', { type: 'dragEnter', x, y: 500, data });
    await workbench.part('localCliWorkspaceComposer-dropOverlay').waitFor();
    for (const type of ['dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', { type, x, y: 500, data });
    await page.getByRole('button', { name: 'Remove page.html' }).click();
  };
  await dropAt(100);

  await workbench.part('localCliMarkdownLink-local', { hasText: 'file' }).dispatchEvent('click');
  await workbench.part('localCliDiffPreview-sourceButton').click();
  const preview = workbench.part('localCliFilePreview-markdown');
  await preview.getByRole('link', { name: 'web' }).dispatchEvent('click');
  await preview.getByRole('link', { name: 'page' }).click();
  await workbench.part('localCliMarkdownLink-local', { hasText: 'page' }).dispatchEvent('click');
  await workbench.part('localCliDiffPreview-sourceButton').click();
  await page.frameLocator('iframe').getByText('away').dispatchEvent('click');
  await dropAt((await page.locator('iframe').boundingBox())!.x + 20);
  await page.getByRole('button', { name: 'Stop current turn' }).click();
  await workbench.turns.last().getByText('Cancelled').waitFor();
});

test('texts made to freeze the page are shown as written', async () => {
  const nodes = Array.from({ length: 4000 }, (_, index) => `n${index}`).join(';');
  const texts = [
    fence('mermaid', `flowchart LR\n${nodes}`),
    `${'<b>'.repeat(5000)}deep${'</b>'.repeat(5000)}`,
    `${'|a'.repeat(300)}\n${'|-'.repeat(300)}\n${'|b\n'.repeat(2900)}`,
    `$$${'a+'.repeat(200_000)}$$`,
  ];
  await hear(texts.join('\n\n'), 'Still here.');
  await desk.workbench.composer.fill('So am I.');
  expect(await desk.page.evaluate(() => document.querySelectorAll('*').length)).toBeLessThan(10_000);
});
