import type { ConnectorStatus } from '#shared-types/connectors.ts';

export type ConnectionFilter = 'all' | 'connected' | 'disconnected';

/** A connector counts as connected until it is disconnected. */
export const isConnected = (status: ConnectorStatus): boolean => status === 'connected' || status === 'disconnecting';

export const matchesConnectionFilter = (filter: ConnectionFilter, status: ConnectorStatus): boolean =>
  filter === 'all' || isConnected(status) === (filter === 'connected');
