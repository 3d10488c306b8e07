/** How the agents and the model bridge name their own failures. */

const codexNativeErrorCodes = [
  'contextWindowExceeded',
  'sessionBudgetExceeded',
  'usageLimitExceeded',
  'rateLimitExceeded',
  'serverOverloaded',
  'cyberPolicy',
  'misalignmentPolicyViolation',
  'httpConnectionFailed',
  'responseStreamConnectionFailed',
  'internalServerError',
  'unauthorized',
  'badRequest',
  'threadRollbackFailed',
  'sandboxError',
  'responseStreamDisconnected',
  'responseTooManyFailedAttempts',
  'activeTurnNotSteerable',
  'other',
] as const;
export type CodexNativeErrorCode = (typeof codexNativeErrorCodes)[number];
export const isCodexNativeErrorCode = membership(codexNativeErrorCodes);

const claudeApiErrorCodes = [
  'authentication_failed',
  'oauth_org_not_allowed',
  'billing_error',
  'rate_limit',
  'overloaded',
  'invalid_request',
  'model_not_found',
  'server_error',
  'unknown',
  'max_output_tokens',
] as const;
export type ClaudeApiErrorCode = (typeof claudeApiErrorCodes)[number];
export const isClaudeApiErrorCode = membership(claudeApiErrorCodes);

const claudeResultErrorSubtypes = [
  'error_during_execution',
  'error_max_turns',
  'error_max_budget_usd',
  'error_max_structured_output_retries',
] as const;
export type ClaudeResultErrorSubtype = (typeof claudeResultErrorSubtypes)[number];
export const isClaudeResultErrorSubtype = membership(claudeResultErrorSubtypes);

const claudeStopReasons = [
  'blocking_limit',
  'rapid_refill_breaker',
  'prompt_too_long',
  'image_error',
  'model_error',
  'api_error',
  'malformed_tool_use_exhausted',
  'aborted_streaming',
  'aborted_tools',
  'stop_hook_prevented',
  'hook_stopped',
  'tool_deferred',
  'max_turns',
  'background_requested',
  'completed',
  'budget_exhausted',
  'structured_output_retry_exhausted',
  'tool_deferred_unavailable',
  'turn_setup_failed',
] as const;
export type ClaudeStopReason = (typeof claudeStopReasons)[number];
export const isClaudeStopReason = membership(claudeStopReasons);

export type LocalModelBridgeErrorCode =
  | 'bridge_unavailable'
  | 'bridge_version_mismatch'
  | 'bridge_route_invalid'
  | 'bridge_upstream_unavailable'
  | 'bridge_conversion_failed'
  | 'bridge_response_too_large'
  | 'bridge_process_exited'
  | 'bridge_recovery_failed';

function membership<T extends string>(values: readonly T[]): (value: unknown) => value is T {
  const known: ReadonlySet<unknown> = new Set(values);
  return (value): value is T => known.has(value);
}
