import type { secureStorageChannels } from '#shared-types/desktop-channels.ts';
import type { SecretTextResult } from '#shared-types/desktop-records.ts';
import type { DesktopHandlers } from './desktop-channels.ts';
import { type SecretBox, SecretError } from './kit/secret-box.ts';

/** The page's tokens are encrypted here and kept there. */
export const createSecretOperations = (secrets: SecretBox): DesktopHandlers<typeof secureStorageChannels> => ({
  encrypt: (text) => answerSecret(() => secrets.seal(text)),
  decrypt: (text) => answerSecret(() => secrets.open(text)),
});

async function answerSecret(work: () => Promise<string>): Promise<SecretTextResult> {
  try {
    return { status: 'completed', text: await work() };
  } catch (error) {
    const isUnavailable = error instanceof SecretError && error.code === 'secure_storage_unavailable';
    return { status: isUnavailable ? 'unavailable' : 'failed' };
  }
}
