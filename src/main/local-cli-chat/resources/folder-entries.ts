import { type Dirent, lstatSync, type Stats } from 'node:fs';
import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { compareTexts } from '#app-shared/base/text.ts';
import { LIST_MAXIMUM } from '#shared-types/codec.ts';
import type { DirectoryEntry } from '#shared-types/local-cli-chat/local-resources.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { localPathRules } from '../../kit/safe-files.ts';
import { createPace } from '../history/pacing.ts';
import { type ChildChange, changesIn, deletedFolderMark, entryNameKey, markOf, readGitStatus } from './git-status.ts';
import { inspectionOf, type PathInspection, stateReason } from './resource-files.ts';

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
type Register = (path: string, inspection: PathInspection) => ResourceDescriptor | undefined;

/** What lies in a folder, with git's marks: folders first, then links, then files. */
export async function readChildren(folder: TreePlace, register: Register): Promise<FoundEntry[]> {
  const reading = readChanges(folder);
  const present = folder.virtual ? [] : await readdir(folder.canonicalPath);
  const shown = present.length > LIST_MAXIMUM ? await firstNames(folder.canonicalPath) : present;
  const entries = await examineAll(folder, shown, register);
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

/** Of a folder with more entries than a page takes. */
async function firstNames(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const first = entries.sort(inOrder<Dirent>(kindOf)).slice(0, LIST_MAXIMUM);
  return first.map(({ name }) => name);
}

function kindOf(entry: Dirent | Stats): Kind {
  if (entry.isSymbolicLink()) return 'symlink';
  return entry.isDirectory() ? 'directory' : 'file';
}

// ---- What lies on the disk ----

const QUICK_MS = 0.1;
const PATIENCE_MS = 20;

/**
 * Asks the disk itself, which is many times quicker than through the thread pool. Once a slow disk has cost too much of
 * the host's time, the rest is asked through the pool.
 */
async function examineAll(folder: TreePlace, names: string[], register: Register): Promise<FoundEntry[]> {
  const entries: FoundEntry[] = [];
  const pace = createPace();
  let lateMs = 0;
  let next = 0;
  for (; next < names.length && lateMs < PATIENCE_MS; next++) {
    await pace();
    const place = placeIn(folder, names[next]!);
    const began = performance.now();
    const status = attempt(() => lstatSync(place.canonicalPath));
    lateMs += performance.now() - began - QUICK_MS;
    if (status) entries.push(examine(place, status, register));
  }
  await eachOf(names.slice(next), async (name) => {
    const place = placeIn(folder, name);
    const status = await lstat(place.canonicalPath).catch(unlessHidden);
    if (status) entries.push(examine(place, status, register));
  });
  const links = entries.filter(({ kind }) => kind === 'symlink');
  await eachOf(links, async (link) => Object.assign(link, await followLink(link)));
  return entries;
}

function examine(place: PlaceInFolder, status: Stats, register: Register): FoundEntry {
  const kind = kindOf(status);
  const canBeOpened = status.isFile() || status.isDirectory();
  const inspection = canBeOpened && inspectionOf(place.selectedPath, place.canonicalPath, status);
  const resource = inspection ? register(place.selectedPath, inspection) : undefined;
  return { ...place, kind, expandable: kind === 'directory', resource };
}

type PlaceInFolder = Omit<TreePlace, 'kind' | 'expandable'> & { name: string };

function placeIn({ selectedPath, canonicalPath, repositoryRoot, gitRelativePath: way }: TreePlace, name: string) {
  const path = join(selectedPath, name);
  return {
    name,
    selectedPath: path,
    canonicalPath: canonicalPath === selectedPath ? path : join(canonicalPath, name),
    repositoryRoot,
    gitRelativePath: way ? `${way}/${name}` : way === '' ? name : undefined,
  } satisfies PlaceInFolder;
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

function attempt(ask: () => Stats): Stats | undefined {
  try {
    return ask();
  } catch (failure) {
    return unlessHidden(failure);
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

async function readChanges({ repositoryRoot, gitRelativePath }: TreePlace): Promise<Map<string, ChildChange>> {
  if (repositoryRoot === undefined || gitRelativePath === undefined) return new Map();
  const status = await readGitStatus(repositoryRoot);
  return changesIn(gitRelativePath, status?.values() ?? []);
}

/** Nothing for a file that is new to git: it has come while we looked. */
function deletedEntry(folder: TreePlace, { name, own, below }: ChildChange): FoundEntry | undefined {
  if ((own ?? below)?.status === 'untracked') return undefined;
  const place = { ...placeIn(folder, name), virtual: true };
  if (own) return { ...place, kind: 'file', expandable: false, git: markOf({ name, own }, true) };
  return { ...place, kind: 'directory', expandable: true, git: below && deletedFolderMark(below) };
}
