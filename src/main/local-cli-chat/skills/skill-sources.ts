/** Brings what a user wants to import into a folder of its own, where it can be looked at. */
import { lstat, mkdir, mkdtemp, readdir, realpath } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { SkillImportSource } from '#shared-types/skills.ts';
import { checkTree, copyTree, removeTree, TreeBudget } from '../../kit/folder-tree.ts';
import { isAlive } from '../../kit/process-tree.ts';
import { isOwn } from '../../kit/safe-files.ts';
import { type ArchiveKind, unpackArchive } from '../../kit/unpack-archive.ts';
import { SkillOperationError } from './skill-error.ts';
import type { SkillStart } from './skill-manifest.ts';

export interface MaterialisedSource {
  /** Holds all of it. Whoever takes it has to delete it. */
  readonly folder: string;
  /**
   * Where the search for skills begins, each with the origin to be shown for it.
   */
  readonly starts: readonly SkillStart[];
  readonly source: SkillImportSource;
}

export const MOST_PACKAGE_BYTES = 512 * 1024 * 1024;

/** Leaves nothing behind when the work fails. */
export async function inOwnFolder<T>(
  temporaryDirectory: string,
  kind: 'folders' | 'archive' | 'github' | 'recommended',
  work: (folder: string) => Promise<T>,
): Promise<T> {
  // The process id in the name lets a later run tell whether the owner still lives. Change it only
  // together with the pattern in removeAbandonedSources.
  const folder = await mkdtemp(join(temporaryDirectory, `varlune-skill-${kind}-${process.pid}-`));
  try {
    // Awaited, so that a rejection is caught here and the folder removed.
    return await work(folder);
  } catch (error) {
    await removeTree(folder).catch(() => {});
    throw error;
  }
}

/** Takes away what a program has left that ended amid an import. */
export async function removeAbandonedSources(temporaryDirectory: string): Promise<void> {
  for (const name of await readdir(temporaryDirectory).catch(() => [])) {
    // A name of the kind github with process 4711 gives "4711". Other names give no owner and are
    // left alone.
    const [, owner] = /^varlune-skill-[a-z]+-(\d+)-/.exec(name) ?? [];
    const path = join(temporaryDirectory, name);
    // Removed only when its process has ended and isOwn accepts the path. A failure is passed
    // over, so the remaining names still get their turn.
    if (owner && !isAlive(Number(owner)) && (await isOwn(path))) await removeTree(path).catch(() => {});
  }
}

export function copySelectedSkillFolders(
  paths: readonly string[],
  temporaryDirectory: string,
): Promise<MaterialisedSource> {
  return inOwnFolder(temporaryDirectory, 'folders', async (folder) => {
    // One budget for all selected folders together, not one for each.
    const budget = new TreeBudget();
    const starts: SkillStart[] = [];
    for (const [index, selected] of paths.entries()) {
      // A selected link is followed to its folder, and the name shown is that of the folder.
      const path = await realpath(selected);
      if (!(await lstat(path)).isDirectory()) throw new SkillOperationError('skill_source_unavailable');
      await checkTree(path, budget);
      // Numbered, because two selected folders may both be called "pdf".
      const copy = join(folder, `selected-${index}`);
      await copyTree(path, copy);
      // The root of a file system has no base name, so its path is shown.
      starts.push({ path: copy, source: { kind: 'folder', displayName: basename(path) || path } });
    }
    const [first, another] = starts;
    // Only a single folder gives the import its name; for several there is just the count.
    const displayName = another ? undefined : first?.source.displayName;
    const source = { kind: 'folder', selectedFolderCount: paths.length, ...(displayName && { displayName }) } as const;
    return { folder, starts, source };
  });
}

const KINDS: Readonly<Record<string, ArchiveKind>> = { '.zip': 'zip', '.skill': 'zip', '.rar': 'rar', '.7z': '7z' };

export const archiveKindOf = (fileName: string): ArchiveKind | undefined => KINDS[extname(fileName).toLowerCase()];

/** Into a new folder. */
export async function extractSkillArchive(
  archive: string,
  folder: string,
  { kind = archiveKindOf(archive), signal }: { kind?: ArchiveKind; signal?: AbortSignal } = {},
): Promise<void> {
  if (!kind) throw new SkillOperationError('skill_archive_unsupported');
  const status = await lstat(archive);
  if (!status.isFile()) throw new SkillOperationError('skill_source_unavailable');
  // A file of exactly 512 MiB is still accepted.
  if (status.size > MOST_PACKAGE_BYTES) throw new SkillOperationError('skill_resource_limit_exceeded');
  // Not recursive, so it fails when the folder exists and nothing is unpacked over older content.
  await mkdir(folder);
  await unpackArchive(archive, folder, kind, { allowLinks: true, signal });
}

export function unpackSelectedArchive(
  archive: string,
  temporaryDirectory: string,
  signal: AbortSignal,
): Promise<MaterialisedSource> {
  return inOwnFolder(temporaryDirectory, 'archive', async (folder) => {
    const content = join(folder, 'content');
    // No kind is given, so the ending of the selected file decides.
    await extractSkillArchive(archive, content, { signal });
    const source = { kind: 'archive', displayName: basename(archive) } as const;
    return { folder, starts: [{ path: content, source }], source };
  });
}
