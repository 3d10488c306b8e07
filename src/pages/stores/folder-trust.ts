import { onScopeDispose } from 'vue';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { visibleText } from '#app-shared/base/visible-text.ts';
import { uiConfirm, useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { until } from '#pages/kit/until.ts';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';

/** On one line: a name with lines of its own could speak for the folder. */
const visibleName = (folder: string): string => visibleText(folder).replaceAll('\n', String.raw`\u{a}`);

/** Asks before an agent runs what a folder brings along. */
export function useFolderTrustQuestions(): void {
  const bridge = pageBridge().varlune?.folderTrust;
  const feedback = useUiFeedbackStore();
  const asked = new Set<string>();
  /** None takes the place of what the user is just answering. */
  const questions = new SerialQueue();

  async function ask(folder: string): Promise<boolean> {
    while (feedback.activeConfirm) await until(() => !feedback.activeConfirm);
    return uiConfirm({
      title: translate('folderTrust.title'),
      message: translate('folderTrust.message', { folder: visibleName(folder) }),
      confirmText: translate('folderTrust.trust'),
      cancelText: translate('folderTrust.continueWithout'),
      closable: false,
      locked: true,
    });
  }

  const stop = bridge?.asked(async (folder) => {
    if (asked.has(folder)) return;
    asked.add(folder);
    const isTrusted = await questions.run(() => ask(folder));
    asked.delete(folder);
    bridge.answer({ folder, isTrusted });
  });
  onScopeDispose(() => stop?.());
}
