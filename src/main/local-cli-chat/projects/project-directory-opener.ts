import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import type { Opener } from '#desktop/services/index.ts';
import { isExistingDirectory } from '../../kit/folder-looks.ts';
import { type ProjectCoordinator, projectFailure } from './project-coordinator.ts';

/** Shows the folder of a project in the file manager, once for each operation however often it is repeated. */
export class ProjectDirectoryOpener {
  readonly #projects: Pick<ProjectCoordinator, 'definitions'>;
  readonly #openPath: Opener['openPath'];
  readonly #openings = new BoundedMap<string, Promise<void>>({ entries: 100, order: 'added' });

  constructor(projects: Pick<ProjectCoordinator, 'definitions'>, openPath: Opener['openPath']) {
    this.#projects = projects;
    this.#openPath = openPath;
  }

  open(accountId: string, { operationId, projectId }: { operationId: string; projectId: string }): Promise<void> {
    const key = `${accountId}:${operationId}`;
    const opening = this.#openings.get(key) ?? this.#open(accountId, projectId);
    if (!this.#openings.has(key)) this.#openings.set(key, opening);
    return opening;
  }

  async #open(accountId: string, projectId: string): Promise<void> {
    const project = (await this.#projects.definitions(accountId)).find(({ id }) => id === projectId);
    if (!project) throw projectFailure('project_not_found');
    const directory = project.rootPaths[0]!;
    if (!(await isExistingDirectory(directory))) throw projectFailure('working_directory_missing');
    const failure = await this.#openPath(directory).catch(String);
    if (failure !== '') throw projectFailure('project_directory_open_failed');
  }
}
