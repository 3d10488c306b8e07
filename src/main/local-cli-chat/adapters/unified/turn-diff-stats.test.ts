/*
 * Checks the line counts that are read from git diffs, by building small diffs out of a header and
 * body lines and comparing one short text per file. The table covers names that are quoted, hold
 * blanks or differ in spelling, and hunks whose line counts are wrong or missing. A separate test
 * goes to the exact limits of file count and size, where one more file or byte turns the result
 * into undefined.
 */
import { expect, test } from 'vitest';
import { computeTurnDiffStats } from './turn-diff-stats.ts';

/**
 * The optional call lets undefined through, so a refused diff stays distinct from an empty list.
 */
const stats = (diff: string, workingDirectory?: string) =>
  computeTurnDiffStats(diff, workingDirectory)?.map(({ path, added, removed }) => `${path} +${added} -${removed}`);

/**
 * The empty last element ends each piece with a newline, so that pieces can be joined with `+` or
 * `join('')`.
 */
const file = (header: string, ...lines: string[]) => [`diff --git ${header}`, ...lines, ''].join('\n');

// Each row holds the title, the diff, the expected texts and perhaps a working directory; `%s`
// prints only the title.
test.each<[string, string, string[], string?]>([
  [
    'a deleted file that begins with a comment',
    file('a/x.sql b/x.sql', '--- a/x.sql', '+++ /dev/null', '@@ -1,3 +0,0 @@', '--- note', '-select 1', '-;'),
    ['x.sql +0 -3'],
  ],
  [
    'an added line that looks like a header, and a second hunk',
    file(
      'a/x b/x',
      '--- a/x',
      '+++ b/x',
      '@@ -1 +1,2 @@',
      ' a',
      '+++ y',
      '@@ -9 +10 @@ f()',
      '-b',
      '+c',
      '\\ No newline',
    ),
    ['/work/x +2 -1'],
    '/work',
  ],
  [
    'line counts that are wrong or missing',
    file('a/x b/x', '@@ -1 +1 @@', '-a', '+b', '+c', '@@ -1,9 +1,9 @@', '-d', '@@ f()', '+e') +
      file('a/y b/y', '@@', '-f'),
    ['x +3 -2', 'y +0 -1'],
  ],
  ['a new name without changes', file('a/old b/new', 'similarity index 100%'), ['new +0 -0']],
  ['a name that git writes in bytes', file('"a/caf\\303\\251.txt" "b/caf\\303\\251.txt"'), ['café.txt +0 -0']],
  [
    'a name with a blank',
    file('a/a b.txt b/a b.txt', '--- /dev/null', '+++ b/a b.txt\t', '@@ -0,0 +1 @@', '+x'),
    ['a b.txt +1 -0'],
  ],
  ['a name with a blank, without changes', file('a/a b.txt b/a b.txt', 'old mode 100644'), ['a b.txt +0 -0']],
  [
    'a name with blanks at its ends',
    file('a/ x  b/ x ', '--- a/ x \t', '+++ b/ x \t', '@@ -0,0 +1 @@', '+x'),
    [' x  +1 -0'],
  ],
  ['bytes that are no text', file('"a/\\377" "b/\\377"', '--- a/x', '+++ b/x'), ['x +0 -0']],
  ['a folder that is called a', file('a/a/x.txt b/a/x.txt', 'old mode 100644'), ['a/x.txt +0 -0']],
  [
    'one file of Windows in two spellings',
    file('a/src/x.c b/src/x.c', '@@ -0,0 +1 @@', '+x') + file('c:/repo/src/x.c c:/repo/src/x.c', '@@ -1 +0,0 @@', '-x'),
    ['C:/Repo/src/x.c +1 -1'],
    'C:\\Repo',
  ],
])('%s', (_name, diff, expected, workingDirectory) => {
  expect(stats(diff, workingDirectory)).toEqual(expected);
});

test('a diff that is too large is refused as a whole', () => {
  const many = (count: number) => Array.from({ length: count }, (_, index) => file(`a/${index} b/${index}`)).join('');
  expect(stats(many(2048))).toHaveLength(2048);
  expect(stats(many(2049))).toBeUndefined();
  // The padding follows the last newline and stands in no hunk, so it adds bytes but no counts. As
  // everything is ASCII, characters and bytes are the same number here.
  const full = file('a/x b/x').padEnd(1024 * 1024, ' ');
  expect(stats(full)).toHaveLength(1);
  expect(stats(`${full} `)).toBeUndefined();
});
