import { resolve } from 'node:path';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { sessionListKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RegisteredPath } from './resource-files.ts';
import { type ResourceOwner, resourceOwnerKey } from './resource-owner.ts';

/** What stands behind a handle. It belongs to a draft, to a session, or is free for all messages of its owner. */
export interface LocalResourceRecord extends RegisteredPath {
  readonly resourceId: string;
  readonly owner: ResourceOwner;
  ownerDraftId?: string;
  ownerSession?: SessionRef;
  /** The draft that became `ownerSession`. */
  boundDraftId?: string;
  /** What a paired browser may read has to be the file of that time. */
  remoteFingerprint: string;
  /** Replaced as a whole, never changed. */
  descriptor: ResourceDescriptor;
  /** Holds the copy that we have made ourselves. */
  readonly ownedStorageDirectory?: string;
  /** Kept by the table. */
  indexKeys?: string[];
}

/** Every handle that the host has given out, findable by its id and by what it was made for. */
export class ResourceTable {
  readonly #records = new Map<string, LocalResourceRecord>();
  readonly #index = new Map<string, LocalResourceRecord>();

  /** Also for a known record that is to be found by further keys. */
  add(record: LocalResourceRecord, keys: readonly string[] = []): void {
    this.#records.set(record.resourceId, record);
    for (const key of keys) {
      if (this.#index.get(key) === record) continue;
      this.#index.set(key, record);
      (record.indexKeys ??= []).push(key);
    }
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

  find(key: string): LocalResourceRecord | undefined {
    return this.#index.get(key);
  }

  unindex(key: string): void {
    this.#index.delete(key);
  }

  revoke(record: LocalResourceRecord): void {
    this.#records.delete(record.resourceId);
    for (const key of record.indexKeys ?? []) if (this.#index.get(key) === record) this.#index.delete(key);
  }
}

export const trustedPathKey = (owner: ResourceOwner, session: SessionRef | undefined, path: string): string =>
  indexKey('path', owner, session, resolve(path));

export const inlineMediaKey = (owner: ResourceOwner, session: SessionRef | undefined, digest: string): string =>
  indexKey('media', owner, session, digest);

const indexKey = (kind: string, owner: ResourceOwner, session: SessionRef | undefined, name: string): string =>
  [kind, resourceOwnerKey(owner), session ? sessionListKey(session) : 'unbound', name].join('\0');
