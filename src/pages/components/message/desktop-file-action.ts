import { unlessAborted } from '#app-shared/base/abort.ts';
import type {
  AttachmentActionContext,
  AttachmentLocalAction,
  DesktopFileActionResult,
} from '#shared-types/desktop-results.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';

const cancelled = { status: 'cancelled' } as const;

/** Opens a file of a message on this computer, which fetches it first when it has no copy. */
export function useDesktopFileAction() {
  const auth = useAuthStore();

  async function execute(
    context: AttachmentActionContext,
    action: AttachmentLocalAction,
    signal: AbortSignal,
  ): Promise<DesktopFileActionResult> {
    const desktop = getPlatformAdapter();
    const operation = { operationId: crypto.randomUUID(), context, action };
    const found = await desktop.executeLocalFileAction({ ...operation, phase: 'resolve' }, signal);
    if (found.status !== 'needs_download') return found;

    const token = await unlessAborted(signal, auth.getValidAccessToken()).catch(() => undefined);
    if (signal.aborted || !token?.success) {
      await desktop.cancelDesktopFileOperation(operation.operationId);
      return signal.aborted ? cancelled : { status: 'silent_failure' };
    }
    const download = { phase: 'download', requestId: found.requestId, accessToken: token.token } as const;
    return desktop.executeLocalFileAction({ ...operation, ...download }, signal);
  }

  return { execute };
}
