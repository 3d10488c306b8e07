/*
 * Answers what signed-in people ask about their own account and accepts telemetry without keeping
 * it. A changed profile is written into the account's records in place, so it shows wherever the
 * same records are read.
 */
import { randomUUID } from 'node:crypto';
import { guideRoutes } from './guide-routes.ts';
import { memberOf } from './records/conversations.ts';
import type { AccountCall, Routes } from './routes.ts';
import type { Tokens } from './tokens.ts';

export const accountRoutes = (tokens: Tokens): Routes<AccountCall> => ({
  'GET /account-self-service/profile': ({ account }) => account.profile,
  'PUT /account-self-service/profile'({ account }, changes: { displayName?: string; avatarUrl?: string }) {
    const { id, profile, workspace } = account;
    // Fields that are not sent keep their values.
    Object.assign(profile, changes);
    // Each membership holds its own copy of the name, which would otherwise stay the old one.
    for (const channel of workspace.channels) {
      const member = memberOf(channel, id);
      if (member) member.memberName = profile.displayName;
    }
    return profile;
  },
  'POST /account-self-service/logout': ({ headers }) =>
    tokens.signOut(headers.authorization?.replace('Bearer ', '') ?? ''),
  'GET /permission/my': ({ account }) => account.permissions,
  ...guideRoutes,

  'POST /telemetry/events': () => undefined,
  'POST /trace-reports': () => undefined,
  'POST /trace-reports/clock-sync'() {
    const now = new Date().toISOString();
    return { clockSyncId: randomUUID(), serverReceivedAt: now, serverSentAt: now };
  },
});
