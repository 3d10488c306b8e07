/** What the workbench is asked to show, and asks the page to let it show. */
import type { DirectoryEntry, GitFileStatus, ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import type { PathLocationRequest } from '#pages/components/message/markdown/index.ts';
import type { WorkbenchGroup } from '#pages/local-cli-chat/index.ts';

interface Request {
  /** Where the focus returns to. */
  readonly trigger?: HTMLElement;
}

export interface DiffPreviewRequest extends Request {
  readonly entryId: string;
  readonly name: string;
  readonly git: GitFileStatus;
  readonly resource?: ResourceDescriptor;
}

export interface ResourcePreviewRequest extends Request {
  readonly resource: ResourceDescriptor;
  readonly sourceGroup?: WorkbenchGroup;
  /** The file has uncommitted changes too. */
  readonly diffRequest?: DiffPreviewRequest;
  readonly line?: number;
  /** Without the list beside it. */
  readonly previewOnly?: true;
}

export type LocationRequest = ((Request & { readonly resource: ResourceDescriptor }) | PathLocationRequest) & {
  readonly workingDirectory?: string;
};

type OpenRequest = { readonly diff: DiffPreviewRequest } | { readonly preview: ResourcePreviewRequest };

/**
 * What a press on an entry of the working directory shows: changes before the file, but pictures as pictures, a line
 * that is meant in its file, and what the user has begun to write where he left it.
 */
export function openRequestOf(
  { entryId, name, kind, resource, git }: DirectoryEntry,
  options: Pick<ResourcePreviewRequest, 'trigger' | 'line' | 'previewOnly'> = {},
  hasUnsavedText = false,
): OpenRequest | undefined {
  const { trigger, line } = options;
  const isFile = kind === 'file';
  const usable = resource?.availability === 'available' ? resource : undefined;
  const diff = isFile && git?.diffAvailable ? { entryId, name, git, ...(trigger && { trigger }) } : undefined;
  if (isFile && git?.status === 'deleted') return diff && { diff };
  const diffRequest = diff && { ...diff, ...(resource && { resource }) };
  const showsFile = usable && (usable.preview === 'image' || line !== undefined || hasUnsavedText);
  if (diffRequest && !showsFile) return { diff: diffRequest };
  if (!usable || kind === 'directory') return undefined;
  return { preview: { resource: usable, ...options, ...(diffRequest && { diffRequest }) } };
}
