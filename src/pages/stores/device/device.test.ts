// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { effectScope } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { enrolThisComputer } from './device-enrolment.ts';
import { detectClientOs, useDeviceStore } from './device.ts';
import { useLocalDaemon } from './local-daemon.ts';

const workspace = 'GET /api/app/workspace/default';

/**
 * A page whose desktop host is 'machine-1' and whose service grants the enrolment. The list has
 * three entries without a machine id: as many as maxDeviceCount, and none of them this computer.
 */
function open() {
  const page = startTestPage();
  const writeMachineToken = vi.fn(async () => {});
  const daemonRestart = vi.fn(async () => {});
  const appendDebugLog = (): void => {};
  vi.stubGlobal('desktopApi', {
    getMachineId: async () => 'machine-1',
    writeMachineToken,
    daemonRestart,
    appendDebugLog,
  });
  Object.assign(page.service, {
    [workspace]: () => ({ id: 'w' }),
    'POST /api/app/user-device/enroll': () => ({ machineToken: 'secret' }),
    'GET /api/app/user-device': () => [{}, {}, {}],
  });
  return { ...page, writeMachineToken, daemonRestart };
}

it('waits a minute for the workspace of a new account', async () => {
  const { service, requests } = open();
  service[workspace] = () => reply(204);
  vi.useFakeTimers();
  const enrolment = enrolThisComputer(() => true).catch((error: Error) => error.message);
  // One millisecond short of the minute the enrolment is still waiting; the next one ends it.
  await vi.advanceTimersByTimeAsync(59_999);
  expect(requests).toHaveLength(31);
  await vi.advanceTimersByTimeAsync(1);
  expect(await enrolment).toMatch(/timed out|超时/);
});

it('hands the token of this computer over, or starts the daemon anew without one', async () => {
  const { service, writeMachineToken, daemonRestart } = open();
  expect(await enrolThisComputer(() => true)).toBe(true);
  expect(writeMachineToken).toHaveBeenCalledExactlyOnceWith('secret');
  expect(useDeviceStore().isAtLimit).toBe(true);
  // This answer carries no token. The mocks count over both runs, so the write stays at the one
  // call of the first, and one restart is expected in all.
  service['POST /api/app/user-device/enroll'] = () => ({});
  await enrolThisComputer(() => true);
  expect([writeMachineToken.mock.calls.length, daemonRestart.mock.calls.length]).toEqual([1, 1]);
});

it('the token of an account that has left is not handed over', async () => {
  const { service, writeMachineToken } = open();
  const answer = Promise.withResolvers<object>();
  service['POST /api/app/user-device/enroll'] = () => answer.promise;
  const device = useDeviceStore();
  const claim = device.claimForCurrentUser();
  // The account must leave while the request is under way. Earlier, claimForCurrentUser would
  // return before it enrols, and the test would prove nothing about the late answer.
  await vi.waitUntil(() => device.enrolling);
  void endAccount();
  answer.resolve({ machineToken: 'secret' });
  await claim;
  expect([writeMachineToken.mock.calls, device.enrolling, device.devices]).toEqual([[], false, []]);
});

// A 403 is a refusal: the claim is answered, and the three listed devices leave no place for this
// one. 429 and 503 count as outages, so the claim stays open and no machine is marked as refused.
it.each([
  [403, true],
  [429, false],
  [503, false],
])('an enrolment that is answered with %d has been decided: %s', async (status, isDecided) => {
  const { service } = open();
  service['POST /api/app/user-device/enroll'] = () => reply(status);
  const device = useDeviceStore();
  expect([await device.claimForCurrentUser(), device.hasNoPlace]).toEqual([isDecided, isDecided]);
});

// The first match decides: an agent that names both Macintosh and Windows is darwin, and one
// without the word Linux is found by X11.
it.each([
  ['Mozilla (Macintosh; Windows)', 'darwin'],
  ['Mozilla (Windows NT 10.0)', 'win32'],
  ['Mozilla (X11; CrOS)', 'linux'],
  ['Mozilla', null],
])('"%s" runs on %s', (userAgent, os) => {
  vi.stubGlobal('navigator', { userAgent });
  expect(detectClientOs()).toBe(os);
  vi.unstubAllGlobals();
});

it.each([true, false])('a computer that comes back has been logged out meanwhile: %s', async (isRevoked) => {
  const { service, requests, writeMachineToken } = open();
  const status = { machineId: 'machine-1', authError: isRevoked ? 'device_revoked' : null };
  Object.assign(service, {
    'POST /api/auth/token': () => grantFor('ann'),
    'GET /api/app/machines/machine-1/status': () => status,
  });
  const auth = useAuthStore();
  await auth.loginWithOtp('ann@example.com', '123456');
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const daemon = scope.run(useLocalDaemon)!;
  // useLocalDaemon learns from the end of restore who is returning. Started earlier, it would take
  // ann for a new sign-in and enrol without asking whether the device was revoked.
  await auth.restore();
  await daemon.start();
  expect(requests.some(({ path }) => path.endsWith('/enroll'))).toBe(!isRevoked);
  expect([auth.isAuthenticated, writeMachineToken.mock.calls.length]).toEqual(isRevoked ? [false, 0] : [true, 1]);
});
