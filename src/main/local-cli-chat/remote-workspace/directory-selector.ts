import { randomUUID } from 'node:crypto';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { isExistingDirectory } from '../../kit/folder-looks.ts';
import { directoryAccessError, listFilesystemRoots, resolveReadableDirectory } from './directories.ts';
import {
  isRemoteExecutionContextCurrent,
  remoteBindingKey,
  type RemoteExecutionContext,
  remoteFailure,
} from './remote-context.ts';

const MOST_BINDINGS = 32;
const MOST_LOCATORS = 2048;
const MOST_LISTINGS = 32;

export interface DirectoryListRequest {
  pageSize: number;
  /** The roots of this computer when there is none. */
  directoryId?: string;
  cursor?: string;
}

export interface RemoteDirectoryItem {
  directoryId: string;
  name: string;
}

export interface RemoteDirectoryPage {
  directory?: RemoteDirectoryItem;
  parentId?: string;
  /** From a root down to the listed folder. */
  breadcrumbs: RemoteDirectoryItem[];
  items: RemoteDirectoryItem[];
  hasMore: boolean;
  nextCursor?: string;
  listingRevision: string;
}

interface DirectoryLocator extends RemoteDirectoryItem {
  /** As it was reached by browsing. */
  readonly lexical: string;
  readonly canonical: string;
  readonly isLink: boolean;
  readonly parent: DirectoryLocator | undefined;
}

interface Listing {
  readonly revision: string;
  readonly folder: DirectoryLocator | undefined;
  readonly paths: readonly string[];
}

interface Browsing {
  readonly locators: BoundedMap<string, DirectoryLocator>;
  readonly listings: BoundedMap<string, Listing>;
}

/** Lets a paired browser walk the folders of this computer. It names them by ids that only its connection can use. */
export class RemoteDirectorySelector {
  readonly #listRoots: () => Promise<string[]>;
  readonly #bindings = new BoundedMap<string, Browsing>({ entries: MOST_BINDINGS, order: 'added' });

  constructor(listRoots: () => Promise<string[]> = listFilesystemRoots) {
    this.#listRoots = listRoots;
  }

  async list(
    { pageSize, directoryId, cursor }: DirectoryListRequest,
    context: RemoteExecutionContext,
  ): Promise<RemoteDirectoryPage> {
    const { locators, listings } = this.#browsingOf(context);
    const [revision = '', offsetText = ''] = cursor?.split(':') ?? [randomUUID(), '0'];
    const offset = /^\d{1,15}$/.test(offsetText) ? Number(offsetText) : undefined;
    const known = listings.get(revision);
    const isOfFolder = cursor === undefined || (known !== undefined && known.folder?.directoryId === directoryId);
    if (offset === undefined || !isOfFolder) throw expired();

    const folder = directoryId === undefined ? undefined : await this.#revalidate(directoryId, context);
    const listing = known ?? { revision, folder, paths: await this.#read(folder) };
    const { paths } = listing;
    // Only what is shown gets an id: all of a large folder would push out its own first page.
    const found = await Promise.all(paths.slice(offset, offset + pageSize).map((path) => locate(path, folder)));
    if (folder) await this.#revalidate(folder.directoryId, context);
    this.#check(context);

    const way = wayTo(folder);
    const items = found.flatMap((locator) => (locator ? sameAs(locator, locators.values()) : []));
    for (const locator of [...way, ...items]) locators.set(locator.directoryId, locator);
    if (!known) listings.set(revision, listing);
    const hasMore = offset + pageSize < paths.length;
    return {
      ...(folder && { directory: itemOf(folder) }),
      ...(folder?.parent && { parentId: folder.parent.directoryId }),
      breadcrumbs: way.map(itemOf),
      items: items.map(itemOf),
      hasMore,
      ...(hasMore && { nextCursor: `${revision}:${offset + pageSize}` }),
      listingRevision: revision,
    };
  }

  /** The real path, as long as the id stands for the very same folder. */
  async resolve(directoryId: string, context: RemoteExecutionContext): Promise<string> {
    return (await this.#revalidate(directoryId, context)).canonical;
  }

  release(context: RemoteExecutionContext): void {
    this.#bindings.delete(remoteBindingKey(context));
  }

  async #read(folder: DirectoryLocator | undefined): Promise<string[]> {
    const paths = await (folder ? subfoldersOf(folder.lexical) : this.#listRoots());
    const named = paths.map((path) => {
      const name = directoryDisplayName(path);
      return { path, name, key: name.normalize().toLowerCase() };
    });
    const { compare } = new Intl.Collator();
    return named.sort((a, b) => compare(a.key, b.key) || compare(a.name, b.name)).map(({ path }) => path);
  }

  async #revalidate(directoryId: string, context: RemoteExecutionContext): Promise<DirectoryLocator> {
    const locator = this.#browsingOf(context).locators.get(directoryId);
    if (!locator) throw expired();
    for (const { lexical, canonical } of wayTo(locator).filter((step) => step.isLink || step === locator)) {
      const now = await realpath(lexical).catch((failure: unknown) => Promise.reject(directoryAccessError(failure)));
      if (now !== canonical) throw remoteFailure('directory_changed');
    }
    await resolveReadableDirectory(locator.lexical, 'directory_missing');
    this.#check(context);
    return locator;
  }

  #browsingOf(context: RemoteExecutionContext): Browsing {
    this.#check(context);
    const key = remoteBindingKey(context);
    const known = this.#bindings.get(key);
    if (known) return known;
    const browsing: Browsing = {
      locators: new BoundedMap({ entries: MOST_LOCATORS, order: 'added' }),
      listings: new BoundedMap({ entries: MOST_LISTINGS, order: 'added' }),
    };
    this.#bindings.set(key, browsing);
    return browsing;
  }

  #check(context: RemoteExecutionContext): void {
    if (isRemoteExecutionContextCurrent(context)) return;
    this.release(context);
    throw remoteFailure('remote_authorization_revoked');
  }
}

const expired = () => remoteFailure('directory_selection_expired');

const itemOf = ({ directoryId, name }: DirectoryLocator): RemoteDirectoryItem => ({ directoryId, name });

const wayTo = (locator: DirectoryLocator | undefined): DirectoryLocator[] =>
  locator ? [...wayTo(locator.parent), locator] : [];

const directoryDisplayName = (path: string): string => basename(path) || parse(path).root.replace(/[\\/]+$/, '') || '/';

async function subfoldersOf(folder: string): Promise<string[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    const paths = entries.map(async (entry) => {
      const path = join(folder, entry.name);
      const isFolder = entry.isDirectory() || (entry.isSymbolicLink() && (await isExistingDirectory(path)));
      return isFolder && !/[\u0000-\u001f\u007f]/.test(entry.name) ? [path] : [];
    });
    return (await Promise.all(paths)).flat();
  } catch (failure) {
    throw directoryAccessError(failure);
  }
}

/** Nothing for what cannot be looked at. */
async function locate(lexical: string, parent: DirectoryLocator | undefined): Promise<DirectoryLocator | undefined> {
  try {
    const [canonical, status] = await Promise.all([realpath(lexical), lstat(lexical)]);
    const name = directoryDisplayName(lexical);
    return { directoryId: randomUUID(), name, lexical, canonical, isLink: status.isSymbolicLink(), parent };
  } catch {
    return undefined;
  }
}

/** A folder that is listed again keeps its id. */
function sameAs(found: DirectoryLocator, known: Iterable<DirectoryLocator>): DirectoryLocator {
  for (const other of known) {
    if (other.lexical === found.lexical && other.canonical === found.canonical && other.parent === found.parent)
      return other;
  }
  return found;
}
