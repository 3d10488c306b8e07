import { errorResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { SessionIndex } from '../history/index.ts';
import type { GuardedOperations } from '../ipc/guarded-surface.ts';
import { ResourceActions, type ResourceActionsOptions } from './resource-actions.ts';
import { WorkingDirectoryGitInspector } from './working-directory-git-inspector.ts';
import type { WorkingDirectoryTree } from './working-directory-tree.ts';

interface ResourceOperationsOptions extends ResourceActionsOptions {
  readonly tree: Pick<WorkingDirectoryTree, 'listEntries' | 'getDiff'>;
  readonly sessionIndex: Pick<SessionIndex, 'findSession'>;
}

/** What the page asks about the files of this computer. */
export function createResourceOperations(options: ResourceOperationsOptions) {
  const { tree, sessionIndex } = options;
  const actions = new ResourceActions(options);
  const gitInspector = new WorkingDirectoryGitInspector();
  return {
    listWorkingDirectoryEntries: (input, { windowId }) => tree.listEntries(input, windowId),
    getWorkingDirectoryDiff: (input, { windowId }) => tree.getDiff(input, windowId),

    async getSessionGitSummary({ session }, { accountId }) {
      const entry = await sessionIndex.findSession(session.vendorType, session.nativeSessionId, accountId);
      if (!entry?.workingDirectory) return errorResult('native_session_missing');
      const { workingDirectory, historicalBranch: historicalBranchFallback } = entry;
      return succeeded(await gitInspector.inspect({ workingDirectory, historicalBranchFallback }));
    },

    getLocalTextPreview: ({ session, resourceId }, { windowId }) =>
      actions.getLocalTextPreview(windowId, session, resourceId),
    saveLocalTextFile: (input, { windowId, lease }) => actions.saveLocalTextFile(windowId, input, lease),
    openLocalResource: ({ resourceId, ...choice }, { windowId }) =>
      actions.openLocalResource(windowId, resourceId, choice),
    listLocalResourceApplications: ({ resourceId }, { windowId }) =>
      actions.listLocalResourceApplications(windowId, resourceId),
    revealLocalResource: ({ resourceId }, { windowId }) => actions.revealLocalResource(windowId, resourceId),
  } satisfies GuardedOperations<LocalCliChatChannels>;
}
