/* oxlint-disable no-restricted-imports -- the page is served as the program serves its own */
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { PageServer } from '#main/page-server.ts';

/** Builds the page beside this file and shows it in a browser, with the program's own content policy. */
export async function withMarkdownPage(use: (page: Page) => Promise<void>): Promise<void> {
  await using cleanup = new AsyncDisposableStack();
  const folder = await mkdtemp(join(tmpdir(), 'markdown-page-'));
  cleanup.defer(() => rm(folder, { recursive: true, force: true }));
  await build({
    configFile: false,
    logLevel: 'error',
    root: fileURLToPath(new URL('.', import.meta.url)),
    plugins: [vue()],
    build: { outDir: folder, emptyOutDir: true, target: 'es2024', chunkSizeWarningLimit: 4096 },
  });

  const pages = new PageServer({ folder, serviceOrigin: 'http://127.0.0.1' });
  const server = createServer(async ({ url = '/' }, response) => {
    const answer = await pages.serve({
      url: new URL(url, 'http://127.0.0.1'),
      method: 'GET',
      headers: {},
      body: new Uint8Array(),
    });
    response.writeHead(answer.status, answer.headers).end(answer.body);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  cleanup.defer(() => void server.close());

  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
  cleanup.defer(() => browser.close());
  const page = await browser.newPage({ viewport: { width: 900, height: 1400 } });
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await page.waitForSelector('.local-cli-markdown-content h1');
  await use(page);
}
