// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { endAccount } from '#pages/kit/account-scope.ts';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { enrolThisComputer } from './device-enrolment.ts';
import { detectClientOs, useDeviceStore } from './device.ts';

const workspace = 'GET /api/app/workspace/default';

function open() {
  const page = startTestPage();
  const writeMachineToken = vi.fn(async () => {});
  const daemonRestart = vi.fn(async () => {});
  vi.stubGlobal('desktopApi', { getMachineId: async () => 'machine-1', writeMachineToken, daemonRestart });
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
  await vi.waitUntil(() => device.enrolling);
  void endAccount();
  answer.resolve({ machineToken: 'secret' });
  await claim;
  expect([writeMachineToken.mock.calls, device.enrolling, device.devices]).toEqual([[], false, []]);
});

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
