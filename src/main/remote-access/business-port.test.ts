/*
 * Exercises RemoteBusiness with a stubbed workspace, a real event stream and a real projection.
 * Each test calls open for a fresh set and flips its state flags to withdraw the sign-in or the
 * admission, even in the middle of a call. Requests pass through invoke and, if they succeed,
 * resultDelivered, as the subscription test depends on that second step. The tests look at
 * returned values, the error codes a browser sees and the events collected in sent.
 */
import { randomUUID } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { RelayRequest } from '#shared-types/local-cli-chat/remote-relay.ts';
import type { RemoteEvent } from '#shared-types/local-cli-chat/remote-runtime.ts';
import type { ProductionAccountContext } from '../local-cli-chat/authentication/index.ts';
import { PublicEventStream } from '../local-cli-chat/ipc/public-events.ts';
import { RemoteProjection } from '../local-cli-chat/remote-projection/index.ts';
import { RemoteBusiness, type RemoteFiles } from './business-port.ts';
import type { RemoteBusinessContext } from './ports.ts';

function open() {
  const events = new PublicEventStream();
  const sent: RemoteEvent[] = [];
  // The closures below read these flags at each call, so changing one takes effect at once, also
  // for contexts and leases already handed out.
  const state = { isSignedIn: true, isAdmitted: true };
  const dispatchAuthorizedOperation = vi.fn(async () => succeeded({ defaultPermissionMode: 'ask' }) as unknown);
  const releaseRemoteContext = vi.fn();
  const business = new RemoteBusiness({
    workspace: {
      dispatchAuthorizedOperation: dispatchAuthorizedOperation as never,
      releaseRemoteContext,
      // Only the draft "own" is visible, which gives assertVisible one case to pass and one to
      // refuse.
      isVisible: async ({ draftId }) => draftId === 'own',
    },
    events,
    files: { closeTunnel() {} } as unknown as RemoteFiles,
    captureAccountContext: () =>
      state.isSignedIn
        ? ({
            accountId: 'ann',
            authEpoch: 'first',
            runtimeAuthorization: { assertCurrent: () => state.isSignedIn },
          } as unknown as ProductionAccountContext)
        : undefined,
    projectionFor: () =>
      new RemoteProjection({
        accountId: 'ann',
        projectResource: ({ resourceId, kind, availability }) => ({ resourceId, kind, availability, name: 'file' }),
        sourceTurn: () => undefined,
      }),
    // Collects events instead of sending them; void drops the new length that push returns.
    publishEvent: async (_, { event }) => void sent.push(event),
    onDeliveryError() {},
  });
  // The same ids go into the lease, the context and each request. They have to agree, and a test
  // that wants a mismatch overrides one through ask.
  const principal = {
    computerId: 'pc',
    authorizationId: 'phone',
    authorizationGeneration: 'g',
    routeGeneration: 'route',
    connectionGeneration: 'connection',
  };
  const onOperationAccepted = vi.fn();
  const context: RemoteBusinessContext = {
    account: { accountId: 'ann', authEpoch: 'first', accessToken: '', expiresAtMs: Infinity },
    lease: { ...principal, assertCurrent: () => state.isAdmitted },
    tunnelId: 'tunnel',
    principal,
    assertCurrent: () => state.isAdmitted,
    onOperationAccepted,
  };
  // more is spread last so that it can replace any field of the request. When invoke rejects,
  // resultDelivered is not reached, so a refused request counts as never delivered.
  const ask = async (type: string, payload: object, more: object = {}) => {
    const request = { ...principal, type, payload, requestId: randomUUID(), ...more } as unknown as RelayRequest;
    const result = await business.invoke(request, context);
    await business.resultDelivered('tunnel', request, result);
    return result;
  };
  const invoke = (operation: string, input: object = {}) => ask('host.invoke', { operation, input });
  return {
    business,
    events,
    sent,
    state,
    context,
    ask,
    invoke,
    dispatchAuthorizedOperation,
    onOperationAccepted,
    releaseRemoteContext,
  };
}

test('a browser gets what it may ask for, and a code that it knows for everything else', async () => {
  const { ask, invoke, state, dispatchAuthorizedOperation, onOperationAccepted, business, context } = open();
  expect(await invoke('getPermissionPreferences')).toEqual({ defaultPermissionMode: 'ask' });
  expect(onOperationAccepted).toHaveBeenCalledWith('getPermissionPreferences');
  // Pairs of the workspace's own code and the one the browser gets. Two local codes may share one
  // remote code, as with busy, and invalid_request comes out as operation_result_unknown.
  for (const [local, remote] of [
    ['session_busy', 'busy'],
    ['native_history_pending', 'busy'],
    ['native_session_missing', 'session_not_visible'],
    ['subscription_expired', 'subscription_credential_unavailable'],
    ['interaction_expired', 'interaction_expired'],
    ['invalid_request', 'operation_result_unknown'],
  ]) {
    // Holds for one call only; the next falls back to the successful default.
    dispatchAuthorizedOperation.mockResolvedValueOnce(errorResult(local!));
    await expect(invoke('getPermissionPreferences')).rejects.toThrow(remote);
  }
  // The extra path field makes the whole answer fail; it is not merely cut out and the rest passed
  // on.
  dispatchAuthorizedOperation.mockResolvedValueOnce(succeeded({ defaultPermissionMode: 'ask', path: '/home/ann' }));
  await expect(invoke('getPermissionPreferences')).rejects.toThrow('protocol_version_unsupported');
  await expect(ask('voice.start', {})).rejects.toThrow('type_denied');
  await expect(invoke('pinSession')).rejects.toThrow('type_denied');
  // A request from another connection is refused although everything else in it matches.
  await expect(ask('host.invoke', {}, { connectionGeneration: 'another' })).rejects.toThrow('authorization_failed');
  await business.assertVisible({ draftId: 'own' }, context);
  await expect(business.assertVisible({ draftId: 'other' }, context)).rejects.toThrow('session_not_visible');

  // Taken away while the chat works on it
  dispatchAuthorizedOperation.mockImplementationOnce(async () => {
    // Withdrawn after the operation has begun, so the check at the start passes. The operation
    // succeeds, yet its result must not reach the browser.
    state.isAdmitted = false;
    return succeeded({ defaultPermissionMode: 'ask' });
  });
  await expect(invoke('getPermissionPreferences')).rejects.toThrow('remote_authorization_revoked');
  // isAdmitted is still false from the step above, so this also shows that a missing sign-in is
  // reported ahead of a revoked authorization.
  state.isSignedIn = false;
  await expect(invoke('getPermissionPreferences')).rejects.toThrow('desktop_account_required');
});

test('news follow once the browser knows from where on, and end with its access', async () => {
  const { business, events, sent, state, ask, releaseRemoteContext } = open();
  // Subscribes without asking for unread changes, so revision 1 must not arrive.
  await ask('events.subscribe', {});
  events.publishUnreadChanged(1);
  await ask('events.subscribe', { unreadChanges: true });
  events.publishUnreadChanged(2);
  // Delivery may take a moment, hence the wait. toMatchObject compares the array's length too, so
  // a stray revision 1 would fail here.
  await vi.waitFor(() => expect(sent).toMatchObject([{ unreadRevision: 2 }]));
  state.isAdmitted = false;
  events.publishUnreadChanged(3);
  // Admission comes back before revision 4, but the subscription is expected to stay ended: sent
  // still holds one event at the end.
  state.isAdmitted = true;
  events.publishUnreadChanged(4);
  business.closeTunnel('tunnel');
  // Closing the tunnel must release the workspace's remote context exactly once, even though
  // access had been withdrawn in between.
  expect(releaseRemoteContext).toHaveBeenCalledOnce();
  expect(sent).toHaveLength(1);
});
