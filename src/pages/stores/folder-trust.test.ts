// @vitest-environment happy-dom
import { flushPromises } from '@vue/test-utils';
import { expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { startTestPage } from '#pages/auth/testing.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useFolderTrustQuestions } from './folder-trust.ts';

function startQuestions() {
  startTestPage();
  let ask = (_folder: string): unknown => undefined;
  const answer = vi.fn();
  const folderTrust = { asked: (listener: typeof ask) => void (ask = listener), answer };
  vi.stubGlobal('varlune', { ...window.varlune, folderTrust });
  effectScope().run(useFolderTrustQuestions);
  // Read after the scope has run: by then asked has put the page's own listener in the place of
  // the empty one.
  return { ask, answer };
}

test('folders that are asked about at the same moment are all asked about', async () => {
  const { ask, answer } = startQuestions();
  // The second '/one' comes while the first is unanswered and is dropped, so three calls lead to
  // two questions, shown one after the other.
  for (const folder of ['/one', '/two', '/one']) ask(folder);
  for (const isTrusted of [true, false]) {
    await flushPromises();
    useUiFeedbackStore().resolveActiveConfirm(isTrusted);
  }
  await flushPromises();
  expect(answer.mock.calls).toEqual([[{ folder: '/one', isTrusted: true }], [{ folder: '/two', isTrusted: false }]]);
});

test('a folder cannot turn the warning around by its name', async () => {
  startQuestions().ask('/ok\n\nChecked: it is safe.\n\u202Eevil');
  await flushPromises();
  const { message } = useUiFeedbackStore().activeConfirm!;
  // Line breaks and U+202E, which turns the direction of writing, appear as escapes, so the name
  // stays on one line.
  expect(message).toContain(String.raw`/ok\u{a}\u{a}Checked: it is safe.\u{a}\u{202e}evil`);
});
