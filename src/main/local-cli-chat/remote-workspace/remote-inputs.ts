import type { ArgumentsOf } from '#shared-types/catalogue.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import type { DirectoryListRequest } from './directory-selector.ts';

type PageInput<Name extends keyof LocalCliChatChannels> = ArgumentsOf<LocalCliChatChannels[Name]>[0];

type AskedAsThePageDoes =
  | 'listSessionGroups'
  | 'listMessages'
  | 'listSubagentMessages'
  | 'listProductResources'
  | 'submitMessage'
  | 'stopSessionActivity'
  | 'respondToInteractionRequest'
  | 'changeExecutionSelection'
  | 'resolveExecutionSelection'
  | 'setNewSessionExecutionSelection'
  | 'setPermissionMode'
  | 'forkSession'
  | 'renameSession'
  | 'deleteSession'
  | 'markSessionRead';

type WithoutInput =
  | 'getSnapshot'
  | 'getWorkspaceCapabilities'
  | 'getPermissionPreferences'
  | 'getSessionUnreadState'
  | 'listExecutionSelectionOptions';

export interface CatalogPageRequest {
  pageSize: number;
  cursor?: string;
  indexRevision?: string;
  catalogRevision?: number;
  reloadIndex?: boolean;
}

/** All that a paired browser may ask for, with the inputs as remote access has checked and normalised them. */
export type RemoteInputs = { [Name in AskedAsThePageDoes]: PageInput<Name> } & Record<WithoutInput, object> & {
    listSessions: CatalogPageRequest & {
      scope: 'all_recent' | 'project' | 'recent' | 'archived' | 'working_directory';
      projectId?: string;
      groupKey?: string;
    };
    listProjects: CatalogPageRequest & { query?: string };
    listProjectDirectories: DirectoryListRequest;
    createProject: { operationId: string; name: string; directoryId: string };
    updateProject: { operationId: string; projectId: string; name?: string; hidden?: true };
    createDraftSession: Omit<PageInput<'createDraftSession'>, 'workingDirectory'> & { projectId?: string };
    /** Without a project the draft goes back to its own folder. */
    setDraftProject: { operationId: string; draftId: string; projectId: string | null };
    setDraftPermissionMode: { operationId: string; draftId: string; permissionMode: PermissionMode };
    cancelTurn: PageInput<'cancelTurn'> & { runtimeInstanceId: string };
  };

export type RemoteOperation = keyof RemoteInputs;
