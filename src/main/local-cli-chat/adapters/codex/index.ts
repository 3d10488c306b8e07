export { CodexAppServerClient, CodexExit, codexThreadIdOf, type CodexProtocolTrace } from './app-server-client.ts';
export { changedPathsOf, type CodexInteraction } from './codex-interactions.ts';
export { CodexProcessManager, type CodexSessionStartOptions } from './codex-process-manager.ts';
export { CodexJsonRpcError, type CodexNotification, isThreadOpenElsewhere } from './json-rpc-connection.ts';
export { readCodexRolloutToolOutputs } from './rollout-tool-outputs.ts';
