/*
 * Gives the requests for the user's own account, devices and credits their paths and answer types.
 * Each method hands its request to `apiClient` and returns what that returns, so no state is kept
 * here and failures are left to the caller. The types describe what the service is expected to
 * send; nothing checks an answer against them.
 */
import { apiClient } from '#pages/client/index.ts';
import type { UserDevice } from '#pages/stores/device/device.ts';
import type { CloudAgent } from '#pages/workspace/records.ts';
import type { AccountProfile } from './user.ts';

/** An allowance that is renewed after five hours or after a month. */
export interface UsageWindow {
  readonly enabled: boolean;
  readonly usedPercent: number | null;
  /**
   * Stands apart from `usedPercent`: a window can be reached while the percentage is still low,
   * and the subscription card goes by this flag.
   */
  readonly reached: boolean;
  readonly resetAt: string | null;
}

/** Credits and plan of the account. While it is `pending`, every figure is provisional. */
export interface CreditSummary {
  readonly pending: boolean;
  readonly remainingQuota?: number;
  readonly usedQuota?: number;
  readonly totalQuota?: number;
  readonly usagePercent?: number;
  /** Credits that never expire. */
  readonly accountCreditBalance?: number | null;
  readonly hasRealPaymentHistory?: boolean;
  readonly hasActivePaidSubscription?: boolean;
  readonly subscriptionStatus?: string;
  readonly currentPeriodEnd?: string | null;
  readonly subscriptionExpiresAt?: string | null;
  readonly subscriptionTotalQuota?: number;
  readonly subscriptionUsedQuota?: number;
  readonly planDisplayName?: string;
  readonly upgradeAvailable?: boolean;
  readonly fiveHourWindow?: UsageWindow | null;
  readonly monthlyWindow?: UsageWindow | null;
  readonly promoTotalQuota?: number;
  readonly promoRemainingQuota?: number | null;
  readonly promoCreditsActive?: boolean;
  /**
   * Without a value the promotion has no end. A text that is no time counts as ended on the
   * subscription card.
   */
  readonly promoCreditsExpiresAt?: string | null;
}

export interface DeviceAgentSummary {
  readonly agentCount: number;
  readonly agents: readonly CloudAgent[];
}

const profilePath = '/account-self-service/profile';
/**
 * The id is encoded so that it stays one segment: `a/b` becomes `a%2Fb`.
 */
const devicePath = (id: string): string => `/user-device/${encodeURIComponent(id)}`;

export const accountSelfServiceApi = {
  getProfile: () => apiClient.get<AccountProfile>(profilePath),
  // Only these two members may be changed, and either can be left out.
  updateProfile: (changes: Partial<Pick<AccountProfile, 'displayName' | 'avatarUrl'>>) =>
    apiClient.put<AccountProfile>(profilePath, changes),
  // The answer holds only the address of the picture; writing it into the profile takes a separate
  // `updateProfile`.
  uploadAvatar(file: File) {
    const form = new FormData();
    form.append('file', file);
    return apiClient.post<{ readonly avatarUrl: string }>('/account-self-service/avatar', form);
  },
  logout: () => apiClient.post('/account-self-service/logout'),
  listDevices: () => apiClient.get<UserDevice[]>('/user-device'),
  getDeviceAgentSummary: (id: string) => apiClient.get<DeviceAgentSummary>(`${devicePath(id)}/agent-summary`),
  revokeDevice: (id: string) => apiClient.post(`${devicePath(id)}/revoke`),
};

export const usageSummaryApi = {
  getUsageSummary: () => apiClient.get<CreditSummary>('/token-metering/usage-summary'),
};
