// @vitest-environment happy-dom
import { flushPromises } from '@vue/test-utils';
import { expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { startTestPage } from '#pages/auth/testing.ts';
import { useFolderTrustQuestions } from './folder-trust.ts';
import { useUiFeedbackStore } from './ui-feedback.ts';

test('folders that are asked about at the same moment are all asked about', async () => {
  startTestPage();
  let ask = (_folder: string): unknown => undefined;
  const answer = vi.fn();
  const folderTrust = { asked: (listener: typeof ask) => void (ask = listener), answer };
  vi.stubGlobal('varlune', { ...window.varlune, folderTrust });
  effectScope().run(useFolderTrustQuestions);
  for (const folder of ['/one', '/two', '/one']) ask(folder);
  for (const isTrusted of [true, false]) {
    await flushPromises();
    useUiFeedbackStore().resolveActiveConfirm(isTrusted);
  }
  await flushPromises();
  expect(answer.mock.calls).toEqual([[{ folder: '/one', isTrusted: true }], [{ folder: '/two', isTrusted: false }]]);
});
