import { basename, join } from 'node:path';
import { AccountStore, AccountStoreError } from '../../kit/account-store.ts';
import { emptyCatalog, type ModelCatalogDocument, modelCatalogDocumentCodec } from './catalog-document.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { bringCatalogUpToDate } from './older-catalogs.ts';

/** The stored catalogs of all accounts. A damaged one is set aside and told once; then the account begins anew. */
export class ModelCatalogRepository {
  readonly #store: AccountStore<ModelCatalogDocument>;
  readonly #formerFolder: string;
  readonly #broughtUpToDate = new Map<string, Promise<void>>();

  constructor(userDataDirectory: string) {
    const folder = join(userDataDirectory, 'local-cli');
    this.#formerFolder = join(folder, 'model-catalog-v5');
    this.#store = new AccountStore({
      folder: join(folder, 'model-catalog'),
      parse: modelCatalogDocumentCodec.parse,
      empty: emptyCatalog,
      whenInvalid: 'fail',
      mode: 0o600,
    });
  }

  /** In the order of changes: a slow first reading must not bring an older state back. */
  read(accountId: string): Promise<ModelCatalogDocument> {
    return this.update(accountId, () => undefined);
  }

  /** `change` may alter the draft that it gets. `beforeCommit` is asked once more when everything is written. */
  async update(
    accountId: string,
    change: (draft: ModelCatalogDocument) => ModelCatalogDocument | undefined,
    beforeCommit?: () => void,
  ): Promise<ModelCatalogDocument> {
    let isRead = false;
    const changeRead = (draft: ModelCatalogDocument): ModelCatalogDocument | undefined => {
      isRead = true;
      return change(draft);
    };
    try {
      await this.#bringUpToDate(accountId);
      return await this.#store.update(accountId, changeRead, { beforeCommit });
    } catch (cause) {
      // A full disk says nothing against what is stored.
      if (isRead) throw cause;
      const isOfNobody = cause instanceof AccountStoreError && cause.code === 'invalid_account_id';
      throw new ModelCatalogError(isOfNobody ? 'invalid_account_id' : 'model_catalog_unavailable', { cause });
    }
  }

  /** Only before anything is stored, so that nothing newer is replaced. */
  #bringUpToDate(accountId: string): Promise<void> {
    const begun = this.#broughtUpToDate.get(accountId);
    if (begun) return begun;
    const path = this.#store.pathFor(accountId);
    const work = bringCatalogUpToDate(path, join(this.#formerFolder, basename(path)));
    this.#broughtUpToDate.set(accountId, work);
    work.catch(() => this.#broughtUpToDate.delete(accountId));
    return work;
  }
}
