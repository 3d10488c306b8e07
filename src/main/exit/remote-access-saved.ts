import { hostLocale, message } from '#app-shared/messages/messages.ts';
import type { DesktopServices } from '#desktop/services/index.ts';
import type { ExitPreparation } from '../desktop.ts';

/** What the user has decided about remote access has to be on the disk before anything ends. */
export const remoteAccessSaved = (
  manager: { prepareExit(): Promise<unknown>; recoverAfterExitFailure(): void },
  { dialogs, locale }: Pick<DesktopServices, 'dialogs' | 'locale'>,
): ExitPreparation => ({
  async prepare() {
    try {
      await manager.prepareExit();
    } catch {
      console.warn('[RemoteAccess] storage_unavailable');
      const language = hostLocale(locale);
      await dialogs.showError({
        title: message(language, 'remoteAccess.exitFailureTitle'),
        message: message(language, 'remoteAccess.exitFailureMessage'),
      });
      throw new Error('remote_access_save_failed');
    }
  },
  takeBack: () => manager.recoverAfterExitFailure(),
});
