import { join } from 'node:path';
import { compareTexts } from '#app-shared/base/text.ts';
import {
  defineCodec,
  exactly,
  identifierValue,
  type Infer,
  labelValue,
  listOf,
  oneOf,
  record,
  refined,
  refuse,
  type Validator,
} from '#shared-types/codec.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { integer } from '#shared-types/values.ts';
import { AccountStore } from '../../../kit/account-store.ts';
import { parserFor } from './preferences-document.ts';

const SERVERS_MAXIMUM = 256;
const SESSIONS_MAXIMUM = 5000;

const notBlank = (validate: Validator<string>): Validator<string> =>
  refined(validate, (value) => {
    if (value.trim() === '') refuse('must not be blank');
  });
const assertDistinct = (values: readonly string[]): void => {
  if (new Set(values).size < values.length) refuse('expected distinct entries');
};

const serverName = notBlank(labelValue(256));
const serverNames = refined(listOf(serverName, SERVERS_MAXIMUM), (names) => {
  if (names.length === 0) refuse('expected at least one name');
  assertDistinct(names);
  names.sort(compareTexts);
});
const sessionEntry = record({
  session: record({ vendorType: oneOf('claude_code'), nativeSessionId: notBlank(identifierValue()) }),
  disabledServerNames: serverNames,
});
type SessionEntry = Infer<typeof sessionEntry>;

const documentCodec = defineCodec(
  record({
    version: exactly(1, 'unknown version'),
    revision: integer,
    sessions: refined(listOf(sessionEntry, SESSIONS_MAXIMUM), (sessions) =>
      assertDistinct(sessions.map(({ session }) => session.nativeSessionId)),
    ),
  }),
);
interface SessionMcpPreferencesDocument extends Infer<typeof documentCodec> {}

const INVALID = 'invalid_session_mcp_preferences_document';
const parseDocument = parserFor(documentCodec, INVALID);
const assertServerName = parserFor(defineCodec(serverName), INVALID);

/** The MCP servers that an account has switched off for single sessions of Claude Code. */
export class SessionMcpPreferencesStorage {
  readonly #store: AccountStore<SessionMcpPreferencesDocument>;

  constructor(userDataDirectory: string) {
    this.#store = new AccountStore({
      folder: join(userDataDirectory, 'local-cli', 'session-mcp-preferences'),
      parse: parseDocument,
      empty: () => ({ version: 1, revision: 0, sessions: [] }),
      whenInvalid: 'start_empty',
    });
  }

  async readDisabled(accountId: string, session: SessionRef): Promise<string[]> {
    return disabledIn(await this.#store.read(accountId), session);
  }

  /** Answers the servers that are switched off now. */
  async setEnabled(accountId: string, session: SessionRef, name: string, enabled: boolean): Promise<string[]> {
    assertServerName(name);
    const written = await this.#store.update(accountId, (document) => {
      const others = document.sessions.filter((entry) => !isSameSession(entry.session, session));
      const names = disabledIn(document, session).filter((other) => other !== name);
      if (!enabled) names.push(name);
      if (names.length > SERVERS_MAXIMUM) throw new Error('too_many_disabled_mcp_servers');
      const sessions = names.length > 0 ? [...others, { session, disabledServerNames: names } as SessionEntry] : others;
      if (sessions.length > SESSIONS_MAXIMUM) throw new Error('too_many_session_mcp_preferences');
      return { ...document, revision: document.revision + 1, sessions };
    });
    return disabledIn(written, session);
  }

  async deleteSession(accountId: string, session: SessionRef): Promise<void> {
    await this.#store.update(accountId, (document) => {
      const sessions = document.sessions.filter((entry) => !isSameSession(entry.session, session));
      const isKnown = sessions.length < document.sessions.length;
      return isKnown ? { ...document, revision: document.revision + 1, sessions } : undefined;
    });
  }

  clearCache(accountId?: string): void {
    this.#store.clearCache(accountId);
  }
}

const disabledIn = ({ sessions }: SessionMcpPreferencesDocument, session: SessionRef): string[] =>
  sessions.find((entry) => isSameSession(entry.session, session))?.disabledServerNames ?? [];
