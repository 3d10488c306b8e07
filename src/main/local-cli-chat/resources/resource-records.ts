import { realpathSync } from 'node:fs';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import {
  buildResourceDescriptor,
  type PathInspection,
  type PathSighting,
  revalidateResource,
  type StateReason,
} from './resource-files.ts';
import type { LocalResourceRecord } from './resource-table.ts';

export interface UsableResource extends PathInspection {
  descriptor: ResourceDescriptor;
}

export function mayEnter(
  { ownerDraftId, ownerSession }: LocalResourceRecord,
  { draftId, session }: { draftId?: string; session?: SessionRef },
): boolean {
  if (draftId !== undefined || ownerDraftId !== undefined) return ownerDraftId === draftId;
  return !ownerSession || (session !== undefined && isSameSession(ownerSession, session));
}

/** A link that led here once may lead elsewhere by now. */
export function standsFor({ selectedPath, pathKind }: LocalResourceRecord, path: string, found: PathSighting): boolean {
  if (pathKind !== found.pathKind) return false;
  try {
    return selectedPath === path || realpathSync.native(selectedPath) === found.canonicalPath;
  } catch {
    return false;
  }
}

export async function refresh(record: LocalResourceRecord): Promise<UsableResource | StateReason> {
  const found = await revalidateResource(record);
  if (typeof found === 'string') return found;
  record.descriptor = describe(record, found, record.descriptor.displayPath !== undefined);
  return { ...found, descriptor: record.descriptor };
}

export function describe(
  {
    resourceId,
    selectedPath,
    mimeTypeOverride,
    fileName,
  }: Pick<LocalResourceRecord, 'resourceId' | 'selectedPath' | 'mimeTypeOverride' | 'fileName'>,
  found: PathSighting,
  includeDisplayPath?: boolean,
): ResourceDescriptor {
  const descriptor = buildResourceDescriptor(resourceId, selectedPath, found, { includeDisplayPath, name: fileName });
  return mimeTypeOverride === undefined ? descriptor : asImage(descriptor, mimeTypeOverride);
}

export const asImage = (descriptor: ResourceDescriptor, mimeType: string): ResourceDescriptor => ({
  ...descriptor,
  kind: 'image',
  preview: 'image',
  mimeType,
});

export const identityOf = ({ resourceId, name, kind }: ResourceDescriptor) => ({
  resourceId,
  name,
  kind: kind === 'image' ? ('image' as const) : ('file' as const),
});
