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
  /** A question that finds a locked one open counts as refused. */
  const questions = new SerialQueue();

  async function ask(folder: string): Promise<boolean> {
    while (feedback.activeConfirm?.locked) await until(() => !feedback.activeConfirm?.locked);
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
