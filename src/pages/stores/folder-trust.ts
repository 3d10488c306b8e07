import { onScopeDispose } from 'vue';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { uiConfirm } from './ui-feedback.ts';

/** Asks before an agent runs what a folder brings along. */
export function useFolderTrustQuestions(): void {
  const bridge = pageBridge().varlune?.folderTrust;
  const asked = new Set<string>();
  const stop = bridge?.asked(async (folder) => {
    if (asked.has(folder)) return;
    asked.add(folder);
    const isTrusted = await uiConfirm({
      title: translate('folderTrust.title'),
      message: translate('folderTrust.message', { folder }),
      confirmText: translate('folderTrust.trust'),
      cancelText: translate('folderTrust.continueWithout'),
      closable: false,
      locked: true,
    });
    asked.delete(folder);
    bridge.answer({ folder, isTrusted });
  });
  onScopeDispose(() => stop?.());
}
