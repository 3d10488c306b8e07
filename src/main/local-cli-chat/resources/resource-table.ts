import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { sessionListKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RegisteredPath } from './resource-files.ts';
import { type ResourceOwner, resourceOwnerKey } from '../authentication/resource-owner.ts';

/** What stands behind a handle. It belongs to a draft, to a session, or is free for all messages of its owner. */
export interface LocalResourceRecord extends RegisteredPath {
  readonly resourceId: string;
  readonly owner: ResourceOwner;
  ownerDraftId?: string;
  ownerSession?: SessionRef;
  /** The draft that became `ownerSession`. */
  boundDraftId?: string;
  /** Where an equal picture was there before under another name. */
  readonly fileName?: string;
  /** What a paired browser may read has to be the file of that time. */
  remoteFingerprint?: string;
  /** Replaced as a whole, never changed. */
  descriptor: ResourceDescriptor;
  /** Holds the copy that we have made ourselves. */
  readonly ownedStorageDirectory?: string;
  /** Kept by the table. */
  names?: string[];
}

type Scope = Map<string, LocalResourceRecord>;

/**
 * Every handle that the host has given out. Within the files of one owner and session a record is also found by names:
 * by the paths that lead to it, or by the digest of its content.
 */
export class ResourceTable {
  readonly #records = new Map<string, LocalResourceRecord>();
  readonly #scopes = new Map<string, Scope>();
  #hasBrowsers = false;

  /** Whether a paired browser has ever got a handle. */
  get hasBrowsers(): boolean {
    return this.#hasBrowsers;
  }

  /** Also for a known record that gets further names. */
  add(record: LocalResourceRecord, names: readonly string[] = []): void {
    this.#records.set(record.resourceId, record);
    this.#hasBrowsers ||= typeof record.owner !== 'number';
    if (names.length === 0) return;
    const key = scopeKey(record.owner, record.ownerSession);
    const scope: Scope = this.#scopes.get(key) ?? new Map();
    this.#scopes.set(key, scope);
    for (const name of names) {
      if (scope.get(name) === record) continue;
      scope.set(name, record);
      (record.names ??= []).push(name);
    }
  }

  find(owner: ResourceOwner, session: SessionRef | undefined, name: string): LocalResourceRecord | undefined {
    return this.#scopes.get(scopeKey(owner, session))?.get(name);
  }

  get(resourceId: string): LocalResourceRecord | undefined {
    return this.#records.get(resourceId);
  }

  /** Another owner's handle is none. */
  getOwned(owner: ResourceOwner, resourceId: string): LocalResourceRecord | undefined {
    const record = this.#records.get(resourceId);
    return record && resourceOwnerKey(record.owner) === resourceOwnerKey(owner) ? record : undefined;
  }

  values(): LocalResourceRecord[] {
    return [...this.#records.values()];
  }

  remove(record: LocalResourceRecord): void {
    this.#records.delete(record.resourceId);
    const key = scopeKey(record.owner, record.ownerSession);
    const scope = this.#scopes.get(key);
    for (const name of record.names ?? []) if (scope?.get(name) === record) scope.delete(name);
    if (scope?.size === 0) this.#scopes.delete(key);
    record.names = undefined;
  }
}

const scopeKey = (owner: ResourceOwner, session: SessionRef | undefined): string =>
  `${resourceOwnerKey(owner)}\0${session ? sessionListKey(session) : ''}`;
