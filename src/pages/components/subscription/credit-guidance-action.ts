/** What a user can do about a message that did not run for want of credits or of a plan. */
import type { UnifiedError } from '#shared-types/local-cli-chat/codecs.ts';

export interface CreditGuidanceAction {
  readonly action: 'none' | 'buy_plan' | 'renew_plan' | 'upgrade_plan';
  /** The allowance that has run out. */
  readonly primaryScope?: 'weekly' | 'five_hour';
  readonly fiveHourResetAt?: string;
  readonly weeklyResetAt?: string;
}

const primaryScopes = { both: 'weekly', weekly: 'weekly', five_hour: 'five_hour' } as const;

export function creditGuidanceActionFor(error: UnifiedError | undefined): CreditGuidanceAction {
  if (!error) return { action: 'none' };
  if (error.code === 'subscription_required') return { action: 'buy_plan' };
  if (error.code === 'subscription_expired') return { action: 'renew_plan' };
  if (isUpstreamQuotaFailure(error)) return { action: 'upgrade_plan' };
  if (error.code !== 'subscription_limit_blocked' && error.code !== 'credits_exhausted') return { action: 'none' };
  const { limitScope, fiveHourResetAt, weeklyResetAt } = error.context ?? {};
  const primaryScope = primaryScopes[limitScope as keyof typeof primaryScopes];
  return {
    action: 'upgrade_plan',
    ...(primaryScope && { primaryScope }),
    ...(fiveHourResetAt && { fiveHourResetAt }),
    ...(weeklyResetAt && { weeklyResetAt }),
  };
}

export const isPlanUpgradeError = (error: UnifiedError | undefined): boolean =>
  creditGuidanceActionFor(error).action === 'upgrade_plan';

/** The model service words it so: quota could not be deducted ahead, for what the user has left. */
const [deduction, remaining] = ['(?:预扣费额度失败|需要预扣费额度)', '用户剩余额度'];
const quotaFailure = new RegExp(`${deduction}.*${remaining}|${remaining}.*${deduction}`);

const isUpstreamQuotaFailure = ({ code, message, details }: UnifiedError): boolean =>
  quotaFailure.test([code, message, details].filter(Boolean).join('\n'));
