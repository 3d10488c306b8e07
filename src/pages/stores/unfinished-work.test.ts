// @vitest-environment happy-dom
import { effectScope } from 'vue';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { uiConfirm, useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { useFileDrafts } from './file-drafts.ts';
import { confirmLossBySignOut, useQuitQuestion } from './unfinished-work.ts';

test('behind a question that has to be answered first, that before a quit waits and can be passed over', async () => {
  startTestPage();
  // Registering replaces this with the store's own handler, so the test can ask to quit as the
  // host would.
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

  // It is locked, so the quit question must wait behind it.
  void uiConfirm({ title: 'First', message: '', locked: true });
  const asked = askToQuit();
  // The draft alone causes this call. The quit handler reports again only after its question is
  // settled, so exactly one call is expected here.
  await expect.poll(() => desktopApi.noteUnfinishedWork.mock.calls).toEqual([[true]]);
  expect(feedback.activeConfirm?.title).toBe('First');
  // Once the locked question is gone the waiting handler goes on, and its own question names the
  // unsaved file.
  feedback.cancelActiveConfirm();
  await expect.poll(() => feedback.activeConfirm?.message).toContain('notes.md');
  await feedback.confirm();
  await asked;
  expect(desktopApi.quitApp).toHaveBeenCalledOnce();
});

test('the question before a sign-out goes on asking how the chats are, for not every page hears it', async () => {
  startTestPage();
  // The timers are faked before the question is asked, so that its repeated reading runs on the
  // fake clock.
  vi.useFakeTimers();
  const readChats = vi.spyOn(useLocalCliChatStore(), 'reconcileSnapshot').mockResolvedValue();
  useFileDrafts().write('/project/notes.md', { text: 'New', base: 'Old' });
  const asked = confirmLossBySignOut({ title: 'Sign out?' });
  await vi.advanceTimersByTimeAsync(10_000);
  // One reading comes before the question opens, and two follow at 5 and 10 seconds.
  expect(readChats).toHaveBeenCalledTimes(3);
  useUiFeedbackStore().cancelActiveConfirm();
  expect(await asked).toBe(false);
  // Cancelling stops the repetition: another 10 seconds leave the count at three.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(readChats).toHaveBeenCalledTimes(3);
});
