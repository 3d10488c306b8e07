import { defineStore } from 'pinia';
import { computed, ref, shallowReactive, shallowRef } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import { hostMirror, type SignInOptions } from '#pages/client/host-mirror.ts';
import type {
  ConnectorSnapshot,
  ConnectorStatus,
  ConnectorToolList,
  CustomConnectorEditView,
  McpServerDefinition,
} from '#shared-types/connectors.ts';
import type { ResultEnvelope, UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { ConnectorsBridge } from '#shared-types/page-bridge.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { startPolling } from '#pages/kit/poller.ts';
import { getConnectorsBridge } from '#pages/platform/index.ts';

type ConnectorsCall<T> = (api: ConnectorsBridge) => Promise<ResultEnvelope<T>>;

/** A change of one connector that is under way, or that has failed. */
interface Change {
  /** Shown in place of the host's. */
  readonly status?: ConnectorStatus;
  readonly isRunning: boolean;
}
const failedChange: Change = { status: 'failed', isRunning: false };
const retryInterval = 20_000;

/** Failures of a change to what somebody else has changed meanwhile. */
const overtaken = ['connector_not_found', 'connector_revision_conflict', 'connector_catalog_changed'];

/** The connectors as the host knows them. Only the host changes them. */
export const useConnectorsStore = defineStore('connectors', () => {
  const mirror = hostMirror(getConnectorsBridge, ({ revision }: ConnectorSnapshot) => revision);
  const { snapshot, error, ask } = mirror;
  const loading = ref(false);
  const changes = shallowReactive(new Map<string, Change>());

  const withChange = <Connector extends { id: string; status: ConnectorStatus }>(connector: Connector): Connector => ({
    ...connector,
    status: changes.get(connector.id)?.status ?? connector.status,
  });

  /** Whether there is an answer. A change is made even when news of a later one has overtaken its answer. */
  function accept(next: ConnectorSnapshot | null): boolean {
    if (!next) return false;
    if (!mirror.accept(next)) return true;
    error.value = null;
    for (const [id, { isRunning }] of changes) if (!isRunning) changes.delete(id);
    return true;
  }

  async function load(options?: SignInOptions): Promise<boolean> {
    const account = accountTicket();
    const next = await ask((api) => {
      mirror.follow(() => api.subscribe(accept));
      loading.value = true;
      return api.getSnapshot();
    }, options);
    if (account.isCurrent) loading.value = false;
    return accept(next);
  }

  /** After a start without the service the agents lack its connectors until the host has asked again. */
  async function start(): Promise<void> {
    const account = accountTicket();
    if ((await load()) || !account.isCurrent || !getConnectorsBridge().supported) return;
    startPolling(async () => (await getConnectorsBridge().api.getSnapshot()).ok, { interval: retryInterval });
  }

  const change = async (call: ConnectorsCall<ConnectorSnapshot>): Promise<boolean> => accept(await ask(call));

  /** Of several changes of one connector, the latest tells how it went. */
  async function changeOne(id: string, call: ConnectorsCall<ConnectorSnapshot>, status?: ConnectorStatus) {
    const running: Change = { status, isRunning: true };
    changes.set(id, running);
    const next = await ask(call);
    if (changes.get(id) === running) {
      // What could not be switched off is still in use, and says so.
      if (next || status === 'disconnecting') changes.delete(id);
      else changes.set(id, failedChange);
    }
    if (!next && overtaken.includes(error.value?.code ?? '')) refresh();
    return accept(next);
  }

  /** The host tells its listeners what there is now. */
  const refresh = (): void => void getConnectorsBridge().api.getSnapshot();

  const switching = (enabled: boolean): ConnectorStatus => (enabled ? 'connecting' : 'disconnecting');

  async function setBuiltIn(id: string, enabled: boolean): Promise<boolean> {
    if (!snapshot.value) return false;
    const { bindingRevision: expectedRevision, catalogVersion } = snapshot.value;
    const expected = { expectedRevision, ...(enabled && { expectedCatalogVersion: catalogVersion }) };
    return changeOne(id, (api) => api.setBuiltIn({ id, enabled, ...expected }), switching(enabled));
  }

  // ---- The tools of the connector whose details are open ----

  const toolList = shallowRef<ConnectorToolList | null>(null);
  const toolListLoading = ref(false);
  const toolListError = shallowRef<UnifiedError | null>(null);
  const toolRequests = new Scope();

  async function loadTools(id: string): Promise<boolean> {
    clearTools();
    const request = toolRequests.ticket();
    toolListLoading.value = true;
    const answer = await getConnectorsBridge().api.listTools({ id });
    if (!request.isCurrent) return false;
    toolListLoading.value = false;
    if (answer.ok) toolList.value = answer.data;
    else toolListError.value = answer.error;
    return answer.ok;
  }

  function clearTools(): void {
    toolRequests.renew();
    toolList.value = toolListError.value = null;
    toolListLoading.value = false;
  }

  onAccountEnd(() => {
    loading.value = false;
    changes.clear();
    clearTools();
  });

  return {
    snapshot,
    loading,
    error,
    builtIns: computed(() => snapshot.value?.builtIns.map(withChange) ?? []),
    customs: computed(() => snapshot.value?.customs.map(withChange) ?? []),
    toolList,
    toolListLoading,
    toolListError,

    start,
    initialize: load,
    refresh,
    setBuiltIn,
    getCustom: (id: string): Promise<CustomConnectorEditView | null> => ask((api) => api.getCustom({ id })),
    importCustom: (servers: McpServerDefinition[]) => change((api) => api.importCustom({ servers })),
    updateCustom: (id: string, server: McpServerDefinition) => changeOne(id, (api) => api.updateCustom({ id, server })),
    setCustomEnabled: (id: string, enabled: boolean) =>
      changeOne(id, (api) => api.setCustomEnabled({ id, enabled }), switching(enabled)),
    deleteCustom: (id: string) => changeOne(id, (api) => api.deleteCustom({ id })),
    refreshCliOwned: () => change((api) => api.refreshCliOwned()),
    loadTools,
    clearTools,
  };
});
