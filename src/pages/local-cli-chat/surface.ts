/**
 * The local chat as the views see it: `useLocalCliChatStore()` is one of these. Values are read, never written; every
 * change is an action. Records are replaced and never changed, so `watch` needs no `deep`, and what a view derives from
 * a turn can be kept in a `WeakMap` by that turn.
 *
 * - **One conversation is on screen.** It is an address, from its first keystroke to the stored session: `active…` tells
 *   of it and the composer's actions write to it, whether it is a new chat, a draft or a session. A view never asks
 *   which of them it is to choose an action. `startNewChat`, `selectSession` and `openPendingChat` change it.
 * - **Sending** is `send({ selection, mayLeave })`. It empties the composer, creates the draft where one is needed, and
 *   brings the text back when it fails. Until the host shows the message it stands in `activeSubmissions`, to be drawn
 *   behind the turns and the queue, and a chat that begins with it stands in `pendingChats`, for the sidebar.
 *   Nobody else keeps a copy.
 * - **Answers** are the host's envelopes. A choice that lost to a later one answers "session_selection_superseded",
 *   which callers ignore.
 * - **The account's end** empties everything at once. No view resets anything here.
 * - **While text streams** `activeTimelineTurns` changes once a frame, and of its turns only the running one.
 */
import type { MaybeRefOrGetter, Ref } from 'vue';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import type {
  CapabilitySection,
  ComposerCommand,
  DraftSession,
  InteractionResponse,
  PermissionMode,
  PersistenceMode,
  QueueItem,
  ReminderPreferences,
  ResultEnvelope,
  RouteEvidence,
  RuntimeSnapshot,
  SelectionChoice,
  SessionActivitySummary,
  SessionCapabilitySection,
  SessionCapabilitySummary,
  SessionGitSummary,
  SessionGroup,
  SessionListEntry,
  SessionPluginDetails,
  SessionRef,
  SubmitMessageResult,
  UnifiedError,
  UnifiedTurn,
  VendorCapabilities,
  VendorType,
  VoidResult,
  WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { CatalogSupplier } from '#shared-types/model-catalog.ts';
import type { SessionKey } from './keys.ts';
import type {
  ComposerEditor,
  DeltaProjectionMetrics,
  DetailLoadState,
  ExecutionSelectionOptionsState,
  ExecutionSelectionState,
  FileWorkbenchState,
  HistoryState,
  LoadStatus,
  OptimisticSubmission,
  PendingChat,
  PinnedSessionsState,
  ProjectCatalogState,
  SessionGroupSelector,
  SessionListState,
  WithdrawnText,
} from './records.ts';

/** What the bridge answers to an operation. */
type Answer<Name extends keyof LocalCliChatBridge> = ReturnType<LocalCliChatBridge[Name]>;
type Input<Name extends keyof LocalCliChatBridge> = Parameters<LocalCliChatBridge[Name]>[0];
type Without<Name extends keyof LocalCliChatBridge, Given extends string> = Omit<
  NonNullable<Input<Name>>,
  'operationId' | Given
>;

// ---- Life ----

interface Life {
  /** "loading" only while the first snapshot is on its way. */
  readonly status: LoadStatus | 'unsupported';
  /** Why the status is "error" or "unsupported". */
  readonly error: UnifiedError | null;
  /** The program is being closed: load failures are no news any more. */
  readonly exiting: boolean;
  /** On sign-in and with every new sign-in of the host. Does nothing while all is well, unless forced. */
  initialize(force?: boolean): Promise<void>;
  /** The window is looked at again, or the network is back. */
  recoverFromForeground(): Promise<void>;
  /** When the program goes on after all, so does the chat. */
  beginExit(): void;
  /** Nobody looks at the local chat; everything stays as it is until the next `initialize`. */
  disposePage(): void;
}

// ---- What the host has ----

interface Workspace {
  readonly snapshot: WorkspaceSnapshot | null;
  readonly latestRevision: number;
  /** Of the sessions whose agent is at work. */
  readonly runningTitles: readonly string[];
  readonly unreadSessionKeys: ReadonlySet<SessionKey>;
  readonly unreadRevision: number;
  reconcileSnapshot(): Promise<void>;
  /** As of now; it changes too often to be watched. */
  deltaProjectionMetrics(): DeltaProjectionMetrics;
  resetDeltaProjectionMetrics(): void;
}

// ---- Lists for the sidebar ----

interface Lists {
  readonly groupPages: Readonly<Record<'active' | 'archived', SessionListState<SessionGroup>>>;
  readonly selectedGroup: SessionGroupSelector;
  readonly pinnedSessions: PinnedSessionsState;
  readonly projectCatalog: ProjectCatalogState;
  /** Newest first. Each leaves when a list of sessions has it. */
  readonly pendingChats: readonly PendingChat[];
  sessionListFor(selector: SessionGroupSelector): SessionListState<SessionListEntry>;
  loadSessionGroups(scope: 'active' | 'archived', options?: LoadOptions): Promise<void>;
  loadSessions(selector?: SessionGroupSelector, options?: LoadOptions): Promise<void>;
  /** Without `load` nothing is asked of the host. */
  selectSessionGroup(selector: SessionGroupSelector, options?: { load?: boolean }): Promise<void>;
  loadPinnedSessions(): Promise<void>;
  loadProjects(): Promise<void>;
  /** Everything that was ever loaded, with as many rows as are shown. */
  reloadIndexViews(): Promise<void>;
}

export interface LoadOptions {
  /** The next page behind what is shown. */
  readonly append?: boolean;
  /** The host reads the agents' stores anew. */
  readonly reloadIndex?: boolean;
}

// ---- The conversation on screen ----

interface ActiveConversation {
  /** The same from its first keystroke to the stored session. */
  readonly activeConversationId: string;
  /** Absent while a new chat is on screen. */
  readonly activeSession: SessionRef | undefined;
  readonly activeSessionKey: SessionKey | undefined;
  readonly activeSessionSummary: SessionListEntry | undefined;
  readonly activeSessionTitle: string | undefined;
  /** How often the user has asked for the new chat on screen: he is about to write. */
  readonly newChatRequests: number;
  /** That of a new chat whose first message is on its way or has failed. */
  readonly activeDraft: DraftSession | undefined;
  readonly activeRuntime: RuntimeSnapshot | undefined;
  /** "ephemeral": the chat is incognito. The incognito look follows from this and from nothing else. */
  readonly activePersistenceMode: PersistenceMode;
  /** A temporary conversation that has ended takes no input. */
  readonly activeConversationEnded: boolean;
  /** The folder of its project or, for a new chat, of the chosen one; none without a project. */
  readonly activeWorkingDirectory: string | undefined;
  /** Where its agent works, also without a project: what it names by a relative path lies there. */
  readonly agentWorkingDirectory: string | undefined;

  readonly activeHistoryState: HistoryState;
  /** Stored turns, turns seen live, and the running one, each once. */
  readonly activeTimelineTurns: readonly UnifiedTurn[];
  readonly hasEarlierTimelineTurns: boolean;
  /** What waits behind the running turn, as long as no turn tells it. */
  readonly activeQueue: readonly QueueItem[];
  /** Messages that the host does not show yet; those with an `error` have returned to the composer. */
  readonly activeSubmissions: readonly OptimisticSubmission[];
  /** The agent is at work or about to be: what is sent now waits. */
  readonly activeSessionBusy: boolean;
  /** What was taken out of the queue, oldest first. */
  readonly activeWithdrawn: readonly WithdrawnText[];
  readonly workingDirectoryMissing: boolean;
  readonly activeActivitySummary: SessionActivitySummary | undefined;
  readonly activeSessionFileDiffTotals: { readonly added: number; readonly removed: number };

  /** An empty composer, unless the user has left a new chat of that kind unsent. */
  startNewChat(options?: { persistenceMode?: PersistenceMode; workingDirectory?: string }): Promise<VoidResult>;
  selectSession(target: { readonly session: SessionRef }): Promise<VoidResult>;
  openPendingChat(operationId: string): Promise<VoidResult>;
  /** Where a new chat is going to work; none for a folder of its own. */
  chooseWorkingDirectory(workingDirectory: string | undefined): void;
  showEarlierHistory(): void;
  refreshActiveSession(): Promise<VoidResult>;
}

// ---- Writing and sending ----

interface Composer {
  readonly activeEditor: ComposerEditor;
  /** Of the agent that would get the message. */
  readonly activeComposerCapabilities: VendorCapabilities | undefined;
  readonly composerCommands: {
    readonly status: LoadStatus;
    readonly items: readonly ComposerCommand[];
    readonly error?: UnifiedError;
  };
  /** A message is on its way. More can be sent meanwhile; those of one conversation keep their order. */
  readonly sending: boolean;

  updateText(text: string): void;
  /** The first message of the new chat on screen is expected: it will find its agent running. */
  prepareNewChat(selection: SelectionChoice): void;
  addFiles(files: readonly File[]): void;
  removeFile(localId: string): void;
  removeResource(resourceId: string): void;
  /** `selection`: the model of a new chat; without one a new chat has no commands. */
  loadComposerCommands(query?: string, selection?: SelectionChoice): Promise<void>;
  selectComposerCommand(command: ComposerCommand): void;
  resetComposerCommandDiscovery(): void;
  /** Answers when the host has answered, and nothing when nothing was sent. */
  send(options?: SendOptions): Promise<ResultEnvelope<SubmitMessageResult> | undefined>;

  respondToInteraction(session: SessionRef, interactionId: string, response: InteractionResponse): Promise<VoidResult>;
  cancelCurrentTurn(session: SessionRef, turnId: string): Promise<VoidResult>;
  continueSessionQueue(session: SessionRef): Promise<VoidResult>;
  cancelSessionQueue(session: SessionRef): Promise<VoidResult>;
}

export interface SendOptions {
  /** The model of a chat that begins with this message, read when it may leave. */
  readonly selection?: MaybeRefOrGetter<SelectionChoice | undefined>;
  /**
   * Asked before anything leaves the composer, and the place for what has to happen first. When another conversation is
   * on screen afterwards, nothing is sent.
   */
  readonly mayLeave?: () => Promise<boolean>;
}

// ---- Models and permissions ----

interface Choices {
  readonly executionSelectionOptions: ExecutionSelectionOptionsState;
  readonly modelCatalogRevision: number | null;
  readonly modelCatalogSuppliers: readonly CatalogSupplier[];
  readonly activeExecutionSelection: ExecutionSelectionState;
  /** Chosen, and not yet confirmed by the host. */
  readonly activePendingExecutionSelection: SelectionChoice | undefined;
  readonly activeDraftPendingExecutionSelection: SelectionChoice | undefined;
  readonly activeDesiredRouteEvidence: (RouteEvidence & { readonly catalogRevision: number }) | undefined;
  /** Not known until the host has told it. */
  readonly defaultPermissionMode: PermissionMode | undefined;
  /** The mode under which the next turn of the conversation on screen runs. */
  readonly activePermissionMode: PermissionMode | undefined;
  loadExecutionSelectionOptions(): Promise<void>;
  loadExecutionSelection(session: SessionRef): Promise<void>;
  changeExecutionSelection(session: SessionRef, selection: SelectionChoice): Promise<VoidResult>;
  changeDraftExecutionSelection(draftId: string, selection: SelectionChoice): Promise<VoidResult>;
  setNewSessionExecutionSelection(vendorType: VendorType, selection: SelectionChoice): Promise<VoidResult>;
  setPermissionMode(session: SessionRef, permissionMode: PermissionMode): Promise<VoidResult>;
  setDefaultPermissionMode(permissionMode: PermissionMode): Answer<'setDefaultPermissionMode'>;
}

// ---- Sessions, projects and files ----

interface Operations {
  renameSession(session: SessionRef, name: string): Promise<VoidResult>;
  /** Opens the fork, unless the user has opened something else meanwhile. */
  forkSession(session: SessionRef, turnId: string): Promise<VoidResult>;
  isForkingTurn(session: SessionRef, turnId: string): boolean;
  archiveSession(session: SessionRef): Promise<VoidResult>;
  unarchiveSession(session: SessionRef): Promise<VoidResult>;
  deleteSession(session: SessionRef): Promise<VoidResult>;
  endTemporarySession(session: SessionRef): Answer<'endTemporarySession'>;
  discardTemporaryDraft(draftId: string): Promise<VoidResult>;
  setSessionPinned(session: SessionRef, pinned: boolean): Answer<'setSessionPinned'>;

  createProject(name: string, options?: Without<'createProject', 'name'>): Answer<'createProject'>;
  updateProject(projectId: string, changes: Without<'updateProject', 'projectId'>): Answer<'updateProject'>;
  openProjectDirectory(projectId: string): Promise<VoidResult>;
  selectWorkingDirectory(): Answer<'selectWorkingDirectory'>;

  listWorkingDirectoryEntries(input: Input<'listWorkingDirectoryEntries'>): Answer<'listWorkingDirectoryEntries'>;
  listProductResources(session: SessionRef): Answer<'listProductResources'>;
  readLocalImage(path: string, mimeType?: string): Answer<'readLocalImage'>;
  getLocalTextPreview(session: SessionRef, resourceId: string): Answer<'getLocalTextPreview'>;
  getWorkingDirectoryDiff(session: SessionRef, entryId: string): Answer<'getWorkingDirectoryDiff'>;
  saveLocalTextFile(input: Without<'saveLocalTextFile', never>): Answer<'saveLocalTextFile'>;
  listLocalResourceApplications(resourceId: string): Answer<'listLocalResourceApplications'>;
  openLocalResource(
    resourceId: string,
    options?: Without<'openLocalResource', 'resourceId'>,
  ): Answer<'openLocalResource'>;
  revealLocalResource(resourceId: string): Answer<'revealLocalResource'>;

  readonly reminderPreferences: ReminderPreferences;
  loadReminderPreferences(): Answer<'getReminderPreferences'>;
  updateReminderPreferences(preferences: ReminderPreferences): Answer<'setReminderPreferences'>;
  reportPresentationState(report: Without<'setPresentationState', never>): Promise<VoidResult>;
  markSessionReadThroughHost(session: SessionRef, throughRevision?: number): Promise<VoidResult>;
  refreshContextUsage(input: Input<'refreshContextUsage'>): Promise<VoidResult>;
}

// ---- Details beside the conversation, of Claude Code sessions only ----

export interface PluginReference extends Partial<Pick<SessionPluginDetails, 'scope'>> {
  readonly pluginKey: string;
}

interface Details {
  readonly activeGitState: DetailLoadState<SessionGitSummary>;
  readonly activeCapabilityState: DetailLoadState<SessionCapabilitySummary>;
  readonly activeCapabilitySectionStates: Readonly<
    Partial<Record<CapabilitySection, DetailLoadState<SessionCapabilitySection>>>
  >;
  readonly stoppingActivityIds: readonly string[];
  readonly activeTogglingMcpKeys: readonly string[];
  readonly pluginOperationPending: boolean;
  getSessionGitSummary(session: SessionRef, force?: boolean): Answer<'getSessionGitSummary'>;
  getSessionCapabilitySummary(session: SessionRef, force?: boolean): Answer<'getSessionCapabilitySummary'>;
  getSessionCapabilitySection(
    session: SessionRef,
    section: CapabilitySection,
    force?: boolean,
  ): Answer<'getSessionCapabilitySection'>;
  /** By scope, colon and plugin key. */
  getSessionPluginDetailStates(session: SessionRef): Readonly<Record<string, DetailLoadState<SessionPluginDetails>>>;
  getSessionPluginDetails(
    session: SessionRef,
    plugin: PluginReference,
    force?: boolean,
  ): Answer<'getSessionPluginDetails'>;
  setSessionMcpEnabled(
    session: SessionRef,
    server: { readonly capabilityKey: string },
    enabled: boolean,
  ): Answer<'setSessionMcpEnabled'>;
  manageSessionPlugin(
    session: SessionRef,
    plugin: PluginReference,
    action: 'enable' | 'disable' | 'update' | 'uninstall',
  ): Answer<'manageSessionPlugin'>;
  listSubagentMessages(session: SessionRef, activityId: string): Answer<'listSubagentMessages'>;
  getSubagentMessageState(session: SessionRef, activityId: string): DetailLoadState<readonly UnifiedTurn[]>;
  stopSessionActivity(
    session: SessionRef,
    runtimeInstanceId: string,
    activityId: string,
  ): Answer<'stopSessionActivity'>;

  getSessionFileWorkbenchState(session: SessionRef): FileWorkbenchState;
  setSessionFileWorkbenchState(session: SessionRef, changes: Partial<FileWorkbenchState>): void;
  /** Nothing until the user has opened or closed the item. */
  getProcessItemExpanded(session: SessionRef, itemKey: string): boolean | undefined;
  setProcessItemExpanded(session: SessionRef, itemKey: string, expanded: boolean): void;
}

export interface LocalCliChat
  extends Life, Workspace, Lists, ActiveConversation, Composer, Choices, Operations, Details {}

/** How the parts of the chat offer it: values as refs, actions as they are. */
export type Refs<Surface> = {
  readonly [Name in keyof Surface]: Surface[Name] extends (...input: never[]) => unknown
    ? Surface[Name]
    : Readonly<Ref<Surface[Name]>>;
};
