/** The agent knows the session, but has not written its history yet. */
export class NativeSessionHistoryPendingError extends Error {
  override readonly name: string = 'NativeSessionHistoryPendingError';

  constructor(message = 'Native session history is not materialized', options?: ErrorOptions) {
    super(message, options);
  }
}

export class CodexThreadHistoryPendingError extends NativeSessionHistoryPendingError {
  override readonly name = 'CodexThreadHistoryPendingError';

  constructor(options?: ErrorOptions) {
    super('Codex thread history is not materialized', options);
  }
}
