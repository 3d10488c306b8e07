import { type PersistenceMode, sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { SessionRuntimeRecord } from './runtime-record.ts';

/** The sessions in use. A record stays until its process is gone. */
export class SessionRecords {
  readonly #records = new Map<string, SessionRuntimeRecord>();

  /** Also one that is still starting or already over. */
  find(session: SessionRef): SessionRuntimeRecord | undefined {
    return this.#records.get(sessionHostKey(session));
  }

  get(session: SessionRef): SessionRuntimeRecord | undefined {
    const record = this.find(session);
    return record && isInUse(record) ? record : undefined;
  }

  getAll(): SessionRuntimeRecord[] {
    return [...this.#records.values()].filter(isInUse);
  }

  persistenceModeOf(session: SessionRef): PersistenceMode {
    return this.get(session)?.persistenceMode ?? 'persistent';
  }

  set(session: SessionRef, record: SessionRuntimeRecord): void {
    this.#records.set(sessionHostKey(session), record);
  }

  remove(record: SessionRuntimeRecord): void {
    for (const [key, own] of this.#records) if (own === record) this.#records.delete(key);
  }
}

const isInUse = ({ started, released }: SessionRuntimeRecord): boolean => started && !released;
