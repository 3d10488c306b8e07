/** The folder of a session: its files, their git state, what the agent made, and the programs that open a file. */
import { exactly, identifierMatching, listOf, oneOf, optional, record, refined, refuse, variant } from '../codec.ts';
import type { Infer } from '../codec.ts';
import { boolean, identifier, integer, name, shortLabel, text, title, utcTimestamp } from '../values.ts';
import { resourceDescriptor } from './messages.ts';

export const sessionGitSummary = record({
  state: oneOf('ready', 'not_git', 'unavailable'),
  scope: oneOf('primary_working_directory'),
  branch: optional(title),
  detachedCommit: optional(shortLabel),
  upstream: optional(title),
  ahead: optional(integer),
  behind: optional(integer),
  codeAdded: optional(integer),
  codeRemoved: optional(integer),
  trackingBasis: optional(oneOf('local_remote_ref')),
  historicalBranchFallback: optional(title),
  observedAt: utcTimestamp,
});
export interface SessionGitSummary extends Infer<typeof sessionGitSummary> {}

const gitFileStatus = record({
  status: oneOf('added', 'modified', 'deleted', 'renamed', 'copied', 'untracked', 'conflicted'),
  staged: boolean,
  unstaged: boolean,
  diffAvailable: boolean,
  previousPath: optional(identifier),
});
export interface GitFileStatus extends Infer<typeof gitFileStatus> {}

const directoryEntry = record({
  entryId: identifier,
  name,
  kind: oneOf('file', 'directory', 'symlink'),
  targetKind: optional(oneOf('file', 'directory')),
  hidden: boolean,
  expandable: boolean,
  resource: optional(resourceDescriptor),
  git: optional(gitFileStatus),
});
export interface DirectoryEntry extends Infer<typeof directoryEntry> {}

export const directoryListing = record({
  items: listOf(directoryEntry),
  directoryRevision: identifier,
  targetPathSegments: optional(listOf(identifier)),
});
export interface DirectoryListing extends Infer<typeof directoryListing> {}

const productResource = record({
  readOnly: exactly(true, 'expected true'),
  productId: identifier,
  source: oneOf('structured_file_event', 'explicit_registration'),
  sourceTurnId: identifier,
  sourceItemId: identifier,
  changeType: oneOf('created', 'modified', 'overwritten', 'moved', 'deleted', 'registered'),
  resource: resourceDescriptor,
});
export interface ProductResource extends Infer<typeof productResource> {}

export const productResourceList = record({ items: listOf(productResource), revision: identifier });
export interface ProductResourceList extends Infer<typeof productResourceList> {}

// ---- Programs that open a file ----

export const applicationId = identifierMatching(512, /^[0-9a-f]{64}$/, 'expected SHA-256 application ID');

const pngDataUrl = refined(text, (url) => {
  if (!/^data:image\/png;base64,[a-z\d+/]+={0,2}$/i.test(url)) refuse('expected PNG data URL');
});

const openWithApplication = record({
  applicationId,
  iconDataUrl: optional(pngDataUrl),
  name,
  isDefault: boolean,
});
export interface OpenWithApplication extends Infer<typeof openWithApplication> {}

const APPLICATION_MAXIMUM = 5;
export const localResourceApplications = variant(
  'status',
  {
    available: record({
      status: oneOf('available'),
      applications: refined(listOf(openWithApplication), (applications) => {
        if (applications.length > APPLICATION_MAXIMUM) refuse(`maximum length is ${APPLICATION_MAXIMUM}`);
      }),
      canUseSystemPicker: boolean,
    }),
  },
  record({ status: oneOf('unavailable'), reason: oneOf('missing', 'changed', 'denied', 'unsupported') }),
);
export type LocalResourceApplications = Infer<typeof localResourceApplications>;

/** Below this path of their own origin the pages find the file behind a handle. */
export const LOCAL_MEDIA_PATH = '/local-media/';
export const localMediaPath = (resourceId: string): string => LOCAL_MEDIA_PATH + encodeURIComponent(resourceId);
