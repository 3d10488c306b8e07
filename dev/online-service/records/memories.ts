import { randomUUID } from 'node:crypto';

/** What the agents remember. Those of an agent are files, too: the key is the path. */
export interface Memory {
  id: string;
  key: string;
  value: string;
  scope: 'global' | 'agent' | 'channel';
  scopeId?: string;
  agentName?: string;
  channelName?: string;
  updatedAt: string;
  metadata?: unknown;
}

export const createMemory = (memory: Pick<Memory, 'key' | 'value' | 'scope'> & Partial<Memory>): Memory => ({
  id: randomUUID(),
  updatedAt: new Date().toISOString(),
  ...memory,
});
