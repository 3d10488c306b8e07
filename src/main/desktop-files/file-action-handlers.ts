/*
 * Passes the pages' file requests to one FileActions object, together with the page that the
 * sender stands for. The page is taken from the sender and not from the request, so a request
 * cannot name another page's operations.
 */
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { DesktopHandlers } from '../desktop-channels.ts';
import type { FileActions } from './file-actions.ts';

type FileActionOperation =
  'executeLocalFileAction' | 'openWorkspace' | 'cancelDesktopFileOperation' | 'cancelDesktopFileOperationsForLogout';

/** Whatever a page begins belongs to that document of the window. */
export const createFileActionHandlers = (
  actions: FileActions,
): Pick<DesktopHandlers<DesktopChannels>, FileActionOperation> => ({
  executeLocalFileAction: (request, { page }) => actions.execute(request, page),
  openWorkspace: (request, { page }) => actions.openWorkspace(request, page),
  cancelDesktopFileOperation: ({ targetOperationId }, { page }) => actions.operations.cancel(targetOperationId, page),
  // Answers once refuse has settled; a rejection there reaches the page in place of 'completed'.
  async cancelDesktopFileOperationsForLogout(_reason, { page }) {
    await actions.operations.refuse(page);
    return { status: 'completed' };
  },
});
