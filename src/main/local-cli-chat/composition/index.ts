import { join } from 'node:path';
import type { Desktop } from '../../desktop.ts';
import { type Connectors, startConnectors } from '../connectors/index.ts';
import { CompositeCredentialResolver } from '../credential-resolution/index.ts';
import { startCredentialChanges } from '../credential-resolution/subscription-credential-change.ts';
import { startSubscription } from '../credential-resolution/subscription-credential-provider.ts';
import { startHistory } from '../history/index.ts';
import { createDraftDirectories, startInteraction } from '../interaction/index.ts';
import { startLocalPlugins } from '../local-plugins/index.ts';
import { openModelCatalog, startModelCatalog } from '../model-catalog/index.ts';
import { type SessionNotifications, startNotifications } from '../notifications/index.ts';
import { startProjects } from '../projects/index.ts';
import { type ChatOfFile, isUntracked, serveResources, startResources } from '../resources/index.ts';
import { startRuntime } from '../runtime/index.ts';
import { startSessionPins } from '../session-pins/index.ts';
import { startSkills } from '../skills/index.ts';
import { createChatOperations } from './chat-operations.ts';
import { createEventSink } from './event-sink.ts';
import { openChat } from './open-chat.ts';
import { startRemoteAccess } from './remote-access.ts';
import { createTemporarySessionOperations } from './temporary-session-operations.ts';

const PROGRAMS = join(import.meta.dirname, '../../../../programs');

/**
 * The local chat. Each room starts with what it needs of those above it, opens its operations to the pages, and registers its
 * own ends, with the account and with the program: the youngest ends first.
 */
export async function composeLocalChat(desktop: Desktop): Promise<void> {
  const { chat, host, open } = openChat(desktop);
  const { account } = chat;

  const skills = startSkills(chat, { invalidateDiscovery: () => sessions.commands.invalidate() });
  const isTemporary = ({ draftId = '', session }: ChatOfFile): boolean => {
    const { execution, interaction } = sessions;
    const mode = session ? execution.getPersistenceMode(session) : interaction.drafts.get(draftId)?.persistenceMode;
    return mode === 'ephemeral';
  };
  const { registry: resources, ofPage, ofSessions } = await startResources(chat, skills.serveIcon, isTemporary);
  const subscription = startSubscription(desktop.onlineService, account);
  const getPluginContributions = await startLocalPlugins(chat, (options) => connectors.refreshRuntime(options));
  const connectors: Connectors = await startConnectors(chat, {
    credentials: subscription,
    getPluginContributions,
    materialize: ofPage.materialize,
    wrapperScript: join(PROGRAMS, 'mcp-stdio-wrapper/main.ts'),
    agents: () => sessions.execution.configuration,
  });
  const { resolve: resolveMcpToolDisplayName, resolveServer: resolveMcpServerDisplayName } = connectors.displayNames;

  const draftDirectories = createDraftDirectories(chat);
  const isImplicitWorkingDirectory = draftDirectories.isImplicitWorkingDirectory.bind(draftDirectories);
  const history = startHistory(chat, {
    ...ofSessions,
    isImplicitWorkingDirectory,
    resolveMcpToolDisplayName,
    resolveClaudeSkillDisplayName: skills.displayNames.resolve,
  });
  const { index, temporarySessions } = history;
  serveResources(chat, resources, index);
  const projects = startProjects(chat, index);
  startSessionPins(chat, {
    projects: projects.store,
    sessionIndex: index,
    isImplicitWorkingDirectory,
    temporarySessions,
  });

  const models = startModelCatalog(chat);
  const runtime = startRuntime(chat, {
    credentialResolver: new CompositeCredentialResolver({
      supplierSelectionPort: models.suppliers,
      subscriptionProvider: subscription,
      modelCatalog: models.coordinator,
      getAccountId: account.id,
    }),
    resolvers: { resolveResource: ofPage.resolveResource, resolveMcpToolDisplayName },
    createInlineMediaResolver: ofPage.createInlineMediaResolver,
    resolveMcpServerDisplayName,
    claudeSessions: history.claudeSessions,
    loadClaudeSkillDisplayNames: skills.displayNames.load,
    programs: PROGRAMS,
    isOwnFolder: (folder) => draftDirectories.isOwn(folder),
    isUntracked,
  });
  const sessions = startInteraction(chat, {
    history,
    runtime,
    resources,
    draftDirectories,
    subscription,
    suppliers: models.suppliers,
    selections: models.coordinator,
    projects: projects.coordinator,
    recordMessageSent: models.telemetry.recordMessageSent,
    readLocale: () => notifications.locale,
  });
  const { execution } = sessions;
  openModelCatalog(chat, models.coordinator, execution);
  const notifications: SessionNotifications = startNotifications(chat, {
    sessionIndex: index,
    projects: projects.coordinator,
    execution,
    history: history.history,
  });
  const credentialChanges = startCredentialChanges(account, {
    subscription,
    onRenewed: connectors.refreshLater,
    markOfficialRuntimesStale: () => execution.configuration.markOfficialSubscriptionCredentialsStale(),
  });

  const joined = {
    ...sessions,
    history,
    resources,
    draftDirectories,
    projects: projects.coordinator,
    notifications,
    credentialChanges,
  };
  chat.serve(createChatOperations(chat, { ...joined, selections: models.coordinator }));
  chat.serve(createTemporarySessionOperations(chat, joined));
  chat.outlet.setSink(createEventSink(chat, { ...joined, subscription }));
  const operations = open({
    stopAfter: (agentsStopped) => runtime.modelBridge.stopAfter(agentsStopped),
    projectResources: (value, windowId) => resources.projectRendererResources(value, windowId),
  });
  startRemoteAccess(chat, { ...joined, host, operations, models: models.coordinator, subscription });
}
