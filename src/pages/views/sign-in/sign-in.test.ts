// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createMemoryHistory, createRouter } from 'vue-router';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, reply, startTestPage } from '#pages/auth/testing.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import OAuthCallbackView from './OAuthCallbackView.vue';
import SetupView from './SetupView.vue';

// The views are attached to the shared document.body, so one left mounted would still be there in
// the next test.
enableAutoUnmount(afterEach);
beforeEach(() => sessionStorage.clear());

const token = 'POST /api/auth/token';
const exchange = 'POST /api/wechat/auth/exchange';
const workspace = 'GET /api/app/workspace/default';
const devices = 'GET /api/app/user-device';
const enrolment = 'POST /api/app/user-device/enroll';

/**
 * Prepares the service, the desktop bridge and a router in memory, but mounts nothing. That is
 * left to start, so a test can first fill the storage and set the answers of the service.
 */
async function open(address: string) {
  const page = startTestPage();
  localStorage.setItem('varlune_locale', 'en');
  const writeMachineToken = vi.fn(async () => {});
  vi.stubGlobal('desktopApi', { getMachineId: async () => 'machine-1', writeMachineToken });
  // Renders nothing; for the routes that use it, reaching the address is all that counts.
  const component = { render: () => null };
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/auth/callback/google', component: OAuthCallbackView, props: { provider: 'google' } },
      { path: '/auth/callback/wechat', component: OAuthCallbackView, props: { provider: 'wechat' } },
      { path: '/setup', name: 'setup', component: SetupView },
      { path: '/login', name: 'login', component },
      { path: '/workspace', component },
      { path: '/devices', name: 'device-manage', component },
    ],
  });
  // The address is pushed before mounting, so the view finds its query at once. Signing in changes
  // the user id and with it the key, which mounts the callback view a second time while the first
  // is still at work.
  const start = async () => {
    await router.push(address);
    // As in the program: another account finds pages of its own.
    const page = { setup: () => ({ auth: useAuthStore() }), template: '<RouterView :key="auth.userId" />' };
    const view = mount(page, { global: { plugins: [router] }, attachTo: document.body });
    await flushPromises();
    return view;
  };
  const visited: string[] = [];
  router.afterEach(({ path }) => void visited.push(path));
  return { ...page, router, start, visited, writeMachineToken };
}

const google = '/auth/callback/google';
const sent = { oauth_state: 's', oauth_code_verifier: 'v' };
const wechat = '/auth/callback/wechat';
const sentToWechat = { wechat_oauth_state: 's' };

// The last column is the path reached or, on the login page, the failure code. Google's
// 'server_error' ends as a mismatch although the state fits, because no code came with it.
// WeChat's 'user_denied' needs nothing in the storage, since the error is read before the state.
it.each([
  [`${google}?code=c&state=s`, sent, '/setup'],
  [`${google}?error=access_denied`, sent, 'oauth_cancelled'],
  [`${google}?code=c&state=s`, { oauth_state: 's' }, 'oauth_session_lost'],
  [`${google}?code=c&state=other`, sent, 'state_mismatch'],
  [`${google}?error=server_error&state=s`, sent, 'state_mismatch'],
  [`${google}?code=refused&state=s`, sent, 'oauth_failed'],
  [`${wechat}?auth_code=c&state=s`, sentToWechat, '/setup'],
  [`${wechat}?error=user_denied`, {}, 'oauth_cancelled'],
  [`${wechat}?error=other&state=s`, sentToWechat, 'oauth_failed'],
  [`${wechat}?auth_code=c&state=s`, {}, 'state_mismatch'],
  [`${wechat}?state=s`, sentToWechat, 'oauth_failed'],
  [`${wechat}?auth_code=refused&state=s`, sentToWechat, 'oauth_failed'],
])('%s with %o in the storage ends at %s', async (address, stored, end) => {
  const { router, start, service, requests, visited } = await open(address);
  // This has to happen before start, because the callback takes the values as soon as it is
  // mounted.
  for (const [key, value] of Object.entries(stored)) sessionStorage.setItem(key, value);
  // A code of 'refused' is turned down and any other signs in. Both providers use the same answer.
  service[token] = ({ body }) => (body.includes('refused') ? reply(400, { error: 'invalid_grant' }) : grantFor('mara'));
  service[exchange] = service[token];
  // Does not settle, which holds the setup page in its first check; otherwise it could move on and
  // /setup would not be the end.
  service[workspace] = () => new Promise(() => {});
  await start();
  const { path, query } = router.currentRoute.value;
  expect(path === '/login' ? query.error : path).toBe(end);
  expect(useAuthStore().isAuthenticated).toBe(end === '/setup');
  // Turns each toast into whether it speaks of a cancellation: a success gives [], a cancelled
  // attempt [true] and any other failure [false]. The length shows that a failure is told once.
  const told = useUiFeedbackStore().toasts.map(({ message }) => message.includes('cancelled'));
  expect(told).toEqual(end === '/setup' ? [] : [end === 'oauth_cancelled']);
  // The callback address and the end. A second callback view that also navigated would add a third
  // entry.
  expect(visited).toHaveLength(2);
  expect([...Object.keys(sent), 'wechat_oauth_state'].map((key) => sessionStorage.getItem(key))).toEqual([
    null,
    null,
    null,
  ]);
  // A wrong state has to be noticed before anything is sent to the service.
  if (end === 'state_mismatch') expect(requests).toEqual([]);
});

it('inside a frame the page around it gets the answer of WeChat', async () => {
  const { router, start } = await open(`${wechat}?auth_code=c&state=s`);
  sessionStorage.setItem('wechat_oauth_state', 's');
  const postMessage = vi.fn();
  // A parent that is not the window itself is how the callback recognises a frame.
  vi.spyOn(window, 'parent', 'get').mockReturnValue({ postMessage } as unknown as Window);
  await start();
  expect(postMessage).toHaveBeenCalledExactlyOnceWith(
    { type: 'wechat-auth', authCode: 'c', state: 's', error: null },
    location.origin,
  );
  // The framed page only passes the answer on: it neither navigates nor takes the stored state.
  expect([router.currentRoute.value.path, sessionStorage.getItem('wechat_oauth_state')]).toEqual([wechat, 's']);
});

it('a new account waits for its workspace, registers this computer and meets its agent', async () => {
  const { router, start, service, requests, writeMachineToken } = await open('/setup');
  const enrolled: object[] = [];
  // An empty answer means that the workspace is not there yet.
  service[workspace] = () => reply(204);
  service[devices] = () => enrolled;
  // The registered computer joins the list that the devices request returns, so the check after
  // the registration finds a device and goes on to the agent.
  service[enrolment] = ({ body }) => {
    enrolled.push({ id: 'd', ...(JSON.parse(body) as object) });
    return { machineToken: 'secret' };
  };
  // Only setTimeout is replaced, so the test can step through the wait for the workspace while
  // other scheduling goes on.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const view = await start();
  expect(view.text()).toContain('Preparing your workspace');
  // There is no mainAgentId, so the agent's step has to follow the registration.
  service[workspace] = () => ({ id: 'w' });
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  await flushPromises();
  expect(view.text()).toContain('0 / 3');

  await view.find('form').trigger('submit');
  await flushPromises();
  // The form was sent without a typed name, so the name must be the suggested one, which begins
  // with 'My '.
  expect(JSON.parse(requests.find(({ path }) => path.endsWith('/enroll'))!.body)).toMatchObject({
    machineId: 'machine-1',
    deviceName: expect.stringMatching(/^My /) as string,
  });
  expect(writeMachineToken).toHaveBeenCalledExactlyOnceWith('secret');
  await view.findAll('button').at(-1)!.trigger('click');
  await flushPromises();
  expect(router.currentRoute.value.path).toBe('/workspace');
});

it('a computer too many is told so, and where to log another one out', async () => {
  const { router, start, service } = await open('/setup');
  // With an agent already there, a device is the one thing missing.
  service[workspace] = () => ({ id: 'w', mainAgentId: 'a' });
  service[devices] = () => [];
  service[enrolment] = () => {
    // The list is empty when the page opens and full once the enrolment is refused. The count of 3
    // therefore shows that the devices were loaded again after the failure.
    service[devices] = () => ['1', '2', '3'].map((id) => ({ id, machineId: id }));
    return reply(403, { error: { message: 'No place' } });
  };
  const view = await start();
  await view.find('form').trigger('submit');
  await flushPromises();
  expect(view.text()).toContain('(3 / 3)');
  expect(view.text()).toContain('No place');
  await view.find('button').trigger('click');
  await flushPromises();
  expect(router.currentRoute.value.name).toBe('device-manage');
});
