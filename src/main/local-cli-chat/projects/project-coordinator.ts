import { randomUUID } from 'node:crypto';
import { pathStyleOf } from '#app-shared/base/paths.ts';
import { compareTexts, cutUnits } from '#app-shared/base/text.ts';
import { IDENTIFIER_MAXIMUM } from '#shared-types/codec.ts';
import { LocalCliOperationError, type UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { ProjectList } from '#shared-types/local-cli-chat/listings.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import type { SessionIndex } from '../history/index.ts';
import { directoryName, isWithin, normalizeWorkingDirectory } from '../history/working-directories.ts';
import { LONGEST_PROJECT_NAME, type ProjectDocument, type ProjectStore, type StoredProject } from './project-store.ts';

const LONGEST_LISTED_PATH = IDENTIFIER_MAXIMUM;

export interface ProjectCoordinatorOptions {
  readonly store: ProjectStore;
  readonly sessionIndex: Pick<SessionIndex, 'findUnmatchedProjectDirectories' | 'summarizeProjects'>;
  readonly now?: () => number;
}

/** Asked right before a change takes effect; its failure leaves everything as it was. */
type BeforeCommit = () => unknown;

export interface ProjectChange {
  projectId: string;
  name?: string;
  pinned?: boolean;
  hidden?: boolean;
}

/** The projects of an account. Every folder in which it has worked is one, made by hand or not. */
export class ProjectCoordinator {
  readonly #store: ProjectStore;
  readonly #index: ProjectCoordinatorOptions['sessionIndex'];
  readonly #now: () => number;

  constructor({ store, sessionIndex, now = Date.now }: ProjectCoordinatorOptions) {
    this.#store = store;
    this.#index = sessionIndex;
    this.#now = now;
  }

  /** With an agent, only its sessions count. */
  async list(accountId: string, vendorType?: VendorType): Promise<ProjectList> {
    const document = await this.#store.read(accountId);
    const { projects } = document;
    const holdingOthers = projects.map((project) => ({
      ...project,
      rootPaths: project.rootPaths.filter((root) => !isTopOfDisk(normalizeWorkingDirectory(root))),
    }));
    const unmatched = await this.#index.findUnmatchedProjectDirectories(holdingOthers, accountId, vendorType);
    const worked = unmatched
      .map(({ workingDirectory, latestActivityAtMs: time }) => ({ directory: workingDirectory.trim(), time }))
      .filter(({ directory }) => directory.length <= LONGEST_LISTED_PATH)
      .filter(uncoveredBy(projects));
    if (worked.length === 0) return this.#listing(accountId, document, vendorType);
    return this.#change(accountId, { vendorType }, (present) => {
      for (const { directory, time } of worked.filter(uncoveredBy(present))) {
        const name = cutUnits(directoryName(directory, pathStyleOf(directory)), LONGEST_PROJECT_NAME);
        present.push(newProject(name, directory, Math.max(Math.trunc(time) || 0, 0)));
      }
    });
  }

  async create(
    accountId: string,
    givenName: string,
    directory: string,
    beforeCommit?: BeforeCommit,
  ): Promise<ProjectList> {
    const name = normalizeProjectName(givenName);
    const key = normalizeWorkingDirectory(directory);
    return this.#change(accountId, { beforeCommit }, (projects) => {
      const project = newProject(name, directory.trim(), this.#now());
      const sharesRoot = ({ rootPaths }: StoredProject) => rootPaths.some((r) => normalizeWorkingDirectory(r) === key);
      const existing = projects.find(sharesRoot);
      if (!existing) projects.push(project);
      else if (existing.hidden) Object.assign(existing, project, { id: existing.id });
      else throw projectFailure('project_root_conflict', { context: { projectName: existing.name } });
    });
  }

  update(
    accountId: string,
    { projectId, name, pinned, hidden }: ProjectChange,
    beforeCommit?: BeforeCommit,
  ): Promise<ProjectList> {
    return this.#change(accountId, { beforeCommit }, (projects) => {
      const project = projects.find(({ id }) => id === projectId);
      if (!project) throw projectFailure('project_not_found');
      // Two changes within one millisecond are told apart.
      project.updatedAt = Math.max(this.#now(), project.updatedAt + 1);
      if (name !== undefined) project.name = normalizeProjectName(name);
      project.pinned = pinned ?? project.pinned;
      project.hidden = hidden ?? project.hidden;
    });
  }

  /** As they are stored, with the hidden ones. */
  async definitions(accountId: string): Promise<readonly StoredProject[]> {
    return (await this.#store.view(accountId)).projects;
  }

  /** The innermost root of a visible project around the directory. */
  async findRootForDirectory(accountId: string, directory: string): Promise<string | undefined> {
    const key = normalizeWorkingDirectory(directory);
    const roots = (await this.definitions(accountId))
      .filter(({ hidden }) => !hidden)
      .flatMap(({ rootPaths }) => rootPaths.map((path) => ({ path, rootKey: normalizeWorkingDirectory(path) })))
      .filter(({ rootKey }) => liesIn(rootKey, key));
    return roots.toSorted((a, b) => b.rootKey.length - a.rootKey.length)[0]?.path;
  }

  async #change(
    accountId: string,
    { vendorType, beforeCommit }: { vendorType?: VendorType; beforeCommit?: BeforeCommit },
    change: (projects: StoredProject[]) => void,
  ): Promise<ProjectList> {
    const changed = await this.#store.update(
      accountId,
      (document) => {
        change(document.projects);
        return { ...document, revision: document.revision + 1 };
      },
      { beforeCommit },
    );
    return this.#listing(accountId, changed, vendorType);
  }

  async #listing(
    accountId: string,
    { revision, projects }: ProjectDocument,
    vendorType?: VendorType,
  ): Promise<ProjectList> {
    const summaries = await this.#index.summarizeProjects(projects, accountId, vendorType);
    const summaryOf = new Map(summaries.map(({ projectId, ...summary }) => [projectId, summary]));
    const listed = await Promise.all(
      projects.map(async (project) => ({
        ...project,
        ...(summaryOf.get(project.id) ?? { count: 0, matchedGroupKeys: [] }),
        directoryExists: (await folderLooks.find(project.rootPaths[0]!)) === true,
      })),
    );
    const order = listed.toSorted(
      (a, b) => Number(b.pinned) - Number(a.pinned) || b.createdAt - a.createdAt || compareTexts(b.id, a.id),
    );
    return { revision, projects: order };
  }
}

export const projectFailure = (code: string, extra?: Partial<UnifiedError>): LocalCliOperationError =>
  new LocalCliOperationError('protocol', code, extra);

const newProject = (name: string, directory: string, time: number): StoredProject => ({
  id: randomUUID(),
  name,
  rootPaths: [directory],
  createdAt: time,
  updatedAt: time,
  pinned: false,
  hidden: false,
});

/** Whoever has worked there has other projects all the same. */
const isTopOfDisk = (root: string): boolean => /[\\/]$/.test(root);

const liesIn = (root: string, directory: string): boolean =>
  root === directory || (!isTopOfDisk(root) && isWithin(root, directory));

/** For folders that become projects themselves when they lie in none: the outer ones come first. */
function uncoveredBy(projects: readonly StoredProject[]): (folder: { directory: string }) => boolean {
  const roots = projects.flatMap(({ rootPaths }) => rootPaths.map((path) => normalizeWorkingDirectory(path)));
  return ({ directory }) => {
    const key = normalizeWorkingDirectory(directory);
    const isNew = !roots.some((root) => liesIn(root, key));
    if (isNew) roots.push(key);
    return isNew;
  };
}

function normalizeProjectName(name: string): string {
  const trimmed = name.trim();
  if (trimmed === '' || trimmed.length > LONGEST_PROJECT_NAME) throw projectFailure('invalid_project_name');
  return trimmed;
}
