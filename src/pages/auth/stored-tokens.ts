import { Scope } from '#app-shared/base/scope.ts';
import { parseJson, readStored, writeStored } from '#pages/kit/page-storage.ts';
import { noTokens, type AuthTokens } from './tokens.ts';

const storageKey = 'varlune_auth';
const writes = new Scope();

/** The sign-in of the last run. One that cannot be read counts as none. */
export async function loadStoredTokens(): Promise<AuthTokens> {
  const stored = readStored(storageKey);
  if (stored === null) return noTokens;
  // Each start would begin with an exception, and these are dear.
  const inClear = stored.startsWith('{') ? tokensFrom(stored) : undefined;
  if (!inClear) return tokensFrom(await secret('decrypt', stored)) ?? noTokens;
  await saveTokens(inClear);
  return inClear;
}

/** Where the system keeps no secrets nothing is stored: the sign-in then lasts as long as the page. */
export async function saveTokens(tokens: AuthTokens): Promise<void> {
  const write = writes.renew();
  const encrypted = await secret('encrypt', JSON.stringify(tokens));
  if (write.isCurrent) writeStored(storageKey, encrypted ?? null);
}

export function forgetTokens(): void {
  writes.renew();
  writeStored(storageKey, null);
}

async function secret(way: 'encrypt' | 'decrypt', text: string): Promise<string | undefined> {
  try {
    const answer = await window.varlune?.secureStorage[way](text);
    return answer?.status === 'completed' ? answer.text : undefined;
  } catch {
    return undefined;
  }
}

function tokensFrom(text: string | undefined): AuthTokens | undefined {
  const record = parseJson(text);
  if (typeof record !== 'object' || record === null) return undefined;
  const { accessToken, refreshToken, expiresAt, refreshAt } = record as Partial<Record<keyof AuthTokens, unknown>>;
  const token = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null);
  const time = (value: unknown) => (typeof value === 'number' ? value : null);
  return {
    accessToken: token(accessToken),
    refreshToken: token(refreshToken),
    expiresAt: time(expiresAt),
    refreshAt: time(refreshAt),
  };
}
