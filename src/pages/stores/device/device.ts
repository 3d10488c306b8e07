/*
 * Keeps the devices of the signed-in account and enrols this computer among them.
 * claimForCurrentUser finds the machine id, has enroll send it, and hands the token that comes
 * back to the desktop host. Loading and enrolling take an account ticket before they wait and
 * touch the shared state afterwards only while it is current, since reset clears that state when
 * the account ends. After an enrolment or a refusal the list is read again, on which isAtLimit and
 * hasNoPlace depend.
 */
import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { ApiError, wordsOf } from '#pages/auth/index.ts';
import { apiClient } from '#pages/client/index.ts';
import { isOutage } from '#pages/client/service-answers.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { readStored } from '#pages/kit/page-storage.ts';
import { pageBridge } from '#pages/platform/index.ts';

export type ClientOs = 'darwin' | 'win32' | 'linux';

export interface UserDevice {
  readonly id: string;
  readonly machineId: string;
  readonly deviceName: string;
  readonly os: string;
  /** "online" or anything else. */
  readonly status: string;
  readonly lastSeenAt?: string;
}
export interface Enrolment {
  readonly machineId: string;
  readonly deviceName: string;
  readonly os: string;
}
export interface EnrolmentResult {
  /** Lets the daemon speak for this computer. */
  readonly machineToken?: string;
}

export const maxDeviceCount = 3;
/** Of a page without a desktop. */
export const machineIdKey = 'varlune_machine_id';

const deviceApi = {
  list: () => apiClient.get<UserDevice[]>('/user-device'),
  enroll: (enrolment: Enrolment) =>
    apiClient.post<EnrolmentResult>('/user-device/enroll', enrolment, { isRepeatable: true }),
};

/** The computers on which the account's agents may work. */
export const useDeviceStore = defineStore('device', () => {
  const devices = ref<UserDevice[]>([]);
  const loading = ref(false);
  const enrolling = ref(false);
  const lastError = ref<{ code: string | null; message: string } | null>(null);
  const activeCount = computed(() => devices.value.length);
  const isAtLimit = computed(() => activeCount.value >= maxDeviceCount);
  // Set when the service turns an enrolment down, not by an outage, and cleared when the next one
  // begins.
  const refusedMachineId = ref<string | null>(null);
  /** This computer was refused, and all places are taken by others. */
  const hasNoPlace = computed(
    () =>
      refusedMachineId.value !== null &&
      isAtLimit.value &&
      devices.value.every(({ machineId }) => machineId !== refusedMachineId.value),
  );

  async function loadDevices(): Promise<void> {
    const account = accountTicket();
    loading.value = true;
    try {
      const list = await deviceApi.list();
      if (account.isCurrent) devices.value = list;
    } finally {
      // The flag may already belong to the next account's loading, so a late answer leaves it
      // alone.
      if (account.isCurrent) loading.value = false;
    }
  }

  /**
   * Each enrolment makes the earlier machine token worthless, so the new one goes to `onEnrolled` at once, whatever comes
   * of reading the list afterwards.
   */
  async function enroll(
    enrolment: Enrolment,
    onEnrolled: (result: EnrolmentResult) => void = () => {},
  ): Promise<EnrolmentResult> {
    const account = accountTicket();
    enrolling.value = true;
    lastError.value = null;
    refusedMachineId.value = null;
    // Tells a refused enrolment from a list that could not be read after a granted one: both end
    // in the same catch, but the latter must not mark this computer as refused.
    let isEnrolled = false;
    try {
      const result = await deviceApi.enroll(enrolment);
      isEnrolled = true;
      if (account.isCurrent) {
        onEnrolled(result);
        await loadDevices();
      }
      return result;
    } catch (error) {
      if (account.isCurrent) {
        lastError.value = { code: error instanceof ApiError ? error.code : null, message: wordsOf(error) };
        if (!isEnrolled && !isOutage(error)) {
          refusedMachineId.value = enrolment.machineId;
          // It may be one computer too many.
          await loadDevices().catch(() => {});
        }
      }
      throw error;
    } finally {
      if (account.isCurrent) enrolling.value = false;
    }
  }

  /** Enrols this computer for the account that has signed in. Answers false when the service could not say yes or no. */
  async function claimForCurrentUser(isWanted = () => true): Promise<boolean> {
    const account = accountTicket();
    const machineId = await resolveMachineId();
    // True keeps the caller from asking again: without a machine id there is nothing to enrol, and
    // an account that has left needs nothing.
    if (!machineId || !account.isCurrent) return true;
    let isAnswered = false;
    let handedOver: Promise<void> | undefined;
    // enroll does not wait for its callback, so the write is kept in handedOver and awaited below.
    // An answer once given stays given: when the enrolment succeeds and reading the list then
    // meets an outage, isAnswered is already true and so is the result.
    await enroll(thisDevice(machineId), ({ machineToken }) => {
      isAnswered = true;
      if (machineToken && isWanted()) handedOver = pageBridge().desktopApi?.writeMachineToken(machineToken);
    }).catch((error: unknown) => (isAnswered ||= !isOutage(error)));
    await handedOver?.catch(() => {});
    return isAnswered;
  }

  // A host or a storage that fails counts as a machine without an id: callers get null, not a
  // rejection.
  async function resolveMachineId(): Promise<string | null> {
    try {
      const { desktopApi } = pageBridge();
      return desktopApi ? await desktopApi.getMachineId() : readStored(machineIdKey);
    } catch {
      return null;
    }
  }

  function reset(): void {
    devices.value = [];
    loading.value = false;
    enrolling.value = false;
    lastError.value = null;
    refusedMachineId.value = null;
  }
  onAccountEnd(reset);

  return {
    devices,
    loading,
    enrolling,
    lastError,
    activeCount,
    isAtLimit,
    hasNoPlace,
    loadDevices,
    enroll,
    claimForCurrentUser,
    resolveMachineId,
    reset,
  };
});

export function thisDevice(machineId: string): Enrolment {
  const os = detectClientOs();
  // On a Mac this gives the os 'darwin' and the name 'My macOS'.
  return { machineId, deviceName: `My ${osDisplayName(os)}`, os: os ?? 'win32' };
}

export function detectClientOs(): ClientOs | null {
  const agent = globalThis.navigator?.userAgent?.toLowerCase() ?? '';
  if (agent.includes('mac')) return 'darwin';
  if (agent.includes('win')) return 'win32';
  return agent.includes('linux') || agent.includes('x11') ? 'linux' : null;
}

const osNames: Readonly<Record<string, string>> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' };
/**
 * Takes any string, as the os of a listed device is not limited to ClientOs; null and unknown
 * names get the fallback text.
 */
export const osDisplayName = (os: string | null | undefined): string => osNames[os ?? ''] ?? '未知系统';
