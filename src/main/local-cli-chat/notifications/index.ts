/** How sessions that the user does not see call for attention. */
import type { Chat } from '../contract/chat.ts';
import { SessionNotifications, type SessionNotificationsOptions } from './session-notifications.ts';

export { SessionNotifications };

/**
 * The types are cut out of SessionNotificationsOptions, so a change there shows up here at compile
 * time.
 */
export interface NotificationsOptions extends Pick<SessionNotificationsOptions, 'sessionIndex' | 'projects'> {
  readonly execution: Pick<SessionNotificationsOptions, 'getRuntimeSnapshot'>;
  readonly history: Pick<SessionNotificationsOptions, 'listMessages'>;
}

export function startNotifications(
  { desktop, account, publish, serve }: Chat,
  { sessionIndex, projects, execution, history }: NotificationsOptions,
): SessionNotifications {
  const { folders, mainWindow, services, exit } = desktop;
  const notifications = new SessionNotifications({
    sessionIndex,
    projects,
    // Wrapped in arrow functions so that the methods are called on their own object and keep their
    // this.
    getRuntimeSnapshot: (session) => execution.getRuntimeSnapshot(session),
    listMessages: (request, owner, accountId) => history.listMessages(request, owner, accountId),
    userDataDirectory: folders.userData,
    mainWindow,
    host: { currentAccountContext: account.context, publish },
    notices: services.notices,
    taskbar: {
      async setOverlay(window, picture, description) {
        // The badge service is addressed by process id, which the window supplies asynchronously;
        // if that fails, the returned promise rejects.
        await services.taskbarBadge.setOverlay(await window.processId(), picture, description);
      },
    },
  });
  // The listeners are attached before the operations are served, so no request can arrive while
  // sign-ins still go unnoticed.
  account.onSignIn((signedIn) => notifications.signedIn(signedIn));
  account.onEnd((closed) => notifications.signedOut(closed));
  // Only the document is gone here; the end of a sign-in is reported separately through onEnd.
  mainWindow.onDocumentEnd(() => notifications.pageLeft());
  exit.onExit(() => notifications.clear());
  serve(notifications.operations);
  return notifications;
}
