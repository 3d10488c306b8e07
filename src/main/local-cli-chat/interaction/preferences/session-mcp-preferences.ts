import { compareTexts } from '#app-shared/base/text.ts';
import { type PersistenceMode, sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { SessionMcpPreferencesStorage } from './session-mcp-preferences-storage.ts';

/** Which MCP servers are switched off for a session. Of temporary ones nothing is written down. */
export class SessionMcpPreferences {
  readonly #storage: SessionMcpPreferencesStorage;
  readonly #currentAccountId: () => string | undefined;
  readonly #temporary = new Map<string, readonly string[]>();

  constructor(storage: SessionMcpPreferencesStorage, currentAccountId: () => string | undefined) {
    this.#storage = storage;
    this.#currentAccountId = currentAccountId;
  }

  async readDisabled(session: SessionRef, persistenceMode: PersistenceMode): Promise<readonly string[]> {
    if (persistenceMode === 'ephemeral') return this.#temporary.get(sessionHostKey(session)) ?? [];
    return this.#storage.readDisabled(this.#accountId(), session);
  }

  /** Answers the servers that are switched off now. */
  async setEnabled(
    session: SessionRef,
    persistenceMode: PersistenceMode,
    name: string,
    enabled: boolean,
  ): Promise<readonly string[]> {
    if (persistenceMode === 'persistent') {
      return this.#storage.setEnabled(this.#accountId(), session, name, enabled);
    }
    const key = sessionHostKey(session);
    const others = (this.#temporary.get(key) ?? []).filter((other) => other !== name);
    const disabled = enabled ? others : [...others, name].sort(compareTexts);
    if (disabled.length > 0) this.#temporary.set(key, disabled);
    else this.#temporary.delete(key);
    return disabled;
  }

  async deleteSession(session: SessionRef): Promise<void> {
    this.clearEphemeral(session);
    const accountId = this.#currentAccountId();
    if (accountId !== undefined && session.vendorType === 'claude_code')
      await this.#storage.deleteSession(accountId, session);
  }

  clearEphemeral(session: SessionRef): void {
    this.#temporary.delete(sessionHostKey(session));
  }

  /** For the end of a sign-in. */
  clear(): void {
    this.#temporary.clear();
    this.#storage.clearCache();
  }

  #accountId(): string {
    const accountId = this.#currentAccountId();
    if (accountId === undefined) throw new Error('authentication_required');
    return accountId;
  }
}
