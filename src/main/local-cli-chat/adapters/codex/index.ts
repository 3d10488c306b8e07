export { CodexAppServerClient, codexThreadIdOf } from './app-server-client.ts';
export type { CodexInteraction } from './codex-interactions.ts';
export { CodexProcessManager, type CodexSessionStartOptions } from './codex-process-manager.ts';
export type { CodexNotification } from './json-rpc-connection.ts';
