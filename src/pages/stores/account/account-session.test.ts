// @vitest-environment happy-dom
import { effectScope } from 'vue';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, reply, startTestPage, tokenFor } from '#pages/auth/testing.ts';
import { useAccountSelfServiceStore } from './account-self-service.ts';
import { useAccountSession } from './account-session.ts';
import { useLocalDaemon } from '#pages/stores/device/local-daemon.ts';
import { useStartupStore } from '#pages/stores/startup.ts';
import { useUserStore } from './user.ts';

/**
 * Method and path together name the handler in `page.service` that answers a request.
 */
const token = 'POST /api/auth/token';
const profile = 'GET /api/app/account-self-service/profile';

/** The page as the root component runs it, with what the host was asked to do. */
async function open(tokens?: object) {
  const page = startTestPage();
  // Stored before `start` is called, since the session restores the sign-in from there. Without
  // tokens the page begins signed out.
  if (tokens) localStorage.setItem('varlune_auth', btoa(JSON.stringify(tokens)));
  const asked: string[] = [];
  // Notes each call by name in the order it came, so that comparing `asked` checks which calls
  // were made and also their order.
  const ask = (name: string, answer?: unknown) => async () => {
    asked.push(name);
    return answer;
  };
  vi.stubGlobal('desktopApi', {
    appendDebugLog: () => {},
    onStartupPreflightProgress: () => () => {},
    runStartupPreflight: async () => ({ success: true, steps: [] }),
    getMachineId: async () => 'machine-1',
    writeMachineToken: ask('writeMachineToken'),
    startupBootstrap: ask('startupBootstrap'),
    daemonStop: ask('daemonStop'),
    logoutTeardownDaemon: ask('logoutTeardownDaemon'),
  });
  const enrolment = { machineToken: 'secret' };
  // The answers that most tests share. A test can exchange a handler even after `start`, and later
  // requests then get the new one.
  Object.assign(page.service, {
    [profile]: () => ({ displayName: 'Mara', email: '', avatarUrl: '' }),
    'POST /api/app/user-device/enroll': () => enrolment,
    'GET /api/app/user-device': () => reply(500),
    'GET /api/app/machines/machine-1/status': () => ({ authError: null }),
  });
  const load = vi.fn();
  // Stands in for the root component. Stopping it ends the clock check of the session, which would
  // otherwise run on into the next test.
  const root = effectScope();
  onTestFinished(() => root.stop());
  const start = () =>
    root.run(() => {
      const daemon = useLocalDaemon();
      // Two stages: `load` is called only after `daemon.start` has settled. Tests therefore wait
      // for `load` to know that the daemon had its turn.
      useAccountSession([[daemon.start], [load]]);
    });
  return { ...page, asked, load, start, auth: useAuthStore() };
}
/**
 * A time of `Date.now() - 1` makes a token that has already expired, and one of `+ 3_600_000` a
 * token with an hour to go.
 */
const tokensOf = (expiresAt: number) => ({ accessToken: tokenFor('mara'), refreshToken: 'r', expiresAt });

describe('a start', () => {
  it('with a token that expired over night renews it when the network is there, and stops nothing before', async () => {
    const { start, service, asked, load, auth } = await open(tokensOf(Date.now() - 1));
    await useStartupStore().runPreflight();
    start();
    await vi.waitUntil(() => auth.refreshToken !== null);
    // Time in which a wrong stop of the daemon would show. No handler for the token exists yet, so
    // the renewal cannot succeed.
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect([auth.isAuthenticated, auth.isSignedOut, asked]).toEqual([true, false, []]);

    service[token] = () => grantFor('mara', '2');
    // The cue to try again, so that the test does not have to sit out a pause between two tries.
    window.dispatchEvent(new Event('online'));
    await vi.waitUntil(() => load.mock.calls.length > 0);
    // The list of devices fails here; the token of this computer arrives all the same.
    expect(asked).toEqual(['writeMachineToken', 'startupBootstrap']);
  });

  it('without a sign-in stops the daemon once', async () => {
    const { start, asked, load } = await open();
    await useStartupStore().runPreflight();
    start();
    await vi.waitUntil(() => asked.length > 0);
    expect(asked).toEqual(['daemonStop']);
    expect(load).not.toHaveBeenCalled();
  });
});

it('an account is loaded after the checks, although its profile fails at first', async () => {
  const { start, service, load, requests } = await open(tokensOf(Date.now() + 3_600_000));
  const profiles = [reply(503)];
  const answer = service[profile]!;
  // `pop` gives the 503 to the first request. The list is empty afterwards, and the usual handler
  // answers.
  service[profile] = (request) => profiles.pop() ?? answer(request);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  start();
  await new Promise((resolve) => setTimeout(resolve, 20));
  // A valid token alone is not enough: before the preflight has completed, nothing may be
  // requested.
  expect(requests).toEqual([]);
  await useStartupStore().runPreflight();
  await vi.waitUntil(() => requests.length > 0);
  await new Promise((resolve) => setTimeout(resolve, 20));
  // The profile comes before the stages, so while it fails no stage may begin.
  expect(load).not.toHaveBeenCalled();
  window.dispatchEvent(new Event('focus'));
  await vi.waitUntil(() => load.mock.calls.length > 0);
  expect(useUserStore().username).toBe('Mara');
});

it('a sign-out while everything is loading leaves nothing behind', async () => {
  const { start, service, load, asked, auth } = await open(tokensOf(Date.now() + 3_600_000));
  await useStartupStore().runPreflight();
  const answer = Promise.withResolvers<object>();
  service[profile] = () => answer.promise;
  start();
  const user = useUserStore();
  await vi.waitUntil(() => user.loading);
  // Not awaited, so that the profile is answered only after the sign-out has begun. The late
  // answer must neither fill the profile nor let the loads start.
  void auth.logout();
  answer.resolve({ displayName: 'Mara', email: '', avatarUrl: '' });
  await vi.waitUntil(() => asked.length > 0);
  expect([user.profile, user.loading, asked, load.mock.calls]).toEqual([null, false, ['daemonStop'], []]);
});

describe('the enrolment of this computer', () => {
  const enrol = 'POST /api/app/user-device/enroll';

  it('that is answered while the user signs out leaves no token and no daemon', async () => {
    const { start, service, asked, load, requests } = await open(tokensOf(Date.now() + 3_600_000));
    await useStartupStore().runPreflight();
    // Both answers are held back, so that the test decides their order: the enrolment is answered
    // while the logout still waits.
    const [enrolment, logout] = [Promise.withResolvers<object>(), Promise.withResolvers<object>()];
    service[enrol] = () => enrolment.promise;
    service['POST /api/app/account-self-service/logout'] = () => logout.promise;
    start();
    await vi.waitUntil(() => requests.some(({ path }) => path.endsWith('/enroll')));
    const left = useAccountSelfServiceStore().backendLogout();
    enrolment.resolve({ machineToken: 'secret' });
    // Once `load` runs, `daemon.start` has settled. Had it written the token or started the
    // daemon, `asked` would hold that before the teardown.
    await vi.waitUntil(() => load.mock.calls.length > 0);
    logout.resolve({});
    await left;
    expect(asked).toEqual(['logoutTeardownDaemon']);
  });

  it('is made up for after an outage, and the daemon does not wait for it', async () => {
    const { start, service, asked, load } = await open(tokensOf(Date.now() + 3_600_000));
    await useStartupStore().runPreflight();
    // Taken from the end: the 503 comes first, the enrolment second.
    const answers = [{ machineToken: 'secret' }, reply(503)];
    service[enrol] = () => answers.pop();
    start();
    await vi.waitUntil(() => load.mock.calls.length > 0);
    window.dispatchEvent(new Event('online'));
    // The reverse of the usual order: the daemon starts without the token, which is written once
    // the second try succeeds.
    await vi.waitFor(() => expect(asked).toEqual(['startupBootstrap', 'writeMachineToken']));
  });
});

it('a service that takes calls and never answers them holds nothing up for good', async () => {
  const { start, service, load } = await open(tokensOf(Date.now() - 1));
  await useStartupStore().runPreflight();
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const silentOnce = (answer: object) => {
    // The last entry goes first, so the first call gets a promise that never settles and the
    // second call the answer.
    const answers = [answer, new Promise<object>(() => {})];
    return () => answers.pop();
  };
  service[token] = silentOnce(grantFor('mara', '2'));
  service[profile] = silentOnce({ displayName: 'Mara', email: '', avatarUrl: '' });
  start();
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitUntil(() => load.mock.calls.length > 0);
  expect(useUserStore().username).toBe('Mara');
});

it('a token that ran out while the computer slept is renewed and handed to the host without anybody asking', async () => {
  const { start, service, load, hostStates } = await open(tokensOf(Date.now() + 3_600_000));
  await useStartupStore().runPreflight();
  // Before `start`, so that the interval of the clock check is a fake one and follows the time set
  // below.
  vi.useFakeTimers();
  service[token] = () => grantFor('mara', '2');
  start();
  await vi.waitUntil(() => load.mock.calls.length > 0);
  // Moves the clock past the end of the one-hour token without running any timers, much as sleep
  // does. The 5 seconds after it then hold two clock checks, at 2 seconds each.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitFor(() => expect(hostStates.at(-1)).toMatchObject({ accessToken: tokenFor('mara', '2') }));
  // A renewed token belongs to the same account, which must not be loaded a second time.
  expect(load).toHaveBeenCalledOnce();
});

it('a picture that never loads, under whatever address, does not keep the page asking', async () => {
  const { service, requests } = startTestPage();
  let answers = 0;
  // The address differs in every answer, so remembering the last one tried stops nothing here;
  // only the limit on tries does.
  service[profile] = () => ({ displayName: 'Mara', email: '', avatarUrl: `https://pictures.test/mara?${answers++}` });
  const user = useUserStore();
  await user.fetchProfile();
  for (let failures = 0; failures < 10; failures++) await user.refreshProfileOnAvatarError();
  // One for the first fetch and three for the failures. The other seven failures fall within the
  // same minute and ask nothing.
  expect(requests).toHaveLength(4);
});
