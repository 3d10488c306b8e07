/*
 * Carries out an operation that a remote browser names and turns its outcome, good or bad, into a
 * result envelope. Each dispatch first makes sure that the context still holds, then builds the
 * operations for that context and runs the named one, by way of the shared receipts if repeating
 * it would do harm. Thrown failures end up in one function that decides how much of them the
 * browser learns. When a context ends, its receipts and its directory selection state have to be
 * released together.
 */
import {
  authenticationRequiredResult,
  errorResult,
  type FailedResult,
  LocalCliOperationError,
  requestFailedResult,
  type ResultEnvelope,
  succeeded,
} from '#shared-types/local-cli-chat/errors.ts';
import type { RemoteInput, RemoteOperation } from '#shared-types/local-cli-chat/remote-operations.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { RemoteDirectorySelector } from './directory-selector.ts';
import { runWithRemoteExecutionContext } from './execution-context.ts';
import { OperationReceipts } from './operation-receipts.ts';
import {
  isRemoteExecutionContextCurrent,
  remoteBindingKey,
  type RemoteExecutionContext,
  remoteFailure,
} from './remote-context.ts';
import { createRemoteOperations, type RemoteOperations, type RemoteServices } from './remote-operations.ts';

export interface RemoteWorkspaceOptions extends RemoteServices {
  readonly directories?: RemoteDirectorySelector;
}

/** Those that must not happen twice, and do not see to that themselves. */
const withReceipt: ReadonlySet<RemoteOperation> = new Set<RemoteOperation>([
  'createProject',
  'updateProject',
  'setDraftProject',
  'setNewSessionExecutionSelection',
  'renameSession',
  'deleteSession',
]);

/** The way of paired browsers into the local chat. */
export class RemoteWorkspace {
  readonly #services: RemoteServices;
  readonly #directories: RemoteDirectorySelector;
  /**
   * One store serves all contexts; the binding key given with each run keeps them apart.
   */
  readonly #receipts = new OperationReceipts<unknown>();

  constructor({ directories = new RemoteDirectorySelector(), ...services }: RemoteWorkspaceOptions) {
    this.#services = services;
    this.#directories = directories;
  }

  /** Never fails. The caller has checked the input, and runs this where the services below can find the context. */
  async dispatchAuthorizedOperation<Name extends RemoteOperation>(
    operation: Name,
    input: RemoteInput<Name>,
    context: RemoteExecutionContext,
  ): Promise<ResultEnvelope<unknown>> {
    if (!isRemoteExecutionContextCurrent(context)) return authenticationRequiredResult();
    // Handed to the operations, so that they can ask again in the middle of their work whether the
    // context still holds. Once it does not, each call releases the context again and throws.
    const check = (): void => {
      if (isRemoteExecutionContextCurrent(context)) return;
      this.releaseRemoteContext(context);
      throw remoteFailure('remote_authorization_revoked');
    };
    const operations: RemoteOperations = createRemoteOperations(this.#services, this.#directories, context, check);
    // Only own properties count: a name such as "toString" would otherwise be found on the
    // prototype and called.
    if (!Object.hasOwn(operations, operation)) return errorResult('type_denied');
    // Nothing starts until this is called, and being async it turns a synchronous throw into a
    // rejection.
    const work = async (): Promise<unknown> => operations[operation](input);
    try {
      if (!withReceipt.has(operation)) return succeeded(await work());
      // The cast is not checked: whatever is added to withReceipt needs an operationId in its
      // input.
      const { operationId } = input as { operationId: string };
      const outcome = this.#receipts.run(
        remoteBindingKey(context),
        operationId,
        JSON.stringify([operation, input]),
        work,
      );
      // If the context lapsed during the work, the throw from check replaces the outcome, even a
      // successful one.
      return succeeded(await outcome.finally(check));
    } catch (failure) {
      return toFailedResult(operation, failure);
    }
  }

  /** Whether the browser may put files there. */
  async isVisible({ session, draftId }: { session?: SessionRef; draftId?: string }, context: RemoteExecutionContext) {
    const { index, drafts } = this.#services;
    const { accountId } = context.accountContext;
    // A session takes precedence over a draft. It is looked up by account, while drafts.list()
    // takes no argument and so runs inside the execution context.
    if (session) return (await index.findSession(session.vendorType, session.nativeSessionId, accountId)) !== undefined;
    return runWithRemoteExecutionContext(context, () => drafts.list().some((draft) => draft.draftId === draftId));
  }

  /** The connection has ended. */
  releaseRemoteContext(context: RemoteExecutionContext): void {
    this.#receipts.release(remoteBindingKey(context));
    this.#directories.release(context);
  }
}

/** A message that is no code may name a path, and stays on this computer. */
function toFailedResult(operation: string, failure: unknown): FailedResult {
  if (failure instanceof LocalCliOperationError) return { ok: false, error: failure.errorInfo };
  const message = failure instanceof Error ? failure.message : '';
  // Has to come before the pattern below, which "draft_locked" would match too. That pattern wants
  // at least two lowercase words joined by underscores: "session_missing" passes as a code,
  // "timeout" does not and is only logged.
  if (message === 'draft_missing' || message === 'draft_locked') return errorResult('draft_not_mutable', message);
  if (/^[a-z]+(?:_[a-z]+)+$/.test(message)) return errorResult(message);
  console.error(`[LocalCliChat] remote ${operation} failed`, failure);
  return requestFailedResult();
}
