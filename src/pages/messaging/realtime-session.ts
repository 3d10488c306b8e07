import { HubConnectionState, type HubConnection } from '@microsoft/signalr';
import { onScopeDispose, watch } from 'vue';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket, onAccountEnd, previousAccountEnded } from '#pages/kit/account-scope.ts';
import { persist } from '#pages/kit/recovery.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { useChannelStore } from './channels/channel-store.ts';
import { createConnectionRecovery } from './connection/connection-recovery.ts';
import { useConnectionState } from './connection/connection-state.ts';
import { startHubHeartbeat, stopHubHeartbeat } from './connection/hub-heartbeat.ts';
import { attachListeners, messagingHub, onHubEvent } from './connection/messaging-hub.ts';
import { readMissedNews } from './connection/missed-news.ts';
import { listenToConversations } from './hub-handlers.ts';
import { useMessageProcessingStatusStore } from './delivery/processing-status-store.ts';
import { watchMachines } from './connection/machine-returns.ts';
import { useTargetDeliveryStore } from './delivery/target-delivery-store.ts';
import { useGroupLifecycle } from './lifecycle/group-lifecycle.ts';
import { useThreadListStore } from './threads/thread-list-store.ts';
import { useThreadStore } from './threads/thread-store.ts';

/** After so long the newest messages are read anew; what lies before them waits until somebody scrolls there. */
const longGap = 5 * 60_000;

/**
 * Keeps the pages connected with the messaging hub, for the time of the component that calls it: the shell of the
 * workspace.
 */
export function useRealtimeSession() {
  const auth = useAuthStore();
  const channels = useChannelStore();
  const connectionState = useConnectionState();
  const { convergeAfterGroupDeleted, convergeAfterGroupRecovered } = useGroupLifecycle();
  let isWanted = false;

  listenToConversations();
  watchMachines(readMissedNews);
  onHubEvent('GroupDeleted', ({ groupId }) => convergeAfterGroupDeleted(groupId));
  onHubEvent('GroupRecovered', convergeAfterGroupRecovered);

  // ---- The connection ----

  const prepared = new WeakSet<HubConnection>();
  /** Each connection, and each return of it, has an id of its own. */
  let greeted: string | null = null;

  const recovery = createConnectionRecovery({ connect: openHub, stop: messagingHub.stop, afterConnect: greet });
  connectionState.setReconnectCallback(reconnectNow);
  watch(recovery.phase, (phase) => {
    connectionState.setRecoveryPhase(phase);
    if (phase === 'persistent') connectionState.setReconnecting();
  });

  /** The hub's own next try may be half a minute away. Once the service answers, its end leads to one at once. */
  async function reconnectNow(): Promise<void> {
    const connection = messagingHub.current();
    if (connection?.state !== HubConnectionState.Reconnecting) return recovery.requestManualRecovery();
    const { success } = await auth.getValidAccessToken(true);
    if (success && connection.state === HubConnectionState.Reconnecting) await connection.stop();
  }

  async function openHub(): Promise<void> {
    const connection = messagingHub.get();
    if (!prepared.has(connection)) prepare(connection);
    try {
      await messagingHub.start();
    } catch (error) {
      console.warn('[SignalR] Connection failed:', error);
      throw error;
    }
    console.log('[SignalR] Connected');
  }

  function prepare(connection: HubConnection): void {
    prepared.add(connection);
    attachListeners(connection);
    const isOwn = (): boolean => isWanted && messagingHub.current() === connection;
    connection.onreconnecting(() => isOwn() && connectionState.setReconnecting());
    connection.onreconnected(() => isOwn() && greet());
    connection.onclose(() => {
      if (!isOwn()) return;
      stopHubHeartbeat();
      recovery.notifyConnectionClosed();
    });
  }

  async function connect(): Promise<void> {
    isWanted = true;
    await previousAccountEnded();
    const isStillWanted = (): boolean => isWanted && auth.canBootstrapAuthenticatedData;
    if (!isStillWanted()) return;
    channels.startAuthenticatedTraceReporting();
    try {
      await openHub();
      greet();
    } catch (error) {
      if (!isStillWanted()) return;
      console.warn('[SignalR] Initial connection failed, entering persistent recovery:', error);
      recovery.notifyConnectionClosed();
    }
  }

  async function disconnect(): Promise<void> {
    isWanted = false;
    recovery.stop();
    stopHubHeartbeat();
    connectionState.setDisconnected();
    await messagingHub.stop();
  }
  onScopeDispose(disconnect);

  // The hub ends with its account. The next one may be there at once, without a moment of being signed out.
  onAccountEnd(() => {
    recovery.stop();
    stopHubHeartbeat();
  });
  watch(
    () => (auth.canBootstrapAuthenticatedData ? auth.userId : null),
    (userId) => isWanted && userId !== null && void connect(),
  );

  // ---- What was missed ----

  /** Once for each connection that is really up: one that is still coming back says so itself. */
  function greet(): void {
    const connection = messagingHub.current();
    if (connection?.state !== HubConnectionState.Connected || connection.connectionId === greeted) return;
    greeted = connection.connectionId;
    recovery.notifyConnected();
    connectionState.setConnected();
    startHubHeartbeat(() => void catchUp(false));
    void catchUp(connectionState.disconnectedDuration > longGap);
  }

  const catchUps = new Scope();

  async function catchUp(afterLongGap: boolean): Promise<void> {
    const latest = allOf(accountTicket(), catchUps.renew());
    const connection = greeted;
    void readMissedNews();
    void useThreadListStore()
      .fetchThreadList()
      .catch(() => {});
    const isWanted = (): boolean => {
      const isUp = messagingHub.current()?.state === HubConnectionState.Connected;
      return latest.isCurrent && isUp && connection === greeted;
    };
    let isToldOf = false;
    // A service that takes connections again may not answer yet.
    await persist(async () => {
      const { everyChannelFailed, threadFailed, isIncomplete } = await channels.catchUp(afterLongGap);
      if (!isWanted()) return true;
      // What becomes of messages is told to those who have joined their channels, so it is read after that.
      void useMessageProcessingStatusStore().catchUp();
      void useTargetDeliveryStore().catchUp();
      useThreadStore().compensationFailed = threadFailed;
      if (everyChannelFailed && !isToldOf) uiToast.warn(translate('connection.messagesUnavailable'));
      isToldOf ||= everyChannelFailed;
      return !isIncomplete;
    }, isWanted);
  }

  return { connect, disconnect, connState: connectionState, recoveryPhase: recovery.phase };
}
