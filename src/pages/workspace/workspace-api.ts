/*
 * Describes workspaces and their machines as the service sends them, and gathers the requests for
 * them in one object. Nothing is kept here: each call passes on the client's promise, failures
 * included, and the caller holds the result. Renaming and archiving need the stamp of the
 * workspace last read.
 */
import { apiClient } from '#pages/client/api-client.ts';

export interface Workspace {
  readonly id: string;
  readonly name: string;
  /** "archived" or anything else. */
  readonly status: string;
  /** "owner", "admin" or another one. */
  readonly currentUserRole?: string;
  /**
   * Goes back to the service with a rename or an archive; each answer brings the workspace to take
   * the next stamp from.
   */
  readonly concurrencyStamp?: string;
  readonly creationTime?: string;
  readonly memberCount?: number;
  readonly mainAgentId?: string;
}

export interface WorkspaceMachine {
  readonly machineId: string;
  /** May be empty. */
  readonly machineName: string;
  readonly os: string;
  readonly status: string;
  readonly lastHeartbeatAt?: string | null;
  readonly associatedAt?: string | null;
  readonly ownerUserId?: string;
  readonly ownerDisplayName?: string;
  readonly daemonVersion?: string;
  readonly isActive?: boolean;
}

interface Machines {
  readonly items: readonly WorkspaceMachine[];
}

/**
 * Encodes the id so that it stays one segment: a/b becomes /workspace/a%2Fb.
 */
const pathOf = (workspaceId: string): string => `/workspace/${encodeURIComponent(workspaceId)}`;

export const workspaceApi = {
  /** Nothing while the service still prepares it for a new account. */
  getDefault: () => apiClient.get<Workspace | undefined>('/workspace/default'),
  update: (workspaceId: string, change: { readonly name: string; readonly concurrencyStamp: string }) =>
    apiClient.put<Workspace>(pathOf(workspaceId), change),
  archive: (
    workspaceId: string,
    order: { readonly confirmedName: string; readonly reason?: string; readonly concurrencyStamp: string },
  ) => apiClient.post<Workspace>(`${pathOf(workspaceId)}/archive`, order),
  // Machines that were taken out of the workspace are asked for just when the caller says so.
  listMachines: (workspaceId: string, includeDisassociated = false) =>
    apiClient.get<Machines>('/workspace-machine', { params: { workspaceId, includeDisassociated } }),
  availableMachines: (workspaceId: string) =>
    apiClient.get<Machines>('/workspace-machine/available', { params: { workspaceId } }),
  associate: (workspaceId: string, machineId: string) =>
    apiClient.post('/workspace-machine/associate', { machineId }, { params: { workspaceId } }),
  // Unlike `associate`, this sends the machine's id as a parameter. The `undefined` fills the
  // place of the body, so that the parameters stay the third argument.
  disassociate: (workspaceId: string, machineId: string) =>
    apiClient.post('/workspace-machine/disassociate', undefined, { params: { workspaceId, machineId } }),
};
