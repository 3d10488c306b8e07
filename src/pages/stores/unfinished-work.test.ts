// @vitest-environment happy-dom
import { effectScope } from 'vue';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { uiConfirm, useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useFileDrafts } from './file-drafts.ts';
import { useQuitQuestion } from './unfinished-work.ts';

test('behind a question that has to be answered first, that before a quit waits and can be passed over', async () => {
  startTestPage();
  let askToQuit = async (): Promise<void> => {};
  const desktopApi = {
    onQuitAsked: (ask: typeof askToQuit) => void (askToQuit = ask),
    noteUnfinishedWork: vi.fn(),
    quitApp: vi.fn(async () => {}),
  };
  vi.stubGlobal('desktopApi', desktopApi);
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  scope.run(useQuitQuestion);
  useFileDrafts().write('/project/notes.md', { text: 'New', base: 'Old' });
  const feedback = useUiFeedbackStore();

  void uiConfirm({ title: 'First', message: '', locked: true });
  const asked = askToQuit();
  await expect.poll(() => desktopApi.noteUnfinishedWork.mock.calls).toEqual([[true]]);
  expect(feedback.activeConfirm?.title).toBe('First');
  feedback.cancelActiveConfirm();
  await expect.poll(() => feedback.activeConfirm?.message).toContain('notes.md');
  await feedback.confirm();
  await asked;
  expect(desktopApi.quitApp).toHaveBeenCalledOnce();
});
