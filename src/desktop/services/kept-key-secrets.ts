import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { boundedWait } from '#app-shared/base/clock.ts';
import type { Secrets } from './ports.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;
const START_LIMIT_MS = 3000;

/** The system's own store of secrets, which holds one random key for this program. */
export interface KeyKeeper {
  readonly backend: string;
  /** The kept key, made at the first use. May wait until the user has unlocked the store. */
  loadKey(): Promise<Buffer>;
}

export const newKey = (): Buffer => randomBytes(KEY_BYTES);

/** What the system gives back when it is asked for the key: never less than a whole one. */
export function keyIn(text: string): Buffer {
  const key = Buffer.from(text.trim(), 'base64');
  if (key.length !== KEY_BYTES) throw new Error('the kept key cannot be read');
  return key;
}

/** Encrypts with a key that the system keeps. */
export class KeptKeySecrets implements Secrets {
  readonly #backend: string;
  readonly #key: Promise<Buffer>;
  #isAvailable = true;

  private constructor(keeper: KeyKeeper) {
    this.#backend = keeper.backend;
    this.#key = keeper.loadKey();
    this.#key.catch(() => (this.#isAvailable = false));
  }

  /** Knows whether there is a key, except while the user is still being asked for it: then calls wait for the answer. */
  static async open(keeper: KeyKeeper): Promise<KeptKeySecrets> {
    const secrets = new KeptKeySecrets(keeper);
    await boundedWait(secrets.#key, START_LIMIT_MS).catch(() => {});
    return secrets;
  }

  isAvailable(): boolean {
    return this.#isAvailable;
  }

  backend(): string {
    return this.#isAvailable ? this.#backend : 'basic_text';
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const vector = randomBytes(VECTOR_BYTES);
    const cipher = createCipheriv(CIPHER, await this.#key, vector);
    const encrypted = [cipher.update(text, 'utf8'), cipher.final()];
    return Buffer.concat([vector, cipher.getAuthTag(), ...encrypted]);
  }

  async decrypt(encrypted: Uint8Array): Promise<string> {
    const data = Buffer.from(encrypted);
    const textStart = VECTOR_BYTES + TAG_BYTES;
    const decipher = createDecipheriv(CIPHER, await this.#key, data.subarray(0, VECTOR_BYTES), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(data.subarray(VECTOR_BYTES, textStart));
    return Buffer.concat([decipher.update(data.subarray(textStart)), decipher.final()]).toString('utf8');
  }
}
