/** What the pages keep of the local chat beside the records of the host. All of it is replaced, never changed. */
import type {
  ComposerCommand,
  ExecutionSelectionOptions,
  PinnedSession,
  Project,
  ResourceDescriptor,
  SelectionChoice,
  SessionHistory,
  SessionRef,
  SourceHealth,
  SupplierSummary,
  UnifiedError,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { SessionKey } from './keys.ts';

export type LoadStatus = 'idle' | 'loading' | 'ready' | 'error';

// ---- Lists ----

/** Which list of sessions is meant. */
export interface SessionGroupSelector {
  readonly scope: 'recent' | 'project' | 'working_directory' | 'archived';
  readonly groupKey: string;
  readonly displayName: string;
  readonly projectId?: string;
  readonly workingDirectory?: string;
}

export const sessionListKey = ({ scope, groupKey }: SessionGroupSelector): string => `${scope}:${groupKey}`;

export const recentSessions: SessionGroupSelector = { scope: 'recent', groupKey: 'recent', displayName: 'recent' };

/** One list that is loaded page by page. */
export interface SessionListState<Item> {
  readonly status: LoadStatus;
  readonly items: readonly Item[];
  readonly hasMore: boolean;
  readonly nextCursor?: string;
  readonly indexRevision?: string;
  readonly sourceHealth?: SourceHealth;
  readonly error?: UnifiedError;
}

export const emptySessionListState: SessionListState<never> = { status: 'idle', items: [], hasMore: false };

/** Lists that come whole, and of which the host counts the revisions. */
interface CountedListState {
  readonly status: LoadStatus;
  readonly revision: number;
  readonly error?: UnifiedError;
}
export interface PinnedSessionsState extends CountedListState {
  readonly sessions: readonly PinnedSession[];
}
export interface ProjectCatalogState extends CountedListState {
  readonly projects: readonly Project[];
}

// ---- Conversations ----

export interface HistoryState {
  readonly status: LoadStatus;
  readonly history?: SessionHistory;
  /** How many of the stored turns are shown, counted from the end. */
  readonly visibleTurnCount: number;
  readonly error?: UnifiedError;
}

export const emptyHistoryState: HistoryState = { status: 'idle', visibleTurnCount: 0 };

export interface PendingFile {
  readonly localId: string;
  readonly file: File;
  /** Where the original lay, for the browser's copy of it. */
  readonly path?: string;
}

/** What the user has written and not sent. */
export interface ComposerEditor {
  readonly text: string;
  /** Files of which the host has no handle yet. */
  readonly pendingFiles: readonly PendingFile[];
  readonly resources: readonly ResourceDescriptor[];
  readonly composerCommand?: ComposerCommand;
  /** What the text begins with was a command, which is no longer valid. */
  readonly staleComposerCommandInvocation?: string;
  readonly errorCode?: string;
  readonly error?: UnifiedError;
}

export const emptyComposerEditor: ComposerEditor = { text: '', pendingFiles: [], resources: [] };

/** What a message said that was taken out of the queue. */
export interface WithdrawnText {
  readonly text: string;
  /** When it left. */
  readonly time: number;
}

/** A message as the page shows it until the host has it. */
export interface OptimisticSubmission {
  readonly operationId: string;
  readonly draftId?: string;
  readonly text: string;
  readonly attachmentNames: readonly string[];
  readonly attachmentResources: readonly ResourceDescriptor[];
  readonly submittedAt: string;
  readonly workingDirectory?: string;
  /** Where it was sent, or where the host has put it. */
  readonly session?: SessionRef;
  readonly acceptedTurnId?: string;
  readonly queueItemId?: string;
  /** Why it failed; its content is in the composer again. */
  readonly error?: UnifiedError;
}

/** A chat that has begun on this page and that no list of sessions shows yet. */
export interface PendingChat {
  /** The key of its session once it has one, else "optimistic:" and the operation id. */
  readonly key: SessionKey | `optimistic:${string}`;
  /** Of its first message. */
  readonly operationId: string;
  readonly submission: OptimisticSubmission;
  readonly workingDirectory?: string;
  readonly session?: SessionRef;
  readonly isShown: boolean;
  readonly failed: boolean;
}

/** How streaming text is gathered: increments of one item in a row are one group, and one change if it can be applied. */
export interface DeltaProjectionMetrics {
  readonly groupCount: number;
  readonly commitCount: number;
  readonly pendingEventCount: number;
  readonly pendingTextCodeUnits: number;
  readonly peakPendingEventCount: number;
  readonly peakPendingTextCodeUnits: number;
  /** Nothing waits, neither for the next frame nor for a snapshot. */
  readonly idle: boolean;
}

// ---- Models ----

export interface ExecutionSelectionState {
  readonly status: 'idle' | 'loading' | 'resolved' | 'unavailable' | 'error';
  readonly suppliers: readonly SupplierSummary[];
  readonly selection?: SelectionChoice;
  readonly error?: UnifiedError;
}

export const emptyExecutionSelectionState: ExecutionSelectionState = { status: 'idle', suppliers: [] };

export interface ExecutionSelectionOptionsState extends Omit<ExecutionSelectionOptions, 'suppliers'> {
  readonly status: LoadStatus;
  readonly suppliers: readonly SupplierSummary[];
  readonly error?: UnifiedError;
}

// ---- Panes beside the conversation ----

/** A detail of a session with its freshness: a value that was good stays while a newer one is fetched. */
export interface DetailLoadState<Value> {
  readonly status: 'idle' | 'loading' | 'ready' | 'unavailable';
  readonly value?: Value;
  readonly refreshing?: boolean;
  readonly error?: UnifiedError;
}

export type RightPane = 'none' | 'files' | 'plan' | 'subagents' | 'background_tasks' | 'skills' | 'mcp' | 'plugins';
export type WorkbenchGroup = 'products' | 'workingDirectory';

export interface FileWorkbenchState {
  readonly summaryVisible: boolean;
  readonly rightPane: RightPane;
  readonly activeGroup: WorkbenchGroup;
  /** In pixels, of the file workbench. */
  readonly width: number;
  /** In pixels, of any other pane. */
  readonly summaryWidth: number;
  readonly mode: 'overview' | 'preview';
  readonly selectedResourceIds: Readonly<Partial<Record<WorkbenchGroup, string>>>;
  /** That of the active group. */
  readonly selectedResourceId?: string;
  readonly selectedActivityId?: string;
}

export const defaultFileWorkbenchState = (summaryVisible: boolean): FileWorkbenchState => ({
  summaryVisible,
  rightPane: 'none',
  activeGroup: 'workingDirectory',
  width: 620,
  summaryWidth: 320,
  mode: 'overview',
  selectedResourceIds: {},
});
