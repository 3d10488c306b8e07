import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { UnifiedError, UnifiedErrorContext } from '#shared-types/local-cli-chat/errors.ts';
import { isSubscriptionLimitMessage, subscriptionLimitScope } from '../adapters/unified/errors.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import type {
  CreditUsageSummary,
  LimitFailureReport,
  SubscriptionCredentialProvider,
} from '../credential-resolution/subscription-credential-provider.ts';
import { isOfficialSupplier, type LimitFailureClassification } from '../credential-resolution/subscription-replies.ts';

/** Refuses a message to the service's models when the user's limit is reached. A service that says nothing stops nobody. */
export class SubscriptionLimitGate {
  readonly #provider: Pick<SubscriptionCredentialProvider, 'getCreditUsageSummary'>;
  readonly #clock: Clock;

  constructor(provider: Pick<SubscriptionCredentialProvider, 'getCreditUsageSummary'>, clock: Clock = systemClock) {
    this.#provider = provider;
    this.#clock = clock;
  }

  async check(supplierId: string): Promise<{ ok: true } | { ok: false; error: UnifiedError }> {
    if (!isOfficialSupplier(supplierId)) return { ok: true };
    const summary = await this.#provider.getCreditUsageSummary().catch(() => undefined);
    if (!summary || summary.pending || this.#hasPromotion(summary)) return { ok: true };

    const { fiveHourWindow, weeklyWindow, upgradeAvailable } = summary;
    const fiveHour = fiveHourWindow?.reached ? fiveHourWindow : undefined;
    const weekly = weeklyWindow?.reached ? weeklyWindow : undefined;
    if (!fiveHour && !weekly) return { ok: true };
    const code = 'subscription_limit_blocked';
    const context: UnifiedErrorContext = {
      limitScope: fiveHour && weekly ? 'both' : weekly ? 'weekly' : 'five_hour',
      classification: 'classified',
      ...(fiveHour?.resetAt && { fiveHourResetAt: fiveHour.resetAt }),
      ...(weekly?.resetAt && { weeklyResetAt: weekly.resetAt }),
      ...(upgradeAvailable !== null && { upgradeAvailable }),
    };
    return {
      ok: false,
      error: { category: 'rate_limit', code, message: code, retryable: false, stage: 'selection', context },
    };
  }

  #hasPromotion({ promoRemainingQuota, promoCreditsActive, promoCreditsExpiresAt }: CreditUsageSummary): boolean {
    const isOver = promoCreditsExpiresAt !== null && Date.parse(promoCreditsExpiresAt) <= this.#clock.now();
    return promoCreditsActive && (promoRemainingQuota ?? 0) > 0 && !isOver;
  }
}

/** Has the service say which limit a turn has failed on, and when that ends. */
export class LimitErrorEnricher {
  readonly #provider: Pick<SubscriptionCredentialProvider, 'reportLimitFailure'>;

  constructor(provider: Pick<SubscriptionCredentialProvider, 'reportLimitFailure'>) {
    this.#provider = provider;
  }

  shouldEnrich(input: RuntimeInput, supplierId: string): boolean {
    return isOfficialSupplier(supplierId) && limitFailureOf(input) !== undefined;
  }

  /** Never fails: without an answer the error stays as the agent gave it. */
  async enrich(input: RuntimeInput): Promise<RuntimeInput> {
    const failure = limitFailureOf(input);
    if (!failure) return input;
    const { code, error } = failure;
    const { limitScope, fiveHourResetAt, monthlyResetAt, weeklyResetAt } = error.context ?? {};
    const report: LimitFailureReport = {
      code,
      limitScope: limitScope ?? subscriptionLimitScope(error.details),
      fiveHourResetAt,
      monthlyResetAt,
      weeklyResetAt,
      diagnosticId: error.diagnosticId,
    };
    const classification = await this.#provider.reportLimitFailure(report).catch(() => undefined);
    return classification ? { ...failure.input, error: classified(error, code, classification) } : input;
  }
}

/** What was known before stays where the service does not know better. */
function classified(
  error: UnifiedError,
  code: LimitFailureReport['code'],
  classification: LimitFailureClassification,
): UnifiedError {
  const known = Object.entries(classification).filter(([, value]) => value !== null);
  const context = { ...error.context, ...(Object.fromEntries(known) as UnifiedErrorContext) };
  return { ...error, code, message: code, retryable: false, context };
}

function limitFailureOf(input: RuntimeInput) {
  if (input.type !== 'turn.completed' || input.status !== 'failed' || !input.error) return undefined;
  const code = limitFailureCode(input.error);
  return code && { code, error: input.error, input };
}

export function limitFailureCode({ code, details }: UnifiedError): LimitFailureReport['code'] | undefined {
  if (code === 'credits_exhausted' || code === 'subscription_limit_blocked') return code;
  const isRateLimit = code === 'rate_limit_exceeded' || code === 'upstream_usage_limit_exceeded';
  return isRateLimit && isSubscriptionLimitMessage(details) ? 'credits_exhausted' : undefined;
}
