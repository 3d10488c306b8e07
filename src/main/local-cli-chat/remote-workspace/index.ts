/** The local chat as a paired browser may use it: Claude Code only, visible projects only, and never by a path. */
export { isRemoteExecutionContextCurrent, type RemoteExecutionContext } from './remote-context.ts';
export type { RemoteInputs, RemoteOperation } from './remote-inputs.ts';
export { RemoteWorkspace, type RemoteWorkspaceOptions } from './remote-workspace.ts';
