/** The projects by which sessions are grouped. */
export { isExistingDirectory } from './existing-directory.ts';
export { ProjectCoordinator } from './project-coordinator.ts';
export { createProjectOperations } from './project-operations.ts';
export { createProjectStore, type ProjectStore, type StoredProject } from './project-store.ts';
