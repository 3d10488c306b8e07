/** The projects by which sessions are grouped. */
import type { Chat } from '../contract/chat.ts';
import type { SessionIndex } from '../history/index.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import { ProjectCoordinator } from './project-coordinator.ts';
import { createProjectOperations } from './project-operations.ts';
import { createProjectStore, type ProjectStore } from './project-store.ts';

export type { StoredProject } from './project-store.ts';
export { ProjectCoordinator, type ProjectStore };

export interface Projects {
  readonly store: ProjectStore;
  readonly coordinator: ProjectCoordinator;
}

export function startProjects({ desktop, serve, publishIndex }: Chat, sessionIndex: SessionIndex): Projects {
  const store = createProjectStore(desktop.folders.userData);
  const coordinator = new ProjectCoordinator({ store, sessionIndex });
  const publishAnew = (): void => void sessionIndex.currentRevision().then(publishIndex, () => {});
  folderLooks.onReturn(publishAnew);
  const { opener } = desktop.services;
  serve(createProjectOperations({ projects: coordinator, sessionIndex, opener, onHiddenChanged: publishAnew }));
  return { store, coordinator };
}
