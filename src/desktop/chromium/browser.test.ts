import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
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

test('a browser that may not write its folder is not taken for one of the last run', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const program = join(folder, 'confined');
  const complaint =
    '[1:1:ERROR:process_singleton_posix.cc:349] Failed to create /x/SingletonLock: Permission denied (13)';
  writeFileSync(program, `#!/bin/sh\necho '${complaint}' >&2\nexit 21\n`, { mode: 0o755 });
  const options = { origin: 'https://app.invalid', program, environment: process.env, profileDirectory: folder };
  await expect(Browser.start({ ...options, appId: 'workbench-test', headless: true })).rejects.toThrow(/Permission/);
});
