import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { SerialQueue, SingleFlight } from '#app-shared/base/queues.ts';
import { readWithPatience, writeFileAtomically } from './atomic-write.ts';
import { CodedError, isMissingFile } from './errors.ts';
import { sha256Hex } from './hash.ts';

export type AccountStoreFailure = 'invalid_account_id' | 'invalid_document' | 'revision_must_increase';

export class AccountStoreError extends CodedError<AccountStoreFailure> {
  override readonly name = 'AccountStoreError';
}

export interface AccountStoreOptions<Document> {
  folder: string;
  /** Checks a stored or changed document and converts older versions; throws when it is invalid. */
  parse: (value: unknown) => Document;
  empty: () => Document;
  /** What a reader gets when the stored content is invalid, which is set aside first. */
  whenInvalid: 'start_empty' | 'fail';
  mode?: number;
  now?: () => number;
  rename?: typeof rename;
}

type Stored<Document> = { invalid: false; document: Document } | { invalid: true; cause: unknown };

export interface UpdateOptions {
  /** Asked again right before the new document takes effect: is the account still the one that asked? */
  beforeCommit?: () => unknown;
}

/**
 * One JSON document for each account, in a file named by the account's hash.
 *
 * Changes run one after another and must raise the revision. Content that was read and is invalid is set aside, in
 * the same order; a read error is passed on and touches nothing.
 */
export class AccountStore<Document extends { revision: number }> {
  readonly #options: AccountStoreOptions<Document>;
  readonly #changes = new SerialQueue();
  readonly #cache = new Map<string, Document>();
  readonly #readings = new SingleFlight<string, Stored<Document>>();
  #generation = 0;

  constructor(options: AccountStoreOptions<Document>) {
    this.#options = options;
  }

  pathFor(accountId: string): string {
    if (accountId === '') throw new AccountStoreError('invalid_account_id');
    return join(this.#options.folder, `${sha256Hex(accountId)}.json`);
  }

  async read(accountId: string): Promise<Document> {
    return structuredClone(await this.view(accountId));
  }

  /** For those who ask often and change nothing: the same object again until the document has changed. */
  async view(accountId: string): Promise<Document> {
    const path = this.pathFor(accountId);
    const cached = this.#cache.get(accountId);
    if (cached) return cached;
    const generation = this.#generation;
    const stored = await this.#readings.run(accountId, () => this.#load(path));
    if (stored.invalid) return this.#changes.run(() => this.#current(accountId, generation));
    const changed = this.#cache.get(accountId);
    if (!changed) this.#remember(accountId, stored.document, generation);
    return this.#cache.get(accountId) ?? stored.document;
  }

  /** `change` gets a copy to build the next document from; answering nothing leaves the stored one. */
  update(
    accountId: string,
    change: (document: Document) => Document | undefined | Promise<Document | undefined>,
    { beforeCommit }: UpdateOptions = {},
  ): Promise<Document> {
    const generation = this.#generation;
    return this.#changes.run(async () => {
      const path = this.pathFor(accountId);
      const current = await this.#current(accountId, generation);
      const revision = current.revision;
      const changed = await change(structuredClone(current));
      if (changed === undefined) return structuredClone(current);
      // Of thousands of sessions each step takes a while: others have their turn in between.
      await setImmediate();
      const next = this.#options.parse(changed);
      if (next.revision <= revision) throw new AccountStoreError('revision_must_increase');
      await setImmediate();
      const { mode, rename: move } = this.#options;
      await writeFileAtomically(path, `${JSON.stringify(next, null, 2)}\n`, { mode, beforeCommit, rename: move });
      if (generation === this.#generation) this.#remember(accountId, next, generation);
      // Who has read the old content since then must not go on with it.
      else this.clearCache(accountId);
      return next;
    });
  }

  /** Forgets what was read, for one account or for all; files stay. */
  clearCache(accountId?: string): void {
    this.#generation++;
    this.#readings.clear();
    if (accountId === undefined) this.#cache.clear();
    else this.#cache.delete(accountId);
  }

  /** Runs in the order of changes, so that nothing newer is set aside. The answer is not for handing out. */
  async #current(accountId: string, generation: number): Promise<Document> {
    const cached = this.#cache.get(accountId);
    if (cached) return cached;
    const path = this.pathFor(accountId);
    const stored = await this.#load(path);
    if (stored.invalid) await this.#setAside(path);
    if (stored.invalid && this.#options.whenInvalid === 'fail') {
      throw new AccountStoreError('invalid_document', { cause: stored.cause });
    }
    const document = stored.invalid ? this.#options.empty() : stored.document;
    this.#remember(accountId, document, generation);
    return document;
  }

  async #load(path: string): Promise<Stored<Document>> {
    let text: string;
    try {
      text = await readWithPatience(path);
    } catch (error) {
      if (isMissingFile(error)) return { invalid: false, document: this.#options.empty() };
      throw error;
    }
    try {
      return { invalid: false, document: this.#options.parse(JSON.parse(text)) };
    } catch (cause) {
      return { invalid: true, cause };
    }
  }

  async #setAside(path: string): Promise<void> {
    const time = new Date(this.#options.now?.() ?? Date.now()).toISOString().replace(/[:.]/g, '-');
    const move = this.#options.rename ?? rename;
    await move(path, `${path}.corrupt-${time}`).catch(() => {});
  }

  #remember(accountId: string, document: Document, generation: number): void {
    if (generation === this.#generation) this.#cache.set(accountId, structuredClone(document));
  }
}
