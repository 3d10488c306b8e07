/** What the online service says about the subscription. Whatever it does not say in this form counts as invalid. */
import { defineCodec, oneOf, optional, record, refined, refuse, type Validator } from '#shared-types/codec.ts';
import type { Infer } from '#shared-types/codec.ts';
import { boolean, finiteNumber, integer, text, utcTimestamp } from '#shared-types/values.ts';
import { isProviderUrl } from './credential-snapshot.ts';

const filledText: Validator<string> = (value) => {
  const checked = text(value);
  if (checked.trim() === '') refuse('must not be blank');
  return checked;
};
const baseUrl: Validator<string> = (value) => {
  const checked = text(value);
  if (!isProviderUrl(checked)) refuse('expected provider URL');
  return checked;
};
const nullable =
  <T>(validate: Validator<T>): Validator<T | null> =>
  (value) =>
    value === null ? null : validate(value);

// ---- The credential ----

export const subscriptionCredentialCodec = defineCodec(
  record({
    apiKey: filledText,
    claude: record({ baseUrl, authEnv: oneOf('ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN') }),
    codex: record({ baseUrl }),
  }),
);

// ---- Usage ----

const usageWindow = <const Scope extends string>(scope: Scope) =>
  refined(
    record({
      scope: oneOf(scope),
      enabled: boolean,
      usedPercent: optional(nullable(finiteNumber)),
      remaining: optional(nullable(finiteNumber)),
      reached: boolean,
      reachedSource: nullable(oneOf('gateway', 'marker')),
      resetAt: optional(nullable(utcTimestamp)),
    }),
    ({ reached, reachedSource }) => {
      if (reached !== (reachedSource !== null)) refuse('does not fit "reached"', '.reachedSource');
    },
  );

const notRead = optional((value: unknown) => value);

export const usageSummaryCodec = defineCodec(
  record({
    remainingQuota: integer,
    pending: boolean,
    subscriptionStatus: optional(nullable(text)),
    upgradeAvailable: optional(nullable(boolean)),
    fiveHourWindow: optional(nullable(usageWindow('five_hour'))),
    weeklyWindow: optional(nullable(usageWindow('weekly'))),
    promoRemainingQuota: optional(nullable(finiteNumber)),
    promoCreditsActive: optional(boolean),
    promoCreditsExpiresAt: optional(nullable(utcTimestamp)),
    totalQuota: notRead,
    usedQuota: notRead,
    usagePercent: notRead,
    resetAt: notRead,
    subscriptionTotalQuota: notRead,
    subscriptionUsedQuota: notRead,
    promoTotalQuota: notRead,
    promoUsedQuota: notRead,
    hasRealPaymentHistory: notRead,
    hasActivePaidSubscription: notRead,
    subscriptionExpiresAt: notRead,
    subscriptionStartsAt: notRead,
    currentPeriodEnd: notRead,
    planCode: notRead,
    products: notRead,
  }),
);

// ---- Limits ----

const resetTimes = {
  fiveHourResetAt: nullable(utcTimestamp),
  monthlyResetAt: nullable(utcTimestamp),
  weeklyResetAt: nullable(utcTimestamp),
};

export const limitClassificationCodec = defineCodec(
  refined(
    record({
      classification: oneOf('classified', 'unclassified'),
      limitScope: nullable(oneOf('five_hour', 'monthly', 'weekly', 'both', 'account_credit')),
      ...resetTimes,
      upgradeAvailable: nullable(boolean),
    }),
    ({ classification, limitScope, fiveHourResetAt, monthlyResetAt, weeklyResetAt }) => {
      const [fiveHour, monthly, weekly] = [fiveHourResetAt, monthlyResetAt, weeklyResetAt].map((time) => time !== null);
      const isConsistent = {
        none: !fiveHour && !monthly && !weekly,
        five_hour: fiveHour && !monthly && !weekly,
        monthly: !fiveHour && monthly && !weekly,
        weekly: !fiveHour && !monthly && weekly,
        both: fiveHour && (monthly || weekly),
        account_credit: fiveHour || monthly || weekly,
      }[limitScope ?? 'none'];
      if (!isConsistent || (classification === 'classified') !== (limitScope !== null)) refuse('is contradictory');
    },
  ),
);
export interface LimitFailureClassification extends Infer<typeof limitClassificationCodec> {}

/** The service's own models, which are metered. */
export const isOfficialSupplier = (supplierId: string): boolean => supplierId.startsWith('default:');
