/*
 * Checks the diff text made from each agent's tool input: whole-string comparisons fix the
 * headers, marks and line breaks.
 */
import { expect, test } from 'vitest';
import { claudeProposedDiff, codexProposedDiff } from './proposed-changes.ts';

// A missing new_string counts as a deletion, so "-- c" becomes "--- c" behind its mark. Without
// any text there is no diff, hence undefined.
test.each([
  [
    'an edit',
    { file_path: '/work/a.ts', old_string: 'one\ntwo\nthree', new_string: 'one\n2\nthree' },
    '@@ a.ts\n one\n-two\n+2\n three',
  ],
  ['a new text', { file_path: '/work/a.ts', content: 'one\ntwo\n' }, '@@ a.ts\n+one\n+two'],
  [
    'several edits',
    { file_path: 'a.ts', edits: [{ old_string: 'a', new_string: 'b' }, { old_string: '-- c' }] },
    '@@ a.ts\n-a\n+b\n@@ a.ts\n--- c',
  ],
  ['nothing', { file_path: 'a.ts' }, undefined],
])('Claude Code asks for %s', (_, input, diff) => expect(claudeProposedDiff(input)).toBe(diff));

// Added and deleted files carry their whole text, while the update's patch passes unchanged below
// its name.
test('Codex asks for several files at once', () => {
  const changes = [
    { path: '/work/new.txt', kind: { type: 'add' }, diff: 'Hello\n' },
    { path: '/work/old.txt', kind: { type: 'update' }, diff: '@@ -1 +1 @@\n-a\n+b' },
    { path: '/work/gone.txt', kind: { type: 'delete' }, diff: 'Bye\n' },
  ];
  const diff = '@@ new.txt\n+Hello\n@@ old.txt\n@@ -1 +1 @@\n-a\n+b\n@@ gone.txt\n-Bye';
  expect(codexProposedDiff({ changes })).toBe(diff);
});
