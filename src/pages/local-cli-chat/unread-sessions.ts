/** Which sessions have results that the user has not seen, by the host's own count of revisions. */
import { shallowRef } from 'vue';
import type { SessionRef, UnreadState } from '#shared-types/local-cli-chat/codecs.ts';
import { sessionKeyOf, type SessionKey } from './keys.ts';

export function createUnreadSessions() {
  const unreadSessionKeys = shallowRef<ReadonlySet<SessionKey>>(new Set());
  const unreadRevision = shallowRef(0);

  function adopt({ revision, sessions }: Pick<UnreadState, 'revision' | 'sessions'>): void {
    if (revision < unreadRevision.value) return;
    unreadRevision.value = revision;
    unreadSessionKeys.value = new Set(sessions.map(sessionKeyOf));
  }

  /** The host may have begun a new count of revisions. */
  function expectNewCount(): void {
    unreadRevision.value = 0;
  }

  function markRead(session: SessionRef): void {
    const remaining = new Set(unreadSessionKeys.value);
    if (remaining.delete(sessionKeyOf(session))) unreadSessionKeys.value = remaining;
  }

  return { unreadSessionKeys, unreadRevision, adopt, expectNewCount, markRead };
}
