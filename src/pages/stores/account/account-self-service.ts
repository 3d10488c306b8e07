/*
 * Holds the profile, devices and credits of the signed-in account and the actions that change
 * them. The requests of these three parts run through `attempt`, which keeps a busy flag and turns
 * a throw into a returned error, so that callers look at the result instead of catching. Account
 * tickets keep an answer for an account that has left out of the state of the next one. Credits
 * that are still pending are read again by a timer, and `reset` stops that timer and empties the
 * state when the account ends.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef, type Ref } from 'vue';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { getPlatformAdapter, pageBridge } from '#pages/platform/index.ts';
import { accountSelfServiceApi, usageSummaryApi, type CreditSummary } from './account-self-service-api.ts';
import { maxDeviceCount, useDeviceStore, type UserDevice } from '#pages/stores/device/device.ts';
import { answeredInTime, newestAnswer, storeErrorOf, type StoreError } from '#pages/client/service-answers.ts';
import { deriveSubscriptionCard } from '#pages/stores/billing/subscription-card.ts';
import type { AccountProfile } from './user.ts';

/** While the service still settles the credits: from each answer to the next read. */
const creditRepollDelays: readonly number[] = [1_500, 3_000, 5_000, 8_000, 12_000];

/** What the signed-in user sees and changes of the own account: profile, devices and credits. */
export const useAccountSelfServiceStore = defineStore('accountSelfService', () => {
  // ---- Profile ----

  const profile = shallowRef<AccountProfile | null>(null);
  const profileLoading = ref(false);
  const profileSaving = ref(false);
  const profileError = ref<StoreError | null>(null);
  const profileAnswer = newestAnswer();

  /** Nothing after a success, and nothing for an account that has left. */
  async function attempt(busy: Ref<boolean>, work: () => Promise<void>): Promise<StoreError | null> {
    // Taken before the work begins: a ticket taken after the wait would belong to whoever is
    // signed in by then.
    const account = accountTicket();
    busy.value = true;
    try {
      await work();
      return null;
    } catch (error) {
      return account.isCurrent ? storeErrorOf(error) : null;
    } finally {
      // For an account that has left, `reset` has lowered the flag already, and the next account
      // may have raised it again for a request of its own.
      if (account.isCurrent) busy.value = false;
    }
  }

  async function keepProfile(answer: Promise<AccountProfile>): Promise<void> {
    // Drawn before the wait and asked after it. Loads and saves draw from the same source, so that
    // an answer to a load is weighed against a save made meanwhile.
    const isNews = profileAnswer();
    const answered = await answer;
    if (isNews()) profile.value = answered;
  }

  async function loadProfile(): Promise<void> {
    const account = accountTicket();
    const failure = await attempt(profileLoading, () => keepProfile(accountSelfServiceApi.getProfile()));
    // A success writes null and so clears an older error. `attempt` also gives null for an account
    // that has left, and without this check that null would wipe the error of the next account.
    if (account.isCurrent) profileError.value = failure;
  }

  const saveProfile = (changes: Parameters<typeof accountSelfServiceApi.updateProfile>[0]) =>
    attempt(profileSaving, () => keepProfile(accountSelfServiceApi.updateProfile(changes)));

  const uploadAvatar = (file: File): Promise<StoreError | null> =>
    attempt(profileSaving, async () => {
      const account = accountTicket();
      const { avatarUrl } = await accountSelfServiceApi.uploadAvatar(file);
      // Ends the work between the two requests when the account has changed. Otherwise the picture
      // of one user would be written into the profile of the next.
      account.check();
      await keepProfile(accountSelfServiceApi.updateProfile({ avatarUrl }));
    });

  // ---- Devices ----

  const devices = ref<UserDevice[]>([]);
  const devicesLoading = ref(false);
  const devicesError = ref<StoreError | null>(null);
  const revoking = ref(false);
  const devicesAnswer = newestAnswer();

  async function loadDevices(): Promise<void> {
    devicesError.value = null;
    const failure = await attempt(devicesLoading, async () => {
      const isNews = devicesAnswer();
      const list = await accountSelfServiceApi.listDevices();
      if (isNews()) devices.value = list;
    });
    // No ticket is needed here: the old error is cleared at the start, and for an account that has
    // left `failure` is null.
    if (failure) devicesError.value = failure;
  }

  const revokeDevice = (deviceId: string): Promise<StoreError | null> =>
    attempt(revoking, async () => {
      const account = accountTicket();
      // A failed call is checked against the list. If the call for `b` fails and the list then
      // holds only `a`, the device counts as revoked; if `b` is still there, or the list cannot be
      // read either, the first failure is thrown on.
      await accountSelfServiceApi.revokeDevice(deviceId).catch(async (failure: unknown) => {
        account.check();
        const left = await accountSelfServiceApi.listDevices().catch(() => undefined);
        // Only the answer was lost when it is gone.
        if (!left || left.some(({ id }) => id === deviceId)) throw failure;
      });
      if (!account.isCurrent) return;
      const device = useDeviceStore();
      // The revoked device may have freed the place that this computer lacked. The claim comes
      // before the list is read, so that the list can already show its result.
      if (device.hasNoPlace) await device.claimForCurrentUser();
      // `loadDevices` keeps its own failure in `devicesError`, so a list that cannot be read does
      // not make the revocation look failed.
      if (account.isCurrent) await loadDevices();
    });

  /** `changedAt`: the device was active until then. */
  function applyDeviceStatusChange(machineId: string, status: string, changedAt?: string): void {
    devices.value = devices.value.map((device) =>
      device.machineId === machineId ? { ...device, status, lastSeenAt: changedAt ?? device.lastSeenAt } : device,
    );
  }

  // ---- Credits ----

  const creditSummary = shallowRef<CreditSummary | null>(null);
  const creditSummaryLoading = ref(false);
  const creditSummaryError = ref<StoreError | null>(null);
  // The read under way, shared by everyone who asks meanwhile; undefined when none is running.
  let creditRead: Promise<StoreError | null> | undefined;
  let nextCreditRead: ReturnType<typeof setTimeout> | undefined;

  function loadCreditSummary(): Promise<StoreError | null> {
    return creditRead ?? readCreditSummary(0);
  }

  function readCreditSummary(earlierReads: number): Promise<StoreError | null> {
    // A read by hand replaces the one that the timer has planned. Otherwise two chains of reads
    // would go on side by side.
    clearTimeout(nextCreditRead);
    creditSummaryError.value = null;
    const account = accountTicket();
    creditRead = attempt(creditSummaryLoading, async () => {
      const summary = await answeredInTime(usageSummaryApi.getUsageSummary());
      // `reset` has already cleared the timer by now; going on would plan a read for an account
      // that has left.
      if (!account.isCurrent) return;
      creditSummary.value = summary;
      // The first read waits 1.5 s for the next, the second 3 s, and so on. The sixth finds no
      // delay at index 5 and plans nothing more, after 29.5 s of pauses in all. A failed read
      // throws before this point and ends the chain too.
      const pause = summary.pending ? creditRepollDelays[earlierReads] : undefined;
      if (pause !== undefined) nextCreditRead = setTimeout(() => void readCreditSummary(earlierReads + 1), pause);
    }).then((failure) => {
      if (account.isCurrent) {
        creditRead = undefined;
        creditSummaryError.value = failure;
      }
      return failure;
    });
    return creditRead;
  }

  const creditPending = computed(() => creditSummary.value?.pending === true);
  // Pending figures count as loading although a summary is there. A later read over settled
  // figures does not, so they stay on the screen while it runs.
  const creditLoading = computed(
    () => creditPending.value || (creditSummaryLoading.value && creditSummary.value === null),
  );
  const settledSummary = computed(() => (creditLoading.value ? null : creditSummary.value));
  const shareText = (part: 'usedQuota' | 'remainingQuota'): string => {
    const summary = settledSummary.value;
    return summary ? `${formatCreditNumber(summary[part])} / ${formatCreditNumber(summary.totalQuota)}` : '-- / --';
  };
  // Null until a summary has settled. After that a balance of -3, or one that is no number, gives
  // 0.
  const accountCreditsTotal = computed(
    () => settledSummary.value && Math.max(0, finite(settledSummary.value.accountCreditBalance) ?? 0),
  );

  // ---- Leaving ----

  const loggingOut = ref(false);

  /** Before the sign-in ends here. The user can leave whether or not the service and the desktop can follow. */
  async function backendLogout(): Promise<void> {
    loggingOut.value = true;
    const steps = [
      () => answeredInTime(accountSelfServiceApi.logout()),
      () => getPlatformAdapter().cancelDesktopFileOperationsForLogout(),
      () => pageBridge().desktopApi?.logoutTeardownDaemon(),
    ];
    // One after the other, each failing for itself. The async wrapper also turns a step that
    // throws at once into a rejection, so that the `catch` covers it and the last line is reached.
    for (const step of steps) await (async () => step())().catch(() => {});
    loggingOut.value = false;
  }

  const currentDeviceId = ref<string | null>(null);

  function reset(): void {
    clearTimeout(nextCreditRead);
    creditRead = undefined;
    profile.value = creditSummary.value = currentDeviceId.value = null;
    profileError.value = devicesError.value = creditSummaryError.value = null;
    devices.value = [];
    // Lowered here because `attempt` no longer touches a flag once its account has left.
    // `loggingOut` is not among them, as `backendLogout` lowers it itself.
    for (const busy of [profileLoading, profileSaving, devicesLoading, revoking, creditSummaryLoading]) {
      busy.value = false;
    }
  }
  onAccountEnd(reset);

  return {
    profile,
    profileLoading,
    profileSaving,
    profileError,
    loadProfile,
    saveProfile,
    uploadAvatar,

    devices,
    devicesLoading,
    devicesError,
    revoking,
    currentDeviceId,
    activeDeviceCount: computed(() => devices.value.length),
    maxDeviceCount,
    loadDevices,
    getAgentSummary: accountSelfServiceApi.getDeviceAgentSummary,
    revokeDevice,
    applyDeviceStatusChange,
    isCurrentDevice: (deviceId: string) => currentDeviceId.value === deviceId,

    creditSummary,
    creditSummaryLoading,
    creditSummaryError,
    creditPending,
    creditLoading,
    remainingCreditsText: computed(() =>
      creditLoading.value ? '--' : formatCreditNumber(creditSummary.value?.remainingQuota ?? 0),
    ),
    creditUsageText: computed(() => shareText('usedQuota')),
    remainingCreditUsageText: computed(() => shareText('remainingQuota')),
    accountCreditsTotal,
    accountCreditsText: computed(() =>
      creditLoading.value ? '--' : formatCreditNumber(accountCreditsTotal.value ?? 0),
    ),
    creditUsagePercent: computed(() => Math.min(100, Math.max(0, finite(settledSummary.value?.usagePercent) ?? 0))),
    subscriptionCard: computed(() => deriveSubscriptionCard(creditSummary.value)),
    loadCreditSummary,

    loggingOut,
    backendLogout,
    reset,
  };
});

/**
 * NaN, Infinity and text such as '5' become undefined, so that callers can put their own default
 * after `??`.
 */
const finite = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** The browser takes long for its first number in the user's writing; what the page begins with is no such. */
const formatCreditNumber = (value: unknown): string =>
  value === 0 ? '0' : (finite(value)?.toLocaleString(undefined, { maximumFractionDigits: 2 }) ?? '--');
