/*
 * Turns requests from the settings page into calls on the authorization manager and packs what
 * comes back into result envelopes. The operations share one path, which builds the admission,
 * does the work, gives notice through onDecided and translates failures into codes.
 */
import { errorResult, type FailedResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { remoteAccessChannels } from '#shared-types/extension-channels.ts';
import { remoteAccessErrorCodes } from '#shared-types/local-cli-chat/remote-access.ts';
import type { GuardedOperations, OperationRequest } from '../local-cli-chat/ipc/guarded-surface.ts';
import type { RemoteAccessAuthorizationManager } from './authorization-manager.ts';
import type { Admission } from './ports.ts';
import { codeForUser } from './remote-access-error.ts';

/** What the settings page can do. `onDecided` is told after each request: this computer may have to be reached now. */
export function createRemoteAccessOperations(
  manager: RemoteAccessAuthorizationManager,
  onDecided: () => void,
): GuardedOperations<typeof remoteAccessChannels> {
  async function run<T>(
    request: OperationRequest,
    work: (admission: Admission) => Promise<T>,
  ): Promise<ResultEnvelope<T>> {
    const { accountId, authEpoch, lease } = request;
    try {
      // The lease is passed on as a function, so the manager can test it again while it works.
      const data = await work({ account: { accountId, authEpoch }, assertCurrent: () => lease.assertCurrent() });
      // Reached when the work succeeded, also for getState; a thrown failure skips it.
      onDecided();
      // If the lease ended during the work, the page gets authentication_required, although the
      // work is done.
      return lease.assertCurrent() ? succeeded(data) : remoteAccessFailure('authentication_required');
    } catch (failure) {
      return remoteAccessFailure(codeForUser(failure));
    }
  }
  return {
    getState: (request) => run(request, () => manager.getState()),
    setEnabled: ({ enabled }, request) => run(request, (admission) => manager.setEnabled(enabled, admission)),
    createExchange: (request) => run(request, (admission) => manager.createExchange(admission)),
    revokeAuthorization: ({ authorizationId }, request) =>
      run(request, (admission) => manager.revokeAuthorization(authorizationId, admission)),
  };
}

export function remoteAccessFailure(reason: string): FailedResult {
  // A reason outside the known codes is reported as storage_unavailable, so the page receives a
  // listed code.
  const code = remoteAccessErrorCodes.find((known) => known === reason) ?? 'storage_unavailable';
  const category = code === 'authentication_required' ? 'authentication' : 'protocol';
  return errorResult(code, code, category, code === 'storage_unavailable' || code === 'relay_unavailable');
}
