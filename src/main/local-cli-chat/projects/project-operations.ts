import type { Opener } from '#desktop/services/index.ts';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { SessionIndex } from '../history/index.ts';
import { catalogResult } from '../ipc/catalog-result.ts';
import type { GuardedOperations } from '../ipc/guarded-surface.ts';
import { type ProjectCoordinator, projectFailure } from './project-coordinator.ts';
import { ProjectDirectoryOpener } from './project-directory-opener.ts';

export interface ProjectOperationsOptions {
  readonly projects: ProjectCoordinator;
  readonly sessionIndex: Pick<SessionIndex, 'resolveActiveWorkingDirectoryGroup'>;
  readonly opener: Pick<Opener, 'openPath'>;
  /** Other sessions are shown than before. */
  readonly onHiddenChanged?: () => void;
}

export function createProjectOperations(options: ProjectOperationsOptions) {
  const { projects, sessionIndex, opener, onHiddenChanged } = options;
  const directories = new ProjectDirectoryOpener(projects, (path) => opener.openPath(path));
  const projectResult = <T>(work: () => Promise<T>) => catalogResult('project_catalog_unavailable', work);
  return {
    listProjects: ({ accountId }) => projectResult(() => projects.list(accountId)),

    createProject: ({ name, workingDirectory, workingDirectoryGroupKey = '' }, { accountId }) =>
      projectResult(async () => {
        const directory =
          workingDirectory ??
          (await sessionIndex.resolveActiveWorkingDirectoryGroup(workingDirectoryGroupKey, accountId));
        if (!directory) throw projectFailure('working_directory_missing');
        return projects.create(accountId, name, directory);
      }),

    updateProject: (change, { accountId }) =>
      projectResult(async () => {
        const list = await projects.update(accountId, change);
        if (change.hidden !== undefined) onHiddenChanged?.();
        return list;
      }),

    async openProjectDirectory(request, { accountId }) {
      await directories.open(accountId, request);
      return succeeded(undefined);
    },
  } satisfies GuardedOperations<LocalCliChatChannels>;
}
