/** The sessions that the agents have stored: listed, read back and changed; and those that leave nothing behind. */
export { ClaudeSdkMessageSource } from './claude-sdk-message-source.ts';
export { codexHomeOf } from './codex-index.ts';
export { CodexThreadReader } from './codex-thread-reader.ts';
export { createDefaultHistoryOperations } from './default-operations.ts';
export { type ActiveMutation, sessionMutationPort, SessionMutationService } from './native-session-mutation.ts';
export { NativeSessionMutations } from './native-session-mutations.ts';
export type { SessionIndexEntry } from './session-entry.ts';
export type { SessionIndex } from './session-index.ts';
export { recordSessionActivity, SessionOwnershipStore } from './session-ownership.ts';
export { type EventRoute, SingleFlightOperations, TemporarySessionRegistry } from './temporary-session-registry.ts';
export { timingDiagnostic } from './timing.ts';
