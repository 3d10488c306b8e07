import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { ProductionAccountContext } from '../authentication/index.ts';
import type { OperationRequest } from '../ipc/guarded-surface.ts';

/** One connection of one paired browser, under one sign-in. */
export interface RemoteExecutionContext {
  readonly principal: {
    readonly computerId: string;
    readonly authorizationId: string;
    readonly authorizationGeneration: string;
    readonly routeGeneration: string;
    readonly connectionGeneration: string;
  };
  readonly accountContext: ProductionAccountContext;
  readonly remoteAdmissionLease: { assertCurrent(): boolean };
}

export const isRemoteExecutionContextCurrent = (context: RemoteExecutionContext): boolean =>
  context.accountContext.runtimeAuthorization.assertCurrent() && context.remoteAdmissionLease.assertCurrent();

/** A browser that connects again gets another one. */
export const remoteBindingKey = ({ accountContext, principal }: RemoteExecutionContext): string =>
  JSON.stringify([accountContext.accountId, accountContext.authEpoch, principal]);

export const remoteFailure = (code: string): LocalCliOperationError => new LocalCliOperationError('protocol', code);

/** What the operations of the local chat get to know of a request of the browser. */
export function requestOf({ accountContext, principal }: RemoteExecutionContext): OperationRequest {
  const { runtimeAuthorization: lease, ...authorization } = accountContext;
  const { computerId, authorizationId } = principal;
  return { ...authorization, lease, remoteOwner: { kind: 'remote', computerId, authorizationId } };
}
