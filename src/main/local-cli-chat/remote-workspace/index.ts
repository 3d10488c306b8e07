/** The local chat as a paired browser may use it: Claude Code only, visible projects only, and never by a path. */
export { runWithRemoteExecutionContext } from './execution-context.ts';
export { isRemoteExecutionContextCurrent, type RemoteExecutionContext } from './remote-context.ts';
export { optionName } from './question-options.ts';
export type { RemoteData } from './remote-operations.ts';
export { RemoteWorkspace, type RemoteWorkspaceOptions } from './remote-workspace.ts';
