/** For tests: a page between an online service and a host that answer as the test says. */
import { createPinia, disposePinia, setActivePinia } from 'pinia';
import { onTestFinished, vi } from 'vitest';
import type { AuthenticationState } from '#shared-types/local-cli-chat/session.ts';
import type { VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/platform-adapter.ts';

/**
 * One call as the stubbed `fetch` saw it. `headers` is a `Headers`, so names are looked up without
 * regard to case, and a body that is neither text nor `URLSearchParams` reads as ''.
 */
export interface ServiceRequest {
  readonly method: string;
  readonly path: string;
  readonly headers: Headers;
  readonly body: string;
}
type Answer = Response | object | undefined;

/**
 * Only the middle part carries meaning: base64 of `{"sub": account}`, which is what `jwtSubject`
 * decodes. `mark` goes into the last part, so two tokens of one account can differ while their
 * subject stays the same.
 */
export const tokenFor = (account: string, mark = ''): string =>
  `head.${btoa(JSON.stringify({ sub: account }))}.${mark}`;
export const grantFor = (account: string, mark = ''): object => ({
  access_token: tokenFor(account, mark),
  refresh_token: `refresh-${account}${mark}`,
  expires_in: 3600,
});
/**
 * An empty text becomes a null body, because `Response` throws for a status such as 204 when it is
 * given any body, even ''.
 */
export const reply = (status: number, body: unknown = ''): Response =>
  new Response(typeof body === 'string' ? body || null : JSON.stringify(body), { status });

/**
 * Has to be called while a test runs, since the clean-up is registered with `onTestFinished`. The
 * returned objects are live: routes put into `service` later, under keys like 'GET
 * /api/app/notes', take effect at the next call, and `host.answer` can be replaced the same way.
 */
export function startTestPage() {
  const requests: ServiceRequest[] = [];
  const service: Record<string, (request: ServiceRequest) => Answer | Promise<Answer>> = {};
  const hostStates: AuthenticationState[] = [];
  const host = {
    answer: async (): Promise<VoidResult> => ({ ok: true, data: undefined }),
  };
  const told = (state: AuthenticationState): Promise<VoidResult> => {
    hostStates.push(state);
    return host.answer();
  };

  vi.stubGlobal('fetch', async (address: string | URL, { method = 'GET', headers, body, signal }: RequestInit = {}) => {
    const path = new URL(address, 'http://service').pathname;
    const request = {
      method,
      path,
      headers: new Headers(headers),
      body: body instanceof URLSearchParams ? body.toString() : typeof body === 'string' ? body : '',
    };
    requests.push(request);
    const route = service[`${method} ${path}`];
    // A path without a route plays an unreachable service, with the `TypeError` that `fetch`
    // itself throws. The request has been recorded by then, so a test can still count it.
    if (!route) throw new TypeError('Failed to fetch');
    // Lets a route that never settles end once the caller's signal aborts; without a signal this
    // promise stays pending and the route alone decides.
    const aborted = new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
    const answer = await Promise.race([route(request), aborted]);
    // A plain object is sent as JSON with 200. `undefined` falls back to the default body of
    // `reply`, so it arrives as an empty answer.
    return answer instanceof Response ? answer : reply(200, answer);
  });
  vi.stubGlobal('varlune', {
    secureStorage: {
      encrypt: async (text: string) => ({ status: 'completed', text: btoa(text) }),
      decrypt: async (text: string) => ({ status: 'completed', text: atob(text) }),
    },
  });
  setPlatformAdapter({
    getPlatform: () => 'desktop',
    localCliChat: { initializeAuthenticationState: told, syncAuthenticationState: told },
    remoteAccess: {},
  } as unknown as PlatformAdapter);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  localStorage.clear();
  const pinia = createPinia();
  setActivePinia(pinia);

  onTestFinished(async () => {
    // Comes first and is awaited, so that what runs at the end of the account still finds the
    // pinia, the stubbed `fetch` and the host.
    await endAccount();
    disposePinia(pinia);
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
    vi.useRealTimers();
  });
  return { requests, service, host, hostStates };
}
