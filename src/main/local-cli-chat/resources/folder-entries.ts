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

async function examineAll(folder: TreePlace, names: string[], register: Register): Promise<FoundEntry[]> {
  const pace = createPace();
  const statuses = await readStatuses(names.map((name) => join(folder.canonicalPath, name)));
  const entries: FoundEntry[] = [];
  for (const [index, outcome] of statuses.entries()) {
    await pace();
    if (outcome.status === 'fulfilled') entries.push(examine(folder, names[index]!, outcome.value, register));
    else if (stateReason(outcome.reason) === 'changed') throw outcome.reason;
  }
  const links = entries.filter(({ kind }) => kind === 'symlink');
  await mapWithConcurrency(links, async (link) => Object.assign(link, await followLink(link)));
  return entries;
}

function examine(folder: TreePlace, name: string, status: Stats, register: Register): FoundEntry {
  const place = placeIn(folder, name);
  const kind = kindOf(status);
  const canBeOpened = status.isFile() || status.isDirectory();
  const inspection = canBeOpened && inspectionOf(place.selectedPath, place.canonicalPath, status);
  const resource = inspection ? register(place.selectedPath, inspection) : undefined;
  return { ...place, name, kind, expandable: kind === 'directory', resource };
}

function placeIn({ selectedPath, canonicalPath, repositoryRoot, gitRelativePath: way }: TreePlace, name: string) {
  const path = join(selectedPath, name);
  return {
    selectedPath: path,
    canonicalPath: canonicalPath === selectedPath ? path : join(canonicalPath, name),
    repositoryRoot,
    gitRelativePath: way ? `${way}/${name}` : way === '' ? name : undefined,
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

const QUICK_MS = 0.1;
const PATIENCE_MS = 20;

/**
 * Asks the disk itself, which is many times quicker than through the thread pool. Once a slow disk has cost too much of
 * the host's time, the rest is asked through the pool.
 */
async function readStatuses(paths: readonly string[]): Promise<PromiseSettledResult<Stats>[]> {
  const pace = createPace();
  const statuses: PromiseSettledResult<Stats>[] = [];
  for (let lateMs = 0; statuses.length < paths.length && lateMs < PATIENCE_MS;) {
    await pace();
    const began = performance.now();
    try {
      statuses.push({ status: 'fulfilled', value: lstatSync(paths[statuses.length]!) });
    } catch (reason) {
      statuses.push({ status: 'rejected', reason });
    }
    lateMs += performance.now() - began - QUICK_MS;
  }
  return [...statuses, ...(await mapWithConcurrency(paths.slice(statuses.length), (path) => lstat(path)))];
}

const ENTRIES_AT_ONCE = 16;

async function mapWithConcurrency<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<PromiseSettledResult<Result>[]> {
  const outcomes: PromiseSettledResult<Result>[] = [];
  const remaining = items.entries();
  const takeOn = async (): Promise<void> => {
    for (const [index, item] of remaining) [outcomes[index]] = await Promise.allSettled([work(item)]);
  };
  await Promise.all(Array.from({ length: ENTRIES_AT_ONCE }, takeOn));
  return outcomes;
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
  const place = { ...placeIn(folder, name), name, virtual: true };
  if (own) return { ...place, kind: 'file', expandable: false, git: markOf({ name, own }, true) };
  return { ...place, kind: 'directory', expandable: true, git: below && deletedFolderMark(below) };
}
