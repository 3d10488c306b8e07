/*
 * Turns each operation on agents into one request of the shared apiClient and hands on its answer;
 * nothing is kept here and failures go through to the caller. Reads that belong to a workspace
 * name it in the query, while orders carry it in their body together with a requestId and, where
 * the type asks for it, a concurrency stamp. Paths with an agent's id are built by pathOf, which
 * encodes the id.
 */
import { apiClient } from '#pages/client/index.ts';
import { answeredInTime } from '#pages/client/service-answers.ts';
import type {
  AgentListQuery,
  AgentMemoryFiles,
  AgentPage,
  AgentRuntimeTools,
  CloudAgent,
  CloudAgentDetail,
  MainAgentStatus,
  PlacementOperationResult,
} from '../records.ts';

interface InWorkspace {
  readonly workspaceId: string;
}
/** `requestId` is new for everything that the user does. */
interface Order extends InWorkspace {
  readonly requestId: string;
}
/**
 * Not to be mixed up with the stamp of AgentUpdate, which has the same name but belongs to the
 * profile. Both are strings, so the compiler does not notice when they are swapped.
 */
interface StampedOrder extends Order {
  /** Of the placement. */
  readonly concurrencyStamp: string;
}
/**
 * An order has to name both, with null where there is no value. AgentCreation takes them as
 * Partial and may leave them out.
 */
interface Runtime {
  readonly modelName: string | null;
  readonly reasoningEffort: string | null;
}
interface Appearance {
  readonly avatarAttachmentId?: string;
  readonly defaultAvatarType?: number | null;
}

export interface AgentCreation extends InWorkspace, Appearance, Partial<Runtime> {
  readonly name: string;
  readonly description: string | null;
  readonly vendorType: CloudAgent['vendorType'];
  readonly machineId: string;
  readonly systemPrompt?: string | null;
}
/**
 * The description has to be given even when something else is changed, while name and systemPrompt
 * may be left out. Whoever only renames an agent passes the present description along.
 */
export interface AgentUpdate extends InWorkspace, Appearance {
  readonly name?: string;
  readonly description: string | null;
  readonly systemPrompt?: string | null;
  /** Of the profile. */
  readonly concurrencyStamp: string;
}

/**
 * Encodes each segment by itself, so a slash in an id adds no level: 'agents', 'a/b', 'kill'
 * becomes '/agents/a%2Fb/kill'.
 */
export const pathOf = (...segments: readonly string[]): string =>
  segments.map((segment) => `/${encodeURIComponent(segment)}`).join('');

/** Empty texts ask for nothing. */
const given = (query: object): Record<string, string | number> =>
  Object.fromEntries(Object.entries(query).filter(([, value]) => value !== undefined && value !== ''));

/** The agents' part of the online service. Pages go through the agent store. */
export const agentsApi = {
  // An entry that is undefined or '' is left out of the address; 0, false and null would pass the
  // filter.
  list: (query: InWorkspace & AgentListQuery) => apiClient.get<AgentPage>('/agents', { params: given(query) }),
  create: (agent: AgentCreation) => apiClient.post<CloudAgentDetail>('/agents', agent),
  get: (agentId: string, workspaceId: string) =>
    apiClient.get<CloudAgentDetail>(pathOf('agents', agentId), { params: { workspaceId } }),
  update: (agentId: string, changes: AgentUpdate) =>
    apiClient.put<CloudAgentDetail>(pathOf('agents', agentId), changes),
  kill: (agentId: string, order: StampedOrder) =>
    apiClient.post<PlacementOperationResult>(pathOf('agents', agentId, 'kill'), order),
  // Asks for no stamp of the placement, unlike kill, archive and the changes of vendor or model.
  resume: (agentId: string, order: Order) =>
    apiClient.post<PlacementOperationResult>(pathOf('agents', agentId, 'resume'), order),
  archive: (agentId: string, order: StampedOrder & { readonly reason: string | null }) =>
    apiClient.post<CloudAgentDetail>(pathOf('agents', agentId, 'archive'), order),
  /** `confirmed`: the user knows that the agent's work ends. */
  switchVendor: (
    agentId: string,
    order: StampedOrder & Runtime & { readonly vendorType: CloudAgent['vendorType']; readonly confirmed: boolean },
  ) => apiClient.post<PlacementOperationResult>(pathOf('agents', agentId, 'switch-vendor'), order),
  updateModel: (agentId: string, order: StampedOrder & Runtime) =>
    apiClient.put<PlacementOperationResult>(pathOf('agents', agentId, 'model'), order),
  getMainAgentStatus: (workspaceId: string) =>
    apiClient.get<MainAgentStatus>('/agents/main-agent/status', { params: { workspaceId } }),
  getRuntimeTools: (agentId: string, workspaceId: string) =>
    apiClient.get<AgentRuntimeTools>(pathOf('agents', agentId, 'runtime-tools'), { params: { workspaceId } }),
  getMemoryFiles: (agentId: string, workspaceId: string) =>
    apiClient.get<AgentMemoryFiles>(pathOf('agents', agentId, 'memory-files'), { params: { workspaceId } }),
  /** As the service has it. Another file's path may begin with this one. */
  readMemoryFile: async (agentId: string, path: string): Promise<string | null> => {
    // The filter can bring more than the wanted file, so up to 50 entries are asked for and the
    // right one is picked afterwards.
    const params = { scope: 'agent', scopeId: agentId, keyFilter: path, maxResultCount: 50 };
    const { items } = await apiClient.get<{ items: readonly { key: string; content: string }[] }>('/memory', {
      params,
    });
    // Asked for 'notes', the service may also send 'notes.md', and only the equal key counts. The
    // answer is null when no entry has it; an empty file stays '', which ?? lets through.
    return items.find(({ key }) => key === path)?.content ?? null;
  },
  requestSessionRotation: (agentId: string, order: Order) =>
    apiClient.post(pathOf('agents', agentId, 'session-rotation'), order),
  // Takes the request back with a DELETE on the path that it was posted to. It needs the workspace
  // but no requestId.
  cancelSessionRotation: (agentId: string, workspaceId: string) =>
    apiClient.delete(pathOf('agents', agentId, 'session-rotation'), { params: { workspaceId } }),
  /** Never sent again: the agent may be at its next turn by then. */
  abortTurn: (agentId: string) => answeredInTime(apiClient.post(pathOf('agents', agentId, 'abort-turn'))),
};
