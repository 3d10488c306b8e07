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

export const readFiles = (account: string): Promise<FilesByAddress | undefined> =>
  access('readonly', (records) => records.get(account)) as Promise<FilesByAddress | undefined>;

/** The browser's own copies. It refuses a file that was changed on the disk since, and all that is written with it. */
const copies = new WeakMap<File, File>();
/** Each knows the copies that the one before has made. */
const writings = new SerialQueue();

export function writeFiles(account: string, files: FilesByAddress): Promise<void> {
  const written = [...files];
  const copied = ({ file, ...kept }: KeptFile): KeptFile => ({ ...kept, file: copies.get(file) ?? file });
  return writings.run(async () => {
    const record = new Map(written.map(([address, kept]) => [address, kept.map(copied)]));
    await access('readwrite', (records) => (record.size > 0 ? records.put(record, account) : records.delete(account)));
    const stored = await readFiles(account);
    for (const [address, kept] of written)
      for (const [place, { file }] of kept.entries()) copies.set(file, stored!.get(address)![place]!.file);
  });
}
