/** What ends with the program or the sign-in, by the names under which the user knows it. */
import { computed, onScopeDispose, watch, type ComputedRef } from 'vue';
import { boundedWait } from '#app-shared/base/clock.ts';
import { cutGraphemes } from '#app-shared/base/text.ts';
import { uiConfirm, useUiFeedbackStore, type ConfirmOptions } from '#pages/kit/ui-feedback.ts';
import { until } from '#pages/kit/until.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { useFileDrafts } from './file-drafts.ts';
import { useKeptTextStore } from './kept-text.ts';

const LONGEST_NAME = 40;
const LONGEST_READING_MS = 2_000;
const READING_PAUSE_MS = 5_000;

/** On other pages nobody hears how the chats go on. */
const readChats = (): Promise<void> =>
  boundedWait(useLocalCliChatStore().reconcileSnapshot(), LONGEST_READING_MS).catch(() => {});

function unfinishedWork(): string[] {
  const files = useFileDrafts().unsaved.map((path) => path.split(/[\\/]/).at(-1)!);
  return [line('runningTurns', useLocalCliChatStore().runningTitles), line('unsavedFiles', files)].filter(Boolean);
}

/** Files stand above, and an answer to an agent ends with its turn. What has no text is named by its attachments. */
function unsentTexts(): string {
  const { texts: written, files } = useKeptTextStore();
  const attached = [...files].map(
    ([address, kept]) => [address, kept.map(({ file }) => file.name).join(', ')] as const,
  );
  const texts = [...new Map([...attached, ...written])].filter(
    ([address]) => !/^(?:file|answer|chat-folder|chat-credits|chat-sent|message-details|message-files):/.test(address),
  );
  return line(
    'unsentTexts',
    texts.map(([, text]) => text),
  );
}

function line(key: string, names: readonly string[]): string {
  const shown = names.map((name) => `“${cutGraphemes(name.replace(/\s+/g, ' ').trim(), LONGEST_NAME)}”`);
  return shown.length > 0 ? translate(`unfinishedWork.${key}`, { names: shown.join(', ') }) : '';
}

/** Does what the question is about; first it names what that would cut off, as long as there is something. */
async function confirmLoss(currentMessage: () => string, question: ConfirmOptions): Promise<boolean> {
  await readChats();
  const message = currentMessage();
  if (message === '') {
    await question.onConfirm?.();
    return true;
  }
  const readings = setInterval(readChats, READING_PAUSE_MS);
  return uiConfirm({ ...question, message, currentMessage }).finally(() => clearInterval(readings));
}

/** A line for each kind of what it would end or remove. */
export const confirmLossBySignOut = (question: ConfirmOptions): Promise<boolean> =>
  confirmLoss(() => [...unfinishedWork(), unsentTexts()].filter(Boolean).join('\n'), question);

export const isEndAgreed = (question: ConfirmOptions): Promise<boolean> =>
  confirmLoss(() => unfinishedWork().join('\n'), question);

/** The same for a question that stays: whoever sees it can wait until nothing is left. */
export function useUnfinishedWork(): ComputedRef<string[]> {
  void readChats();
  const readings = setInterval(readChats, READING_PAUSE_MS);
  onScopeDispose(() => clearInterval(readings));
  return computed(unfinishedWork);
}

/** Asks before the program quits in the middle of something. It knows by itself which chats are running. */
export function useQuitQuestion(): void {
  const { desktopApi } = pageBridge();
  const hasUnsavedFiles = (): boolean => useFileDrafts().unsaved.length > 0;
  watch(hasUnsavedFiles, (isThere) => desktopApi?.noteUnfinishedWork(isThere));
  const feedback = useUiFeedbackStore();
  const stop = desktopApi?.onQuitAsked(async () => {
    // A question that has to be answered first stays in front. Whoever quits again meanwhile means it.
    await until(() => !feedback.activeConfirm?.locked);
    const question = { title: translate('unfinishedWork.quitTitle'), confirmText: translate('unfinishedWork.quit') };
    if (await isEndAgreed(question)) await desktopApi.quitApp().catch(() => {});
    // The program goes on, and the next time it asks again.
    desktopApi.noteUnfinishedWork(hasUnsavedFiles());
  });
  onScopeDispose(() => stop?.());
}
