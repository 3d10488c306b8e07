/** The sessions that run: drafts, messages, prompts, and what follows a session beside its conversation. */
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { isAtWork, type SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import { type InputResources, NativeInputMapper } from '../adapters/unified/native-input-mapper.ts';
import type { Chat } from '../contract/chat.ts';
import type { MessageOwner } from '../contract/ports.ts';
import type { SubscriptionCredentialProvider } from '../credential-resolution/subscription-credential-provider.ts';
import type { History } from '../history/index.ts';
import type { Runtime } from '../runtime/index.ts';
import type { ComposerCommandDiscovery } from './commands/composer-command-discovery.ts';
import { DefaultDraftWorkingDirectory } from './drafts/default-draft-working-directory.ts';
import { ExistingSessionContextResolver } from './existing-session-context.ts';
import type { NativeTitles } from './features/native-titles.ts';
import { createCapabilityOperations, createSessionFeatures } from './features/session-features.ts';
import { InteractionOperations, type InteractionOperationsOptions } from './interaction-operations.ts';
import { PermissionPreferencesStorage } from './preferences/permission-preferences-storage.ts';
import { SessionMcpPreferencesStorage } from './preferences/session-mcp-preferences-storage.ts';
import { SessionMcpPreferences } from './preferences/session-mcp-preferences.ts';
import { SessionExecutionController, type SessionExecutionOptions } from './session-execution-controller.ts';
import { createSessionHooks, type StoredSelections } from './session-hooks.ts';
import { createSessionOperations } from './session-operations.ts';
import { LimitErrorEnricher, SubscriptionLimitGate } from './subscription-limits.ts';

/** The folders of chats without a project, which the lists of stored sessions have to know too. */
export const createDraftDirectories = ({ desktop: { services, folders } }: Chat): DefaultDraftWorkingDirectory =>
  new DefaultDraftWorkingDirectory({
    documentsDirectory: services.documentsFolder,
    homeDirectory: folders.home,
    onFallback: () => reportDiagnosticCode('working_directory_fallback'),
  });

export interface InteractionOptions
  extends Pick<SessionExecutionOptions, 'recordMessageSent'>, Pick<InteractionOperationsOptions, 'readLocale'> {
  history: Pick<History, 'index' | 'ownership' | 'temporarySessions'>;
  runtime: Runtime;
  /**
   * One object has to satisfy three users: the operations take it as input files, the controller
   * as resources, and the input mapper reads from it for message owners.
   */
  resources: InteractionOperationsOptions['inputFiles'] &
    SessionExecutionOptions['resources'] &
    InputResources<MessageOwner>;
  draftDirectories: DefaultDraftWorkingDirectory;
  /**
   * Shared by the limit gate and the enricher of limit errors, so both work from the same source.
   */
  subscription: SubscriptionCredentialProvider;
  /**
   * Passed on as the catalog to the session resolver, the features, the operations and the
   * controller.
   */
  suppliers: InteractionOperationsOptions['catalog'];
  /** The model that each session works with. */
  selections: StoredSelections & {
    /**
     * Undefined when no choice is stored for this session under this account.
     */
    findSessionSelection(accountId: string, session: SessionRef): Promise<SelectionChoice | undefined>;
  };
  /**
   * Asked only when the ownership record gives no project root.
   */
  projects: { findRootForDirectory(accountId: string, directory: string): Promise<string | undefined> };
}

/**
 * What the rest of the program gets to hold once the sessions can run; the operations for pages
 * are already served by then.
 */
export interface Interaction {
  readonly interaction: InteractionOperations;
  readonly execution: SessionExecutionController;
  readonly permissions: PermissionPreferencesStorage;
  readonly titles: NativeTitles;
  readonly commands: ComposerCommandDiscovery;
}

/**
 * Puts the parts together in an order that matters. Preferences and the resolver for existing
 * sessions come first, then the hooks and features, which reach the controller through functions.
 * InteractionOperations then has the controller made through createExecution. After that come the
 * quit question, the bridge subscription and the served operations, which rely on the controller
 * being there.
 */
export function startInteraction(chat: Chat, options: InteractionOptions): Interaction {
  const { desktop, account, remoteCaller, revisionClock, outlet, publishIndex, serve } = chat;
  const { provisioning, folders, diagnostics, exit } = desktop;
  const { history, runtime, resources, draftDirectories, subscription, suppliers, selections, projects } = options;
  const { index, ownership, temporarySessions } = history;
  const { registry } = provisioning;

  const permissions = new PermissionPreferencesStorage(folders.userData, remoteCaller);
  // What is cached belongs to the account that is ending and must not be carried over to the next
  // one.
  account.onEnd(() => permissions.clearCache());
  // The account id is read at each call, so the mode follows whoever is signed in then, not who
  // was at the start.
  const resolveDefaultPermissionMode = async () => (await permissions.read(account.requiredId())).defaultPermissionMode;
  // Gets the function account.id and not its present result, as the account can change while this
  // object lives on.
  const mcpPreferences = new SessionMcpPreferences(new SessionMcpPreferencesStorage(folders.userData), account.id);
  account.onEnd(() => mcpPreferences.clear());
  const existingSessions = new ExistingSessionContextResolver({
    findSession: async ({ vendorType, nativeSessionId }) =>
      index.findSession(vendorType, nativeSessionId, account.id()),
    findStoredSelection: async (session) => selections.findSessionSelection(account.requiredId(), session),
    async findProjectRoot(session, workingDirectory) {
      const accountId = account.requiredId();
      // The project root kept with the owned session wins. Without an entry, or with one that has
      // no root, the root is looked up from the working directory.
      const owned = (await ownership.read(accountId)).sessions.find((entry) => isSameSession(entry.session, session));
      return owned?.projectRoot ?? projects.findRootForDirectory(accountId, workingDirectory);
    },
    isOwnFolder: runtime.isOwnFolder,
    resolveDefaultPermissionMode,
    catalog: suppliers,
  });

  // Has no value until createExecution below has run. The hooks and features need the controller
  // and the controller needs them, so they get functions that read this variable late; calling one
  // during the setup would find undefined.
  let execution!: SessionExecutionController;
  const hooks = createSessionHooks({
    account,
    index,
    ownership,
    temporarySessions,
    selections,
    // Reads the variable at the time of the call; passing the method itself here would fail, as
    // there is no controller yet.
    snapshotOf: (session) => execution.getRuntimeSnapshot(session),
    publishIndex,
  });
  const { features, commands, titles, contextUsage } = createSessionFeatures({
    execution: () => execution,
    index,
    publishIndex,
    currentAccountId: account.id,
    remoteCaller,
    existingSessions,
    catalog: suppliers,
    managedCliRegistry: registry,
    codexHome: folders.codexHome,
    revisionClock,
    outlet,
  });
  // Ties the command discovery to the account, so that it is closed when the account ends.
  account.onEnd(() => commands.close());
  const interaction = new InteractionOperations({
    revisionClock,
    catalog: suppliers,
    existingSessions,
    defaultWorkingDirectory: draftDirectories,
    stateOfFolder: runtime.stateOfFolder,
    // A function, so that the capabilities are asked from the registry each time and not frozen at
    // the start.
    getCapabilities: () => ({
      claude_code: registry.getCapabilities('claude_code'),
      codex: registry.getCapabilities('codex'),
    }),
    remoteCaller,
    readLocale: options.readLocale,
    onDraftAcceptedSelection: hooks.onDraftAcceptedSelection,
    inputFiles: resources,
    composerCommands: commands,
    // The operations supply the ports that the controller needs from them, and get the finished
    // controller back. The assignment inside also fills the variable that the hooks and features
    // read.
    createExecution(ports) {
      // On equal names the hooks win over the ports, and the fields written out below win over
      // both, so the order of the spreads must stay.
      execution = new SessionExecutionController({
        ...ports,
        ...hooks,
        lifecycle: runtime.lifecycle,
        runtimeFactory: runtime.runtimeFactory,
        stateOfFolder: runtime.stateOfFolder,
        revisionClock,
        outlet,
        diagnostics,
        features,
        resources,
        commands,
        nativeInputMapper: new NativeInputMapper<MessageOwner>({ resources }),
        limitGate: new SubscriptionLimitGate(subscription),
        limitErrorEnricher: new LimitErrorEnricher(subscription),
        resolveDefaultPermissionMode,
        remoteCaller,
        recordMessageSent: options.recordMessageSent,
        managedCliRegistry: registry,
        catalog: suppliers,
        existingSessions,
        sessionMcpPreferences: mcpPreferences,
      });
      return execution;
    },
  });
  // Running sessions belong to the account and are stopped with it.
  account.onEnd(() => interaction.stopAll());
  // The sessions are looked at when the question comes up, and one that is at work is enough for a
  // yes.
  desktop.askBeforeQuitWhile(() => execution.getRuntimes().some(({ snapshot }) => isAtWork(snapshot)));
  // What the subscription returns is handed to the exit handling, so that it is called when the
  // program ends.
  exit.onExit(
    runtime.modelBridge.subscribeInvalidation((run) => execution.configuration.handleBridgeInvalidation(run)),
  );
  serve(createSessionOperations(interaction));
  // Takes the controller itself and not a function, so this has to stay after the creation of
  // InteractionOperations. The mcpPreferences object is the one the controller also has, so a
  // switched server is stored where the controller looks.
  serve(
    createCapabilityOperations({
      execution,
      commands,
      contextUsage,
      mcpPreferences,
      sessionIndex: index,
      temporarySessions,
    }),
  );
  return { interaction, execution, permissions, titles, commands };
}
