import { expect, test } from 'vitest';
import { PathRedaction, pathStartOffset } from './local-paths.ts';

test.each([
  // Known paths, also those that nothing gives away as one
  ['/work/my app', 'Look into /work/my app/src/x.ts, or /work/my app itself', 'Look into x.ts, or my app itself'],
  ['/work/app', '/work/app-old/x/plan.txt and /work/app.', 'plan.txt and app.'],
  ['/work/app/', 'It lies in /work/app/secret/plan.txt', 'It lies in plan.txt'],
  ['/app', 'https://a.b/app/c, but /app/c.txt', 'https://a.b/app/c, but c.txt'],
  ['/', 'https://a.b/c and /Users/ann/plan.txt', 'https://a.b/c and plan.txt'],
  ['C:\\', 'C:\\Users\\ann\\plan.txt', 'plan.txt'],
  // Any path
  ['', 'see D:\\work\\a.txt now', 'see a.txt now'],
  ['', 'see file:///D:/work/a.txt and \\\\server\\share\\b.txt', 'see a.txt and b.txt'],
  ['', 'at file:///home/ann/app/x.js:3:1 (/home/ann/y.js:4:2)', 'at x.js:3:1 (y.js:4:2)'],
  ['', 'cat "/home/ann/x" >/home/ann/log', 'cat "x" >log'],
  ['', '["/home/ann/x","/etc/passwd"] [/home/ann/z]', '["x","passwd"] [z]'],
  ['', 'run /usr/local/bin/node', 'run node'],
  // No paths
  ['', 'https://a.b/c/d?e=f, and/or, 1/2/3, /help, /tmp', 'https://a.b/c/d?e=f, and/or, 1/2/3, /help, /tmp'],
])('knowing "%s", "%s" reads "%s"', (workingDirectory, text, shown) => {
  expect(PathRedaction.general.knowing({ deep: [{ workingDirectory }] }).text(text)).toBe(shown);
});

test.each([
  ['Saved to /Users/ann/se', 9],
  ['Saved to /Users/ann/secret.md now', undefined],
  ['It is a', 6],
  ['It is as', undefined],
  ['open fil', 5],
  ['open file:///home/a', 5],
  ['a \\', 2],
  ['a/b and https://a.b/c/', undefined],
  ['/', 0],
])('"%s" may end within a path from %s on', (text, offset) => expect(pathStartOffset(text)).toBe(offset));

test('long texts take no long time', () => {
  const texts = ['/a'.repeat(500_000), `${'a'.repeat(1_000_000)} b`, ':/a)'.repeat(250_000), '\\'.repeat(300_000)];
  const redaction = PathRedaction.general.knowing({ path: '/work/my app', localPath: '/home/ann' });
  const startedAt = performance.now();
  for (const text of texts) {
    redaction.text(text);
    pathStartOffset(text);
  }
  expect(performance.now() - startedAt).toBeLessThan(5000);
});
