/** Every failure of an agent, a provider, a gateway or the model bridge becomes the one error of the system here. */
import { cutUnits } from '#app-shared/base/text.ts';
import type {
  ErrorCategory,
  ErrorStage,
  UnifiedError,
  UnifiedErrorContext,
} from '#shared-types/local-cli-chat/errors.ts';
import { isText, objectIn, textIn, jsonIn } from '../../../kit/json.ts';
import {
  classifyErrorCategory,
  classifyErrorCode,
  type ErrorSource,
  isRetryableErrorText,
  policyOfWording,
} from './error-wording.ts';
import { normalizeNativeError } from './native-error-normalizer.ts';
import { redactErrorText } from './redact-error-text.ts';

export { isGatewayQuotaMessage, isSubscriptionLimitMessage, subscriptionLimitScope } from './error-wording.ts';

export interface NativeErrorReport {
  message: string;
  /** The failure's own name, if the agent or the provider gave one. */
  code?: string;
  context?: UnifiedErrorContext;
  source?: ErrorSource;
  /** What the agent says about it; otherwise the kind of failure decides. */
  retryable?: boolean;
}

interface Verdict {
  category: ErrorCategory;
  code: string;
  retryable: boolean;
  normalizationSource: UnifiedErrorContext['normalizationSource'];
  stage?: ErrorStage;
  details?: string;
}

/** What may be shown of the words of an agent or a provider. */
export const errorDetails = (text: string | undefined): string | undefined =>
  cutUnits(redactErrorText(text) ?? '', 2000) || undefined;

/** The result's message is its code. What was written about the failure survives only in the details, without secrets. */
export function normalizeErrorReport(report: NativeErrorReport): UnifiedError {
  const nativeCode = nativeCodeIn(report.code);
  const context = { ...(nativeCode && { nativeCode }), ...report.context };
  const verdict = verdictOfBridge(report.message) ?? {
    ...verdictOn(report, context),
    details: errorDetails(report.message.replace(BRIDGE_MARKER, '$2')),
  };
  const { normalizationSource, details, stage = 'turn_execution', ...policy } = verdict;
  return {
    ...policy,
    message: policy.code,
    ...(details && { details }),
    stage,
    context: { ...context, normalizationSource },
  };
}

function verdictOn({ code, message, source, retryable }: NativeErrorReport, context: UnifiedErrorContext): Verdict {
  const text = `${code ?? ''} ${message}`.toLowerCase();
  const worded = policyOfWording(text, context);
  if (worded) return { ...worded, retryable: false, normalizationSource: 'legacy_message' };
  const native = normalizeNativeError(context);
  if (native) return { ...native, retryable: retryable ?? native.retryable };
  const category = classifyErrorCategory(text, source);
  const generic = classifyErrorCode(category, text, source);
  return {
    category,
    code: generic,
    retryable: generic !== 'credits_exhausted' && (retryable ?? isRetryableErrorText(category, text)),
    normalizationSource: 'legacy_message',
  };
}

/** A name, not a sentence. */
export const nativeCodeIn = (value: unknown): string | undefined => {
  const code = textIn(value);
  return code && /^[\w.:-]{1,100}$/.test(code) ? code : undefined;
};

/** The stream of an agent contradicts itself. The text is for developers. */
export const vendorUnavailableError = (message: string): UnifiedError => ({
  category: 'protocol',
  code: 'vendor_unavailable',
  message,
  retryable: false,
});

// ---- The model bridge ----

/** The bridge answers like a provider, so its own failures come through the agent, as a mark in the text. */
const BRIDGE_MARKER = /varlune_bridge:([a-z0-9_]+):[ \t]*([^\r\n]*)/i;

const bridgePolicies: Readonly<Record<string, { category: ErrorCategory; retryable: boolean; stage: ErrorStage }>> = {
  bridge_unavailable: { category: 'process', retryable: false, stage: 'process_start' },
  bridge_version_mismatch: { category: 'protocol', retryable: false, stage: 'native_initialization' },
  bridge_route_invalid: { category: 'protocol', retryable: false, stage: 'credential' },
  bridge_upstream_unavailable: { category: 'protocol', retryable: true, stage: 'turn_execution' },
  bridge_conversion_failed: { category: 'protocol', retryable: false, stage: 'turn_execution' },
  bridge_response_too_large: { category: 'protocol', retryable: false, stage: 'turn_execution' },
  bridge_process_exited: { category: 'process', retryable: false, stage: 'turn_execution' },
  bridge_recovery_failed: { category: 'process', retryable: true, stage: 'configuration' },
  upstream_authentication_failed: { category: 'authentication', retryable: false, stage: 'turn_execution' },
  upstream_billing_error: { category: 'authentication', retryable: false, stage: 'turn_execution' },
  rate_limit_exceeded: { category: 'rate_limit', retryable: true, stage: 'turn_execution' },
  upstream_model_unavailable: { category: 'model', retryable: false, stage: 'turn_execution' },
  upstream_invalid_request: { category: 'protocol', retryable: false, stage: 'turn_execution' },
  upstream_service_unavailable: { category: 'protocol', retryable: true, stage: 'turn_execution' },
};

function verdictOfBridge(message: string): Verdict | undefined {
  if (!BRIDGE_MARKER.test(message)) return undefined;
  const [, code = '', payload = ''] = BRIDGE_MARKER.exec(messageWithin(message) ?? message) ?? [];
  if (!Object.hasOwn(bridgePolicies, code)) return undefined;
  const upstream = objectIn(jsonIn(payload)).upstream_message;
  const details = redactErrorText(isText(upstream) ? upstream : payload);
  return { code, ...bridgePolicies[code]!, details, normalizationSource: 'bridge' };
}

/** Agents hand on the body of the answer, in which the mark is escaped once more. */
function messageWithin(message: string): string | undefined {
  for (const text of [message, ...message.split('\n')]) {
    const within = objectIn(objectIn(jsonIn(text.slice(Math.max(text.indexOf('{'), 0)))).error).message;
    if (isText(within) && BRIDGE_MARKER.test(within)) return within;
  }
  return undefined;
}
