/*
 * Ties the agents and the machines to the API client, the device store and the desktop bridge, so
 * that those modules need not know paths or platform.
 */
import { apiClient } from '#pages/client/index.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { useDeviceStore } from '#pages/stores/device/device.ts';
import { agentsApi, pathOf } from './agents/agent-api.ts';
import type { AgentReads } from './agents/agents.ts';
import type { MachineLinkPorts } from './machines/machine-link.ts';

export const agentReads = (workspaceId: string): AgentReads => ({
  // The query is spread last, so a caller that names another `archiveStatus` overrides "active".
  list: (query) => agentsApi.list({ workspaceId, archiveStatus: 'active', ...query }),
  get: (agentId) => agentsApi.get(agentId, workspaceId),
  getMainAgentStatus: () => agentsApi.getMainAgentStatus(workspaceId),
});

export function machinePorts(): MachineLinkPorts {
  // Where the page has no desktop API, `daemon` is missing as well, and callers have to check for
  // it.
  const { desktopApi } = pageBridge();
  return {
    listMachines: () => apiClient.get('/machines'),
    readMachine: (machineId) => apiClient.get(pathOf('machines', machineId, 'status')),
    ownMachineId: () => useDeviceStore().resolveMachineId(),
    daemon: desktopApi && { status: () => desktopApi.daemonStatus(), restart: () => desktopApi.daemonRestart() },
  };
}
