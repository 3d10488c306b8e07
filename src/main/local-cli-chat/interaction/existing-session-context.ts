import type { PermissionMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import { folderLooks, isExistingDirectory } from '../../kit/folder-looks.ts';
import type { SessionIndexEntry } from '../history/index.ts';
import type { SelectionCatalog } from './selection-options.ts';
import type { ExistingSessionContext } from './live-sessions.ts';
import { normalizedSelection } from './supplier-catalog.ts';

export interface StoredSessionContext extends ExistingSessionContext {
  /** The agent itself does not list the session yet. */
  acceptedRuntimeProjection?: true;
  archived?: true;
}

export interface ExistingSessionContextOptions {
  /** Of the account that is signed in. */
  findSession(session: SessionRef): Promise<SessionIndexEntry | undefined>;
  findStoredSelection(session: SessionRef): Promise<SelectionChoice | undefined>;
  findProjectRoot(session: SessionRef, workingDirectory: string): Promise<string | undefined>;
  /** Made by the program itself for a chat, and made again when the chat goes on. */
  isOwnFolder(folder: string): boolean;
  resolveDefaultPermissionMode(): Promise<PermissionMode>;
  catalog: Pick<SelectionCatalog, 'normalizeSelection' | 'getProductDefault'>;
}

/** Tells where and with what a stored session goes on. */
export class ExistingSessionContextResolver {
  readonly #options: ExistingSessionContextOptions;

  constructor(options: ExistingSessionContextOptions) {
    this.#options = options;
  }

  async resolve(session: SessionRef): Promise<StoredSessionContext | undefined> {
    const { findSession, findProjectRoot, isOwnFolder, resolveDefaultPermissionMode } = this.#options;
    const entry = await findSession(session);
    if (!entry) return undefined;
    const { workingDirectory, locator, archived } = entry;
    const projectRoot = await findProjectRoot(session, workingDirectory);
    const isThere = async () => !folderLooks.isSilent(workingDirectory) && isExistingDirectory(workingDirectory);
    const canSend = isOwnFolder(workingDirectory) || (await isThere());
    return {
      ...(await this.#selectionOf(session)),
      permissionMode: await resolveDefaultPermissionMode(),
      workingDirectory,
      ...(projectRoot !== undefined && { projectRoot }),
      sendability: { canSend, ...(!canSend && { reason: 'working_directory_missing' }) },
      ...(locator.kind === 'accepted_runtime' && { acceptedRuntimeProjection: true }),
      ...(archived && { archived }),
    };
  }

  async #selectionOf(session: SessionRef): Promise<SelectionChoice | undefined> {
    const { catalog, findStoredSelection } = this.#options;
    const { vendorType } = session;
    const stored = await findStoredSelection(session);
    if (!stored) return catalog.getProductDefault({ vendorType });
    // One that is gone is not replaced: only the user may send the conversation to another company, or pay for it.
    return normalizedSelection(catalog, vendorType, stored);
  }
}
