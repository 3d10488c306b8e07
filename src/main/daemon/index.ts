export { DaemonManager } from './daemon-manager.ts';
export { createDaemonOperations } from './daemon-operations.ts';
export { askDaemon, type AskDaemon, type DaemonAddress, type DaemonAnswer } from './daemon-requests.ts';
