import type { OnlineServiceAccess } from '../../desktop.ts';
import { readText } from '../../kit/download.ts';
import { jsonIn } from '../../kit/json.ts';
import type { CredentialContext } from './LocalCliAuthenticationGuard.ts';

export interface SignedInService extends Pick<OnlineServiceAccess, 'apiBase' | 'fetch'> {
  /** Of the page that the main window shows. */
  currentAccountContext(): CredentialContext | undefined;
}

const TIME_LIMIT_MS = 30_000;

/** Asks the online service under a sign-in. Nothing when that one is over by then, or the service does not accept it. */
export async function askService(
  { apiBase, fetch, currentAccountContext }: SignedInService,
  authEpoch: string,
  path: string,
  { signal, ...request }: Pick<RequestInit, 'method' | 'body' | 'signal'> = {},
): Promise<{ ok: boolean; answer: unknown } | undefined> {
  const signedIn = currentAccountContext();
  if (signedIn?.authEpoch !== authEpoch) return undefined;
  const ends = [AbortSignal.timeout(TIME_LIMIT_MS)];
  if (signal) ends.push(signal);
  // A change still arrives; an answer would reach nobody, and the next sign-in waits for whoever waits for it.
  if ((request.method ?? 'GET') === 'GET') ends.push(signedIn.signal);
  const response = await fetch(`${apiBase}/${path}`, {
    ...request,
    headers: { authorization: `Bearer ${signedIn.accessToken}`, 'content-type': 'application/json' },
    redirect: 'error',
    signal: AbortSignal.any(ends),
  });
  const answer = jsonIn(await readText(response).catch(() => ''));
  const isAccepted = response.status !== 401 && currentAccountContext()?.authEpoch === authEpoch;
  return isAccepted ? { ok: response.ok, answer } : undefined;
}
