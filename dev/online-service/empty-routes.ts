import type { AccountCall, Routes } from './routes.ts';

/** What a program asks for when it starts, and a new account has none of. */
export const emptyRoutes: Routes<AccountCall> = {
  'POST /telemetry/events': () => undefined,
  'POST /trace-reports': () => undefined,
};
