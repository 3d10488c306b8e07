import { channelOf } from '#shared-types/catalogue.ts';
import type { ConnectorSnapshot } from '#shared-types/connectors.ts';
import { connectorChannels } from '#shared-types/extension-channels.ts';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { MainWindowAccess } from '../../desktop.ts';
import type { GuardedOperations, GuardedSurface, OperationRequest } from '../ipc/guarded-surface.ts';
import type { ConnectorCoordinator } from './connector-coordinator.ts';
import { ConnectorError, toConnectorError } from './connector-error.ts';

export interface ConnectorHostOptions {
  readonly surface: Pick<GuardedSurface, 'serve'>;
  readonly mainWindow: Pick<MainWindowAccess, 'push'>;
  readonly coordinator: ConnectorCoordinator;
}

const FAMILY = 'connectors';

/** Opens the connectors to the pages. */
export function serveConnectors({ surface, mainWindow, coordinator }: ConnectorHostOptions): void {
  /** Every view of the connectors follows, not only the one that has asked. */
  const announced = async (
    { lease }: OperationRequest,
    work: Promise<ConnectorSnapshot>,
  ): Promise<ResultEnvelope<ConnectorSnapshot>> => {
    const answer = await answered(work);
    if (answer.ok && lease.assertCurrent()) mainWindow.push(channelOf(FAMILY, 'changed'), answer.data);
    return answer;
  };
  /** When the service does not answer, the page is told so, and still learns of the user's own servers. */
  const refreshed = async (request: OperationRequest): Promise<ResultEnvelope<ConnectorSnapshot>> => {
    const answer = await announced(request, coordinator.getSnapshot(request));
    if (!answer.ok) await announced(request, coordinator.getKnownSnapshot(request));
    return answer;
  };
  const operations: GuardedOperations<typeof connectorChannels> = {
    get: refreshed,
    refreshCliOwned: refreshed,
    getCustom: ({ id }, { accountId }) => answered(coordinator.getCustom(accountId, id)),
    setBuiltIn: (change, request) => announced(request, coordinator.setBuiltIn(request, change)),
    importCustom: ({ servers }, request) => announced(request, coordinator.importCustom(request, servers)),
    updateCustom: ({ id, server }, request) => announced(request, coordinator.updateCustom(request, id, server)),
    setCustomEnabled: ({ id, enabled }, request) =>
      announced(request, coordinator.setCustomEnabled(request, id, enabled)),
    deleteCustom: ({ id }, request) => announced(request, coordinator.deleteCustom(request, id)),
    listTools: ({ id }, request) => answered(coordinator.listTools(request, id)),
  };
  surface.serve(
    FAMILY,
    connectorChannels,
    operations,
    {},
    {
      input: () => new ConnectorError('connector_invalid_input'),
      signedOut: () => errorResult('connector_authentication_required', undefined, 'authentication'),
    },
  );
}

async function answered<T>(work: Promise<T>): Promise<ResultEnvelope<T>> {
  try {
    return succeeded(await work);
  } catch (failure) {
    return { ok: false, error: toConnectorError(failure).errorInfo };
  }
}
