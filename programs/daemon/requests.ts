/*
 * Describes the request bodies that the daemon accepts for attachments and support bundles, and
 * derives their types from the same validators, so that check and type cannot drift apart. The
 * server parses with the two codecs before it acts.
 */
import {
  defineCodec,
  exactly,
  identifierMatching,
  identifierValue,
  type Infer,
  integerValue,
  oneOf,
  optional,
  record,
  type Validator,
} from '#shared-types/codec.ts';
import { type DesktopWorkspaceScope, ensureWorkspaceRequestCodec } from '#shared-types/desktop-results.ts';
import { identifier, text } from '#shared-types/values.ts';

const uuid = identifierMatching(36, /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/, 'expected lowercase UUID');
/**
 * Borrows the check from the shared codec by wrapping the value as a whole request and taking the
 * scope out again, so both routes accept the same scopes.
 */
const scope: Validator<DesktopWorkspaceScope> = (value) => ensureWorkspaceRequestCodec.validate({ scope: value }).scope;

const context = record({
  workspaceId: uuid,
  attachmentId: uuid,
  senderType: oneOf('human', 'agent'),
  scope,
  fileName: identifierValue(4096),
  mimeType: text,
  sizeBytes: integerValue(),
});
export interface AttachmentContext extends Infer<typeof context> {}

/**
 * The size may be 0 and at most 50 MiB, which is 52,428,800 bytes.
 */
const download = record({
  url: identifierMatching(65536, /^https?:\/\//, 'expected address'),
  fileName: identifierValue(4096),
  contentType: text,
  sizeBytes: integerValue(0, 50 * 1024 * 1024),
  checksum: identifierMatching(64, /^[\da-f]{64}$/, 'expected SHA-256 digest'),
  expiresAt: identifier,
});
export interface Download extends Infer<typeof download> {}

/** Without a request id it asks for the file, with one it continues or ends a download that was offered. */
export const attachmentRequestCodec = defineCodec(
  record({
    context,
    requestId: optional(uuid),
    download: optional(download),
    cancel: optional(exactly(true, 'expected true')),
  }),
);

/**
 * The id later names a folder of logs, so it may hold only hexadecimal digits and hyphens, no dots
 * or separators.
 */
export const supportBundleRequestCodec = defineCodec(
  record({
    requestId: identifierMatching(36, /^[\da-f-]{36}$/i, 'expected UUID'),
    desktopAppVersion: text,
    locale: text,
  }),
);
export interface SupportBundleRequest extends Infer<typeof supportBundleRequestCodec> {}
