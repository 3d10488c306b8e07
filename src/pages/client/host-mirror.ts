import { shallowRef } from 'vue';
import {
  authenticationRequiredResult,
  type FailedResult,
  type ResultEnvelope,
  type UnifiedError,
} from '#shared-types/local-cli-chat/errors.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';

export interface HostBridge<Api> {
  readonly supported: boolean;
  readonly api: Api;
}
export interface SignInOptions {
  /** The caller has made sure that the host knows the sign-in. */
  readonly authenticationReady?: boolean;
}

/** Asks the host once it knows the sign-in. No answer for an account that has left, nor without a desktop. */
export const questionsTo =
  <Api>(bridge: () => HostBridge<Api>) =>
  async <Answer>(
    call: (api: Api) => Promise<Answer>,
    { authenticationReady = false }: SignInOptions = {},
  ): Promise<Answer | FailedResult | undefined> => {
    const account = accountTicket();
    const isSignedIn = authenticationReady || (await useAuthStore().ensureLocalCliAuthentication());
    if (!account.isCurrent) return undefined;
    if (!isSignedIn) return authenticationRequiredResult();
    const { supported, api } = bridge();
    if (!supported) return undefined;
    const answer = await call(api);
    return account.isCurrent ? answer : undefined;
  };

/** A state of the host's as a page store follows it: answers and news have one way in, and an older one changes nothing. */
export function hostMirror<Api, Snapshot>(bridge: () => HostBridge<Api>, revisionOf: (snapshot: Snapshot) => number) {
  const snapshot = shallowRef<Snapshot | null>(null);
  /** Of the last operation that failed. */
  const error = shallowRef<UnifiedError | null>(null);
  let unfollow: (() => void) | undefined;

  const question = questionsTo(bridge);

  /** The host's answer. Nothing after a failure, which stays in `error`, and nothing for an account that has left. */
  async function ask<T>(call: (api: Api) => Promise<ResultEnvelope<T>>, options?: SignInOptions): Promise<T | null> {
    const answer = await question(call, options);
    if (answer?.ok) return answer.data;
    if (answer) error.value = answer.error;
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
