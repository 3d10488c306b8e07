import type { Dirent, Stats } from 'node:fs';
import { lstat, opendir, realpath, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { compareTexts } from '#app-shared/base/text.ts';
import { LIST_MAXIMUM } from '#shared-types/codec.ts';
import type { DirectoryEntry } from '#shared-types/local-cli-chat/local-resources.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { localPathRules } from '../../kit/safe-files.ts';
import { type ChildChange, changesIn, deletedFolderMark, entryNameKey, markOf, readGitStatus } from './git-status.ts';
import { inspectionOf, type PathSighting, sightingOf, stateReason } from './resource-files.ts';

type Kind = DirectoryEntry['kind'];

/** A file or folder as it was reached by browsing. */
export interface TreePlace {
  kind: Kind;
  expandable: boolean;
  selectedPath: string;
  canonicalPath: string;
  /** The repository around the folder that was opened first. */
  repositoryRoot?: string;
  /** The way from there, with "/" between the names; absent for what a link reaches outside of it. */
  gitRelativePath?: string;
  /** Known to git alone, as it has been deleted. */
  virtual?: boolean;
}

export interface FoundEntry extends TreePlace, Pick<DirectoryEntry, 'name' | 'targetKind' | 'resource' | 'git'> {}

/** Answers the handle of a file or folder, if it can have one. */
type Register = (path: string, seen: PathSighting) => ResourceDescriptor | undefined;

/** What lies in a folder, with git's marks: folders first, then links, then files. */
export async function readChildren(folder: TreePlace, register: Register): Promise<FoundEntry[]> {
  const reading = readChanges(folder);
  const present: string[] = [];
  const listed = folder.virtual ? [] : await listFirst(folder.canonicalPath, present);
  const entries = await examineAll(folder, listed, register);
  const changes = await reading;
  for (const entry of entries) {
    const change = entry.kind === 'symlink' ? undefined : changes.get(entryNameKey(entry.name));
    if (change) entry.git = markOf(change, entry.kind === 'file');
  }
  for (const name of present) changes.delete(entryNameKey(name));
  const gone = [...changes.values()].flatMap((change) => deletedEntry(folder, change) ?? []);
  return [...entries, ...gone].sort(inOrder(({ kind }) => kind)).slice(0, LIST_MAXIMUM);
}

const order: readonly Kind[] = ['directory', 'symlink', 'file'];

const inOrder =
  <Entry extends { name: string }>(kindOf: (entry: Entry) => Kind) =>
  (a: Entry, b: Entry): number =>
    order.indexOf(kindOf(a)) - order.indexOf(kindOf(b)) || compareTexts(a.name, b.name);

function kindOf(entry: Dirent | Stats): Kind {
  if (entry.isSymbolicLink()) return 'symlink';
  return entry.isDirectory() ? 'directory' : 'file';
}

// ---- What lies on the disk ----

const READ_IN_ONE_GO = 1000;

/** As many as are shown. A folder may hold a hundred thousand files more, so it is read and sorted in pieces. */
async function listFirst(path: string, names: string[]): Promise<Dirent[]> {
  let first: Dirent[] = [];
  const cut = (): void => void (first = first.sort(inOrder<Dirent>(kindOf)).slice(0, LIST_MAXIMUM));
  for await (const entry of await opendir(path, { bufferSize: READ_IN_ONE_GO })) {
    names.push(entry.name);
    if (first.push(entry) === 2 * LIST_MAXIMUM) cut();
  }
  cut();
  return first;
}

/** Asking for each of more entries takes longer than git does for a whole repository. */
const MOST_MEASURED = 1000;
/** Git is asked meanwhile, in several steps, each of which has to wait for us. */
const ENTRIES_IN_ONE_GO = 200;

/** The files of a large folder get their size when they are used. */
async function examineAll(folder: TreePlace, listed: Dirent[], register: Register): Promise<FoundEntry[]> {
  const entries: FoundEntry[] = [];
  const placeOf = placesIn(folder);
  const take = (entry: FoundEntry, seen: PathSighting | undefined): void => {
    entry.resource = seen && register(entry.selectedPath, seen);
    entries.push(entry);
  };
  if (listed.length > MOST_MEASURED) {
    for (const found of listed) {
      if (entries.length % ENTRIES_IN_ONE_GO === 0) await setImmediate();
      const entry = placeOf(found.name, kindOf(found));
      take(entry, canBeOpened(found) ? sightingOf(entry.selectedPath, entry.canonicalPath, found) : undefined);
    }
  } else {
    await eachOf(listed, async ({ name }) => {
      const status = await lstat(join(folder.canonicalPath, name)).catch(unlessHidden);
      if (!status) return;
      const entry = placeOf(name, kindOf(status));
      take(entry, canBeOpened(status) ? inspectionOf(entry.selectedPath, entry.canonicalPath, status) : undefined);
    });
  }
  const links = entries.filter(({ kind }) => kind === 'symlink');
  await eachOf(links, async (link) => Object.assign(link, await followLink(link)));
  return entries;
}

const canBeOpened = (entry: Dirent | Stats): boolean => entry.isFile() || entry.isDirectory();

function placesIn({ selectedPath, canonicalPath, repositoryRoot, gitRelativePath: way }: TreePlace) {
  const [selected, canonical] = [join(selectedPath, sep), join(canonicalPath, sep)];
  return (name: string, kind: Kind): FoundEntry => {
    const path = selected + name;
    return {
      name,
      kind,
      expandable: kind === 'directory',
      selectedPath: path,
      canonicalPath: canonical === selected ? path : canonical + name,
      repositoryRoot,
      gitRelativePath: way ? `${way}/${name}` : way === '' ? name : undefined,
      resource: undefined,
    };
  };
}

async function followLink({ selectedPath, repositoryRoot }: Pick<TreePlace, 'selectedPath' | 'repositoryRoot'>) {
  try {
    const canonicalPath = await realpath(selectedPath);
    const expandable = (await stat(canonicalPath)).isDirectory();
    const gitRelativePath = repositoryRoot && localPathRules.relative(repositoryRoot, canonicalPath);
    const targetKind = expandable ? ('directory' as const) : ('file' as const);
    return { canonicalPath, expandable, targetKind, gitRelativePath };
  } catch {
    return { expandable: false };
  }
}

/** What has just been deleted, or is kept from us, is left out. */
function unlessHidden(failure: unknown): undefined {
  if (stateReason(failure) === 'changed') throw failure;
}

const ENTRIES_AT_ONCE = 16;

async function eachOf<Item>(items: readonly Item[], work: (item: Item) => Promise<unknown>): Promise<void> {
  const remaining = items.values();
  const takeOn = async (): Promise<void> => {
    for (const item of remaining) await work(item);
  };
  await Promise.all(Array.from({ length: ENTRIES_AT_ONCE }, takeOn));
}

// ---- What git tells ----

/** Git looks through the whole repository for each folder: those that are read at once share the answer. */
const statuses = new SingleFlight<string, Awaited<ReturnType<typeof readGitStatus>>>();

async function readChanges({ repositoryRoot, gitRelativePath }: TreePlace): Promise<Map<string, ChildChange>> {
  if (repositoryRoot === undefined || gitRelativePath === undefined) return new Map();
  const status = await statuses.fresh(repositoryRoot, () => readGitStatus(repositoryRoot));
  return changesIn(gitRelativePath, status?.values() ?? []);
}

/** Nothing for a file that is new to git: it has come while we looked. */
function deletedEntry(folder: TreePlace, { name, own, below }: ChildChange): FoundEntry | undefined {
  if ((own ?? below)?.status === 'untracked') return undefined;
  const place = { ...placesIn(folder)(name, own ? 'file' : 'directory'), virtual: true };
  return { ...place, git: own ? markOf({ name, own }, true) : below && deletedFolderMark(below) };
}
