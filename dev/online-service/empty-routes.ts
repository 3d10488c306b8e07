import type { AccountCall, Routes } from './routes.ts';

/** What a program asks for when it starts, and a new account has none of. */
export const emptyRoutes: Routes<AccountCall> = {
  'GET /plugin-catalog': () => ({ items: [] }),
  'GET /recommended-skill-catalog': () => ({ items: [] }),
  'GET /notifications': () => ({ items: [] }),
  'GET /notifications/unread-count': () => ({ count: 0 }),
  'GET /notifications/changes': () => ({
    items: [],
    resetRequired: false,
    unreadCount: 0,
    hasMore: false,
    lastSequence: 0,
  }),
  'GET /notifications/recovery-snapshot': () => ({ items: [], unreadCount: 0, lastSequence: 0 }),
  'POST /telemetry/events': () => undefined,
  'POST /trace-reports': () => undefined,
};
