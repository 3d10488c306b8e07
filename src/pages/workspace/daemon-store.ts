/*
 * Turns the link to the user's machine into state that the pages can show. The link belongs to the
 * current account, and the store feeds it from outside: the state of the hub, status messages, and
 * requests to check again. Changes of the link flow back through `isConnected`, from which the
 * store derives when the connection was lost and whether the banner was dismissed.
 */
import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { useConnectionState } from '#pages/messaging/connection-state.ts';
import { onHubEvent } from '#pages/messaging/messaging-hub.ts';
import { onNewsMissed } from '#pages/messaging/missed-news.ts';
import { createMachineLink } from './machine-link.ts';
import { machinePorts } from './workspace-service.ts';

/** Whether agents can work on this computer, and since when they cannot. */
export const useDaemonStore = defineStore('daemon', () => {
  const link = accountState((account) => createMachineLink(machinePorts(), account));
  const { state: hubState } = useConnectionState();
  const isConnected = computed(() => link.value.isConnected.value);

  /** The link has been up before: only then can it be lost. */
  const hasBeenConnected = ref(false);
  /** In milliseconds; 0 while there is nothing to report. */
  const disconnectedAt = ref(0);
  const disconnectBannerDismissed = ref(false);
  // Runs on changes only, not at setup, so `disconnectedAt` stays 0 until the link has changed.
  // The synchronous flush handles each change at once, where a later one would miss a short drop.
  watch(
    isConnected,
    (isUp) => {
      disconnectedAt.value = isUp ? 0 : Date.now();
      // A dismissal counts for one outage only; the next change of the link brings the banner
      // back.
      disconnectBannerDismissed.value = false;
      hasBeenConnected.value = true;
    },
    { flush: 'sync' },
  );

  // Set while the link is being watched, which makes a second `startPolling` do nothing. It is
  // cleared at the end of the account, so that the next one can start again.
  let stopWatching: (() => void) | undefined;
  onAccountEnd(() => {
    stopWatching = undefined;
    hasBeenConnected.value = disconnectBannerDismissed.value = false;
    disconnectedAt.value = 0;
  });

  // Watches the link too, because a link made for another account has to be told the state of the
  // hub even if that has not changed.
  watch([link, hubState], ([own, state]) => own.setHubConnected(state === 'connected'), {
    immediate: true,
    flush: 'sync',
  });
  onHubEvent('OnDeviceStatusChanged', (status) => link.value.receiveStatus(status));
  // Nothing tells whose it is.
  onHubEvent('DaemonDisconnected', () => link.value.check());
  onNewsMissed(() => link.value.check());

  return {
    connectionState: computed(() => (isConnected.value ? 'connected' : 'disconnected')),
    installState: computed(() => (hasBeenConnected.value ? 'connected' : 'not_installed')),
    machineId: computed(() => link.value.machine.value?.machineId ?? null),
    authError: computed(() => link.value.machine.value?.authError ?? null),
    dormantReason: computed(() => link.value.machine.value?.dormantReason ?? null),
    localStatus: computed(() => link.value.localStatus.value),
    disconnectedAt,
    disconnectBannerDismissed,
    dismissDisconnectBanner: () => void (disconnectBannerDismissed.value = true),
    checkStatus: () => link.value.check(),
    /** Until the end of the sign-in, wherever the user goes. */
    startPolling: () => void (stopWatching ??= link.value.watchOver()),
  };
});
