import { unlessAborted } from '#app-shared/base/abort.ts';
import { hostLocale, message } from '#app-shared/messages/messages.ts';
import { type DesktopServices, DialogUnavailableError } from '#desktop/services/index.ts';
import { LocalCliOperationError, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { RendererDiagnostic } from '#shared-types/local-cli-chat/internal-codecs.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import { physicalPath } from '../kit/real-path.ts';
import { computeSessionHash, type LocalCliDiagnostics } from './diagnostics/index.ts';
import type { GuardedOperations } from './ipc/guarded-surface.ts';
import { readLocalImage } from './resources/local-image.ts';

export interface HostOperationsOptions {
  readonly desktop: Pick<DesktopServices, 'dialogs' | 'locale'>;
  readonly diagnostics: LocalCliDiagnostics;
}

/** What the host does for the page by itself. */
export const createHostOperations = ({ desktop, diagnostics }: HostOperationsOptions) =>
  ({
    async selectWorkingDirectory({ lease: { signal } }) {
      const title = message(hostLocale(desktop.locale), 'localCliChat.chooseWorkingDirectory');
      const choice = desktop.dialogs.open({ title, select: 'folder' });
      // The end of the sign-in or of the program does not wait for the user.
      const [chosen] = await unlessAborted(signal, choice).catch((error: unknown) => {
        if (signal.aborted) return [];
        if (!(error instanceof DialogUnavailableError)) throw error;
        throw new LocalCliOperationError('process', 'file_dialog_unavailable');
      });
      return succeeded(chosen === undefined ? undefined : { workingDirectory: await physicalPath(chosen) });
    },

    readLocalImage: async ({ path, mimeType }) => succeeded(await readLocalImage(path, mimeType)),

    recordRendererDiagnostic(diagnostic, { windowId }) {
      diagnostics.emit({ ...withoutSessionIds(diagnostic), windowId });
      return succeeded(undefined);
    },
  }) satisfies GuardedOperations<LocalCliChatChannels>;

const withoutSessionIds = ({ nativeSessionId, activeSessionKey, level = 'debug', ...fields }: RendererDiagnostic) => ({
  ...fields,
  level,
  ...(nativeSessionId !== undefined && { sessionHash: computeSessionHash(nativeSessionId) }),
  ...(activeSessionKey !== undefined && { activeSessionHash: computeSessionHash(activeSessionKey) }),
});
