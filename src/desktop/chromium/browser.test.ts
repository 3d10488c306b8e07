import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Browser } from './browser.ts';
import { findBrowser } from './program.ts';

test('it waits for the browser of the last run, which is still ending', async () => {
  const profileDirectory = mkdtempSync(join(tmpdir(), 'browser-'));
  const options = {
    origin: 'https://app.invalid',
    program: findBrowser(process.env)!,
    environment: process.env,
    profileDirectory,
    appId: 'workbench-test',
    headless: true,
  };
  const last = await Browser.start(options);
  const next = Browser.start(options);
  setTimeout(() => void last.end(), 1500);
  const browser = await next;
  onTestFinished(async () => {
    await browser.end();
    rmSync(profileDirectory, { recursive: true, force: true });
  });
  expect([last.isGone, browser.isGone]).toEqual([true, false]);
});
