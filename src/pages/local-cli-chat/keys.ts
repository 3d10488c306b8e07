/** How the pages name what belongs to one session. */
import {
  isSameSession,
  sessionListKey,
  type SessionRef,
  type VendorType,
} from '#shared-types/local-cli-chat/session.ts';

/** The vendor type, a colon and the native session id. */
export type SessionKey = `${VendorType}:${string}`;

export const sessionKeyOf = (session: SessionRef): SessionKey => sessionListKey(session) as SessionKey;

/** The reference alone, out of any larger record. */
export const toSessionRef = ({ vendorType, nativeSessionId }: SessionRef): SessionRef => ({
  vendorType,
  nativeSessionId,
});

/** No session is the same as no session. */
export const sameSession = (a: SessionRef | undefined, b: SessionRef | undefined): boolean =>
  a && b ? isSameSession(a, b) : a === b;
