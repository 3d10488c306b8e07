/** What pages and host exchange about files, folders and images on this computer: requests, answers, and their codes. */
import {
  defineCodec,
  identifierMatching,
  identifierValue,
  integerValue,
  listOf,
  oneOf,
  record,
  refuse,
  TEXT_MAXIMUM,
  textValue,
  variant,
} from './codec.ts';
import type { Infer, Validator } from './codec.ts';
import { membersOf } from './extension-values.ts';

// ---- Requests ----

const uuidForm = '[\\da-f]{8}(?:-[\\da-f]{4}){3}-[\\da-f]{12}';
/**
 * Without the `i` flag a capital is refused, not lowered. The length is 8 digits, three groups of
 * 5 with their hyphens, and 13 for the last: 36.
 */
const lowercaseUuid = identifierMatching(36, new RegExp(`^${uuidForm}$`), 'expected lowercase UUID');
const anyUuid = identifierMatching(36, new RegExp(`^${uuidForm}$`, 'i'), 'expected UUID');
/**
 * The check comes first, so `toLowerCase` only ever sees a text of the right form: 'A1111111-…'
 * becomes 'a1111111-…', and anything else is refused.
 */
const loweredUuid: Validator<string> = (value) => anyUuid(value).toLowerCase();

/**
 * Takes the check for ids as a parameter so that the strict and the lowering requests share one
 * set of forms. Each record lists `kind` again because a record refuses members that it does not
 * name, and because the inferred union is told apart by it.
 */
const workspaceScope = (id: Validator<string>) =>
  variant('kind', {
    channel: record({ kind: oneOf('channel'), channelId: id }),
    thread: record({ kind: oneOf('thread'), channelId: id, threadRootMessageId: id }),
    dm: record({ kind: oneOf('dm'), channelId: id, agentId: id }),
  });
const lowercaseScope = workspaceScope(lowercaseUuid);
export type DesktopWorkspaceScope = Infer<typeof lowercaseScope>;

const path = identifierValue(TEXT_MAXIMUM);

/**
 * This request and the next lower their ids; the other requests here that carry ids refuse
 * capitals. A page can therefore not reuse a capitalised id from here in, say, `openWorkspace`.
 */
export const recordLocalRequestCodec = defineCodec(record({ attachmentId: loweredUuid, localPath: path }));
export const ensureWorkspaceRequestCodec = defineCodec(record({ scope: workspaceScope(loweredUuid) }));

/** The order of its members is part of the fingerprint by which the host knows it again. */
const attachmentActionContext = record({
  workspaceId: lowercaseUuid,
  attachmentId: lowercaseUuid,
  senderType: oneOf('human', 'agent'),
  scope: lowercaseScope,
  fileName: path,
  mimeType: textValue(),
  sizeBytes: integerValue(),
});
export interface AttachmentActionContext extends Infer<typeof attachmentActionContext> {}

const attachmentLocalAction = record({ kind: oneOf('default_open', 'reveal') });
export interface AttachmentLocalAction extends Infer<typeof attachmentLocalAction> {}

/**
 * Spread into both phases, so a download repeats the operation, context and action of the resolve
 * instead of referring back to it.
 */
const fileAction = { operationId: lowercaseUuid, context: attachmentActionContext, action: attachmentLocalAction };
/**
 * `phase` picks the record. A download needs two members more, and its `requestId` has the same
 * form as the one in a 'needs_download' answer. A token that is empty or has white space in it is
 * refused.
 */
export const desktopFileActionRequestCodec = defineCodec(
  variant('phase', {
    resolve: record({ phase: oneOf('resolve'), ...fileAction }),
    download: record({
      phase: oneOf('download'),
      ...fileAction,
      requestId: lowercaseUuid,
      accessToken: identifierMatching(16384, /^\S+$/, 'expected token'),
    }),
  }),
);
export type DesktopFileActionRequest = Infer<typeof desktopFileActionRequestCodec>;

export const openWorkspaceRequestCodec = defineCodec(record({ operationId: lowercaseUuid, scope: lowercaseScope }));
export interface OpenWorkspaceRequest extends Infer<typeof openWorkspaceRequestCodec> {}

/**
 * `targetOperationId` has the same strict form as the `operationId` of the requests above, so an
 * id in capitals is refused here too.
 */
export const cancelDesktopFileRequestCodec = defineCodec(record({ targetOperationId: lowercaseUuid }));
export const cancelAllDesktopFileRequestCodec = defineCodec(record({ reason: oneOf('logout') }));

/** A list with anything but byte values in it counts as an empty image, which the host refuses as such. */
export const imageBytesCodec = defineCodec((value): Uint8Array => {
  // Bytes are passed on as the same object, without a copy or a look at each value.
  if (value instanceof Uint8Array) return value;
  // Only a value that is no list at all is refused. For `copyImage` the channel turns that refusal
  // into the failure 'invalid_image'.
  if (!Array.isArray(value)) refuse('expected image bytes');
  // The range is checked before the conversion because `Uint8Array.from` wraps: [7, 256] would
  // become 7 and 0, a damaged image. `safeParse` keeps the refusal inside, so such a list ends up
  // empty. `Infinity` leaves the number of bytes unlimited.
  const bytes = defineCodec(listOf(integerValue(0, 255), Infinity)).safeParse(value);
  return Uint8Array.from(bytes.success ? bytes.data : []);
});

/**
 * The bytes go through the same codec as for copying, so a list with a wrong value arrives as an
 * empty image while the request itself still passes.
 */
export const sharePngSaveRequestCodec = defineCodec(
  membersOf({ suggestedFileName: textValue(), bytes: imageBytesCodec }),
);
export interface SharePngSaveRequest extends Infer<typeof sharePngSaveRequestCodec> {}

/**
 * The type is matched without regard to case: 'IMAGE/PNG' passes, 'image/svg+xml' does not, and
 * the channel answers the latter with 'invalid_request'.
 */
export const imageSaveRequestCodec = defineCodec(
  record({
    bytes: imageBytesCodec,
    mimeType: identifierMatching(64, /^image\/(?:png|jpeg|jpg|gif|webp|bmp)$/i, 'expected image type'),
    suggestedFileName: textValue(),
  }),
);
export interface ImageSaveRequest extends Infer<typeof imageSaveRequestCodec> {}

// ---- Answers ----

export const recordLocalErrorCodes = [
  'invalid_sender',
  'invalid_request',
  'path_unsafe',
  'source_conflict',
  'io_failed',
  'daemon_unavailable',
] as const;
/**
 * There is no 'invalid_request' here: the channel answers input that fails its check with
 * 'invalid_scope'. The codes that the channel table gives by itself have to stay in these lists,
 * since its answers are typed by them.
 */
export const ensureWorkspaceErrorCodes = [
  'invalid_sender',
  'invalid_scope',
  'path_unsafe',
  'io_failed',
  'daemon_unavailable',
] as const;
/**
 * These travel under the status 'launch_failed', not 'failed'.
 */
export const localFileActionErrorCodes = [
  'invalid_sender',
  'invalid_request',
  'operation_capacity_exceeded',
  'open_failed',
  'reveal_failed',
  'protocol_error',
] as const;
export const openWorkspaceErrorCodes = [
  'invalid_sender',
  'invalid_request',
  'operation_capacity_exceeded',
  'invalid_scope',
  'path_unsafe',
  'io_failed',
  'daemon_unavailable',
  'unauthorized',
  'protocol_error',
  'open_failed',
] as const;
export const cancelErrorCodes = ['invalid_sender', 'invalid_request', 'protocol_error'] as const;
/**
 * Shared by copying and saving, which have one check for their answers.
 */
export const imageActionErrorCodes = [
  'invalid_sender',
  'invalid_request',
  'invalid_image',
  'write_failed',
  'clipboard_failed',
  'protocol_error',
  'unsupported',
] as const;

/** The answer when it has one of its forms, else nothing. */
const check =
  <T>(form: Validator<T>) =>
  (reply: unknown): T | undefined => {
    // A refusal becomes undefined instead of an exception, which lets the channel put its fallback
    // in place with `??`.
    const checked = defineCodec(form).safeParse(reply);
    return checked.success ? checked.data : undefined;
  };

/**
 * One record for all statuses that come with nothing else. Given to `variant` as its last
 * argument, it takes the statuses that have no entry of their own, and an extra member still
 * spoils the answer: 'completed' with an `errorCode` is refused.
 */
const ended = <const Status extends string>(...statuses: Status[]) => record({ status: oneOf(...statuses) });
/**
 * Keyed by the status so that `variant` can find it. The code must be one of the operation's own
 * list; 'invalid_scope' is thus no valid failure of `recordAttachmentLocal`.
 */
const failedWith = <const Code extends string>(codes: readonly Code[]) => ({
  failed: record({ status: oneOf('failed'), errorCode: oneOf(...codes) }),
});

export const checkRecordLocalResult = check(
  variant('status', failedWith(recordLocalErrorCodes), ended('recorded', 'unchanged')),
);
export const checkEnsureWorkspaceResult = check(
  variant('status', failedWith(ensureWorkspaceErrorCodes), ended('ready')),
);
/**
 * Spelled out because its failure has another status. A plain 'failed' is refused even with a
 * known code, and the page then gets 'launch_failed' with 'protocol_error'.
 */
export const checkLocalFileActionResult = check(
  variant(
    'status',
    {
      needs_download: record({ status: oneOf('needs_download'), requestId: lowercaseUuid }),
      launch_failed: record({ status: oneOf('launch_failed'), errorCode: oneOf(...localFileActionErrorCodes) }),
    },
    ended('completed', 'silent_failure', 'cancelled'),
  ),
);
export const checkOpenWorkspaceResult = check(
  variant('status', failedWith(openWorkspaceErrorCodes), ended('completed', 'cancelled')),
);
/**
 * An operation that is unknown or already over is an ordinary answer here, without an error code.
 */
export const checkCancelDesktopFileResult = check(
  variant('status', failedWith(cancelErrorCodes), ended('cancelled', 'not_found', 'already_terminal')),
);
export const checkCancelAllDesktopFileResult = check(
  variant('status', failedWith(cancelErrorCodes), ended('completed')),
);
export const checkImageActionResult = check(
  variant('status', failedWith(imageActionErrorCodes), ended('completed', 'cancelled')),
);

/**
 * Takes the undefined of a refused reply out of the check's return type. The answer types follow
 * from the checks, so a new status or code is added there and nowhere else.
 */
type Checked<Check extends (reply: unknown) => unknown> = NonNullable<ReturnType<Check>>;
export type RecordLocalResult = Checked<typeof checkRecordLocalResult>;
export type EnsureWorkspaceResult = Checked<typeof checkEnsureWorkspaceResult>;
export type DesktopFileActionResult = Checked<typeof checkLocalFileActionResult>;
export type OpenWorkspaceResult = Checked<typeof checkOpenWorkspaceResult>;
export type CancelDesktopFileResult = Checked<typeof checkCancelDesktopFileResult>;
export type CancelAllDesktopFileResult = Checked<typeof checkCancelAllDesktopFileResult>;
export type ImageActionResult = Checked<typeof checkImageActionResult>;
