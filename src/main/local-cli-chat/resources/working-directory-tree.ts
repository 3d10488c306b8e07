import { randomUUID } from 'node:crypto';
import { lstat, realpath } from 'node:fs/promises';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { DirectoryEntry, DirectoryListing } from '#shared-types/local-cli-chat/local-resources.ts';
import type { WorkingDirectoryDiff } from '#shared-types/local-cli-chat/results.ts';
import { isSameSession, sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import { localPathRules } from '../../kit/safe-files.ts';
import { normalizeWorkingDirectory } from '../history/working-directories.ts';
import { type FoundEntry, readChildren, type TreePlace } from './folder-entries.ts';
import { readGitFileDiff } from './git-diff.ts';
import { findRepositoryRoot } from './git-status.ts';
import type { LocalResourceRegistry } from './local-resource-registry.ts';
import { stateReason } from './resource-files.ts';

interface WorkingDirectoryTreeOptions {
  resources: Pick<
    LocalResourceRegistry,
    'registerTrustedPath' | 'registerTrustedPathSync' | 'resolveForWorkingDirectoryTree'
  >;
  homeDirectory: string;
  /** The folder that is recorded for the session. */
  resolveWorkingDirectory(session: SessionRef): Promise<string | undefined>;
}

interface EntryListRequest {
  session: SessionRef;
  parentEntryId?: string;
  reload?: boolean;
  /** A file that the page wants to show in the tree. */
  targetResourceId?: string;
}

interface TreeEntryRecord {
  readonly entryId: string;
  readonly windowId: number;
  readonly session: SessionRef;
  /** As it was listed last. */
  found: FoundEntry;
  children: TreeEntryRecord[];
}

/** The folder of a session as the user opens it, level by level. The page names what it was shown, never a path. */
export class WorkingDirectoryTree {
  readonly #options: WorkingDirectoryTreeOptions;
  readonly #roots = new Map<string, TreeEntryRecord>();
  readonly #entries = new Map<string, TreeEntryRecord>();

  constructor(options: WorkingDirectoryTreeOptions) {
    this.#options = options;
  }

  async listEntries(request: EntryListRequest, windowId: number): Promise<ResultEnvelope<DirectoryListing>> {
    try {
      const { parentEntryId, session } = request;
      if (parentEntryId === undefined) return await this.#listRoot(request, windowId);
      const parent = this.#find(parentEntryId, session, windowId);
      return parent?.found.expandable ? await this.#listChildren(parent) : directoryMissing();
    } catch (failure) {
      const isDenied = stateReason(failure) === 'denied';
      return isDenied ? errorResult('local_resource_denied', undefined, 'permission') : directoryMissing();
    }
  }

  async getDiff(
    { session, entryId }: { session: SessionRef; entryId: string },
    windowId: number,
  ): Promise<ResultEnvelope<WorkingDirectoryDiff>> {
    const entry = this.#find(entryId, session, windowId);
    if (!entry) return succeeded({ status: 'unavailable', reason: 'missing' });
    const { git, repositoryRoot, gitRelativePath, canonicalPath } = entry.found;
    if (!git?.diffAvailable || !repositoryRoot || !gitRelativePath) {
      return succeeded({ status: 'unavailable', reason: 'not_changed' });
    }
    // For a file that it does not know, git would follow links on the way.
    const isInPlace = git.status !== 'untracked' || (await leadsToItself(canonicalPath));
    if (!isInPlace) return succeeded({ status: 'unavailable', reason: 'missing' });
    return succeeded(await readGitFileDiff(repositoryRoot, gitRelativePath, git));
  }

  revokeWindow(windowId: number): void {
    for (const [key, root] of this.#roots) if (root.windowId === windowId) this.#forgetRoot(key);
  }

  clear(): void {
    this.#roots.clear();
    this.#entries.clear();
  }

  async #listRoot(
    { session, reload, targetResourceId }: EntryListRequest,
    windowId: number,
  ): Promise<ResultEnvelope<DirectoryListing>> {
    const { resources, homeDirectory, resolveWorkingDirectory } = this.#options;
    const selectedPath = await resolveWorkingDirectory(session);
    const isHome = selectedPath && normalizeWorkingDirectory(selectedPath) === normalizeWorkingDirectory(homeDirectory);
    if (!selectedPath || isHome) return succeeded(listing([]));
    const rootKey = `${windowId}\0${sessionHostKey(session)}`;
    if (reload) this.#forgetRoot(rootKey);

    const isThere = !folderLooks.isSilent(selectedPath) && (await lstat(selectedPath)).isDirectory();
    if (!isThere) return directoryMissing();
    const canonicalPath = await realpath(selectedPath);
    const repositoryRoot = await findRepositoryRoot(canonicalPath);
    const folder = { path: selectedPath, owner: windowId, ownerSession: session };
    const registered = await resources.registerTrustedPath(folder);
    if (!registered.ok) return registered;
    const target =
      targetResourceId === undefined
        ? undefined
        : await resources.resolveForWorkingDirectoryTree(windowId, session, targetResourceId);

    const found: FoundEntry = {
      name: localPathRules.lastName(canonicalPath) || canonicalPath,
      kind: 'directory',
      expandable: true,
      selectedPath,
      canonicalPath,
      repositoryRoot,
      gitRelativePath: repositoryRoot && localPathRules.relative(repositoryRoot, canonicalPath),
      resource: registered.data,
    };
    const root = this.#keep(found, this.#roots.get(rootKey), { windowId, session });
    this.#roots.set(rootKey, root);
    const wayToTarget = target && localPathRules.relative(canonicalPath, target.canonicalPath);
    return succeeded({ ...listing([root]), ...(wayToTarget && { targetPathSegments: wayToTarget.split('/') }) });
  }

  async #listChildren(parent: TreeEntryRecord): Promise<ResultEnvelope<DirectoryListing>> {
    const { windowId, session, found: folder } = parent;
    if (!folder.virtual && !(await isUnchanged(folder))) return errorResult('local_resource_changed');
    const children = await readChildren(folder, (path, inspection) =>
      this.#options.resources.registerTrustedPathSync({
        path,
        inspection,
        owner: windowId,
        ownerSession: session,
        includeDisplayPath: true,
      }),
    );
    // The window may have been closed, or the tree loaded anew, while we looked.
    if (!this.#entries.has(parent.entryId)) return directoryMissing();
    const before = new Map(parent.children.map((child) => [child.found.name, child]));
    parent.children = children.map((found) => {
      const known = before.get(found.name);
      if (known) before.delete(found.name);
      return this.#keep(found, known, parent);
    });
    for (const child of before.values()) this.#forget(child);
    return succeeded(listing(parent.children));
  }

  // ---- Entries ----

  #find(entryId: string, session: SessionRef, windowId: number): TreeEntryRecord | undefined {
    const entry = this.#entries.get(entryId);
    return entry?.windowId === windowId && isSameSession(entry.session, session) ? entry : undefined;
  }

  /** What is listed again keeps its id, and everything that the user has opened below it. */
  #keep(
    found: FoundEntry,
    known: TreeEntryRecord | undefined,
    { windowId, session }: Pick<TreeEntryRecord, 'windowId' | 'session'>,
  ): TreeEntryRecord {
    if (known?.found.kind === found.kind && known.found.canonicalPath === found.canonicalPath) {
      known.found = found;
      return known;
    }
    if (known) this.#forget(known);
    const entry = { entryId: randomUUID(), windowId, session, found, children: [] };
    this.#entries.set(entry.entryId, entry);
    return entry;
  }

  #forgetRoot(key: string): void {
    const root = this.#roots.get(key);
    if (root) this.#forget(root);
    this.#roots.delete(key);
  }

  #forget({ entryId, children }: TreeEntryRecord): void {
    this.#entries.delete(entryId);
    for (const child of children) this.#forget(child);
  }
}

const directoryMissing = () => errorResult('working_directory_missing');

const listing = (entries: readonly TreeEntryRecord[]): DirectoryListing => ({
  items: entries.map(itemOf),
  directoryRevision: randomUUID(),
});

const itemOf = ({ entryId, found }: TreeEntryRecord): DirectoryEntry => {
  const { name, kind, targetKind, expandable, resource, git } = found;
  return {
    entryId,
    name,
    kind,
    ...(targetKind && { targetKind }),
    hidden: name.startsWith('.'),
    expandable,
    ...(resource && { resource }),
    ...(git && { git }),
  };
};

/** Still the same kind of entry, and no link on the way leads elsewhere by now. */
async function isUnchanged({ selectedPath, canonicalPath, kind }: TreePlace): Promise<boolean> {
  try {
    const status = await lstat(selectedPath);
    const isSameKind = kind === 'symlink' ? status.isSymbolicLink() : status.isDirectory();
    return isSameKind && (await realpath(selectedPath)) === canonicalPath;
  } catch {
    return false;
  }
}

const leadsToItself = (path: string): Promise<boolean> =>
  realpath(path).then(
    (real) => real === path,
    () => false,
  );
