import type { Clock } from '#app-shared/base/clock.ts';
import { CoalescingRunner, SerialQueue } from '#app-shared/base/queues.ts';
import type { ShellWindow } from '#desktop/index.ts';
import type { Notices } from '#desktop/services/index.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import { invalidRequestResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent, UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import { sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { UnreadState } from '#shared-types/local-cli-chat/snapshots.ts';
import type { MainWindowAccess } from '../../desktop.ts';
import { ChatNotices, WindowAttention } from '../../tray/index.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { SessionIndex } from '../history/index.ts';
import type { GuardedOperations } from '../ipc/guarded-surface.ts';
import type { LocalCliChatHost } from '../LocalCliChatHost.ts';
import type { ProjectCoordinator } from '../projects/index.ts';
import { buildCompletionNotice, type CompletionNoticeSources } from './completion-notice.ts';
import { isForegroundPresentation, type PresentationReport } from './foreground-presentation.ts';
import { InteractionReminderNotifier } from './interaction-reminder-notifier.ts';
import { NavigationTargetQueue } from './navigation-target-queue.ts';
import { NotificationRetainer } from './notification-retainer.ts';
import { ReminderPreferencesCoordinator } from './reminder-preferences-coordinator.ts';
import { createUnreadSessionStore, UnreadSessionCoordinator } from './unread-session-coordinator.ts';
import { taskbarBadgeDecision, type TaskbarBadgeOptions, WindowsTaskbarBadge } from './windows-taskbar-badge.ts';

export interface SessionNotificationsOptions extends Omit<CompletionNoticeSources, 'resolveTitle'> {
  readonly userDataDirectory: string;
  readonly mainWindow: Pick<MainWindowAccess, 'current' | 'show'>;
  readonly host: Pick<LocalCliChatHost, 'currentAccountContext' | 'publish'>;
  readonly sessionIndex: Pick<SessionIndex, 'findSession' | 'findPutAway' | 'isGone'>;
  readonly projects: Pick<ProjectCoordinator, 'definitions'>;
  readonly notices: Notices;
  readonly taskbar: TaskbarBadgeOptions<ShellWindow>;
  readonly clock?: Clock;
}

/** Everything by which sessions call for the user: unread marks, notices, and the number on the taskbar. */
export class SessionNotifications {
  readonly #options: SessionNotificationsOptions;
  readonly #unread: UnreadSessionCoordinator;
  readonly #reminders: ReminderPreferencesCoordinator;
  readonly #navigationTargets: NavigationTargetQueue;
  readonly #retainer: NotificationRetainer;
  readonly #attention: WindowAttention<ShellWindow, PresentationReport, ReturnType<typeof taskbarBadgeDecision>>;
  readonly #taskbarBadge: WindowsTaskbarBadge<ShellWindow>;
  readonly #notices: ChatNotices<ShellWindow>;
  readonly #interactions: InteractionReminderNotifier;
  /** Marks and notices come one after another, in the order of the events that caused them. */
  readonly #chain = new SerialQueue();
  readonly #counts = new CoalescingRunner(() => this.#findCount());
  #counted = { accountId: '', count: 0 };
  #presentation: PresentationReport | undefined;

  constructor(options: SessionNotificationsOptions) {
    const { userDataDirectory, mainWindow, host, notices, taskbar, clock, getRuntimeSnapshot } = options;
    this.#options = options;
    this.#unread = new UnreadSessionCoordinator(
      createUnreadSessionStore(userDataDirectory),
      ({ accountId, ...state }) => {
        if (accountId !== this.#currentAccountId()) return;
        this.#countUnread();
        host.publish('unreadChanged', { type: 'unread.changed', ...state });
      },
    );
    this.#reminders = new ReminderPreferencesCoordinator(userDataDirectory);
    this.#navigationTargets = new NavigationTargetQueue(clock);
    this.#retainer = new NotificationRetainer(clock);
    this.#taskbarBadge = new WindowsTaskbarBadge(taskbar);
    this.#attention = new WindowAttention({
      mainWindow: () => mainWindow.current,
      presentationState: () => this.#presentation,
      isForegroundPresentation,
      signedInAccount: () => this.#currentAccountId(),
      unreadSessions: () => this.#counted,
      taskbarBadgeDecision,
      taskbarBadge: this.#taskbarBadge,
    });
    this.#notices = new ChatNotices({
      notices,
      retainer: this.#retainer,
      navigationTargets: this.#navigationTargets,
      showMainWindow: () => mainWindow.show(),
      currentAuthorization: () => host.currentAccountContext(),
      publishNavigationTarget: (_, lease) => host.publish('navigationTarget', lease),
      clock,
    });
    this.#interactions = new InteractionReminderNotifier({
      enqueue: (task) =>
        void this.#chain
          .run(task)
          .catch((error) => console.warn('[LocalCliNotification] interaction reminder failed', error)),
      isAuthorized: (accountId, authEpoch) => {
        const current = host.currentAccountContext();
        return current?.accountId === accountId && current.authEpoch === authEpoch;
      },
      notificationsEnabled: (accountId) => this.#reminders.current(accountId).completionNotificationsEnabled,
      isForeground: (accountId, session) => this.#attention.isSessionInForeground(accountId, session),
      getRuntimeSnapshot,
      resolveTitle: this.#resolveTitle,
      getLocale: (accountId) => this.#localeOf(accountId),
      show: (notice, isStillWanted) => this.#notices.show(notice, isStillWanted),
    });
  }

  // ---- What happens around the sessions ----

  /** Follows the events of lasting sessions. */
  observe(event: UnifiedEvent): void {
    const current = this.#options.host.currentAccountContext();
    if (!current) return;
    const { accountId, authEpoch } = current;
    if (event.type === 'session_index.invalidated') {
      this.#forgetGone(accountId);
      this.#countUnread();
    }
    if (event.type === 'interaction.changed') this.#interactions.observe(accountId, authEpoch, event);
    if (event.type === 'turn.completed') {
      const observed = this.#chain.run(() => this.#observeCompletedTurn(accountId, event));
      observed.catch(() => reportDiagnosticCode('reminder_event_failed'));
    }
  }

  signedIn(authorization: RendererAuthorization): void {
    const { accountId } = authorization;
    this.#navigationTargets.registerRenderer(authorization);
    this.readUnread(accountId).catch(() => reportDiagnosticCode('unread_projection_failed'));
  }

  /** Nothing is seen until the next one tells what it shows. Notices keep the language. */
  pageLeft(): void {
    this.#navigationTargets.pageLeft();
    if (this.#presentation) this.#presentation = { ...this.#presentation, routeVisible: false, contentReady: false };
    const window = this.#options.mainWindow.current;
    if (window) this.#taskbarBadge.forget(window);
  }

  signedOut(closed: RendererAuthorization): void {
    this.#unread.deactivate();
    this.#reminders.deactivate();
    this.#navigationTargets.clearAuthorization(closed, this.#options.host.currentAccountContext());
    this.#presentation = undefined;
    this.#attention.applyTaskbarBadge();
  }

  /** The part of the workspace snapshot that tells what is unread. */
  async readUnread(accountId: string): Promise<UnreadState> {
    const [{ revision, sessions }] = await Promise.all([
      this.#unread.activate(accountId),
      this.#reminders.activate(accountId),
    ]);
    this.#countUnread();
    this.#forgetGone(accountId);
    return { revision, sessions };
  }

  /** Nobody can open a session any more that was deleted outside the program. */
  #forgetGone(accountId: string): void {
    const { sessions } = this.#unread.current;
    const forget = async (session: SessionRef): Promise<void> => {
      if (await this.#options.sessionIndex.isGone(session, accountId)) await this.#unread.markRead(accountId, session);
    };
    for (const session of sessions) forget(session).catch(() => reportDiagnosticCode('unread_projection_failed'));
  }

  #countUnread(): void {
    this.#counts.request().catch(() => reportDiagnosticCode('unread_projection_failed'));
  }

  /** The number on the taskbar leaves out what the user has put away: an archived session, or one of a removed project. */
  async #findCount(): Promise<void> {
    const { sessionIndex, projects } = this.#options;
    const { accountId, sessions } = this.#unread.current;
    const findPutAway = async () => sessionIndex.findPutAway(await projects.definitions(accountId), accountId);
    const putAway = new Set((sessions.length > 0 ? await findPutAway() : []).map(sessionHostKey));
    const shown = sessions.filter((session) => !putAway.has(sessionHostKey(session)));
    this.#counted = { accountId, count: shown.length };
    this.#attention.applyTaskbarBadge();
  }

  /** The session has been deleted. */
  async forget(accountId: string, session: SessionRef): Promise<void> {
    await this.#unread.markRead(accountId, session);
  }

  clear(): void {
    this.#navigationTargets.clear();
    this.#retainer.clear();
  }

  // ---- What the page asks ----

  readonly operations = {
    markSessionRead: async ({ session, throughRevision }, { accountId }) => {
      if (session.vendorType !== 'claude_code') return invalidRequestResult();
      await this.#unread.markRead(accountId, session, throughRevision);
      return succeeded(undefined);
    },
    getReminderPreferences: async ({ accountId }) => succeeded(await this.#reminders.activate(accountId)),
    setReminderPreferences: async (preferences, { accountId }) =>
      succeeded(await this.#reminders.write(accountId, preferences)),

    setPresentationState: async ({ operationId: _, ...report }, { accountId }) => {
      this.#presentation = { accountId, ...report };
      const session = report.displayedSession;
      if (session && this.#attention.isSessionInForeground(accountId, session)) {
        await this.#unread.markRead(accountId, session, this.#unread.current.revision);
      }
      return succeeded(undefined);
    },

    leasePendingNavigationTarget: (authorization) => succeeded(this.#navigationTargets.leaseNext(authorization)),
    acknowledgeNavigationTarget: (lease, authorization) =>
      this.#navigationTargets.acknowledge(authorization, lease) ? succeeded(undefined) : invalidRequestResult(),
    releaseNavigationTarget: (lease, authorization) =>
      this.#navigationTargets.release(authorization, lease) ? succeeded(undefined) : invalidRequestResult(),
  } satisfies GuardedOperations<LocalCliChatChannels>;

  // ---- Notices ----

  async #observeCompletedTurn(accountId: string, turn: UnifiedEventOf<'turn.completed'>): Promise<void> {
    const { session } = turn;
    const unread = await this.#unread.observe(accountId, turn);
    const isWanted = (): boolean => accountId === this.#currentAccountId();
    if (!unread || !isWanted()) return;
    if (this.#attention.isSessionInForeground(accountId, session)) {
      await this.#unread.markRead(accountId, session, unread.revision);
    } else if (this.#reminders.current(accountId).completionNotificationsEnabled) {
      const sources = { ...this.#options, resolveTitle: this.#resolveTitle };
      const notice = await buildCompletionNotice(sources, accountId, turn, this.#localeOf(accountId));
      await this.#notices.show(notice, isWanted);
    }
  }

  readonly #resolveTitle = async (accountId: string, session: SessionRef): Promise<string | undefined> =>
    (await this.#options.sessionIndex.findSession(session.vendorType, session.nativeSessionId, accountId))?.title;

  #currentAccountId(): string | undefined {
    return this.#options.host.currentAccountContext()?.accountId;
  }

  #localeOf(accountId: string): string {
    return this.#presentation?.accountId === accountId ? this.#presentation.locale : 'en-US';
  }

  /** The language of the pages. */
  get locale(): string {
    return this.#localeOf(this.#currentAccountId() ?? '');
  }
}
