/** Lets paired browsers reach this computer: who may come in, over which line, and what they may ask. */
export { RemoteAccessAuthorizationManager } from './authorization-manager.ts';
export { RemoteBusiness } from './business-port.ts';
export { createRemoteAccessOperations } from './page-operations.ts';
export type { RemoteBusinessContext } from './ports.ts';
export { normalizeRelayOrigin, RemoteRelayClient } from './relay-client.ts';
export { createRelaySocket } from './relay-socket.ts';
export { RemoteResourceService } from './resource-service.ts';
export { RemoteAccessStateRepository } from './state-repository.ts';
