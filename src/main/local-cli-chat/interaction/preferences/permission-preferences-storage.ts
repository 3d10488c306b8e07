import { join } from 'node:path';
import { defineCodec, exactly, type Infer, record } from '#shared-types/codec.ts';
import { type PermissionMode, permissionMode } from '#shared-types/local-cli-chat/session.ts';
import { integer } from '#shared-types/values.ts';
import { AccountStore } from '../../../kit/account-store.ts';
import type { RemoteAdmission } from '../../contract/ports.ts';
import { parserFor } from './preferences-document.ts';

const documentCodec = defineCodec(
  record({
    version: exactly(1, 'unknown version'),
    revision: integer,
    defaultPermissionMode: permissionMode,
  }),
);
export interface PermissionPreferencesDocument extends Infer<typeof documentCodec> {}

/** How freely an account lets its agents act, unless it says otherwise. */
export class PermissionPreferencesStorage {
  readonly #store: AccountStore<PermissionPreferencesDocument>;
  readonly #remoteCaller: RemoteAdmission;

  constructor(userDataDirectory: string, remoteCaller: RemoteAdmission) {
    this.#remoteCaller = remoteCaller;
    this.#store = new AccountStore({
      folder: join(userDataDirectory, 'local-cli', 'preferences'),
      parse: parserFor(documentCodec, 'invalid_permission_preferences_document'),
      empty: () => ({ version: 1, revision: 0, defaultPermissionMode: 'ask' }),
      whenInvalid: 'start_empty',
    });
  }

  read(accountId: string): Promise<PermissionPreferencesDocument> {
    return this.#store.read(accountId);
  }

  async setDefaultPermissionMode(
    accountId: string,
    defaultPermissionMode: PermissionMode,
  ): Promise<PermissionPreferencesDocument> {
    const written = await this.#store.update(
      accountId,
      ({ version, revision }) => ({ version, revision: revision + 1, defaultPermissionMode }),
      { beforeCommit: () => this.#remoteCaller.check() },
    );
    this.#remoteCaller.commit();
    return written;
  }

  clearCache(accountId?: string): void {
    this.#store.clearCache(accountId);
  }
}
