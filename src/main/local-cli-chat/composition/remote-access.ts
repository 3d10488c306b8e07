import { hostname } from 'node:os';
import { join } from 'node:path';
import { boundedWait, systemClock } from '#app-shared/base/clock.ts';
import { channelOf } from '#shared-types/catalogue.ts';
import { remoteAccessChannels } from '#shared-types/extension-channels.ts';
import { businessCodecs } from '#shared-types/local-cli-chat/remote-operations.ts';
import { RemoteRelayProtocolError } from '#shared-types/local-cli-chat/remote-relay.ts';
import { remoteAccessSaved } from '../../exit/index.ts';
import {
  createRelaySocket,
  createRemoteAccessOperations,
  normalizeRelayOrigin,
  RemoteAccessAuthorizationManager,
  RemoteAccessStateRepository,
  RemoteBusiness,
  type RemoteBusinessContext,
  RemoteRelayClient,
  RemoteResourceService,
} from '../../remote-access/index.ts';
import type { Chat } from '../contract/chat.ts';
import type { SubscriptionCredentialProvider } from '../credential-resolution/subscription-credential-provider.ts';
import type { History } from '../history/index.ts';
import type { InteractionOperations } from '../interaction/interaction-operations.ts';
import type { SessionExecutionController } from '../interaction/session-execution-controller.ts';
import type { LocalCliChatHost, LocalCliChatOperations } from '../LocalCliChatHost.ts';
import type { ModelCatalogCoordinator } from '../model-catalog/index.ts';
import type { SessionNotifications } from '../notifications/index.ts';
import type { ProjectCoordinator } from '../projects/index.ts';
import { RemoteProjection } from '../remote-projection/index.ts';
import { RemoteWorkspace } from '../remote-workspace/index.ts';
import type { LocalResourceRegistry } from '../resources/index.ts';

const MODELS_MS = 5000;

export interface RemoteAccessOptions {
  readonly host: Pick<LocalCliChatHost, 'publicEvents' | 'captureProductionAccountContext'>;
  /** What answers the pages answers browsers too, as far as they may ask. */
  readonly operations: LocalCliChatOperations;
  readonly history: Pick<History, 'index'>;
  readonly interaction: Pick<InteractionOperations, 'drafts'>;
  readonly execution: Pick<SessionExecutionController, 'getRuntime'>;
  readonly projects: ProjectCoordinator;
  readonly notifications: Pick<SessionNotifications, 'readUnread'>;
  readonly models: Pick<ModelCatalogCoordinator, 'getCatalog' | 'officialArrived'>;
  readonly subscription: Pick<SubscriptionCredentialProvider, 'getAvailability'>;
  readonly resources: LocalResourceRegistry;
}

/** Lets the browsers that the user has paired with this computer into the local chat. */
export function startRemoteAccess(chat: Chat, options: RemoteAccessOptions): void {
  const { desktop, account, surface, publishIndex } = chat;
  const { host, operations, history, interaction, execution, projects, notifications } = options;
  const { models, subscription, resources } = options;
  const { mainWindow, services, secrets, folders, onlineService, exit } = desktop;
  const { index } = history;
  const { drafts } = interaction;
  const tellPage = (): void => void mainWindow.push(channelOf('remoteAccess', 'stateChanged'));
  const reconcile = (): void => void relay.reconcile();

  /** Waits once for each sign-in: no event tells a browser of models that come later. */
  let arrival: { authEpoch?: string; models: Promise<unknown> } | undefined;
  const modelsArrived = (): Promise<unknown> => {
    const authEpoch = account.context()?.authEpoch;
    if (arrival?.authEpoch !== authEpoch || !arrival) {
      arrival = { authEpoch, models: boundedWait(models.officialArrived(), MODELS_MS).catch(() => {}) };
    }
    return arrival.models;
  };
  const workspace = new RemoteWorkspace({
    operations,
    projects,
    index,
    drafts,
    onProjectsChanged: async () => publishIndex(await index.reload()),
    readUnread: (accountId) => notifications.readUnread(accountId),
    getModelCatalog: (accountId) => models.getCatalog(accountId),
    modelsArrived,
    getSubscriptionAvailability: (accountId) => subscription.getAvailability(accountId),
  });
  const manager: RemoteAccessAuthorizationManager = new RemoteAccessAuthorizationManager({
    relayOrigin: normalizeRelayOrigin(onlineService.origin),
    computerName: hostname,
    createRepository: (accountId) =>
      new RemoteAccessStateRepository({ userData: folders.userData, accountId, secrets }),
    getAccountContext: account.context,
    isAuthorizationConnected: (authorizationId) => relay.isAuthorizationConnected(authorizationId),
    onStateChanged() {
      tellPage();
      reconcile();
    },
  });

  const files = new RemoteResourceService({
    registry: resources,
    stagingDirectory: join(folders.userData, 'remote-access/staging'),
    clock: systemClock,
    validateTarget: (target, context) => business.assertVisible(target, context),
    async onCommitted({ draftId }, registered) {
      const accepted = draftId === undefined || (await drafts.acceptRegisteredFilesForTarget(draftId, registered)).ok;
      if (accepted) return;
      if (!drafts.get(draftId)) await resources.revokeDraft(draftId);
      throw new RemoteRelayProtocolError('resource_unavailable');
    },
    publishRead: async (tunnelId, read, isWanted) => relay.tunnel(tunnelId)?.publishRead(read, isWanted),
    publishReadFailure: async (tunnelId, { requestId, streamId }, code) =>
      relay.tunnel(tunnelId)?.publishReadFailure(requestId, streamId, code),
  });

  const projectionFor = (context: RemoteBusinessContext): RemoteProjection =>
    new RemoteProjection({
      accountId: context.account.accountId,
      projectResource: (resource) => files.projectResource(resource, context),
      sourceTurn(session, turnId) {
        const { snapshot, workingDirectory } = execution.getRuntime(session) ?? {};
        const turn = snapshot?.currentTurn;
        return turn?.turnId === turnId && workingDirectory ? { turn, workingDirectory } : undefined;
      },
    });
  const business: RemoteBusiness = new RemoteBusiness({
    workspace,
    events: host.publicEvents,
    files,
    captureAccountContext: () => host.captureProductionAccountContext(),
    projectionFor,
    publishEvent: async (tunnelId, delivery, subscriptionId) =>
      relay.tunnel(tunnelId)?.publishEvent(delivery, subscriptionId),
    onDeliveryError(tunnelId, code) {
      console.warn('[RemoteHostDelivery]', code);
      // It connects again and asks for everything anew.
      relay.tunnel(tunnelId)?.closeAfterAnswer('protocol_error');
    },
  });

  const relay: RemoteRelayClient = new RemoteRelayClient({
    authorizations: manager,
    business,
    businessCodecs,
    clock: systemClock,
    relayOrigin: onlineService.origin,
    openSocket: createRelaySocket(onlineService.certificateAuthority),
    getAccountContext: account.context,
    requestTokenRenewal: ({ accountId, authEpoch }) =>
      void mainWindow.push(channelOf('remoteAccess', 'authenticationRefresh'), {
        accountId,
        authEpoch,
        forceRefresh: true,
      }),
    onConnectionsChanged: tellPage,
  });
  exit.onExit(() => relay.dispose());
  exit.onExit(services.power.onResume(reconcile));
  exit.onPrepare(remoteAccessSaved(manager, services));
  account.onSignIn(({ accountId }) => {
    manager.accountAuthorized(accountId);
    reconcile();
  });
  account.onEnd(reconcile);
  account.onEnd(() => manager.accountClosed());
  surface.serve('remoteAccess', remoteAccessChannels, createRemoteAccessOperations(manager, reconcile));
}
