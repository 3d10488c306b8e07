import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { useConnectionState } from '#pages/messaging/connection/connection-state.ts';
import { onHubEvent } from '#pages/messaging/connection/messaging-hub.ts';
import { onNewsMissed, readMissedNews } from '#pages/messaging/connection/missed-news.ts';
import { machinePorts } from '../service-ports.ts';
import { createMachineLink } from './machine-link.ts';

/** So long a daemon may take to be reached for the first time. */
const startingTime = 15_000;

/** Whether agents can work on this computer, and since when they cannot. */
export const useDaemonStore = defineStore('daemon', () => {
  const link = accountState((account) =>
    createMachineLink({ ...machinePorts(), onDaemonReturn: readMissedNews }, account),
  );
  const { state: hubState } = useConnectionState();
  const isConnected = computed(() => link.value.isConnected.value);

  /** The link has been up before: only then can it be lost. */
  const hasBeenConnected = ref(false);
  const isOverdue = ref(false);
  const disconnectBannerDismissed = ref(false);
  watch(
    isConnected,
    () => {
      disconnectBannerDismissed.value = false;
      hasBeenConnected.value = true;
    },
    { flush: 'sync' },
  );

  let stopWatching: (() => void) | undefined;
  onAccountEnd(() => {
    stopWatching = undefined;
    hasBeenConnected.value = disconnectBannerDismissed.value = isOverdue.value = false;
  });

  document.addEventListener('visibilitychange', () => !document.hidden && stopWatching && link.value.check());

  /** Until the end of the sign-in, wherever the user goes. */
  function startPolling(): void {
    if (stopWatching) return;
    const account = accountTicket();
    stopWatching = link.value.watchOver();
    setTimeout(() => account.isCurrent && (isOverdue.value = true), startingTime);
  }

  watch([link, hubState], ([own, state]) => own.setHubConnected(state === 'connected'), {
    immediate: true,
    flush: 'sync',
  });
  /** In milliseconds; 0 while there is nothing to report. Without a hub the page itself is offline. */
  const disconnectedAt = ref(0);
  watch(
    () => hasBeenConnected.value && !isConnected.value && hubState.value === 'connected',
    (isLost) => {
      disconnectedAt.value = isLost ? Date.now() : 0;
      if (isLost) void readMissedNews();
    },
    { flush: 'sync' },
  );

  onHubEvent('OnDeviceStatusChanged', (status) => link.value.receiveStatus(status));
  // Nothing tells whose it is.
  onHubEvent('DaemonDisconnected', () => link.value.check());
  onNewsMissed(() => link.value.read());

  return {
    connectionState: computed(() => (isConnected.value ? 'connected' : 'disconnected')),
    /** For certain: not while the link is on its way, or nobody would tell of it. */
    isDown: computed(
      () => !isConnected.value && hubState.value !== 'disconnected' && (hasBeenConnected.value || isOverdue.value),
    ),
    machineId: computed(() => link.value.machine.value?.machineId ?? null),
    authError: computed(() => link.value.machine.value?.authError ?? null),
    dormantReason: computed(() => link.value.machine.value?.dormantReason ?? null),
    localStatus: computed(() => link.value.localStatus.value),
    disconnectedAt,
    disconnectBannerDismissed,
    dismissDisconnectBanner: () => void (disconnectBannerDismissed.value = true),
    checkStatus: () => link.value.check(),
    startPolling,
  };
});
