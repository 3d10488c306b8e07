/** What lies at a path, and whether it is still what it was. No link is taken in the last place. */
import { hash } from 'node:crypto';
import { type Dirent, lstatSync, realpathSync, type Stats, statSync } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { type ResourceDescriptor, resourceDescriptorCodec } from '#shared-types/local-cli-chat/messages.ts';
import { errorCode } from '../../kit/errors.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import { isImageType, mimeTypeOfPath, resourceDisplayName } from './resource-names.ts';

type PathKind = 'file' | 'directory';

export interface PathInspection {
  /** With every link on the way resolved. */
  canonicalPath: string;
  pathKind: PathKind;
  sizeBytes: number;
  mimeType: string;
  /** Another one for every change of the file or of its place. */
  fingerprint: string;
}

/** What is known of a path, be it only from the list of its folder. */
export type PathSighting = Omit<PathInspection, 'sizeBytes' | 'fingerprint'> & Partial<PathInspection>;

export type StateReason = 'missing' | 'denied' | 'changed';

/** On Windows a file is busy as long as another program lets nobody write to it, or not even read it. */
const DENIED = ['EACCES', 'EPERM', 'EBUSY'];

export function stateReason(failure: unknown): StateReason {
  const code = errorCode(failure);
  if (code === 'ENOENT') return 'missing';
  return DENIED.includes(code) ? 'denied' : 'changed';
}

export async function inspectLocalPath(path: string): Promise<PathInspection> {
  assertAbsolute(path);
  kindOf(await lstat(path));
  const canonicalPath = await realpath(path);
  return inspectionOf(path, canonicalPath, await stat(canonicalPath));
}

export function inspectLocalPathSync(path: string): PathInspection {
  assertAbsolute(path);
  if (folderLooks.isSilent(path)) throw new Error('its share does not answer');
  kindOf(lstatSync(path));
  const canonicalPath = realpathSync.native(path);
  return inspectionOf(path, canonicalPath, statSync(canonicalPath));
}

export async function inspectLocalFile(path: string): Promise<PathInspection> {
  const inspection = await inspectLocalPath(path);
  if (inspection.pathKind !== 'file') throw new Error('not a file');
  return inspection;
}

/** For a caller who has just looked there himself. */
export function inspectionOf(path: string, canonicalPath: string, status: Stats): PathInspection {
  return {
    ...sightingOf(path, canonicalPath, status),
    sizeBytes: status.isFile() ? status.size : 0,
    fingerprint: resourceFingerprint(canonicalPath, status),
  };
}

export function sightingOf(path: string, canonicalPath: string, entry: Dirent | Stats): PathSighting {
  const pathKind = kindOf(entry);
  return { canonicalPath, pathKind, mimeType: pathKind === 'file' ? mimeTypeOfPath(path) : 'inode/directory' };
}

const resourceFingerprint = (canonicalPath: string, { dev, ino, size, mtimeMs, ctimeMs }: Stats): string =>
  hash('sha256', JSON.stringify([canonicalPath, dev, ino, size, mtimeMs, ctimeMs]), 'base64url');

function assertAbsolute(path: string): void {
  if (!isAbsolute(path)) throw new Error('not an absolute path');
}

function kindOf(status: Dirent | Stats): PathKind {
  if (status.isFile()) return 'file';
  if (status.isDirectory()) return 'directory';
  throw new Error('neither a file nor a folder');
}

export interface RegisteredPath {
  selectedPath: string;
  pathKind: PathKind;
  /** The type that came with the content; it counts more than the file's name. */
  mimeTypeOverride?: string;
}

/** Its content may have changed, but not what it is. */
export async function revalidateResource(registered: RegisteredPath): Promise<PathInspection | StateReason> {
  try {
    const found = await inspectLocalPath(registered.selectedPath);
    if (found.pathKind !== registered.pathKind) return 'changed';
    return { ...found, mimeType: registered.mimeTypeOverride ?? found.mimeType };
  } catch (failure) {
    return stateReason(failure);
  }
}

// ---- Descriptors ----

/** Fails for a path that the pages could not take, as a picture at a very long one. */
export function buildResourceDescriptor(
  resourceId: string,
  path: string,
  { pathKind, mimeType, sizeBytes }: PathSighting,
  { includeDisplayPath = false, name = resourceDisplayName(path) } = {},
): ResourceDescriptor {
  if (pathKind === 'directory') {
    return checked({ resourceId, kind: 'directory', name, preview: 'none', availability: 'available' });
  }
  const isImage = isImageType(mimeType);
  return checked({
    resourceId,
    kind: isImage ? 'image' : 'file',
    name,
    ...(includeDisplayPath && { displayPath: path }),
    ...(isImage && { localPath: path }),
    mimeType,
    ...(sizeBytes !== undefined && { sizeBytes }),
    preview: isImage ? 'image' : 'text',
    availability: 'available',
  });
}

export const buildInlineMediaDescriptor = (
  resourceId: string,
  localPath: string,
  name: string,
  mimeType: string,
  sizeBytes: number,
): ResourceDescriptor =>
  checked({
    resourceId,
    kind: 'image',
    name,
    localPath,
    mimeType,
    sizeBytes,
    preview: 'image',
    availability: 'available',
  });

const checked = (descriptor: ResourceDescriptor): ResourceDescriptor => resourceDescriptorCodec.parse(descriptor);
