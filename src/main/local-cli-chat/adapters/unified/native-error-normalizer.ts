/** What the agents' own names of failures mean here. */
import type { ErrorCategory, UnifiedErrorContext } from '#shared-types/local-cli-chat/errors.ts';
import {
  type ClaudeApiErrorCode,
  type ClaudeResultErrorSubtype,
  type ClaudeStopReason,
  type CodexNativeErrorCode,
  isClaudeApiErrorCode,
  isClaudeResultErrorSubtype,
  isClaudeStopReason,
  isCodexNativeErrorCode,
} from '#shared-types/local-cli-chat/native-errors.ts';

/**
 * The constants below share these objects between tables, and normalizeNativeError compares some
 * of them by identity, so a policy must not be changed or copied on its way there.
 */
export interface ErrorPolicy {
  category: ErrorCategory;
  code: string;
  retryable: boolean;
}

export interface NormalizedNativeError extends ErrorPolicy {
  normalizationSource: 'native_code' | 'native_subtype' | 'native_reason';
}

/**
 * A final policy tells the caller that the same request should not simply be sent again; passing
 * differs from it in the retryable flag alone.
 */
const final = (category: ErrorCategory, code: string): ErrorPolicy => ({ category, code, retryable: false });
const passing = (category: ErrorCategory, code: string): ErrorPolicy => ({ category, code, retryable: true });

/**
 * It shares its code with toolFailed and turnFailed, yet normalizeNativeError sets aside this one
 * object, because it tells only that something failed. The other two name a category and so can
 * decide.
 */
const failedSomehow = final('unknown', 'turn_execution_failed');
const contextLimit = final('context_limit', 'context_limit_exceeded');
const modelUnavailable = final('model', 'upstream_model_unavailable');
const policyRestricted = final('permission', 'upstream_policy_restricted');
const rateLimit = passing('rate_limit', 'rate_limit_exceeded');
const serviceUnavailable = passing('protocol', 'upstream_service_unavailable');
const sessionBudget = final('rate_limit', 'session_budget_exceeded');
const structuredOutput = final('protocol', 'structured_output_failed');
const toolFailed = final('tool', 'turn_execution_failed');
const turnFailed = final('protocol', 'turn_execution_failed');
const turnLimit = final('protocol', 'turn_limit_exceeded');
const unauthorized = final('authentication', 'upstream_authentication_failed');
/**
 * Stands for names that have no policy. Lookups must return this very object: an equal copy would
 * pass the identity check in normalizeNativeError and beat evidence that says more.
 */
const unmapped = final('unknown', 'unmapped_native_error');

/**
 * The Record type demands an entry for each code of the union, so a code added there does not
 * compile until a policy is chosen here. Codes may share a policy, as the connection and server
 * failures do.
 */
const codexNativeErrorPolicies: Record<CodexNativeErrorCode, ErrorPolicy> = {
  contextWindowExceeded: contextLimit,
  sessionBudgetExceeded: sessionBudget,
  usageLimitExceeded: final('rate_limit', 'upstream_usage_limit_exceeded'),
  rateLimitExceeded: rateLimit,
  serverOverloaded: serviceUnavailable,
  cyberPolicy: policyRestricted,
  misalignmentPolicyViolation: policyRestricted,
  httpConnectionFailed: serviceUnavailable,
  responseStreamConnectionFailed: serviceUnavailable,
  internalServerError: serviceUnavailable,
  unauthorized,
  badRequest: final('protocol', 'upstream_invalid_request'),
  threadRollbackFailed: final('protocol', 'native_session_state_error'),
  sandboxError: final('permission', 'sandbox_execution_failed'),
  responseStreamDisconnected: serviceUnavailable,
  responseTooManyFailedAttempts: serviceUnavailable,
  activeTurnNotSteerable: final('protocol', 'session_busy'),
  other: unmapped,
};

/**
 * Names that mean the same as a Codex code use the same constant, so rate_limit here and
 * rateLimitExceeded there both end as rate_limit_exceeded with a retry allowed.
 */
const claudeApiErrorPolicies: Record<ClaudeApiErrorCode, ErrorPolicy> = {
  authentication_failed: unauthorized,
  oauth_org_not_allowed: final('permission', 'upstream_organization_not_allowed'),
  billing_error: final('authentication', 'upstream_billing_error'),
  rate_limit: rateLimit,
  overloaded: serviceUnavailable,
  invalid_request: final('protocol', 'upstream_invalid_request'),
  model_not_found: modelUnavailable,
  server_error: serviceUnavailable,
  unknown: unmapped,
  max_output_tokens: final('context_limit', 'output_limit_exceeded'),
};

/**
 * The first entry is the vague one: error_during_execution gives way to a stop reason that says
 * more, while the limits named below it stand on their own.
 */
const claudeResultSubtypePolicies: Record<ClaudeResultErrorSubtype, ErrorPolicy> = {
  error_during_execution: failedSomehow,
  error_max_turns: turnLimit,
  error_max_budget_usd: sessionBudget,
  error_max_structured_output_retries: structuredOutput,
};

/**
 * The entry for completed is there because the Record type needs it; normalizeNativeError leaves
 * that reason out before it looks here.
 */
const claudeStopReasonPolicies: Record<ClaudeStopReason, ErrorPolicy> = {
  blocking_limit: rateLimit,
  rapid_refill_breaker: final('context_limit', 'context_compaction_thrashed'),
  prompt_too_long: contextLimit,
  image_error: toolFailed,
  model_error: modelUnavailable,
  api_error: serviceUnavailable,
  malformed_tool_use_exhausted: toolFailed,
  aborted_streaming: turnFailed,
  aborted_tools: toolFailed,
  stop_hook_prevented: toolFailed,
  hook_stopped: toolFailed,
  tool_deferred: toolFailed,
  max_turns: turnLimit,
  background_requested: final('tool', 'unsupported_capability'),
  completed: unmapped,
  budget_exhausted: sessionBudget,
  structured_output_retry_exhausted: structuredOutput,
  tool_deferred_unavailable: toolFailed,
  turn_setup_failed: turnFailed,
};

/** How a turn ended says less than a known code, and "it failed" says nothing: the most telling evidence decides. */
export function normalizeNativeError({
  nativeSource,
  nativeCode: code,
  nativeSubtype: subtype,
  nativeReason: reason,
}: UnifiedErrorContext): NormalizedNativeError | undefined {
  // The order of this list is the order of precedence: code, then subtype, then reason, unless a
  // full context moves the reason to the front.
  const evidence: [NormalizedNativeError['normalizationSource'], ErrorPolicy][] = [];
  if (code !== undefined) evidence.push(['native_code', policyOfCode(code, nativeSource)]);
  // A subtype that is not known is still pushed, as unmapped. A failure with an unfamiliar name
  // thus gives unmapped_native_error and not undefined, which would read as no failure at all.
  if (subtype !== undefined) {
    evidence.push([
      'native_subtype',
      isClaudeResultErrorSubtype(subtype) ? claudeResultSubtypePolicies[subtype] : unmapped,
    ]);
  }
  // A turn that ended normally is no evidence of an error, so with this reason alone the list
  // stays empty and the result is undefined.
  if (reason !== undefined && reason !== 'completed') {
    const policy = isClaudeStopReason(reason) ? claudeStopReasonPolicies[reason] : unmapped;
    // The service may well have named an error as well, but only because the context was full.
    if (isContextFull(reason)) evidence.unshift(['native_reason', policy]);
    else evidence.push(['native_reason', policy]);
  }
  // Subtype error_during_execution with reason max_turns: the first policy is failedSomehow and is
  // passed over, turnLimit decides, and the source becomes native_reason. If every policy is
  // vague, the first in the list is taken.
  const decisive = evidence.find(([, policy]) => policy !== unmapped && policy !== failedSomehow) ?? evidence[0];
  // Spreading makes a new object, so callers never hold the shared policy itself. Without evidence
  // decisive is undefined and is returned as such.
  return decisive && { ...decisive[1], normalizationSource: decisive[0] };
}

/** The service refuses a full context like any bad request. Only the end of the turn tells them apart. */
export const isContextFull = (nativeReason: string | undefined): boolean =>
  nativeReason === 'rapid_refill_breaker' || nativeReason === 'prompt_too_long';

/**
 * The source rules out the other agent's table. When it is neither claude nor codex, both are
 * tried, Codex first; a name that the permitted tables lack becomes unmapped.
 */
function policyOfCode(code: string, source: UnifiedErrorContext['nativeSource']): ErrorPolicy {
  if (source !== 'claude' && isCodexNativeErrorCode(code)) return codexNativeErrorPolicies[code];
  if (source !== 'codex' && isClaudeApiErrorCode(code)) return claudeApiErrorPolicies[code];
  return unmapped;
}
