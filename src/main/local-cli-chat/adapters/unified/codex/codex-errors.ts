/** How Codex tells that something failed, live and in stored threads. */
import type { CodexNativeErrorCode } from '#shared-types/local-cli-chat/native-errors.ts';
import { isText, type JsonObject, objectIn } from '../../../../kit/json.ts';
import { nativeCodeIn, type NativeErrorReport, normalizeErrorReport } from '../errors.ts';
import { countIn, ordinalIn } from '../../native-values.ts';

/** The error of a turn or a notification, for `normalizeErrorReport`. */
export function codexErrorReport(error: JsonObject): NativeErrorReport {
  const texts = [error.message, error.additionalDetails].filter((text) => isText(text) && text.trim() !== '');
  const { code, httpStatus } = codexErrorEvidence(error.codexErrorInfo);
  const message = [...new Set(texts)].join('\n') || code || 'turn_execution_failed';
  return {
    message,
    code: code === 'other' ? codeOfWording(message) : code,
    context: { nativeSource: 'codex', ...(httpStatus !== undefined && { httpStatus }) },
    source: 'protocol',
  };
}

/** A name, or a name with particulars below it. */
function codexErrorEvidence(info: unknown): { code?: string; httpStatus?: number } {
  if (isText(info)) return { code: nativeCodeIn(info) };
  const [entry, ...others] = Object.entries(objectIn(info));
  const code = entry && others.length === 0 ? nativeCodeIn(entry[0]) : undefined;
  return code ? { code, httpStatus: countIn(objectIn(entry?.[1]).httpStatusCode) } : {};
}

/** When it gives up, Codex calls most failures "other", even those that it named while it still tried again. */
const codeOfWording = (message: string): CodexNativeErrorCode =>
  unnamedFailures.find(([wording]) => wording.test(message))?.[1] ?? 'other';

const unnamedFailures: readonly (readonly [RegExp, CodexNativeErrorCode])[] = [
  [/^unexpected status 401\b/, 'unauthorized'],
  [/^unexpected status 5\d\d\b/, 'internalServerError'],
  [/^stream disconnected before completion/, 'responseStreamDisconnected'],
  [/"type":\s*"invalid_request_error"/, 'badRequest'],
];

export function codexRetryDetails(params: JsonObject, error: JsonObject) {
  const [, told, toldMaximum] = /\bReconnecting\.\.\.\s+(\d+)\/(\d+)\b/.exec(String(error.message)) ?? [];
  const isCounted = ordinalIn(params.attempt) !== undefined || ordinalIn(params.maxAttempts) !== undefined;
  const report = codexErrorReport(error);
  return {
    attempt: ordinalIn(isCounted ? params.attempt : Number(told)),
    maxAttempts: ordinalIn(isCounted ? params.maxAttempts : Number(toldMaximum)),
    reason: Object.keys(error).length > 0 ? normalizeErrorReport({ ...report, retryable: true }).code : undefined,
    retryAfterSeconds: countIn(params.retryAfterSeconds),
  };
}
