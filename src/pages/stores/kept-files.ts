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

export const writeFiles = (account: string, files: FilesByAddress): Promise<unknown> =>
  access('readwrite', (records) => (files.size > 0 ? records.put(new Map(files), account) : records.delete(account)));
