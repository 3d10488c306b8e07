import { shallowRef } from 'vue';
import {
  authenticationRequiredResult,
  type ResultEnvelope,
  type UnifiedError,
} from '#shared-types/local-cli-chat/errors.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket, onAccountEnd } from './account-scope.ts';

export interface HostBridge<Api> {
  readonly supported: boolean;
  readonly api: Api;
}
export interface SignInOptions {
  /** The caller has made sure that the host knows the sign-in. */
  readonly authenticationReady?: boolean;
}

/** A state of the host's as a page store follows it: answers and news have one way in, and an older one changes nothing. */
export function hostMirror<Api, Snapshot>(bridge: () => HostBridge<Api>, revisionOf: (snapshot: Snapshot) => number) {
  const snapshot = shallowRef<Snapshot | null>(null);
  /** Of the last operation that failed. */
  const error = shallowRef<UnifiedError | null>(null);
  let unfollow: (() => void) | undefined;

  /** The host's answer. Nothing after a failure, which stays in `error`, and nothing for an account that has left. */
  async function ask<T>(
    call: (api: Api) => Promise<ResultEnvelope<T>>,
    { authenticationReady = false }: SignInOptions = {},
  ): Promise<T | null> {
    const account = accountTicket();
    const isSignedIn = authenticationReady || (await useAuthStore().ensureLocalCliAuthentication());
    if (!account.isCurrent) return null;
    if (!isSignedIn) return fail(authenticationRequiredResult().error);
    const { supported, api } = bridge();
    if (!supported) return null;
    const answer = await call(api);
    if (!account.isCurrent) return null;
    return answer.ok ? answer.data : fail(answer.error);
  }

  function fail(failure: UnifiedError): null {
    error.value = failure;
    return null;
  }

  /** Whether the snapshot is shown now. */
  function accept(next: Snapshot): boolean {
    if (snapshot.value && revisionOf(next) < revisionOf(snapshot.value)) return false;
    snapshot.value = next;
    return true;
  }

  function follow(subscribe: (api: Api) => () => void): void {
    unfollow ??= subscribe(bridge().api);
  }

  onAccountEnd(() => {
    unfollow?.();
    unfollow = undefined;
    snapshot.value = error.value = null;
  });

  return { snapshot, error, ask, accept, follow };
}
