import { SerialQueue } from '#app-shared/base/queues.ts';

export interface KeptFile {
  readonly file: File;
  /** The host's handle for it, which lasts as long as the host. */
  readonly resourceId?: string;
}

/** Files of unsent messages by their address, a record for each account: the browser copies them into its own folder. */
export type FilesByAddress = ReadonlyMap<string, readonly KeptFile[]>;

const NAME = 'varlune_kept_files';

function access(mode: IDBTransactionMode, ask: (records: IDBObjectStore) => IDBRequest): Promise<unknown> {
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const opening = indexedDB.open(NAME);
  opening.onupgradeneeded = () => opening.result.createObjectStore(NAME);
  opening.onerror = () => reject(opening.error);
  opening.onsuccess = () => {
    const database = opening.result;
    const transaction = database.transaction(NAME, mode);
    const request = ask(transaction.objectStore(NAME));
    transaction.oncomplete = () => resolve(request.result);
    transaction.onabort = () => reject(transaction.error);
    // It closes when its transaction is over.
    database.close();
  };
  return promise;
}

/** In the place of each file stands the id of its own record. */
interface Entry extends Omit<KeptFile, 'file'> {
  readonly id: string;
}

/** A file is copied once: it can be long, and the browser refuses one that was changed on the disk since. */
const ids = new WeakMap<File, string>();
const writings = new SerialQueue();
/** What is still to be written, by account. */
const latest = new Map<string, FilesByAddress>();

export async function readFiles(account: string): Promise<FilesByAddress | undefined> {
  const record = await access('readonly', (records) => records.get(account));
  if (!record) return undefined;
  const files = new Map<string, KeptFile[]>();
  for (const [address, kept] of record as Map<string, (Entry | KeptFile)[]>) {
    const found = kept.map(async (entry) => {
      // It stood there itself once.
      if ('file' in entry) return entry;
      const { id, ...one } = entry;
      const file = (await access('readonly', (records) => records.get([account, id]))) as File;
      ids.set(file, id);
      return { ...one, file };
    });
    files.set(address, await Promise.all(found));
  }
  return files;
}

export function writeFiles(account: string, files: FilesByAddress): Promise<void> {
  latest.set(account, new Map(files));
  return writings.run(async () => {
    const given = latest.get(account);
    latest.delete(account);
    if (given) await write(account, given);
  });
}

async function write(account: string, files: FilesByAddress): Promise<void> {
  const ofAccount = IDBKeyRange.bound([account], [account, []]);
  const keys = (await access('readonly', (records) => records.getAllKeys(ofAccount))) as [string, string][];
  const unused = new Map(keys.map((key) => [key[1], key]));
  const stored = new Set(unused.keys());
  const entries = new Map<string, Entry[]>();
  for (const [address, kept] of files) {
    const written: Entry[] = [];
    for (const { file, ...one } of kept) {
      const id = ids.get(file) ?? crypto.randomUUID();
      try {
        if (!stored.has(id)) await access('readwrite', (records) => records.put(file, [account, id]));
        ids.set(file, id);
        written.push({ ...one, id });
      } catch (error) {
        // One that changes all the time, as a log, cannot be copied.
        console.warn('An attached file could not be kept', error);
      }
      unused.delete(id);
    }
    if (written.length > 0) entries.set(address, written);
  }
  await access('readwrite', (records) => {
    for (const key of unused.values()) records.delete(key);
    return entries.size > 0 ? records.put(entries, account) : records.delete(account);
  });
}
