import { join } from 'node:path';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { Desktop } from '../../desktop.ts';
import { ClaudePlugins, claudeSubagentSystemPromptAppend, claudeSystemPromptAppend } from '../adapters/claude/index.ts';
import { CodexProcessManager } from '../adapters/codex/index.ts';
import { NativeInputMapper } from '../adapters/unified/native-input-mapper.ts';
import { AccountScope } from '../authentication/index.ts';
import { CompositeCredentialResolver } from '../credential-resolution/index.ts';
import { CredentialChangeCoordinator } from '../credential-resolution/subscription-credential-change.ts';
import { SubscriptionCredentialProvider } from '../credential-resolution/subscription-credential-provider.ts';
import { LimitErrorEnricher, SubscriptionLimitGate } from '../interaction/subscription-limits.ts';
import {
  ClaudeSdkMessageSource,
  CodexThreadReader,
  createDefaultHistoryOperations,
  NativeSessionMutations,
  SessionMutationService,
  SessionOwnershipStore,
  TemporarySessionRegistry,
  timingDiagnostic,
} from '../history/index.ts';
import { DefaultDraftWorkingDirectory } from '../interaction/default-draft-working-directory.ts';
import { ExistingSessionContextResolver } from '../interaction/existing-session-context.ts';
import { InteractionOperations } from '../interaction/interaction-operations.ts';
import { NativeRuntimeFactory } from '../runtime/native-runtime-factory.ts';
import { PermissionPreferencesStorage } from '../interaction/permission-preferences-storage.ts';
import type { MessageOwner } from '../contract/ports.ts';
import { SessionExecutionController } from '../interaction/session-execution-controller.ts';
import { createCapabilityOperations, createSessionFeatures } from '../interaction/session-features.ts';
import { SessionMcpPreferencesStorage } from '../interaction/session-mcp-preferences-storage.ts';
import { SessionMcpPreferences } from '../interaction/session-mcp-preferences.ts';
import { type Connectors, startConnectors } from '../connectors/index.ts';
import { startLocalPlugins } from '../local-plugins/index.ts';
import { createPageOriginMatcher } from '../ipc/sender-validation.ts';
import { LocalCliChatHost } from '../LocalCliChatHost.ts';
import {
  createDeletionRuntime,
  MessageTelemetry,
  ModelCatalogCoordinator,
  ModelCatalogRepository,
  serveModelCatalog,
  SupplierSelectionPort,
} from '../model-catalog/index.ts';
import { SessionNotifications } from '../notifications/index.ts';
import { createProjectOperations, createProjectStore, ProjectCoordinator } from '../projects/index.ts';
import {
  createApplicationCatalog,
  createResourceOperations,
  LocalResourceRegistry,
  serveLocalMedia,
  WorkingDirectoryTree,
} from '../resources/index.ts';
import { CompositeNativeLaunch } from '../runtime/composite-native-launch.ts';
import { BatchingEventOutlet, ProcessRevisionClock } from '../runtime/event-outlet.ts';
import { LocalModelBridgeProcessManager } from '../runtime/local-model-bridge-process-manager.ts';
import { bindPowerMonitor, RuntimeLifecycleManager } from '../runtime/runtime-lifecycle-manager.ts';
import { remoteCaller } from '../remote-workspace/execution-context.ts';
import { createSessionPinOperations, createSessionPinStore } from '../session-pins/index.ts';
import { startSkills } from '../skills/index.ts';
import { createChatOperations } from './chat-operations.ts';
import { createEventSink } from './event-sink.ts';
import { createSessionHooks } from './session-hooks.ts';
import { createTemporarySessionOperations } from './temporary-session-operations.ts';

const PROGRAMS = join(import.meta.dirname, '../../../../programs');

/** The local chat: each part is made from those above it, and what is made first ends last. */
export async function composeLocalChat(desktop: Desktop): Promise<void> {
  const { channels, mainWindow, services, secrets, folders, onlineService, provisioning, exit, diagnostics } = desktop;
  const { registry } = provisioning;
  const { home, userData, codexHome } = folders;
  const { fetch, apiBase } = onlineService;

  const revisionClock = new ProcessRevisionClock();
  const outlet = new BatchingEventOutlet();
  const host = new LocalCliChatHost({
    revisions: {
      current: () => revisionClock.current(),
      next() {
        outlet.flush();
        return revisionClock.next();
      },
    },
    channels,
    mainWindow,
    isTrustedFrameUrl: createPageOriginMatcher(desktop.pagesOrigin),
    desktop: services,
    diagnostics,
  });
  const account = new AccountScope(() => host.currentAccountContext());
  account.onEnd(() => provisioning.upgrades.cancelAndReset());
  const currentAccountContext = account.context;
  const publishIndex = (indexRevision: string): void =>
    outlet.emit([
      { schemaVersion: 1, revision: revisionClock.next(), type: 'session_index.invalidated', indexRevision },
    ]);

  // ---- Files, MCP servers, stored sessions and projects ----

  const resources = new LocalResourceRegistry({ storageDirectory: join(userData, 'local-cli/input-resources') });
  await resources.initialize();
  account.onEnd(() => resources.clear());
  const withOwner = <T>(resolve: (owner: MessageOwner) => T): T | undefined => {
    const owner = account.context()?.windowId;
    return owner === undefined ? undefined : resolve(owner);
  };
  const skills = startSkills({
    desktop,
    currentAccountContext,
    invalidateDiscovery: () => features.commands.invalidate(),
  });
  account.onEnd(skills.clearContext);
  desktop.serveResources(
    async (request) =>
      (await skills.serveIcon(request)) ?? serveLocalMedia(request, resources, account.context()?.windowId),
  );
  const subscription = new SubscriptionCredentialProvider({
    apiBaseUrl: apiBase,
    fetch,
    getAuthentication: currentAccountContext,
  });
  account.onEnd(() => subscription.clear());
  const plugins = await startLocalPlugins({
    desktop,
    surface: host.surface,
    currentAccountContext,
    refreshRuntime: (refresh) => connectors.refreshRuntime(refresh),
  });
  account.onEnd(() => plugins.clearAccountScope());
  const connectors: Connectors = await startConnectors({
    desktop,
    surface: host.surface,
    currentAccountContext,
    credentials: subscription,
    getPluginContributions: (accountId) => plugins.getContributions(accountId),
    materialize: (image) => withOwner((owner) => resources.createInlineMediaMaterializer(owner)(image)),
    wrapperScript: join(PROGRAMS, 'mcp-stdio-wrapper/main.ts'),
    agents: () => execution.configuration,
  });
  account.onEnd(() => connectors.clearAccountScope());
  exit.onExit(() => connectors.close());
  const bringServersToAgents = (): void =>
    void connectors
      .refreshRuntime()
      .catch((failure: unknown) => console.error('[Connectors] The agents keep their servers', failure));
  const resolveMcpToolDisplayName = (name: string) => connectors.displayNames.resolve(name);
  const draftDirectories = new DefaultDraftWorkingDirectory({
    documentsDirectory: services.documentsFolder,
    homeDirectory: home,
    onFallback: () => reportDiagnosticCode('working_directory_fallback'),
  });
  const isImplicitWorkingDirectory = draftDirectories.isImplicitWorkingDirectory.bind(draftDirectories);
  const claudeSessions = new ClaudeSdkMessageSource();
  const codexThreads = new CodexThreadReader({ registry, codexHome, homeDirectory: home, inheritedEnv: process.env });
  account.onEnd(() => codexThreads.close());
  exit.onExit(() => Promise.all([claudeSessions.close(), codexThreads.close()]));
  const ownership = new SessionOwnershipStore(userData);
  const temporarySessions = new TemporarySessionRegistry();
  account.onEnd(() => temporarySessions.clear());
  const history = createDefaultHistoryOperations({
    homeDirectory: home,
    codexHome,
    userDataDirectory: userData,
    claudeMessages: claudeSessions,
    codexThreads,
    ownership,
    isImplicitWorkingDirectory,
    createResourceResolver: (session, owner) => resources.createOutputResolver(owner, session),
    createInlineMediaResolver: (session, owner) => resources.createInlineMediaResolver(owner, session),
    resolveMcpToolDisplayName,
    resolveClaudeSkillDisplayName: skills.displayNames.resolve,
    onTiming: (report) => diagnostics.emit(timingDiagnostic(report)),
    remoteCaller,
  });
  const { index } = history;
  account.onEnd(() => index.clearTemporarySessionProjections());
  const findSession = async ({ vendorType, nativeSessionId }: SessionRef) =>
    index.findSession(vendorType, nativeSessionId, account.id());
  const projectStore = createProjectStore(userData);
  const projects = new ProjectCoordinator({ store: projectStore, sessionIndex: index });
  const tree = new WorkingDirectoryTree({
    resources,
    homeDirectory: home,
    resolveWorkingDirectory: async (session) => (await findSession(session))?.workingDirectory,
  });
  account.onEnd(() => tree.clear());

  // ---- Models and what the user has chosen ----

  const catalog = new ModelCatalogCoordinator({ repository: new ModelCatalogRepository(userData), secrets });
  account.onEnd(() => catalog.clearAccountScope());
  const suppliers = new SupplierSelectionPort({ coordinator: catalog, currentAccountContext });
  const permissions = new PermissionPreferencesStorage(userData, remoteCaller);
  account.onEnd(() => permissions.clearCache());
  const resolveDefaultPermissionMode = async () => (await permissions.read(account.requiredId())).defaultPermissionMode;
  const mcpPreferences = new SessionMcpPreferences(new SessionMcpPreferencesStorage(userData), account.id);
  account.onEnd(() => mcpPreferences.clear());
  const existingSessions = new ExistingSessionContextResolver({
    findSession,
    findStoredSelection: async (session) => catalog.findSessionSelection(account.requiredId(), session),
    async findProjectRoot(session, workingDirectory) {
      const accountId = account.requiredId();
      const owned = (await ownership.read(accountId)).sessions.find((entry) => isSameSession(entry.session, session));
      return owned?.projectRoot ?? projects.findRootForDirectory(accountId, workingDirectory);
    },
    resolveDefaultPermissionMode,
    catalog: suppliers,
  });
  const telemetry = new MessageTelemetry({ apiBase, fetch, suppliers, currentAccountContext });

  // ---- The agents ----

  const lifecycle = new RuntimeLifecycleManager({ onDiagnostic: ({ code }) => reportDiagnosticCode(code) });
  exit.onExit(bindPowerMonitor(services.power, lifecycle));
  const modelBridge = new LocalModelBridgeProcessManager({
    command: [process.execPath, join(PROGRAMS, 'model-bridge/main.ts')],
    workingDirectory: home,
  });
  exit.onExit(() => modelBridge.shutdown());
  const launchPort = new CompositeNativeLaunch({
    resolvers: {
      resolveResource: (path, kind) => withOwner((owner) => resources.createOutputResolver(owner)(path, kind)),
      resolveInlineMedia: (media) => withOwner((owner) => resources.createInlineMediaResolver(owner)(media)),
      resolveMcpToolDisplayName,
    },
    resolveMcpServerDisplayName: (name) => connectors.displayNames.resolveServer(name),
    diagnostics,
    codexHome,
    codexProcessManager: new CodexProcessManager(),
    claudeSessions,
    claudePlugins: new ClaudePlugins(),
    loadClaudeSkillDisplayNames: skills.displayNames.load,
    claudeSystemPromptAppend,
    claudeSubagentSystemPromptAppend,
    claudeBuiltInMcpServers: [
      {
        key: 'varlune_products',
        transport: 'stdio',
        command: process.execPath,
        args: [join(PROGRAMS, 'product-mcp-server/main.ts')],
      },
    ],
    localModelBridge: modelBridge,
  });

  // ---- Live sessions ----

  const hooks = createSessionHooks({
    account,
    index,
    ownership,
    temporarySessions,
    catalog,
    snapshotOf: (session) => execution.getRuntimeSnapshot(session),
    publishIndex,
  });
  let execution!: SessionExecutionController;
  const features = createSessionFeatures({
    execution: () => execution,
    index,
    publishIndex,
    currentAccountId: account.id,
    remoteCaller,
    existingSessions,
    catalog: suppliers,
    managedCliRegistry: registry,
    codexHome,
    revisionClock,
    outlet,
  });
  account.onEnd(() => features.commands.close());
  const interaction = new InteractionOperations({
    revisionClock,
    catalog: suppliers,
    existingSessions,
    defaultWorkingDirectory: draftDirectories,
    getCapabilities: () => ({
      claude_code: registry.getCapabilities('claude_code'),
      codex: registry.getCapabilities('codex'),
    }),
    remoteCaller,
    onDraftAcceptedSelection: hooks.onDraftAcceptedSelection,
    inputFiles: resources,
    composerCommands: features.commands,
    createExecution(ports) {
      execution = new SessionExecutionController({
        ...ports,
        ...hooks,
        revisionClock,
        outlet,
        diagnostics,
        lifecycle,
        features: features.features,
        resources,
        commands: features.commands,
        nativeInputMapper: new NativeInputMapper<MessageOwner>({ resources }),
        limitGate: new SubscriptionLimitGate(subscription),
        resolveDefaultPermissionMode,
        remoteCaller,
        recordMessageSent: (message) => telemetry.recordMessageSent(message),
        runtimeFactory: new NativeRuntimeFactory({
          credentialResolver: new CompositeCredentialResolver({
            supplierSelectionPort: suppliers,
            subscriptionProvider: subscription,
            modelCatalog: catalog,
            getAccountId: account.id,
          }),
          launchPort,
          diagnostics,
        }),
        managedCliRegistry: registry,
        catalog: suppliers,
        existingSessions,
        sessionMcpPreferences: mcpPreferences,
        limitErrorEnricher: new LimitErrorEnricher(subscription),
      });
      return execution;
    },
  });
  account.onEnd(() => interaction.stopAll());
  exit.onExit(modelBridge.subscribeInvalidation((run) => execution.configuration.handleBridgeInvalidation(run)));
  const credentialChanges = new CredentialChangeCoordinator({
    clearCredentialCache() {
      subscription.clear();
      bringServersToAgents();
    },
    mayHaveChanged: () => subscription.mayHaveChanged(),
    markOfficialRuntimesStale: () => execution.configuration.markOfficialSubscriptionCredentialsStale(),
  });
  account.onEnd(() => credentialChanges.clear());
  const mutations = new SessionMutationService({
    native: new NativeSessionMutations({
      claude: claudeSessions,
      codex: codexThreads,
      remoteCaller,
    }),
    index,
    runtime: execution,
    remoteCaller,
    activeMutation: features.titles,
    manualTitleFence: features.titles,
    deletionRuntime: interaction,
    claudeArchive: history.archiveMetadata!,
    ownership,
    forkModelSelection: {
      async inherit(accountId, source, target) {
        const authorization = account.context();
        if (authorization?.accountId !== accountId) throw new Error('authentication_required');
        await catalog.inheritSessionSelection(authorization, source, target);
      },
    },
    onIndexInvalidated: publishIndex,
  });

  // ---- The way to the user ----

  const notifications = new SessionNotifications({
    userDataDirectory: userData,
    mainWindow,
    host,
    sessionIndex: index,
    notices: services.notices,
    taskbar: {
      async setOverlay(window, picture, description) {
        await services.taskbarBadge.setOverlay(await window.processId(), picture, description);
      },
    },
    getRuntimeSnapshot: (session) => execution.getRuntimeSnapshot(session),
    listMessages: (request, owner, accountId) => history.history.listMessages(request, owner, accountId),
  });
  account.onEnd((closed) => notifications.signedOut(closed));
  exit.onExit(() => notifications.clear());
  outlet.setSink(
    createEventSink({
      account,
      execution,
      temporarySessions,
      index,
      ownership,
      notifications,
      subscription,
      credentialChanges,
      host,
      publishIndex,
    }),
  );
  exit.onExit(
    serveModelCatalog({
      surface: host.surface,
      mainWindow,
      currentAccountContext,
      coordinator: catalog,
      deletionRuntime: createDeletionRuntime(execution),
      fetch,
    }),
  );
  host.registerRequestHandlers({
    operations: {
      ...createChatOperations({
        interaction,
        execution,
        history,
        temporarySessions,
        mutations,
        projects,
        notifications,
        permissions,
        credentialChanges,
      }),
      ...createTemporarySessionOperations({
        account,
        interaction,
        permissions,
        temporarySessions,
        index,
        resources,
        publishIndex,
      }),
      ...createCapabilityOperations({ ...features, execution, mcpPreferences, sessionIndex: index, temporarySessions }),
      ...createProjectOperations({ projects, sessionIndex: index, opener: services.opener }),
      ...createSessionPinOperations({
        store: createSessionPinStore(userData),
        projects: projectStore,
        sessionIndex: index,
        isImplicitWorkingDirectory,
        isTemporary: (accountId, session) => temporarySessions.isTemporary(accountId, session),
      }),
      ...createResourceOperations({
        resources,
        tree,
        sessionIndex: index,
        openPath: (path) => services.opener.openPath(path),
        applications: createApplicationCatalog(services.opener),
      }),
      ...notifications.operations,
      ...skills.operations,
    },
    onAuthenticationAuthorized(authorization) {
      notifications.signedIn(authorization);
      bringServersToAgents();
      desktop.signedIn();
    },
    accountLeft: account.leave,
    clearPendingForWindow: account.end,
    stopAll: () => modelBridge.stopAfter(account.hasEnded),
  });
  exit.onExit(() => host.stopAll());
}
