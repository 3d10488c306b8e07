import { computed, onScopeDispose, ref, shallowRef } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';

type ConnectionState = 'connected' | 'reconnecting' | 'disconnected';

const state = ref<ConnectionState>('disconnected');
const disconnectedAt = ref<number | null>(null);
/** When the last disconnection ended. */
const reconnectedAt = ref<number | null>(null);
const recoveryPhase = ref<'stopped' | 'persistent'>('stopped');
const manualReconnectLoading = ref(false);
const dismissed = ref(false);
const hasConnected = ref(false);
const reconnectCallback = shallowRef<(() => unknown) | null>(null);

const showBanner = computed(
  () =>
    !dismissed.value && (recoveryPhase.value === 'persistent' || (hasConnected.value && state.value !== 'connected')),
);

const connection = {
  state,
  disconnectedAt,
  recoveryPhase,
  manualReconnectLoading,
  showBanner,
  bannerState: state,

  /** Of the present outage so far, or of the last one. */
  get disconnectedDuration(): number {
    if (disconnectedAt.value === null) return 0;
    return (reconnectedAt.value ?? Date.now()) - disconnectedAt.value;
  },

  setRecoveryPhase(phase: 'stopped' | 'persistent'): void {
    recoveryPhase.value = phase;
  },

  setReconnecting(): void {
    if (state.value === 'connected') {
      dismissed.value = false;
      disconnectedAt.value = null;
    }
    if (disconnectedAt.value === null) {
      disconnectedAt.value = Date.now();
      reconnectedAt.value = null;
    }
    state.value = 'reconnecting';
  },

  /** Nobody wants the connection any more. */
  setDisconnected(): void {
    connection.setReconnecting();
    connection.resetConnectionState({ keepsOutage: true });
  },

  setConnected(): void {
    if (state.value !== 'connected') reconnectedAt.value = Date.now();
    state.value = 'connected';
    hasConnected.value = true;
    manualReconnectLoading.value = false;
    dismissed.value = false;
  },

  /** For as long as the caller is there: with it the whole page that it was made for would stay in memory. */
  setReconnectCallback(operation: () => unknown): void {
    reconnectCallback.value = operation;
    onScopeDispose(() => {
      if (reconnectCallback.value === operation) reconnectCallback.value = null;
    }, true);
  },

  /** The button rests until this one attempt has ended. */
  async requestReconnect(): Promise<void> {
    if (manualReconnectLoading.value) return;
    manualReconnectLoading.value = true;
    connection.setReconnecting();
    try {
      await reconnectCallback.value?.();
    } finally {
      manualReconnectLoading.value = false;
    }
  },

  dismissBanner(): void {
    dismissed.value = true;
  },

  resetConnectionState({ keepsOutage = false } = {}): void {
    state.value = 'disconnected';
    if (!keepsOutage) disconnectedAt.value = reconnectedAt.value = null;
    recoveryPhase.value = 'stopped';
    manualReconnectLoading.value = dismissed.value = hasConnected.value = false;
  },
};

onAccountEnd(() => connection.resetConnectionState());

/** How the pages are connected with the messaging hub, the same for everybody who asks. */
export const useConnectionState = (): typeof connection => connection;
