/** Records that the bridge itself makes for the host, and what the host answers to the bridge alone. */
import {
  checkedFirst,
  defineCodec,
  LIST_MAXIMUM,
  listOf,
  objectValue,
  oneOf,
  optional,
  record,
  refuse,
  TEXT_MAXIMUM,
  variant,
} from '../codec.ts';
import type { Infer, Members, RecordOf, Validator } from '../codec.ts';
import { skillReplacementTarget } from '../skills.ts';
import { resultEnvelopeCodec } from './errors.ts';
import { authenticationStateCodec, sessionRef, vendorType } from './session.ts';

/**
 * Both limits are inclusive and count UTF-16 code units, as string length does. boundedText(1024)
 * takes an empty string and one of 1024 units, and refuses 1025. The minimum also picks the
 * wording, so with a minimum of 1 an overlong string is refused as 'expected non-empty bounded
 * string' too.
 */
const boundedText =
  (maximum: number, minimum = 0): Validator<string> =>
  (value) => {
    if (typeof value === 'string' && value.length >= minimum && value.length <= maximum) return value;
    refuse(minimum > 0 ? 'expected non-empty bounded string' : 'expected bounded string');
  };
/**
 * Nothing is trimmed, so a single space counts as non-empty.
 */
const nonEmptyText = boundedText(TEXT_MAXIMUM, 1);

/**
 * Number.isSafeInteger does not convert, so '5' is refused, as are 1.5, -1 and 2 ** 53, while 0
 * passes. The later Number calls only satisfy the type checker.
 */
const count: Validator<number> = (value) =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : refuse('expected non-negative safe integer');

/**
 * Like count but with fractions: 12.5 passes, NaN and Infinity do not.
 */
const figure: Validator<number> = (value) =>
  Number.isFinite(value) && Number(value) >= 0 ? Number(value) : refuse('expected non-negative finite number');

// ---- Sign-in ----

export const authenticationSyncCodec = defineCodec(
  record({ authEpoch: nonEmptyText, authSequence: count, state: authenticationStateCodec.parse }),
);
export interface AuthenticationSyncRequest extends Infer<typeof authenticationSyncCodec> {}

/** The page never sees the epoch: the bridge keeps it. */
export const authenticationEpochResultCodec = resultEnvelopeCodec(record({ authEpoch: nonEmptyText }));

// ---- Files that the user picked or dropped ----

const fileForm = <M extends Members>(members: M, reason: string): Validator<RecordOf<M>> => {
  const validate = record(members);
  return (value) => {
    // The key set must match exactly, and this is tested before any value. Equal counts plus every
    // given key being known mean that none is missing: the path form has three members, so adding
    // a name makes four and is refused with the form's reason. A key holding undefined still
    // counts as given. Object.hasOwn keeps inherited names such as toString from passing as
    // members.
    const given = Object.keys(objectValue(value));
    if (given.length !== Object.keys(members).length || given.some((key) => !Object.hasOwn(members, key))) {
      refuse(reason);
    }
    return validate(value);
  };
};

/**
 * Returns the same array without copying it. Subclasses such as Node's Buffer pass; a plain array
 * of numbers does not.
 */
const bytes: Validator<Uint8Array> = (value) => (value instanceof Uint8Array ? value : refuse('expected Uint8Array'));

/**
 * The bridgeFileId is checked before the source is looked at, yet it must also stay in both forms:
 * their exact key test would otherwise refuse every file that carries it.
 */
const bridgeInputFile = checkedFirst(
  { bridgeFileId: nonEmptyText },
  variant(
    'source',
    {
      path: fileForm(
        { bridgeFileId: nonEmptyText, source: oneOf('path'), path: nonEmptyText },
        'expected path file source',
      ),
      bytes: fileForm(
        {
          bridgeFileId: nonEmptyText,
          source: oneOf('bytes'),
          sizeBytes: count,
          bytes,
          mimeType: boundedText(1024),
          name: nonEmptyText,
        },
        'expected bytes file source',
      ),
    },
    'expected path or bytes',
  ),
);
export type BridgeInputFile = Infer<typeof bridgeInputFile>;

/**
 * Looks only at the array and its length, so an overlong list can be turned away before listOf
 * examines the single files.
 */
const fileList: Validator<unknown[]> = (value) =>
  Array.isArray(value) && value.length <= LIST_MAXIMUM ? value : refuse('expected bounded array');

export const registerInputFilesCodec = defineCodec(
  checkedFirst(
    { files: fileList },
    record({
      operationId: nonEmptyText,
      draftId: optional(nonEmptyText),
      session: optional(sessionRef),
      files: listOf(bridgeInputFile),
    }),
  ),
);
export interface RegisterInputFilesPayload extends Infer<typeof registerInputFilesCodec> {}

const archiveImportRequest = record({
  replacement: optional(skillReplacementTarget),
  archivePath: optional(nonEmptyText),
});
/**
 * The default replaces undefined only, so a request without a body is read as an empty object,
 * which has both fields absent. A null is not replaced.
 */
export const archiveImportCodec = defineCodec((value = {}) => archiveImportRequest(value));
export interface ArchiveImportRequest extends Infer<typeof archiveImportRequest> {}

// ---- What a page reports of itself ----

const shortText = (maximum: number) => optional(boundedText(maximum));
/**
 * Shared by the revision, sequence and counter fields below.
 */
const optionalCount = optional(count);

/**
 * Only event and source are required. Text over its limit is refused, not shortened: a
 * parserMessage of 513 units fails the whole record, so the sender has to cut it first. The
 * duration may have a fraction, the counters may not.
 */
export const rendererDiagnosticCodec = defineCodec(
  record({
    event: nonEmptyText,
    source: oneOf('bridge', 'renderer', 'store'),
    level: optional(oneOf('debug', 'info', 'warn', 'error')),
    vendorType: optional(vendorType),
    phase: shortText(128),
    type: shortText(128),
    runtimeInstanceId: shortText(128),
    nativeSessionId: shortText(256),
    turnId: shortText(256),
    reason: shortText(256),
    errorCode: shortText(256),
    parserPath: shortText(256),
    turnStatus: shortText(64),
    presentationState: shortText(64),
    parserMessage: shortText(512),
    activeSessionKey: shortText(512),
    durationMs: optional(figure),
    revision: optionalCount,
    latestRevision: optionalCount,
    expectedRevision: optionalCount,
    sequence: optionalCount,
    pendingEventCount: optionalCount,
    bufferedEventCount: optionalCount,
    generation: optionalCount,
    snapshotRevision: optionalCount,
  }),
);
export interface RendererDiagnostic extends Infer<typeof rendererDiagnosticCodec> {}
