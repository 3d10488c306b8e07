/** What of the local chat a paired browser gets to see. Nothing else reaches one. */
export { RemoteEventStream } from './event-stream.ts';
export { safeBaseName } from './local-paths.ts';
export { projectRemoteOperationResult } from './operation-results.ts';
export { isForBrowsers, RemoteProjection } from './projection.ts';
