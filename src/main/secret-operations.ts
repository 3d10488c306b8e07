import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { secureStorageChannels } from '#shared-types/desktop-channels.ts';
import type { SecretTextResult } from '#shared-types/desktop-records.ts';
import type { DesktopHandlers } from './desktop-channels.ts';
import { SecretBox, type SecretStorage } from './kit/secret-box.ts';

/**
 * The page's tokens are encrypted here and kept there. Without a key ring they are good until the program ends: a page that
 * has crashed or loads anew finds its user, and the work of his agents goes on.
 */
export function createSecretOperations(secrets: SecretBox): DesktopHandlers<typeof secureStorageChannels> {
  const passing = new SecretBox(passingStorage());
  return {
    encrypt: (text) => answerSecret(secrets.seal(text).catch(() => passing.seal(text))),
    decrypt: (text) => answerSecret(secrets.open(text).catch(() => passing.open(text))),
  };
}

const answerSecret = (work: Promise<string>): Promise<SecretTextResult> =>
  work.then(
    (text) => ({ status: 'completed', text }),
    () => ({ status: 'failed' }),
  );

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Its key is nowhere but in the memory of this process. */
function passingStorage(): SecretStorage {
  const key = randomBytes(32);
  return {
    isAvailable: () => true,
    backend: () => 'memory',
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key, nonce);
      return Buffer.concat([nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    },
    decrypt(data) {
      const decipher = createDecipheriv(CIPHER, key, data.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(data.subarray(-TAG_BYTES));
      return decipher.update(data.subarray(NONCE_BYTES, -TAG_BYTES), undefined, 'utf8') + decipher.final('utf8');
    },
  };
}
