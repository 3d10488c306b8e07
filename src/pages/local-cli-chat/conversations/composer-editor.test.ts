/*
 * Checks how an unsent message changes when files are added, a command is picked, text is edited
 * or unsent content comes back. The cases call the editor functions directly on plain editor
 * values and compare what is returned, so no component or host is involved. Results of one step
 * are often fed into the next, which shows that errors and picked commands survive or vanish at
 * the right moment.
 */
import { describe, expect, test } from 'vitest';
import type { ComposerCommand } from '#shared-types/local-cli-chat/codecs.ts';
import { emptyComposerEditor, type ComposerEditor } from '../records.ts';
import {
  applyEditorText,
  attachmentKindOf,
  markComposerCommandStale,
  restoreComposerContent,
  withCommand,
  withFiles,
} from './composer-editor.ts';
import { ableAgent } from '#shared-types/local-cli-chat/testing.ts';

const review: ComposerCommand = { commandId: '1', label: '/review', invocation: '/review', source: 'claude_command' };
const editor = (changes: Partial<ComposerEditor>): ComposerEditor => ({ ...emptyComposerEditor, ...changes });

test.for([
  ['photo.PNG', 'image'],
  ['a.webp', 'image'],
  ['notes', 'regular_file'],
  ['image.jpg.txt', 'regular_file'],
  ['scan.tiff', 'regular_file'],
])('%s is taken for %s', ([name, kind]) => {
  expect(attachmentKindOf({ name: name! })).toBe(kind);
});

test('a refused file is named and keeps nothing else out', () => {
  const files = [new File([], 'a.png'), new File([], 'b.txt')];
  // The image is refused and the text file is kept. Adding only the text file afterwards drops the
  // error, since each call judges just the files it is given. With unknown capabilities both are
  // refused.
  const changed = withFiles(emptyComposerEditor, files, { ...ableAgent, imageInput: false });
  expect(changed).toMatchObject({ errorCode: 'image_input_unsupported', pendingFiles: [{ file: files[1] }] });
  expect(withFiles(changed, [files[1]!], ableAgent)).not.toHaveProperty('errorCode');
  expect(withFiles(emptyComposerEditor, files, undefined).pendingFiles).toEqual([]);
});

describe('a command', () => {
  test.for([
    ['/rev', '/review '],
    ['look at this /rev', '/review look at this '],
    ['list files in src/', '/review list files in src/'],
    ['/other and this /re', '/review and this '],
  ])('takes the place of what was typed for it: %s', ([text, expected]) => {
    // For the last row, '/other ' is cut off first, then the trailing '/re', which leaves 'and
    // this ' behind the new invocation.
    const other = { ...review, invocation: '/other' };
    const former = text!.startsWith('/other') ? { composerCommand: other } : {};
    expect(withCommand(editor({ text: text!, ...former }), review).text).toBe(expected);
  });

  test('stays picked while the text begins with it, and stale in the same way', () => {
    const picked = withCommand(emptyComposerEditor, review);
    expect(applyEditorText(picked, '/review more').composerCommand).toBe(review);
    // '/reviewer' begins with the same letters but has no space after '/review', so the command is
    // dropped.
    expect(applyEditorText(picked, '/reviewer')).not.toHaveProperty('composerCommand');
    const stale = { ...markComposerCommandStale(picked), errorCode: 'composer_command_expired' };
    expect(applyEditorText(stale, '/review x')).toMatchObject({
      staleComposerCommandInvocation: '/review',
      errorCode: 'composer_command_expired',
    });
    // Once the stale invocation is gone from the text, its error goes with it.
    expect(applyEditorText(stale, 'x')).toEqual(editor({ text: 'x' }));
  });
});

test('content that comes back stands before newer text, with the reason', () => {
  const unsent = editor({ text: 'a', errorCode: 'session_busy' });
  expect(restoreComposerContent(unsent, emptyComposerEditor)).toEqual(unsent);
  expect(restoreComposerContent(unsent, editor({ text: 'b' }))).toMatchObject({
    text: 'a\n\nb',
    errorCode: 'session_busy',
  });
});
