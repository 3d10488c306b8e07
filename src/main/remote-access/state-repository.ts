/*
 * Keeps one account's remote access document as a JSON file and in memory. The first read, update
 * or readRoutingIdentity loads the file, checks its form and proves that its encrypted secret
 * belongs to its computer id; later calls use the copy in memory. update validates a changed
 * document, writes it and only then replaces that copy. These three share one queue, so no change
 * is based on a state that another is just replacing. Failures of disk and encryption come out as
 * RemoteAccessError.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { chmod, lstat, mkdir, realpath, type rename } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { isRemoteAccessSecret } from '#shared-types/local-cli-chat/remote-access.ts';
import { writeFileAtomically } from '../kit/atomic-write.ts';
import { errorCode, isMissingFile } from '../kit/errors.ts';
import { sha256Hex } from '../kit/hash.ts';
import { FileTooLargeError, localPathRules, openWithoutLink, readBounded } from '../kit/safe-files.ts';
import { type SecretBox, SecretError } from '../kit/secret-box.ts';
import type { RoutingIdentity } from './ports.ts';
import { RemoteAccessError } from './remote-access-error.ts';
import { deriveComputerId, type RemoteAccessStateDocument, remoteAccessStateDocumentCodec } from './state-document.ts';

export interface StateRepositoryOptions {
  readonly userData: string;
  readonly accountId: string;
  readonly secrets: Pick<SecretBox, 'isAvailable' | 'seal' | 'open'>;
  readonly rename?: typeof rename;
}

/**
 * Holds for reading and writing alike, so a text that update lets through is not too large to load
 * at the next start.
 */
const LARGEST_BYTES = 1024 * 1024;
const isWindows = process.platform === 'win32';

/** The remote access of one account on the disk. Reads and changes run one after another. */
export class RemoteAccessStateRepository {
  readonly #options: StateRepositoryOptions;
  readonly #folder: string;
  readonly #name: string;
  readonly #work = new SerialQueue();
  /**
   * Set only after a load that did not throw. It tells "loaded, and there is no document" from
   * "not loaded yet", as #document is undefined in both cases.
   */
  #isLoaded = false;
  #isInvalid = false;
  #document: RemoteAccessStateDocument | undefined;

  constructor(options: StateRepositoryOptions) {
    if (options.accountId === '') throw new RemoteAccessError('authentication_required');
    this.#options = options;
    this.#folder = join(options.userData, 'remote-access');
    // The hash makes a file name of fixed length from whatever characters the account id has, and
    // gives each account its own file in the shared folder.
    this.#name = `account-${sha256Hex(options.accountId)}.json`;
  }

  /** The file is there, but of no use. The next change replaces it. */
  get hasInvalidDocument(): boolean {
    return this.#isInvalid;
  }

  /** As of the last read or change. */
  isAuthorizationPresent(computerId: string, authorizationId: string): boolean {
    // Answers at once from memory and does not load the file. Before the first load it is false,
    // even if the file holds the authorization.
    const document = this.#document;
    return (
      document?.enabled === true &&
      document.computerId === computerId &&
      document.authorizations.some((entry) => entry.authorizationId === authorizationId)
    );
  }

  /** A copy; nothing when remote access was never enabled. */
  read(): Promise<RemoteAccessStateDocument | undefined> {
    return this.#work.run(async () => structuredClone(await this.#current()));
  }

  /** `change` gets a copy. What it answers is on the disk when this settles. */
  update(
    change: (
      document: RemoteAccessStateDocument | undefined,
    ) => RemoteAccessStateDocument | Promise<RemoteAccessStateDocument>,
  ): Promise<RemoteAccessStateDocument> {
    return this.#work.run(async () => {
      // `change` runs inside the queue, so it must not wait for read, update or
      // readRoutingIdentity of the same repository: they would wait for it in turn.
      // createInstallation stays outside the queue and can be awaited here.
      const changed = await change(structuredClone(await this.#current()));
      const checked = remoteAccessStateDocumentCodec.safeParse(changed);
      if (!checked.success) throw new RemoteAccessError('invalid_remote_state');
      // The checked data is written, not what `change` returned, because validation can alter
      // values, such as putting a deviceId in lower case.
      const text = `${JSON.stringify(checked.data, null, 2)}\n`;
      if (Buffer.byteLength(text) > LARGEST_BYTES) throw new RemoteAccessError('payload_too_large');
      await this.#inStorage(() => this.#write(text));
      // Comes after the write, so when that fails, memory still shows the previous document.
      this.#document = checked.data;
      this.#isInvalid = false;
      return structuredClone(checked.data);
    });
  }

  /** A computer that the relay does not know yet. */
  async createInstallation(): Promise<RemoteAccessStateDocument> {
    // The plain secret stays within this method; the document gets its sealed form and the id
    // derived from it. Nothing is stored until the result is returned from a change given to
    // update.
    const routingSecret = randomBytes(32).toString('base64url');
    const routingSecretEncrypted = await this.#inStorage(() => this.#options.secrets.seal(routingSecret));
    const computerId = deriveComputerId(routingSecret);
    return { schemaVersion: 1, enabled: true, computerId, routingSecretEncrypted, authorizations: [] };
  }

  readRoutingIdentity(): Promise<RoutingIdentity | undefined> {
    return this.#work.run(async () => {
      const document = await this.#current();
      if (!document) return undefined;
      const { computerId, routingSecretEncrypted } = document;
      const routingSecret = await this.#inStorage(() => this.#options.secrets.open(routingSecretEncrypted));
      return { computerId, routingSecret };
    });
  }

  /** Settles when nothing is read or written any more. */
  idle(): Promise<void> {
    return this.#work.idle();
  }

  async #current(): Promise<RemoteAccessStateDocument | undefined> {
    if (this.#isLoaded) return this.#document;
    const text = await this.#inStorage(() => this.#readText());
    const document = text === undefined ? undefined : await this.#parse(text);
    // A missing file gives no text and is not invalid. A text that #parse turns down is, and
    // callers then get undefined just as if there were no file.
    this.#isInvalid = text !== undefined && !document;
    this.#document = document;
    this.#isLoaded = true;
    return document;
  }

  /** Nothing without a file; an empty text for one that holds none of ours. */
  async #readText(): Promise<string | undefined> {
    try {
      await this.#checkFolder();
      await this.#checkFile();
      const file = await openWithoutLink(join(this.#folder, this.#name));
      try {
        const bytes = await readBounded(file, LARGEST_BYTES);
        // `fatal` makes wrong UTF-8 throw instead of becoming replacement characters. `ignoreBOM:
        // true` leaves a byte order mark in the text, where JSON.parse refuses it.
        return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
      } finally {
        await file.close();
      }
    } catch (failure) {
      if (isMissingFile(failure)) return undefined;
      // A file that is too large or not UTF-8 counts as present but invalid, so an update may
      // replace it. Any other failure is thrown: nothing is remembered, and the next call tries to
      // load again.
      const isUnreadable =
        failure instanceof FileTooLargeError || errorCode(failure) === 'ERR_ENCODING_INVALID_ENCODED_DATA';
      if (isUnreadable) return '';
      throw failure;
    }
  }

  async #parse(text: string): Promise<RemoteAccessStateDocument | undefined> {
    const checked = remoteAccessStateDocumentCodec.safeParse(valueOf(text));
    if (!checked.success) return undefined;
    const { computerId, routingSecretEncrypted } = checked.data;
    // When the secret cannot be opened this throws instead of answering undefined. An update then
    // stops before its write, and a document that may be readable later is not replaced.
    const routingSecret = await this.#inStorage(() => this.#options.secrets.open(routingSecretEncrypted));
    const isOurs = isRemoteAccessSecret(routingSecret) && deriveComputerId(routingSecret) === computerId;
    return isOurs ? checked.data : undefined;
  }

  async #write(text: string): Promise<void> {
    if (!this.#options.secrets.isAvailable) throw new SecretError('secure_storage_unavailable');
    // The first write finds no file yet, so a missing one is accepted here. A missing folder is
    // not, which is why mkdir comes before the first check.
    const check = async (): Promise<void> => {
      await this.#checkFolder();
      await this.#checkFile().catch((failure: unknown) => {
        if (!isMissingFile(failure)) throw failure;
      });
    };
    await mkdir(this.#folder, { mode: 0o700 }).catch((failure: unknown) => {
      if (errorCode(failure) !== 'EEXIST') throw failure;
    });
    await check();
    await writeFileAtomically(join(this.#folder, this.#name), text, {
      mode: 0o600,
      temporary: join(this.#folder, `state.${randomUUID()}.tmp`),
      beforeCommit: check,
      rename: this.#options.rename,
    });
  }

  /** Nobody has put a link in its place, and nobody else can look into it. */
  async #checkFolder(): Promise<void> {
    // Links further up, in the path of userData, are resolved in the expected path too and do no
    // harm. Only the last step has to be a real folder.
    await checkPlace(this.#folder, join(await realpath(this.#options.userData), 'remote-access'), 'isDirectory', 0o700);
  }

  async #checkFile(): Promise<void> {
    const folder = join(await realpath(this.#options.userData), 'remote-access');
    await checkPlace(join(this.#folder, this.#name), join(folder, this.#name), 'isFile', 0o600);
  }

  async #inStorage<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work();
    } catch (cause) {
      throw cause instanceof RemoteAccessError ? cause : new RemoteAccessError('storage_unavailable', { cause });
    }
  }
}

async function checkPlace(path: string, expected: string, kind: 'isDirectory' | 'isFile', mode: number): Promise<void> {
  const found = await lstat(path);
  // lstat does not follow a link, so a link at the path itself is neither file nor directory. The
  // comparison of real paths finds links in the folders above it.
  const isInPlace = found[kind]() && localPathRules.key(await realpath(path)) === localPathRules.key(expected);
  if (!isInPlace) throw new RemoteAccessError('storage_unavailable');
  // The mask drops the file type bits: 0o100644 becomes 0o644, which differs from 0o600 and is set
  // right. Windows has no such permission bits to compare.
  if (!isWindows && (found.mode & 0o777) !== mode) await chmod(path, mode);
}

function valueOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
