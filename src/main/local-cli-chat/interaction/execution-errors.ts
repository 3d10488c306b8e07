import {
  type ErrorCategory,
  type ErrorStage,
  errorResult,
  type FailedResult,
  LocalCliOperationError,
} from '#shared-types/local-cli-chat/errors.ts';
import { CliCredentialResolutionError } from '../credential-resolution/index.ts';
import { CodedError, errorMessage } from '../../kit/errors.ts';

/** What may be told to the page as it is, with the place where it belongs. */
const publicErrors = {
  invalid_request: ['process', 'process_start'],
  vendor_unavailable: ['process', 'process_start'],
  authentication_required: ['authentication', 'authentication'],
  remote_authorization_revoked: ['process', 'process_start'],
  provider_unavailable: ['model', 'selection'],
  subscription_required: ['process', 'process_start'],
  working_directory_missing: ['process', 'process_start'],
  native_session_missing: ['process', 'session_operation'],
  session_busy: ['process', 'session_operation'],
  unsupported_capability: ['process', 'process_start'],
} as const satisfies Record<string, [ErrorCategory, ErrorStage]>;
export type PublicErrorCode = keyof typeof publicErrors;

const isPublicErrorCode = (code: string | undefined): code is PublicErrorCode =>
  code !== undefined && Object.hasOwn(publicErrors, code);

/** A reason for which a session cannot be used, as the page may see it. */
export const publicReason = (reason: string | undefined): PublicErrorCode =>
  isPublicErrorCode(reason) ? reason : 'unsupported_capability';

export class SessionExecutionError extends CodedError<PublicErrorCode> {
  override readonly name = 'SessionExecutionError';
}

export function toErrorResult(failure: unknown): FailedResult {
  if (failure instanceof LocalCliOperationError) return { ok: false, error: failure.errorInfo };
  if (failure instanceof CliCredentialResolutionError) return { ok: false, error: failure.toErrorInfo() };
  const code = errorMessage(failure);
  if (!isPublicErrorCode(code)) {
    return errorResult('local_cli_internal_error', undefined, 'unknown', false, { stage: 'process_start' });
  }
  const [category, stage] = publicErrors[code];
  return errorResult(code, undefined, category, false, { stage });
}
