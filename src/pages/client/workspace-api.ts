import { apiClient } from './api-client.ts';

export interface Workspace {
  readonly id: string;
  readonly name: string;
  /** "archived" or anything else. */
  readonly status: string;
  /** "owner", "admin" or another one. */
  readonly currentUserRole?: string;
  readonly concurrencyStamp?: string;
  readonly creationTime?: string;
  readonly memberCount?: number;
  readonly mainAgentId?: string;
}

export const workspaceApi = {
  /** Nothing while the service still prepares it for a new account. */
  getDefault: () => apiClient.get<Workspace | undefined>('/workspace/default'),
};
