/** How sessions that the user does not see call for attention. */
export { SessionNotifications, type SessionNotificationsOptions } from './session-notifications.ts';
