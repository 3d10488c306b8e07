// @vitest-environment happy-dom
import { describe, expect, it, vi } from 'vitest';
import { useAuthStore } from '#pages/auth/index.ts';
import { setLoginNavigation } from '#pages/auth/force-logout.ts';
import { grantFor, reply, startTestPage, tokenFor, type ServiceRequest } from '#pages/auth/testing.ts';
import { serverContentUrl } from '#pages/kit/service-origin.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { apiClient } from './index.ts';

const token = 'POST /api/auth/token';

/**
 * Signs in as mara, then changes the token route so that a renewal yields a token with mark '2',
 * distinguishable from the first. `requests` is emptied in place because the stubbed `fetch` goes
 * on pushing into that same array. `calls` leaves out the token requests.
 */
async function signedIn() {
  const page = startTestPage();
  const auth = useAuthStore();
  page.service[token] = () => grantFor('mara');
  await auth.loginWithOtp('mara@example.com', '123456');
  page.service[token] = () => grantFor('mara', '2');
  page.requests.length = 0;
  const calls = () => page.requests.filter(({ path }) => path !== '/api/auth/token');
  return { ...page, auth, calls };
}
const bearer = ({ headers }: ServiceRequest) => headers.get('authorization');

describe('a call', () => {
  it('that is refused with 401 is repeated once with a new token', async () => {
    const { service, calls, requests } = await signedIn();
    // Accepts the renewed token alone, so the answer proves that the repeat did not carry the old
    // one.
    service['GET /api/app/notes'] = (request) =>
      bearer(request) === `Bearer ${tokenFor('mara', '2')}` ? { notes: 1 } : reply(401);
    expect(await apiClient.get('/notes')).toEqual({ notes: 1 });
    expect(calls()).toHaveLength(2);

    service['GET /api/app/notes'] = () => reply(401);
    requests.length = 0;
    await expect(apiClient.get('/notes')).rejects.toMatchObject({ name: 'ApiError', status: 401 });
    // The call, the token request and one repeat. A second 401 is handed to the caller and does
    // not start another renewal.
    expect(requests).toHaveLength(3);
  });

  it('is never repeated in the name of somebody else', async () => {
    const { auth, service, calls } = await signedIn();
    // Held back so that the account can change while the call of mara is still waiting for its
    // answer.
    const refusal = Promise.withResolvers<Response>();
    service['POST /api/app/notes'] = () => refusal.promise;
    const call = apiClient.post('/notes', { text: 'from mara' });
    // The request must be out before noor signs in; otherwise the call would be stopped at its
    // first token and the 401 would never be met.
    await vi.waitUntil(() => calls().length === 1);
    service[token] = () => grantFor('noor');
    await auth.loginWithOtp('noor@example.com', '123456');
    // The 401 makes `apiRequest` ask for a token and it gets one of noor. Its subject differs from
    // the caller noted at the start, so the call fails with 401 and the text from mara is not sent
    // again.
    refusal.resolve(reply(401));
    await expect(call).rejects.toMatchObject({ status: 401 });
    expect(calls()).toHaveLength(1);
    expect(auth.userId).toBe('noor');
  });

  it('that ends at the login page signs out, with one warning for all', async () => {
    const { auth, service, calls } = await signedIn();
    const showLogin = vi.fn(async () => {});
    setLoginNavigation(showLogin);
    service['GET /api/app/notes'] = () => reply(302);
    // With the renewal refused for good, none of the three calls is repeated: three requests, and
    // one trip to the login page for all of them.
    service[token] = () => reply(400, { error: 'invalid_grant' });
    const outcomes = await Promise.allSettled([1, 2, 3].map(() => apiClient.get('/notes')));
    expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
    expect([auth.isAuthenticated, calls().length, showLogin.mock.calls.length]).toEqual([false, 3, 1]);

    // Signed out, the same answer is no reason to sign out again; the user is told once.
    await Promise.allSettled([1, 2, 3].map(() => apiClient.get('/notes')));
    expect(useUiFeedbackStore().toasts.map(({ type }) => type)).toEqual(['warn']);
  });

  it('goes out as it is meant, and comes back as it was sent', async () => {
    const { service, requests } = startTestPage();
    service['PUT /api/app/switch'] = () => reply(200);
    // `false` is a body and must go out as such, not be taken for a missing one. The empty answer
    // comes back as `undefined`.
    expect(await apiClient.put('/switch', false, { params: { force: true } })).toBeUndefined();
    expect(requests[0]).toMatchObject({ body: 'false' });
    expect([bearer(requests[0]!), requests[0]?.headers.get('accept-language')]).toEqual([null, 'en']);

    // With no body to read a code or words from, the error falls back to the message that names
    // method and path.
    service['DELETE /api/app/im-binding/7'] = () => reply(500);
    await expect(apiClient.delete('/im-binding/7')).rejects.toMatchObject({
      status: 500,
      code: null,
      message: 'API DELETE /im-binding/7 failed (500)',
      words: '',
      body: '',
    });
    const error = { code: 'Tessimor:Auth:Gone', message: 'Gone.' };
    service['GET /api/app/x'] = () => reply(410, { error });
    await expect(apiClient.get('/x')).rejects.toMatchObject({
      code: 'App:Auth:Gone',
      message: 'Gone.',
      words: 'Gone.',
      body: { error },
    });
    // No route is set for this path, so the stub throws as for a broken connection, and the client
    // turns that into status 0.
    await expect(apiClient.get('/unreachable')).rejects.toMatchObject({ status: 0, message: 'Failed to fetch' });
  });

  it('whose answer was lost is made once more, if that does no harm', async () => {
    const { service, requests } = startTestPage();
    // Loses the first request counted in `requests`, which is why the list is emptied before each
    // new case.
    const loseFirst = () => {
      if (requests.length === 1) throw new TypeError('Failed to fetch');
      return { isSaved: true };
    };
    for (const method of ['PUT', 'POST']) service[`${method} /api/app/notes`] = loseFirst;
    expect(await apiClient.put('/notes', {})).toEqual({ isSaved: true });
    requests.length = 0;
    expect(await apiClient.post('/notes', {}, { isRepeatable: true })).toEqual({ isSaved: true });
    requests.length = 0;
    // The first DELETE gets no answer and its repeat gets 404, which counts as done. The next call
    // meets 404 on its first attempt, where it is a real failure.
    service['DELETE /api/app/notes'] = () => (requests.length === 1 ? loseFirst() : reply(404));
    expect(await apiClient.delete('/notes')).toBeUndefined();
    await expect(apiClient.delete('/notes')).rejects.toMatchObject({ status: 404 });
    requests.length = 0;
    // A POST not marked as repeatable might be carried out twice, so it fails after its single
    // request.
    await expect(apiClient.post('/notes', {})).rejects.toMatchObject({ status: 0 });
    expect(requests).toHaveLength(1);
  });
});

// Blank text gives no address, a path is put on the service's origin, and schemes other than http
// and https are turned down.
it('addresses of content lead to the web only', () => {
  const settings = { serverOrigin: 'https://service.example', apiBaseUrl: '' };
  const cases: Record<string, string | undefined> = {
    '  ': undefined,
    '/files/a.png': 'https://service.example/files/a.png',
    'https://cdn.example': 'https://cdn.example/',
    'ftp://files.example/a': undefined,
    'javascript:alert(1)': undefined,
  };
  for (const [value, url] of Object.entries(cases)) expect(serverContentUrl(value, settings)).toBe(url);
  // Without an origin the path stays relative, with the spaces around it removed.
  expect(serverContentUrl(' /a ', { serverOrigin: '', apiBaseUrl: '' })).toBe('/a');
});
