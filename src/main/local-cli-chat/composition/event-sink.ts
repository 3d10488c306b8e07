import type { UnifiedEvent, UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import { sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { Chat } from '../contract/chat.ts';
import type { CredentialChangeCoordinator } from '../credential-resolution/subscription-credential-change.ts';
import type { SubscriptionCredentialProvider } from '../credential-resolution/subscription-credential-provider.ts';
import { type History, recordSessionActivity } from '../history/index.ts';
import type { SessionExecutionController } from '../interaction/session-execution-controller.ts';
import type { SessionNotifications } from '../notifications/index.ts';

const RETRY_MS = 5000;

export interface EventSinkOptions {
  execution: Pick<SessionExecutionController, 'getPersistenceMode' | 'getRuntime' | 'getRuntimeSnapshot'>;
  history: Pick<History, 'index' | 'ownership' | 'temporarySessions'>;
  notifications: Pick<SessionNotifications, 'observe'>;
  subscription: Pick<SubscriptionCredentialProvider, 'getCreditUsageSummary'>;
  credentialChanges: Pick<CredentialChangeCoordinator, 'observeFailedTurn'>;
  now?: () => number;
}

const listedChanges = new Set<UnifiedEvent['type']>(['turn.completed', 'title.changed', 'runtime.snapshot.changed']);

/** Takes every event of the sessions: the host follows it as far as it has to, then the page sees it. */
export function createEventSink(
  { account, publish, publishIndex }: Chat,
  options: EventSinkOptions,
): (events: readonly UnifiedEvent[]) => void {
  const { execution, notifications, subscription, credentialChanges, now = Date.now } = options;
  const { temporarySessions, index, ownership } = options.history;

  /** A temporary session is kept in memory alone; the lists see it from there. */
  const followTemporary = (accountId: string, session: SessionRef, event: UnifiedEvent): void => {
    const snapshot = execution.getRuntimeSnapshot(session);
    if (snapshot) temporarySessions.observe(accountId, snapshot);
    if (event.type === 'title.changed') temporarySessions.updateTitle(accountId, session, event.title);
    if (event.type === 'runtime.snapshot.changed' && event.snapshot.processState === 'stopped') {
      temporarySessions.markEnded(accountId, session);
    }
    const history = listedChanges.has(event.type) && temporarySessions.getHistory(accountId, session);
    if (!history) return;
    const { title, workingDirectory, updatedAt, temporaryState } = history;
    const updatedAtMs = updatedAt === undefined ? now() : Date.parse(updatedAt);
    void index
      .projectAcceptedSession(accountId, {
        session,
        title,
        workingDirectory,
        updatedAtMs,
        persistenceMode: 'ephemeral',
        temporaryState,
      })
      .then(publishIndex, () => {});
  };

  const latest = new Map<string, object>();

  /** Tried until it is written down, say after the disk was full: what is on no record is not listed by the next start. */
  const rememberActivity = (session: SessionRef): void => {
    const signIn = account.context();
    if (!signIn) return;
    const { workingDirectory, projectRoot } = execution.getRuntime(session) ?? {};
    const activity = { session, observedAt: now(), workingDirectory, projectRoot };
    const key = sessionHostKey(session);
    latest.set(key, activity);
    const record = async (): Promise<void> => {
      try {
        await recordSessionActivity(ownership, signIn.accountId, activity, {
          isCurrent: () => account.context()?.authEpoch === signIn.authEpoch,
          reloadIndex: () => index.reload(),
          publish: publishIndex,
        });
        if (latest.get(key) === activity) latest.delete(key);
      } catch {
        reportDiagnosticCode('session_activity_persistence_failed');
        // A later one tells more.
        setTimeout(() => latest.get(key) === activity && record(), RETRY_MS).unref();
      }
    };
    void record();
  };

  const rememberCredits = async ({ session, turnId }: UnifiedEventOf<'turn.completed'>): Promise<void> => {
    const accountId = account.id();
    if (accountId === undefined) return;
    const { accountId: owner, remainingQuota } = await subscription.getCreditUsageSummary();
    if (owner !== accountId || account.id() !== accountId) return;
    await ownership.recordCreditExhaustion(accountId, { session, turnId, availableCredits: remainingQuota });
  };

  const followPersistent = (event: UnifiedEvent): void => {
    notifications.observe(event);
    if (event.type === 'input.accepted') rememberActivity(event.session);
    if (event.type !== 'turn.completed') return;
    if (event.status === 'completed') rememberActivity(event.session);
    if (event.status === 'failed' && event.error?.code === 'credits_exhausted') {
      rememberCredits(event).catch(() => reportDiagnosticCode('credit_balance_persistence_failed'));
    }
  };

  return (events) => {
    for (const event of events) {
      const session = 'session' in event ? event.session : undefined;
      const { accountId, authEpoch } = account.context() ?? {};
      const route = session
        ? temporarySessions.resolveEventRoute(session, accountId, authEpoch, execution.getPersistenceMode(session))
        : ({ kind: 'persistent' } as const);
      if (route.kind === 'drop') continue;
      if (session && route.kind === 'temporary') followTemporary(route.accountId, session, event);
      else followPersistent(event);
      if (event.type === 'turn.completed') {
        const { selection } = execution.getRuntimeSnapshot(event.session) ?? {};
        credentialChanges.observeFailedTurn(event.error, selection?.supplierId);
      }
      publish('event', event);
    }
  };
}
