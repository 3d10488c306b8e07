/*
 * Checks the workbench's plain rules by calling them with values and comparing what comes back,
 * with no component mounted. Tables cover paths, file names and presses on entries; single tests
 * cover diffs and zooming.
 */
import { expect, test } from 'vitest';
import { diffLinesOf } from '#app-shared/base/diff-lines.ts';
import type { DirectoryEntry, GitFileStatus, ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { extensionOf, fileKindOf, previewLanguageFor } from './file-kinds.ts';
import { fittedView, zoomAt } from './image-zoom.ts';
import { pathReferenceSegments } from './path-reference.ts';
import { openRequestOf } from './workbench-requests.ts';

// The suffix `:12` is cut only when a line came with the reference, so `notes:12` without one
// stays a name. An empty list means the working directory itself, undefined a place outside it.
test.each([
  ['src/app.ts:12:3', 12, '/work', ['src', 'app.ts']],
  ['src/app.ts', undefined, '', ['src', 'app.ts']],
  ['<file:///C:/Proj/Src/App.ts#L5>', 5, 'c:\\proj', ['Src', 'App.ts']],
  ['/work/a%20b/./c/../d.md', undefined, '/work/', ['a b', 'd.md']],
  ['docs/100%.md', undefined, '/work', ['docs', '100%.md']],
  ['/etc/hosts', undefined, '/', ['etc', 'hosts']],
  ['notes:12', undefined, '/work', ['notes:12']],
  ['/work', undefined, '/work', []],
  ['/workshop/a', undefined, '/work', undefined],
  ['../x', undefined, '/work', undefined],
  ['/work/a', undefined, '', undefined],
])('%s (line %s) lies below %j at %j', (sourceText, line, workingDirectory, names) => {
  expect(pathReferenceSegments({ sourceText, line }, workingDirectory)).toEqual(names);
});

// `constructor` is a key that plain objects inherit, so a lookup that accepts inherited keys would
// fail here.
test.each([
  ['Budget.XLSX', 'office', '.xlsx', undefined],
  ['csv', 'office', '', undefined],
  ['README.MD', 'markdown', '.md', 'markdown'],
  ['app.min.js', 'code', '.js', 'javascript'],
  ['page.tsx', 'code', '.tsx', 'typescript'],
  ['deploy.zsh', 'other', '.zsh', 'shell'],
  ['.bashrc', 'other', '.bashrc', undefined],
  ['constructor', 'other', '', undefined],
])('the name %s tells %s, %j and the language %s', (name, ...told) => {
  expect([fileKindOf(name), extensionOf(name), previewLanguageFor(name)]).toEqual(told);
});

test.each<
  [
    DirectoryEntry['kind'],
    ResourceDescriptor['preview'] | undefined,
    GitFileStatus['status'] | undefined,
    string,
    number?,
  ]
>([
  ['file', 'text', undefined, 'preview'],
  ['file', 'text', 'modified', 'diff'],
  ['file', 'text', 'untracked', 'diff'],
  ['file', 'image', 'modified', 'preview with diff'],
  ['file', undefined, 'deleted', 'diff'],
  ['directory', 'none', 'modified', 'nothing'],
  ['symlink', undefined, undefined, 'nothing'],
  ['file', 'text', 'modified', 'preview with diff', 120],
  ['file', undefined, 'deleted', 'diff', 120],
])('a press on a %s (%s, %s) shows %s, with a line %s', (kind, preview, status, shown, line) => {
  const entry = {
    kind,
    resource: preview && { preview, availability: 'available' },
    git: status && { status, diffAvailable: kind === 'file' },
  } as DirectoryEntry;
  // A missing line is left out altogether, as a caller without one would do.
  const request = openRequestOf(entry, { ...(line && { line }) });
  const withDiff = request && 'preview' in request && request.preview.diffRequest ? ' with diff' : '';
  expect(request ? Object.keys(request)[0] + withDiff : 'nothing').toBe(shown);
});

test('a line that begins like the head of a diff is a change all the same', () => {
  const lines = [
    'diff --git a/x b/x',
    'index 1..2',
    '--- a/x',
    '+++ b/x',
    '@@ -7 +9 @@ go()',
    '--- x',
    '+++i',
    ' same',
  ];
  expect(
    diffLinesOf([...lines, 'diff --git a/x b/x', '--- a/x'].join('\n'))
      .map(({ kind, number }) => `${kind}${number ?? ''}`)
      .join(' '),
  ).toBe('head head head head place removed7 added9 plain10 head head');
  expect(diffLinesOf('diff --cc x\n@@@ -8,3 -9,3 +20,7 @@@\n++<<<<<<< HEAD')[2]).toMatchObject({ number: 20 });
  const before = process.cpuUsage();
  // A long run of digits must not make the parser's time explode; the limit is five seconds of
  // processor time, in microseconds.
  diffLinesOf(`@@ -${'0'.repeat(200_000)}`);
  expect(process.cpuUsage(before).user).toBeLessThan(5_000_000);
});

test('a picture grows around the pointer, within limits, and falls back into place', () => {
  const pointer = { x: 100, y: -40 };
  const close = zoomAt(fittedView, 2, pointer);
  expect(close).toEqual({ scale: 2, x: -100, y: 40 });
  // 99 is cut to 5, so the picture grows by 5 / 2 = 2.5: x is 100 - 200 * 2.5 = -400, y is -40 +
  // 80 * 2.5 = 160.
  expect(zoomAt(close, 99, pointer)).toEqual({ scale: 5, x: -400, y: 160 });
  expect(zoomAt(close, 0, pointer).scale).toBe(0.1);
  expect(zoomAt(close, 1.0005, { x: 7, y: 7 })).toEqual(fittedView);
});
