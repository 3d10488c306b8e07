/** Requests to the main agent that must not be carried out twice: a new try within half an hour has the same id. */
import { defineStore } from 'pinia';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { parseJson, readStored, writeStored } from '#pages/kit/page-storage.ts';

/**
 * One request as it is kept in page storage: the id that a new try repeats, whose it is, and when
 * it was first made.
 */
interface Entry {
  readonly clientRequestId: string;
  readonly userId: string;
  readonly workspaceId: string;
  readonly createdAt: number;
}
type Owner = Pick<Entry, 'userId' | 'workspaceId'>;

/**
 * In milliseconds: 30 * 60,000 = 1,800,000.
 */
const lifetime = 30 * 60_000;

/**
 * The bound is exclusive: an entry aged 1,799,999 ms is still used, one aged 1,800,000 ms is not.
 * Using an entry again does not renew `createdAt`, so the time runs from the first try.
 */
const isValid = ({ createdAt }: Entry): boolean => Date.now() - createdAt < lifetime;
const isOf = (entry: Entry, { userId, workspaceId }: Owner): boolean =>
  entry.userId === userId && entry.workspaceId === workspaceId;

const newEntry = ({ userId, workspaceId }: Owner): Entry => ({
  clientRequestId: crypto.randomUUID(),
  userId,
  workspaceId,
  createdAt: Date.now(),
});

type Stored<IdName extends string> = Entry & Readonly<Record<IdName, string>>;

/** By the thing that is to be deleted, whose id the stored entries call `idName`. */
function pendingDeletes<IdName extends string>(idName: IdName, stored: unknown, save: () => void) {
  // Anything but an array in storage counts as no entries.
  const known = (Array.isArray(stored) ? stored : []) as Stored<IdName>[];
  // Outdated entries are left out on reading. Should an id occur twice, the later entry wins.
  const entries = new Map(known.filter(isValid).map((entry) => [entry[idName] as string, entry as Entry]));
  return {
    stored: () => Array.from(entries, ([id, entry]) => ({ ...entry, [idName]: id })),
    requestId(id: string, owner: Owner): string {
      // The map is keyed by the thing alone, so an entry of another user or workspace is found
      // here too; `isOf` refuses it and the new one takes its place.
      const held = entries.get(id);
      if (held && isValid(held) && isOf(held, owner)) return held.clientRequestId;
      const entry = newEntry(owner);
      entries.set(id, entry);
      // Saved before the id is handed out, so that a page reloaded while the request is under way
      // repeats the same id.
      save();
      return entry.clientRequestId;
    },
    complete(id: string): void {
      if (entries.delete(id)) save();
    },
    prune(owner: Owner): void {
      // Collected into an array first, so that one write covers all removals and none happens when
      // nothing is outdated.
      const outdated = Array.from(entries).filter(([, entry]) => !isValid(entry) || !isOf(entry, owner));
      for (const [id] of outdated) entries.delete(id);
      if (outdated.length > 0) save();
    },
    // Writes nothing itself: `clearAll` of each store removes the whole storage entry afterwards.
    clear: () => entries.clear(),
  };
}

const groupKey = 'varlune_group_lifecycle_pending';

export const useGroupLifecycleStore = defineStore('groupLifecycle', () => {
  const stored = (parseJson(readStored(groupKey, 'page')) ?? {}) as { create?: Entry | null; deletes?: unknown };
  let pendingCreate = stored.create && isValid(stored.create) ? stored.create : null;
  // `save` is hoisted and reads `deletes`, which is not yet assigned here. That works because
  // `pendingDeletes` only keeps the function and calls it on later changes.
  const deletes = pendingDeletes('groupId', stored.deletes, save);

  function save(): void {
    writeStored(groupKey, JSON.stringify({ create: pendingCreate, deletes: deletes.stored() }), 'page');
  }

  function clearAll(): void {
    pendingCreate = null;
    deletes.clear();
    writeStored(groupKey, null, 'page');
  }
  onAccountEnd(clearAll);

  return {
    beginCreate(userId: string, workspaceId: string): string {
      const owner = { userId, workspaceId };
      // Reached by a retry as well: a creation begun ten minutes ago by the same user in the same
      // workspace gives back its old id, and nothing is written.
      if (!pendingCreate || !isValid(pendingCreate) || !isOf(pendingCreate, owner)) {
        pendingCreate = newEntry(owner);
        save();
      }
      return pendingCreate.clientRequestId;
    },
    completeCreate(): void {
      // Called once the message to the main agent has been sent; the next creation is then a new
      // request with an id of its own. When sending fails this is not reached, and the id stays
      // for the retry.
      pendingCreate = null;
      save();
    },
    getDeleteRequestId: (groupId: string, userId: string, workspaceId: string) =>
      deletes.requestId(groupId, { userId, workspaceId }),
    completeDelete: deletes.complete,
    pruneForScope(userId: string, workspaceId: string): void {
      const owner = { userId, workspaceId };
      deletes.prune(owner);
      // `deletes.prune` has saved its own changes by now, so a write is needed only when the
      // pending creation goes too.
      if (!pendingCreate || (isValid(pendingCreate) && isOf(pendingCreate, owner))) return;
      pendingCreate = null;
      save();
    },
    clearAll,
  };
});

const agentKey = 'varlune_agent_lifecycle_pending';

export const useAgentLifecycleStore = defineStore('agentLifecycle', () => {
  const stored = (parseJson(readStored(agentKey, 'page')) ?? {}) as { deletes?: unknown };
  const deletes = pendingDeletes('agentId', stored.deletes, save);

  function save(): void {
    writeStored(agentKey, JSON.stringify({ deletes: deletes.stored() }), 'page');
  }

  function clearAll(): void {
    deletes.clear();
    writeStored(agentKey, null, 'page');
  }
  onAccountEnd(clearAll);

  return {
    getDeleteRequestId: (agentId: string, userId: string, workspaceId: string) =>
      deletes.requestId(agentId, { userId, workspaceId }),
    completeDelete: deletes.complete,
    pruneForScope: (userId: string, workspaceId: string) => deletes.prune({ userId, workspaceId }),
    clearAll,
  };
});
