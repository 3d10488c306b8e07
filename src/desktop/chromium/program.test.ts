import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { BrowserMissingError, browserEnvironment, findBrowser } from './program.ts';

test('the browser is the chosen one, else the first known one, else a line that says what to install', () => {
  const folder = mkdtempSync(join(tmpdir(), 'find-browser-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [first, second] = [join(folder, 'first'), join(folder, 'second')];
  mkdirSync(join(first, 'chromium'), { recursive: true }); // a folder, no program
  mkdirSync(second);
  for (const name of ['google-chrome', 'chromium', 'mine']) {
    writeFileSync(join(second, name), '');
    chmodSync(join(second, name), 0o755);
  }
  const snaps = join(folder, 'snap/bin');
  mkdirSync(snaps, { recursive: true });
  writeFileSync(join(snaps, 'chromium'), '', { mode: 0o755 });
  const PATH = `${first}:${snaps}:${second}`;

  expect(findBrowser({ PATH })).toBe(join(second, 'chromium'));
  expect(findBrowser({ PATH, VARLUNE_CHROMIUM: join(second, 'mine') })).toBe(join(second, 'mine'));
  expect(() => findBrowser({ PATH, VARLUNE_CHROMIUM: '/nowhere' })).toThrow(BrowserMissingError);
  expect(() => findBrowser({ PATH: first })).toThrow(/apt install chromium/);
  expect(findBrowser({ PATH: snaps })).toBe(join(snaps, 'chromium'));

  const windows = { 'ProgramFiles(x86)': first };
  expect(() => findBrowser(windows, 'win32')).toThrow(/install Chromium, Chrome or Edge/);
  for (const [platform, environment, path] of [
    ['win32', windows, 'Microsoft/Edge/Application/msedge.exe'],
    ['darwin', { HOME: first }, 'Applications/Chromium.app/Contents/MacOS/Chromium'],
  ] as const) {
    mkdirSync(join(first, path, '..'), { recursive: true });
    writeFileSync(join(first, path), '', { mode: 0o755 });
    expect(findBrowser(environment, platform)).toBe(join(first, path));
  }
});

test.each([
  [{}, 'C.UTF-8'],
  [{ LANG: 'en_US.UTF-8', LC_ALL: 'C' }, 'C.UTF-8'],
  [{ LANG: 'C.UTF-8' }, undefined],
  // Named, but not installed.
  [{ LANG: 'xx_XX.UTF-8' }, 'C.UTF-8'],
])('with %s the browser gets the locale %s', (environment, expected) => {
  const { PATH } = process.env;
  expect(browserEnvironment({ PATH, ...environment }, 'linux').LC_ALL).toBe(expected);
});
