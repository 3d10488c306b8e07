/** Sessions by the folders and the projects that they belong to. */
import type { PathStyle } from '#app-shared/base/paths.ts';
import type { Project, SessionGroup, SessionListEntry } from '#shared-types/local-cli-chat/listings.ts';
import { sha256Base64Url } from '../../kit/hash.ts';
import type { SessionIndexEntry } from './session-entry.ts';
import { compareByLocale, comparePlaces, type Place } from './session-paging.ts';
import { directoryName, isWithin, normalizeWorkingDirectory } from './working-directories.ts';

/**
 * The prefix tells findDirectory that a name may be a key and not a path. The hash has one length
 * whatever the folder's is, so a key stays short enough to travel in requests and cursors.
 */
export const groupKeyOf = (normalizedDirectory: string): string => `wd_${sha256Base64Url(normalizedDirectory)}`;

/**
 * The tieBreaker holds the group's key once the group is finished, so one value both orders groups
 * of the same time and names them to the pages.
 */
export interface DirectoryGroup extends Place {
  displayName: string;
  workingDirectory?: string;
  count: number;
}

/**
 * Sessions meet by normalised folder, so `/work/app` and `/work/app/` count as one group. The
 * first entry of a folder gives the spelling and the name that are shown; later ones raise the
 * count and the time.
 */
export function groupByDirectory(entries: readonly SessionIndexEntry[], style: PathStyle): DirectoryGroup[] {
  const groups = new Map<string, DirectoryGroup>();
  for (const { normalizedWorkingDirectory: normalized, workingDirectory, updatedAtMs } of entries) {
    const group = groups.get(normalized);
    if (group) {
      group.count++;
      group.updatedAtMs = Math.max(group.updatedAtMs, updatedAtMs);
    } else {
      const displayName = directoryName(workingDirectory, style);
      groups.set(normalized, { tieBreaker: '', displayName, workingDirectory, count: 1, updatedAtMs });
    }
  }
  // Hashing waits until the counting is done: once for each folder, not once for each session.
  for (const [normalized, group] of groups) group.tieBreaker = groupKeyOf(normalized);
  return [...groups.values()];
}

/** The key of everything that was started without a folder of its own. */
export const RECENT = 'recent';

/**
 * It has no workingDirectory, as its sessions may come from several folders. Without entries the
 * count and the time are both 0.
 */
export const recentGroup = (entries: readonly SessionIndexEntry[]): DirectoryGroup => ({
  tieBreaker: RECENT,
  displayName: RECENT,
  count: entries.length,
  updatedAtMs: entries.reduce((latest, { updatedAtMs }) => Math.max(latest, updatedAtMs), 0),
});

export const inGroupOrder = (groups: DirectoryGroup[]): DirectoryGroup[] => groups.toSorted(comparePlaces);

export const toGroupItem = ({ tieBreaker, updatedAtMs, ...group }: DirectoryGroup): SessionGroup => ({
  groupKey: tieBreaker,
  ...group,
  ...timeOf(updatedAtMs),
});

export const toSessionItem = (entry: SessionIndexEntry): SessionListEntry => ({
  session: entry.session,
  persistenceMode: entry.persistenceMode ?? 'persistent',
  ...(entry.temporaryState && { temporaryState: entry.temporaryState }),
  title: entry.title,
  titleSource: entry.titleSource,
  workingDirectory: entry.workingDirectory,
  ...timeOf(entry.updatedAtMs),
  archived: entry.archived,
  vendorType: entry.session.vendorType,
});

/**
 * toISOString throws on a date that is none, so NaN yields an empty object, and spreading that
 * adds no field.
 */
export function timeOf(milliseconds: number): { updatedAt?: string } {
  const date = new Date(milliseconds);
  return Number.isNaN(date.getTime()) ? {} : { updatedAt: date.toISOString() };
}

/** The folder that a request names, by its group key or as an agent stored it. */
export function findDirectory(entries: readonly SessionIndexEntry[], named: string): string | undefined {
  const directories = new Set(entries.map((entry) => entry.normalizedWorkingDirectory));
  // A key is tried first; a name that merely begins like one still gets its chance as a stored
  // path. That comparison is exact: `/work/app` does not find a folder stored as `/work/app/`. The
  // answer is the normalised folder in both cases.
  return (
    (named.startsWith('wd_') ? [...directories].find((directory) => groupKeyOf(directory) === named) : undefined) ??
    entries.find(({ workingDirectory }) => workingDirectory === named)?.normalizedWorkingDirectory
  );
}

export type ProjectOfDirectory = (normalizedDirectory: string) => IndexedProject | undefined;
export type IndexedProject = Pick<Project, 'id' | 'name' | 'rootPaths' | 'hidden'>;

/** The project with the deepest root around a folder. */
export function assignProjects(projects: readonly IndexedProject[], style: PathStyle): ProjectOfDirectory {
  // Longest root first, so that the first one around a folder is the deepest: `/work/app/src`
  // meets `/work/app` before `/work`. Of two projects with the same root the later id wins.
  const roots = projects
    .flatMap((project) => project.rootPaths.map((path) => ({ project, root: normalizeWorkingDirectory(path, style) })))
    .filter(({ root }) => root !== '')
    .toSorted((a, b) => b.root.length - a.root.length || compareByLocale(b.project.id, a.project.id));
  // Folders in no project are remembered too, which is why `has` is asked and not the value.
  const found = new Map<string, IndexedProject | undefined>();
  return (directory) => {
    if (!found.has(directory)) found.set(directory, roots.find(({ root }) => isWithin(root, directory))?.project);
    return found.get(directory);
  };
}
