import { isDeepStrictEqual } from 'node:util';
import { pathStyleOf } from '#app-shared/base/paths.ts';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { ProjectList } from '#shared-types/local-cli-chat/listings.ts';
import type { SessionIndex } from '../history/index.ts';
import { directoryName, normalizeWorkingDirectory } from '../history/working-directories.ts';
import type { PreparedDirectory } from '../interaction/drafts/draft-operations.ts';
import type { ProjectCoordinator } from '../projects/index.ts';
import { resolveReadableDirectory } from './directories.ts';
import { remoteFailure } from './remote-context.ts';
import type { RemoteInput } from '#shared-types/local-cli-chat/remote-operations.ts';

type ListedProject = ProjectList['projects'][number];

export interface RemoteProjectsOptions {
  readonly projects: Pick<ProjectCoordinator, 'list' | 'create' | 'update'>;
  readonly index: Pick<SessionIndex, 'currentRevision' | 'reload'>;
  /** Tells the page. */
  onProjectsChanged(): unknown;
}

/** The projects as one request of a paired browser sees and changes them. */
export class RemoteProjects {
  readonly #options: RemoteProjectsOptions;
  readonly #accountId: string;
  /** Fails once the browser has lost its access. */
  readonly #check: () => void;

  constructor(options: RemoteProjectsOptions, accountId: string, check: () => void) {
    this.#options = options;
    this.#accountId = accountId;
    this.#check = check;
  }

  /** With the hidden ones. */
  async catalog(): Promise<ProjectList> {
    const catalog = await this.#options.projects.list(this.#accountId, 'claude_code');
    this.#check();
    return catalog;
  }

  async page({ pageSize, cursor, reloadIndex, ...seen }: RemoteInput<'listProjects'>) {
    const { index } = this.#options;
    if (reloadIndex) await index.reload();
    const { revision: catalogRevision, projects } = await this.catalog();
    const indexRevision = await index.currentRevision();
    const query = searchKey(seen.query ?? '');
    const listing = { accountId: this.#accountId, query, catalogRevision, indexRevision };
    const offset = cursor === undefined ? 0 : offsetIn(cursor, listing);
    const isAsSeen =
      (seen.catalogRevision ?? catalogRevision) === catalogRevision &&
      (seen.indexRevision ?? indexRevision) === indexRevision;
    if (!isAsSeen || offset === undefined) throw remoteFailure('history_changed');

    const matches = projects.filter(({ hidden, name }) => !hidden && searchKey(name).includes(query));
    const end = offset + pageSize;
    const hasMore = end < matches.length;
    const nextCursor = Buffer.from(JSON.stringify({ ...listing, offset: end })).toString('base64url');
    this.#check();
    const items = matches.slice(offset, end).map(summaryOf);
    return { items, hasMore, ...(hasMore && { nextCursor }), catalogRevision, indexRevision };
  }

  /** `resolveDirectory` is asked again right before the project is stored. */
  async create(name: string, resolveDirectory: () => Promise<string>) {
    const directory = await resolveDirectory();
    const assertSame = async (): Promise<void> => {
      if ((await resolveDirectory()) !== directory) throw remoteFailure('directory_changed');
      this.#check();
    };
    await assertSame();
    try {
      await this.#options.projects.create(this.#accountId, name, directory, assertSame);
    } catch (failure) {
      this.#check();
      const existingProjectName = conflictingName(failure);
      if (existingProjectName === undefined) throw failure;
      return { status: 'project_root_conflict' as const, existingProjectName };
    }
    const key = normalizeWorkingDirectory(directory);
    return this.#changed(
      ({ hidden, rootPaths }) => !hidden && rootPaths.some((root) => normalizeWorkingDirectory(root) === key),
    );
  }

  async update({ projectId, name, hidden }: RemoteInput<'updateProject'>) {
    visibleIn(await this.catalog(), projectId);
    await this.#options.projects.update(this.#accountId, { projectId, name, hidden }, this.#check);
    return this.#changed((project) => project.id === projectId && project.hidden === (hidden ?? false));
  }

  async prepare(projectId: string): Promise<PreparedDirectory> {
    const catalog = await this.catalog();
    const { name, rootPaths } = visibleIn(catalog, projectId);
    const folder = await this.prepareDirectory(rootPaths[0]!);
    const assertCurrent = async (): Promise<void> => {
      if ((await this.catalog()).revision !== catalog.revision) throw remoteFailure('project_not_found');
      await folder.assertCurrent();
    };
    return { ...folder, project: { projectId, name }, assertCurrent };
  }

  async prepareDirectory(workingDirectory: string): Promise<PreparedDirectory> {
    const resolve = async (): Promise<string> => {
      const canonical = await resolveReadableDirectory(workingDirectory, 'working_directory_missing');
      this.#check();
      return canonical;
    };
    const canonical = await resolve();
    const assertCurrent = async (): Promise<void> => {
      if ((await resolve()) !== canonical) throw remoteFailure('directory_changed');
    };
    return { workingDirectory, assertCurrent };
  }

  async #changed(isMeant: (project: ListedProject) => boolean) {
    const { projects, revision: catalogRevision } = await this.catalog();
    const project = projects.find(isMeant);
    if (!project) throw remoteFailure('project_not_found');
    await this.#options.onProjectsChanged();
    this.#check();
    return { project: summaryOf(project), catalogRevision };
  }
}

function visibleIn({ projects }: ProjectList, projectId: string): ListedProject {
  const project = projects.find(({ id, hidden }) => id === projectId && !hidden);
  if (!project) throw remoteFailure('project_not_found');
  return project;
}

function summaryOf({ id, name, rootPaths: [root = ''], directoryExists = false, count }: ListedProject) {
  const lastName = directoryName(root, pathStyleOf(root)).replace(/[\\/]/g, '');
  return { projectId: id, name, directoryName: lastName || name, directoryExists, count };
}

const searchKey = (text: string): string => text.trim().normalize().toLowerCase();

/** Nothing for a cursor of another listing, or for none at all. */
function offsetIn(cursor: string, listing: object): number | undefined {
  try {
    const { offset, ...of } = JSON.parse(Buffer.from(cursor, 'base64url').toString()) as { offset: number };
    return isDeepStrictEqual(of, listing) && Number.isSafeInteger(offset) && offset >= 0 ? offset : undefined;
  } catch {
    return undefined;
  }
}

/** Of the project that has the folder already, if a browser can show it. */
function conflictingName(failure: unknown): string | undefined {
  if (!(failure instanceof LocalCliOperationError) || failure.errorInfo.code !== 'project_root_conflict')
    return undefined;
  const name = failure.errorInfo.context?.projectName?.trim() ?? '';
  return /^[^\u0000-\u001f\u007f]{1,100}$/.test(name) ? name : undefined;
}
