/** The one failure value of the system and the envelope in which every answer travels. */
import {
  absentValue,
  BRIDGE_DETAIL_MAXIMUM,
  defineCodec,
  objectValue,
  oneOf,
  optional,
  record,
  refuse,
  TEXT_MAXIMUM,
  textValue,
} from '../codec.ts';
import type { Codec, Infer, Validator } from '../codec.ts';
import { boolean, finiteNumber, identifier, integer, text } from '../values.ts';
import { sessionRef, vendorType } from './session.ts';

/**
 * Every field is optional, so a reporter fills in only what it knows. The reset times go through
 * identifier and are not parsed as dates here. One field also steers validation: unifiedError
 * reads normalizationSource to choose the length limit for details.
 */
const unifiedErrorContext = record({
  httpStatus: optional(finiteNumber),
  nativeSource: optional(oneOf('codex', 'claude')),
  nativeCode: optional(identifier),
  nativeSubtype: optional(identifier),
  nativeReason: optional(identifier),
  normalizationSource: optional(
    oneOf('native_code', 'native_subtype', 'native_reason', 'bridge', 'legacy_message', 'local'),
  ),
  internalReason: optional(identifier),
  exitCode: optional(finiteNumber),
  signal: optional(identifier),
  projectName: optional(identifier),
  limitScope: optional(oneOf('five_hour', 'monthly', 'weekly', 'both', 'account_credit')),
  classification: optional(oneOf('classified', 'unclassified')),
  fiveHourResetAt: optional(identifier),
  monthlyResetAt: optional(identifier),
  weeklyResetAt: optional(identifier),
  upgradeAvailable: optional(boolean),
});
export interface UnifiedErrorContext extends Infer<typeof unifiedErrorContext> {}

/**
 * Kept as a constant tuple because it feeds both the validator and, through Infer, the
 * ErrorCategory type. A category added here reaches both at once.
 */
export const errorCategories = [
  'authentication',
  'rate_limit',
  'permission',
  'model',
  'context_limit',
  'tool',
  'process',
  'protocol',
  'unknown',
] as const;
export const errorCategory = oneOf(...errorCategories);
export type ErrorCategory = Infer<typeof errorCategory>;

export const errorStage = oneOf(
  'selection',
  'authentication',
  'credential',
  'configuration',
  'process_start',
  'native_initialization',
  'input_delivery',
  'turn_execution',
  'history',
  'resource',
  'session_operation',
);
export type ErrorStage = Infer<typeof errorStage>;

/**
 * Builds the same record for two limits. Only the bound on details differs, so the type inferred
 * from plainError describes a bridge error as well.
 */
const errorWithDetails = (detailMaximum: number) =>
  record({
    context: optional(unifiedErrorContext),
    category: errorCategory,
    code: optional(identifier),
    message: text,
    details: optional(textValue(detailMaximum)),
    availableCreditsAtFailure: optional(integer),
    retryable: boolean,
    stage: optional(errorStage),
    vendorType: optional(vendorType),
    session: optional(sessionRef),
    diagnosticId: optional(identifier),
  });
const plainError = errorWithDetails(TEXT_MAXIMUM);
const bridgeError = errorWithDetails(BRIDGE_DETAIL_MAXIMUM);
export interface UnifiedError extends Infer<typeof plainError> {}

/** The model bridge reports whole answers of a provider as details. */
export const unifiedError: Validator<UnifiedError> = (value) => {
  // The cast only allows a look at one field; nothing inside is checked yet. A missing or null
  // context gives undefined and leads to plainError. Whichever record is chosen then validates the
  // whole value, context included.
  const { context } = objectValue(value) as { context?: { normalizationSource?: unknown } | null };
  return context?.normalizationSource === 'bridge' ? bridgeError(value) : plainError(value);
};

// ---- Answers ----

export interface FailedResult {
  ok: false;
  error: UnifiedError;
}
export type ResultEnvelope<T> = { ok: true; data: T } | FailedResult;

/**
 * Both records are built once per codec, not on each parse. The discriminator is read first and a
 * single branch runs, so a refusal speaks of the branch the sender meant: with ok false the data
 * validator is never called.
 */
export function resultEnvelopeCodec<T>(data: Validator<T>): Codec<ResultEnvelope<T>> {
  const success = record({ ok: oneOf(true), data });
  const failure = record({ ok: oneOf(false), error: unifiedError });
  return defineCodec((value) => {
    const { ok } = objectValue(value);
    // The comparison is strict: 1, 'true' or a missing ok passes both tests and ends in the
    // refusal.
    if (ok === true) return success(value) as ResultEnvelope<T>;
    if (ok === false) return failure(value);
    refuse('expected boolean discriminator', '.ok');
  });
}

export const voidResultCodec = resultEnvelopeCodec(absentValue());
export type VoidResult = Infer<typeof voidResultCodec>;

/**
 * The return type is the success branch alone, so the caller can read data without testing ok
 * first.
 */
export const succeeded = <T>(data: T): { ok: true; data: T } => ({ ok: true, data });

/**
 * Only code is required. Since extra is spread last it wins over the earlier arguments:
 * errorResult('x', 'a', 'tool', false, { retryable: true }) is retryable. The value is checked by
 * the types only; no validator runs here.
 */
export const errorResult = (
  code: string,
  message = code,
  category: ErrorCategory = 'protocol',
  retryable = false,
  extra: Partial<UnifiedError> = {},
): FailedResult => ({ ok: false, error: { category, code, message, retryable, ...extra } });

export const unsupportedCapabilityResult = (): FailedResult => errorResult('unsupported_capability');
/**
 * The undefined lets the default apply, so the message is the code itself.
 */
export const authenticationRequiredResult = (): FailedResult =>
  errorResult('authentication_required', undefined, 'authentication');
export const invalidBridgeResponse = (): FailedResult => errorResult('invalid_bridge_response');
export const invalidRequestResult = (): FailedResult => errorResult('invalid_request');
/**
 * The one ready-made failure here that is marked retryable.
 */
export const requestFailedResult = (): FailedResult => errorResult('request_failed', undefined, 'process', true);

/** Thrown by operations of the host that fail in a known way. */
export class LocalCliOperationError extends Error {
  override readonly name = 'LocalCliOperationError';
  /**
   * Has the shape of FailedResult's error, so a catcher can put it into an answer unchanged.
   */
  readonly errorInfo: UnifiedError;

  /**
   * The Error's own message is always the code. A message in extra changes errorInfo.message
   * alone, so the two can differ.
   */
  constructor(category: ErrorCategory, code: string, extra: Partial<UnifiedError> = {}) {
    super(code);
    this.errorInfo = { category, code, message: code, retryable: false, ...extra };
  }
}
