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
  folderLooks.onReturn(() => void sessionIndex.currentRevision().then(publishIndex, () => {}));
  serve(createProjectOperations({ projects: coordinator, sessionIndex, opener: desktop.services.opener }));
  return { store, coordinator };
}
