/** What the sidebar shows of a session and of a project. */
import type { SessionListEntry, SessionRef } from '#shared-types/local-cli-chat/codecs.ts';
import type { SessionGroupSelector, SessionListState } from '#pages/local-cli-chat/index.ts';

export interface SidebarSessionRow {
  readonly key: string;
  readonly title: string;
  /** Absent until the host has made a session of a new chat. */
  readonly session?: SessionRef;
  /** Of a chat that no list of the host has yet. */
  readonly operationId?: string;
  readonly projectName?: string;
  readonly updatedLabel?: string;
  readonly isPinned: boolean;
  readonly isArchived: boolean;
  /** Only of a conversation that leaves no history. */
  readonly temporaryState?: NonNullable<SessionListEntry['temporaryState']>;
  /** Its agent is at work. */
  readonly thinking: boolean;
  readonly waitingInteraction: boolean;
  readonly unread: boolean;
}

export interface SidebarProjectGroup {
  /** Of this place in the sidebar, by which its expansion is remembered. */
  readonly key: string;
  readonly selector: SessionGroupSelector;
  readonly displayName: string;
  readonly workingDirectory: string;
  /** Absent where sessions lie in a folder that is no project. */
  readonly projectId?: string;
  readonly directoryExists: boolean;
  readonly isPinned: boolean;
  readonly isArchived: boolean;
  readonly isExpanded: boolean;
  readonly sessions: readonly SidebarSessionRow[];
  readonly sessionState: SidebarListState;
}

export type SidebarListState = Pick<SessionListState<unknown>, 'status' | 'hasMore' | 'sourceHealth' | 'error'>;

/** Whether the list has been read completely and has nothing in it. */
export const isKnownEmpty = (state: SidebarListState, rows: readonly unknown[]): boolean =>
  state.status === 'ready' && rows.length === 0 && !isIncomplete(state);

/** Whether another reading may find more. An agent that was never used has no store, and nothing is missing. */
export const isIncomplete = ({ status, sourceHealth }: SidebarListState): boolean =>
  status === 'error' ||
  (sourceHealth?.sources ?? []).some(
    (source) => source.status !== 'available' && source.reason.code !== 'history_source_unavailable',
  );
