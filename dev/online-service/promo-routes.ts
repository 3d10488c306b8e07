import { randomUUID } from 'node:crypto';
import { systemClock } from '#app-shared/base/clock.ts';
import type { Account, Redemption } from './records/account.ts';
import { daysFromNow } from './records/ids.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';

const CHECK_MS = 4000;

/** What each code does. */
const CODES: Record<string, { credits: number } | { refusal: string }> = {
  WELCOME: { credits: 500 },
  /** Is looked into for a while. */
  SLOW: { credits: 200 },
  /** Is looked into, and then is not good. */
  DOUBTFUL: { credits: 0 },
  DISABLED: { refusal: 'CodeDisabled' },
  ENDED: { refusal: 'CampaignArchived' },
  FULL: { refusal: 'CapacityFull' },
};

export const promoRoutes: Routes<AccountCall> = {
  'POST /promo-redemptions'({ account, hubs }, { code }: { code: string }) {
    const name = code.trim().toUpperCase();
    const offer = CODES[name];
    if (!offer) throw new ServiceError(400, 'App:Promo:InvalidCode');
    if ('refusal' in offer) throw new ServiceError(400, `App:Promo:${offer.refusal}`);
    if (account.redemptions.some((known) => known.code === name && known.status !== 'failed'))
      throw new ServiceError(400, 'App:Promo:AlreadyRedeemed');

    const redemption: Redemption = {
      redemptionId: randomUUID(),
      status: 'processing',
      resultCode: 'processing',
      nominalGrant: offer.credits,
      code: name,
    };
    account.redemptions.push(redemption);
    const settle = (): void => {
      settleRedemption(account, redemption);
      hubs.push('subscription', account.id, 'OnUsageSummaryChanged');
    };
    if (name === 'WELCOME') settle();
    else systemClock.after(CHECK_MS, settle);
    return redemption;
  },
  'GET /promo-redemptions/latest': ({ account }) => account.redemptions.at(-1),
  'GET /promo-redemptions/{id}'({ account, parameters }) {
    const redemption = account.redemptions.find(({ redemptionId }) => redemptionId === parameters.id);
    if (!redemption) throw new ServiceError(404, 'App:Promo:NotFound');
    return redemption;
  },
};

function settleRedemption({ credits }: Account, redemption: Redemption): void {
  const { nominalGrant } = redemption;
  const status = nominalGrant > 0 ? 'succeeded' : 'failed';
  Object.assign(redemption, { status, resultCode: nominalGrant > 0 ? status : 'invalid' });
  if (nominalGrant === 0) return;
  for (const quota of ['totalQuota', 'remainingQuota', 'promoTotalQuota', 'promoRemainingQuota'] as const)
    credits.summary[quota] += nominalGrant;
  Object.assign(credits.summary, { promoCreditsActive: true, promoCreditsExpiresAt: daysFromNow(30) });
  credits.forPages.accountCreditBalance += nominalGrant;
}
