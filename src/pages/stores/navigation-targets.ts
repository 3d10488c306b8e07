import { onScopeDispose, watch } from 'vue';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { Scope, type Ticket } from '#app-shared/base/scope.ts';
import { endWriting } from '#pages/kit/controls/writing.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import type { FailedResult } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { NavigationTarget } from '#shared-types/local-cli-chat/results.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { getLocalCliChatBridge } from '#pages/platform/index.ts';

/** Shows the session in the local chat. */
export type OpenSession = (session: SessionRef) => Promise<{ readonly ok: true } | FailedResult>;

/**
 * Opens the sessions whose notices the user has clicked. The host lends the page one target at a time; what is neither
 * acknowledged nor given back comes again.
 */
export function useNavigationTargets(openSession: OpenSession): void {
  const auth = useAuthStore();
  const signIn = new Scope();
  const turns = new SerialQueue();
  /** Targets that could not be opened; the second time they are dropped, so that they keep no later one waiting. */
  const failedOnce = new Set<string>();
  let held: NavigationTarget | undefined;
  let unsubscribe = () => {};

  watch(
    () => [auth.canBootstrapAuthenticatedData, auth.userId, auth.localCliAuthenticationGeneration],
    () => void subscribe(),
    { immediate: true, flush: 'post' },
  );
  onScopeDispose(() => {
    signIn.renew();
    unsubscribe();
  });

  async function subscribe(): Promise<void> {
    const current = signIn.renew();
    unsubscribe();
    unsubscribe = () => {};
    if (held) await release(held);
    if (!current.isCurrent || !auth.canBootstrapAuthenticatedData || auth.localCliAuthenticationGeneration === 0)
      return;
    unsubscribe = getLocalCliChatBridge().api.subscribeNavigationTargets((target) => {
      void turns.run(async () => (await handle(target, current)) && drain(current));
    });
    await turns.run(() => drain(current));
  }

  async function drain(current: Ticket): Promise<void> {
    while (current.isCurrent) {
      const answer = await getLocalCliChatBridge().api.leasePendingNavigationTarget();
      if (!answer.ok || !answer.data || !(await handle(answer.data, current))) return;
    }
  }

  /** Whether the target is used up. */
  async function handle(target: NavigationTarget, current: Ticket): Promise<boolean> {
    held = target;
    const isDone = current.isCurrent && (await open(target, current).catch(() => false));
    if (held === target) held = undefined;
    if (!isDone || !current.isCurrent) {
      await release(target);
      return false;
    }
    const { navigationId, leaseId } = target;
    return (await getLocalCliChatBridge().api.acknowledgeNavigationTarget({ navigationId, leaseId })).ok;
  }

  async function open({ navigationId, target }: NavigationTarget, current: Ticket): Promise<boolean> {
    endWriting();
    const result = await openSession(target.session);
    // The user has opened another one since.
    if (result.ok || result.error.code === 'session_selection_superseded') return true;
    if (current.isCurrent) uiToast.error(translate('localCliChat.notificationTargetLoadFailed'));
    if (result.error.code === 'native_session_missing' || failedOnce.delete(navigationId)) return true;
    failedOnce.add(navigationId);
    return false;
  }

  const release = ({ navigationId, leaseId }: NavigationTarget) =>
    getLocalCliChatBridge().api.releaseNavigationTarget({ navigationId, leaseId });
}
