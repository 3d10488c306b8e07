/*
 * Sends calls to the online service with the token of the signed-in account and turns refusals
 * into errors or a sign-out. A call first obtains a valid token, then goes through `send`; an
 * answer that is a redirect or a 401 forces a renewal and a repeat with the new token. `send` has
 * a retry of its own, for answers lost on the way, which has nothing to do with tokens. The auth
 * store is shared by all calls and may change during each wait, so its tokens are read anew after
 * one, while the account that made the call is noted once at the start.
 */
import { ApiError, apiErrorOf } from '#pages/auth/api-error.ts';
import { useAuthStore, type TokenRefreshResult } from '#pages/auth/auth-store.ts';
import { forceLogout, rearmSignOutWarning } from '#pages/auth/force-logout.ts';
import { tokenDebugLog } from '#pages/auth/token-debug.ts';
import { jwtSubject } from '#pages/auth/tokens.ts';
import { fetchInTime } from '#pages/kit/fetch-in-time.ts';
import { apiBaseUrl } from '#pages/kit/service-origin.ts';
import { translate, useLocale } from '#pages/messages/locale.ts';

export interface ApiRequestOptions {
  readonly params?: Readonly<Record<string, string | number | boolean>>;
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
  readonly cache?: RequestCache;
  /** For calls in the background: being sent to the login page signs nobody out. */
  readonly suppressAuthRedirectLogout?: boolean;
  /** Of a change that does no harm when it is made twice: like a read it fails when no answer comes. */
  readonly isRepeatable?: boolean;
}
type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

/** A read can be made again. A change is waited for: nobody could tell whether it has happened. */
const readLimit = 15_000;

/** Calls the REST interface of the online service. Every failure is an `ApiError`. */
export const apiClient = {
  get: <T>(path: string, options?: ApiRequestOptions) => apiRequest<T>('GET', path, undefined, options),
  post: <T = void>(path: string, body?: unknown, options?: ApiRequestOptions) =>
    apiRequest<T>('POST', path, body, options),
  put: <T = void>(path: string, body?: unknown, options?: ApiRequestOptions) =>
    apiRequest<T>('PUT', path, body, options),
  delete: <T = void>(path: string, options?: ApiRequestOptions) => apiRequest<T>('DELETE', path, undefined, options),
};

export async function apiRequest<T>(
  method: Method,
  path: string,
  body?: unknown,
  options: ApiRequestOptions = {},
): Promise<T> {
  const auth = useAuthStore();
  const call = { method, path };
  const caller = auth.userId;
  // Only a signed-in call rearms the warning. Calls made after a sign-out leave it as it is, so
  // they do not warn the user again.
  if (auth.isAuthenticated) rearmSignOutWarning();

  /** Another account may have signed in during a wait; the call is not sent in its name. */
  async function tokenOfCaller(force: boolean): Promise<TokenRefreshResult> {
    const result = await auth.getValidAccessToken(force);
    // Throws before anything is sent. A caller without a known id is not compared, as there is
    // nothing to compare with.
    if (result.success && caller !== null && jwtSubject(result.token) !== caller) throw sessionExpired();
    return result;
  }

  let token: string | null = null;
  // A refresh token alone is enough, since an access token can be had for it. With neither, the
  // call goes out without an `Authorization` header.
  if (auth.accessToken !== null || auth.refreshToken !== null) {
    const result = await tokenOfCaller(false);
    if (result.success) {
      token = result.token;
    } else if (result.error === 'permanent') {
      await forceLogout(auth, 'token-permanently-invalid', call, undefined, true);
      throw sessionExpired();
    } else {
      // The renewal failed, but not for good: status 0 reports it like a lost connection and the
      // sign-in is kept.
      throw new ApiError(0, null, 'Network request failed', null);
    }
  }

  let response = await send(method, path, body, token, options);

  if (isRedirect(response) && auth.refreshToken !== null) {
    const reply = { ...call, status: response.status, type: response.type };
    tokenDebugLog('redirect-to-login → attempting refresh', reply);
    const result = await tokenOfCaller(true);
    if (!result.success) {
      if (result.error === 'permanent' && !options.suppressAuthRedirectLogout) {
        await forceLogout(auth, 'redirect-refresh-permanently-invalid', reply, undefined, true);
      }
      throw sessionExpired();
    }
    response = await send(method, path, body, result.token, options);
    const { status: retryStatus, type: retryType } = response;
    tokenDebugLog('redirect retry after refresh', { ...call, retryStatus, retryType });
  }
  // Reached by a call without a refresh token, or by one redirected again after a renewal. The
  // second kind signs nobody out, because its sign-in has just proved good; both fail with 401.
  if (isRedirect(response)) {
    if (auth.refreshToken === null && !options.suppressAuthRedirectLogout) {
      const reply = { ...call, status: response.status, type: response.type };
      await forceLogout(auth, 'redirect-to-login', reply, translate('auth.sessionExpired'));
    }
    throw sessionExpired();
  }

  // When the renewal fails, `response` is still the first 401 and is thrown below as the error,
  // after a sign-out if the failure is permanent.
  if (response.status === 401 && auth.refreshToken !== null) {
    tokenDebugLog('401 → attempting refresh', call);
    const result = await tokenOfCaller(true);
    if (result.success) {
      response = await send(method, path, body, result.token, options);
      tokenDebugLog('401 retry after refresh', { ...call, retryStatus: response.status });
    } else if (result.error === 'permanent') {
      await forceLogout(auth, '401-refresh-permanently-invalid', call, undefined, true);
    }
  }

  if (!response.ok) throw await apiErrorOf(response, `API ${method} ${path} failed (${response.status})`);
  const text = await response.text().catch(failTransport);
  // An empty text is no JSON and would make `JSON.parse` throw; it stands for an answer without
  // content.
  return (text === '' ? undefined : JSON.parse(text)) as T;
}

async function send(
  method: Method,
  path: string,
  body: unknown,
  token: string | null,
  { params = {}, headers: ownHeaders, signal, cache, isRepeatable = method === 'GET' }: ApiRequestOptions,
): Promise<Response> {
  // A relative `apiBaseUrl` is resolved against the address of the page. Where there is no
  // `location`, it has to be absolute.
  const url = new URL(apiBaseUrl + path, globalThis.location?.href);
  for (const [name, value] of Object.entries(params)) url.searchParams.set(name, String(value));

  const isForm = body instanceof FormData;
  // For a form the content type is left to `fetch`, which has to add the boundary between the
  // parts. A caller's own headers can replace the content type, but not the language or a token,
  // which are set afterwards.
  const headers = new Headers({ ...(!isForm && { 'Content-Type': 'application/json' }), ...ownHeaders });
  headers.set('Accept-Language', useLocale().locale.value);
  if (token !== null) headers.set('Authorization', `Bearer ${token}`);

  // `??` turns null into no body at all, while `false`, 0 and '' are still sent as JSON.
  const content = isForm ? body : JSON.stringify(body ?? undefined);
  // With 'manual' a redirect to the login page is not followed, so it can be told from a real
  // answer by `isRedirect`.
  const request = { method, headers, body: content, redirect: 'manual', signal, cache } as const;
  const ask = (): Promise<Response> => (isRepeatable ? fetchInTime(url, request, readLimit) : fetch(url, request));
  // A GET is not asked again here. A plain abort rejects with a `DOMException`, not a `TypeError`,
  // so a cancelled change is not sent a second time either.
  const mayHaveChanged = method === 'PUT' || method === 'DELETE' || (method === 'POST' && isRepeatable);
  return ask()
    .catch(async (error: unknown) => {
      // Only the answer may have been lost, and whoever is told of a failure takes the change for undone.
      if (!mayHaveChanged || !(error instanceof TypeError)) throw error;
      // If this attempt fails too, its error goes to `failTransport`; there is no third.
      const answer = await ask();
      // The first time has deleted it.
      return method === 'DELETE' && answer.status === 404 ? new Response() : answer;
    })
    .catch(failTransport);
}

/**
 * Status 0 means that no complete answer arrived. The cause is kept in the last argument.
 */
function failTransport(error: unknown): never {
  throw new ApiError(0, null, (error instanceof Error && error.message) || 'Network request failed', error);
}

/**
 * A browser hides the status of a redirect that is not followed and reports 0, so the type has to
 * be checked; other environments show 301 or 302.
 */
const isRedirect = ({ type, status }: Response): boolean =>
  type === 'opaqueredirect' || status === 301 || status === 302;

const sessionExpired = (): ApiError => new ApiError(401, null, translate('auth.sessionExpired'), null);
