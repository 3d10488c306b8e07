/*
 * Defines the stored form of an account's pins and opens the AccountStore that reads and writes
 * it, with pinDocument.parse as the check on what is read.
 */
import { join } from 'node:path';
import {
  defineCodec,
  exactly,
  identifierValue,
  type Infer,
  integerValue,
  listOf,
  record,
  refined,
  refuse,
} from '#shared-types/codec.ts';
import { sessionListKey, vendorType } from '#shared-types/local-cli-chat/session.ts';
import { AccountStore } from '../../kit/account-store.ts';

const nativeSessionId = identifierValue();

const pin = record({
  vendorType,
  // Strings are trimmed before the check, so " a " and "a" count as one session; other values go
  // on unchanged.
  nativeSessionId: (value: unknown) => nativeSessionId(typeof value === 'string' ? value.trim() : value),
  pinnedAt: integerValue(),
});
export interface SessionPin extends Infer<typeof pin> {}

const pinDocument = defineCodec(
  record({
    version: exactly(1, 'unknown version'),
    revision: integerValue(),
    sessions: refined(listOf(pin, Infinity), (pins) => {
      // Three pins with two different keys make a set of 2, and 2 < 3 refuses the document.
      if (new Set(pins.map(sessionListKey)).size < pins.length) refuse('expected distinct sessions');
    }),
  }),
);
export interface SessionPinDocument extends Infer<typeof pinDocument> {}

export type SessionPinStore = AccountStore<SessionPinDocument>;

export const createSessionPinStore = (userDataDirectory: string): SessionPinStore =>
  new AccountStore({
    folder: join(userDataDirectory, 'local-cli', 'session-pins'),
    parse: pinDocument.parse,
    empty: () => ({ version: 1, revision: 0, sessions: [] }),
    whenInvalid: 'fail',
  });
