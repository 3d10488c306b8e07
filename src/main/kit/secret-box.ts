import { errorMessage } from './errors.ts';

/** The operating system's secure storage, as far as stores of secrets need it. */
export interface SecretStorage {
  isAvailable(): boolean;
  /** "basic_text" names a backend that does not protect anything. */
  backend(): string;
  encrypt(text: string): Uint8Array | Promise<Uint8Array>;
  decrypt(data: Uint8Array): string | Promise<string>;
}

export type SecretFailure = 'secure_storage_unavailable' | 'secret_unreadable';

export class SecretError extends Error {
  override readonly name = 'SecretError';
  readonly code: SecretFailure;
  constructor(code: SecretFailure, detail?: string) {
    super(detail ? `${code}: ${detail}` : code);
    this.code = code;
  }
}

/** Secrets at rest: encrypted by the operating system and kept as base64, or refused. */
export class SecretBox {
  readonly #storage: SecretStorage;

  constructor(storage: SecretStorage) {
    this.#storage = storage;
  }

  get isAvailable(): boolean {
    return this.#storage.isAvailable() && this.#storage.backend() !== 'basic_text';
  }

  async seal(text: string): Promise<string> {
    if (!this.isAvailable) throw new SecretError('secure_storage_unavailable');
    return Buffer.from(await this.#storage.encrypt(text)).toString('base64');
  }

  async open(sealed: string): Promise<string> {
    if (!this.isAvailable) throw new SecretError('secure_storage_unavailable');
    const data = Buffer.from(sealed, 'base64');
    if (data.length === 0 || data.toString('base64') !== sealed) throw new SecretError('secret_unreadable');
    try {
      return await this.#storage.decrypt(data);
    } catch (error) {
      throw new SecretError('secret_unreadable', errorMessage(error));
    }
  }
}
