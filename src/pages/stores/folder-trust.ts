import { onScopeDispose } from 'vue';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { until } from '#pages/kit/until.ts';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { uiConfirm, useUiFeedbackStore } from './ui-feedback.ts';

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
      message: translate('folderTrust.message', { folder }),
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
