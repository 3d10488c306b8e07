import { boundedWait } from '#app-shared/base/clock.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';

export interface KeptFile {
  readonly file: File;
  /** The host's handle for it, which lasts as long as the host. */
  readonly resourceId?: string;
  /** Where it lies on the disk: the browser does not know that of its copies. Empty for one that lies nowhere. */
  readonly path?: string;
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
const copies = new WeakMap<File, Pick<Entry, 'id' | 'path'>>();
const writings = new SerialQueue();
/** Texts wait in the same line while the host does not answer. */
const PATH_MS = 5000;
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
      copies.set(file, { id, path: one.path });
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
      const { id, path } = copies.get(file) ?? { id: crypto.randomUUID(), path: one.path ?? (await pathOf(file)) };
      const copy = (content: File) => access('readwrite', (records) => records.put(content, [account, id]));
      try {
        if (!stored.has(id)) await copy(file).catch(async () => copy(await readAt(path!)));
        copies.set(file, { id, path });
        written.push({ ...one, id, path });
      } catch (error) {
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

const pathOf = (file: File): Promise<string> =>
  boundedWait(getPlatformAdapter().getFileLocalPath(file), PATH_MS).catch(() => '');

/** One that changes all the time, as a log, has changed before the browser has copied it. The host reads it at once. */
async function readAt(path: string): Promise<File> {
  const file = await getPlatformAdapter().readFileFromPath(path);
  if (!file) throw new Error(`${path} cannot be read`);
  return file;
}
