// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, reply, startTestPage } from '#pages/auth/testing.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { useDeviceStore } from '#pages/stores/device/device.ts';
import LoginPanel from './LoginPanel.vue';
import OneTimeCodeInput from './OneTimeCodeInput.vue';

// A mounted panel would otherwise outlive its test and react to the next one's sign-in state.
enableAutoUnmount(afterEach);

/**
 * Keys of the test service, made of method and path. A test replaces the handler under such a key
 * to change one answer.
 */
const google = 'HEAD /o/oauth2/v2/auth';
const token = 'POST /api/auth/token';
const enrolment = 'POST /api/app/user-device/enroll';

/**
 * Opens the panel on a service where each step succeeds, so a test needs to spell out just the
 * answer that differs. Handlers can be exchanged after this, since they are looked up again for
 * later requests.
 */
async function open() {
  const page = startTestPage();
  // Set before mounting, because `press` and several checks look for English text.
  localStorage.setItem('varlune_locale', 'en');
  Object.assign(page.service, {
    [google]: () => ({}),
    [token]: () => grantFor('mara'),
    [enrolment]: () => ({ machineToken: 'secret' }),
    'POST /api/auth/email-otp/send': () => ({}),
    'GET /api/app/workspace/default': () => ({ id: 'w' }),
    'GET /api/app/user-device': () => [],
  });
  const panel = mount(LoginPanel, { props: { closable: true }, attachTo: document.body });
  await flushPromises();
  const press = async (text: string) => {
    // Takes the first button whose text contains the given words; if there is none, the click
    // throws and the test fails.
    const button = panel.findAll('button').find((candidate) => candidate.text().includes(text));
    await button!.trigger('click');
    await flushPromises();
  };
  const enterCode = async () => {
    await panel.find('input[type="email"]').setValue(' mara@example.com ');
    await press('Send code');
    // Hands over the six digits as the input's own event. Typing into the boxes is tested
    // separately at the end.
    panel.findComponent(OneTimeCodeInput).vm.$emit('update:modelValue', '123456'.split(''));
    await flushPromises();
  };
  const requestsTo = (path: string) => page.requests.filter((request) => request.path.endsWith(path)).length;
  return { ...page, panel, press, enterCode, requestsTo, auth: useAuthStore() };
}

it('signs in with a code and makes this computer a device', async () => {
  const { panel, press, enterCode, auth } = await open();
  await enterCode();
  await press('Verify');
  expect(panel.emitted('success')).toHaveLength(1);
  expect(auth.canBootstrapAuthenticatedData).toBe(true);
});

it('a code on its way to an address that is corrected meanwhile is not asked for', async () => {
  const { panel, press, service, requestsTo, auth } = await open();
  // Holds back the answer to the first sending, so that the address can be corrected while it is
  // under way.
  const sent = Promise.withResolvers<object>();
  service['POST /api/auth/email-otp/send'] = () => sent.promise;
  const address = panel.find('input[type="email"]');
  await address.setValue('mara@exmaple.com');
  await press('Send code');
  await address.setValue('mara@example.com');
  sent.resolve({});
  await flushPromises();
  // The late answer belongs to the old address: it must neither open the code input nor start the
  // countdown.
  expect([panel.findComponent(OneTimeCodeInput).exists(), auth.otpCountdown]).toEqual([false, 0]);
  await press('Send code');
  expect([panel.text().includes('mara@example.com'), requestsTo('/send')]).toEqual([true, 2]);
});

it('a failed enrolment alone is tried again; closing the panel gives up the sign-in', async () => {
  const { panel, press, enterCode, requestsTo, service, auth } = await open();
  // Refused although the list of devices is empty, so the panel has no ground to let the user in
  // without a place.
  service[enrolment] = () => reply(403, { error: { message: 'There are three devices already.' } });
  await enterCode();
  await press('Verify');
  await press('Verify');
  // The second press repeats the enrolment alone. The code has been exchanged by then, and a
  // second token request would show up in the first number.
  expect([requestsTo('/token'), requestsTo('/enroll')]).toEqual([1, 2]);
  expect(useUiFeedbackStore().toasts[0]?.message).toBe('There are three devices already.');
  // The state in between: signed in, but not yet allowed to load data, as this computer is not a
  // device.
  expect([auth.isAuthenticated, auth.canBootstrapAuthenticatedData]).toEqual([true, false]);
  expect(panel.emitted('success')).toBeUndefined();
  await panel.get('[data-skin-id="loginView-login-panel-close"]').trigger('click');
  await flushPromises();
  expect([auth.isAuthenticated, panel.emitted('close')?.length]).toEqual([false, 1]);
});

it('left with Escape before this computer is a device, nobody stays half signed in', async () => {
  const { panel, press, enterCode, service, auth } = await open();
  service[enrolment] = () => reply(503);
  await enterCode();
  await press('Verify');
  expect(auth.isAuthenticated).toBe(true);
  panel.unmount();
  // Checked right after unmounting with no flush between, so the sign-in has to be given up
  // synchronously.
  expect([auth.isAuthenticated, auth.deviceRegistrationPending]).toEqual([false, false]);
});

// Runs once for each of the two requests behind "Verify", since closing must work during either.
it.each([token, enrolment])('closed while %s is under way, the late answer signs nobody in', async (route) => {
  const { panel, press, enterCode, service, auth } = await open();
  const writeMachineToken = vi.fn();
  // Stands in for the desktop bridge, so the test can see whether a machine token would be written
  // to this computer.
  vi.stubGlobal('desktopApi', { appendDebugLog: () => {}, getMachineId: async () => 'machine-1', writeMachineToken });
  const late = Promise.withResolvers<void>();
  const answer = service[route]!;
  // The held answer is a success once it is released, so nothing but the closing can keep the user
  // signed out.
  service[route] = (request) => late.promise.then(() => answer(request));
  await enterCode();
  await press('Verify');
  await panel.get('[data-skin-id="loginView-login-panel-close"]').trigger('click');
  await flushPromises();
  panel.unmount();
  late.resolve();
  await flushPromises();
  expect([auth.isAuthenticated, auth.deviceRegistrationPending, auth.otpError]).toEqual([false, false, null]);
  expect(writeMachineToken).not.toHaveBeenCalled();
});

it('a refused code can be corrected', async () => {
  const { panel, press, enterCode, service, auth } = await open();
  // The service's own description is to be shown, and a refused code must leave no device
  // registration pending.
  service[token] = () => reply(400, { error: 'invalid_grant', error_description: 'The code is not right.' });
  await enterCode();
  await press('Verify');
  expect(panel.text()).toContain('The code is not right.');
  expect(auth.deviceRegistrationPending).toBe(false);
  service[token] = () => grantFor('mara');
  await press('Verify');
  expect(panel.emitted('success')).toHaveLength(1);
});

it('a code that does not reach the service is told of, and can be sent again', async () => {
  const { panel, press, enterCode, service } = await open();
  // fetch rejects with a TypeError when the network fails. The exact comparison below makes sure
  // that a general message appears and not the error's own text.
  service[token] = () => Promise.reject(new TypeError('Failed to fetch'));
  await enterCode();
  await press('Verify');
  expect(panel.get('[data-skin-id="loginView-login-panel-error"]').text()).toBe(
    'Verification failed. Please try again.',
  );
  service[token] = () => grantFor('mara');
  await press('Verify');
  expect(panel.emitted('success')).toHaveLength(1);
});

it('Google ends with the panel, and a late answer signs nobody in', async () => {
  const { panel, press, requestsTo, auth } = await open();
  const granted = Promise.withResolvers<object>();
  const cancelGoogleOAuth = vi.fn(async () => {});
  // Replaces the methods on the adapter object itself, so the panel uses them when it asks for the
  // adapter.
  Object.assign(getPlatformAdapter(), { startGoogleOAuth: () => granted.promise, cancelGoogleOAuth });
  await press('Google');
  panel.unmount();
  expect(cancelGoogleOAuth).toHaveBeenCalledOnce();
  granted.resolve({ code: 'c', codeVerifier: 'v', redirectUri: 'http://127.0.0.1/callback' });
  await flushPromises();
  // The grant arrives after the panel has gone and must not be exchanged: no token request at all.
  expect([requestsTo('/token'), auth.isAuthenticated]).toEqual([0, false]);
});

it('terms come first', async () => {
  const { panel, press, requestsTo } = await open();
  await panel.find('input[type="email"]').setValue('mara@example.com');
  // The other tests send a code without touching this box, so it is ticked at first and has to be
  // cleared here.
  await panel.find('input[type="checkbox"]').setValue(false);
  await press('Send code');
  expect(panel.text()).toContain('Please agree to the Terms');
  expect(requestsTo('/send')).toBe(0);
  await panel.find('input[type="checkbox"]').setValue(true);
  expect(panel.text()).not.toContain('Please agree to the Terms');
});

it('digits may be typed, pasted and corrected', async () => {
  startTestPage();
  // Feeds each update back as the new prop, as a parent with v-model would; without it the digits
  // would not stay.
  const input = mount(OneTimeCodeInput, {
    props: {
      modelValue: Array.from({ length: 6 }, () => ''),
      'onUpdate:modelValue': (modelValue) => input.setProps({ modelValue }),
    },
    attachTo: document.body,
  });
  const boxes = input.findAll('input');
  const focused = () => boxes.findIndex(({ element }) => element === document.activeElement);
  const paste = (index: number, text: string) =>
    boxes[index]!.trigger('paste', { clipboardData: { getData: () => text } });
  // Joins six boxes with five dots, so empty ones stay visible: "7....." is a 7 in the first box
  // alone.
  const digits = () => input.props('modelValue').join('.');

  // A letter leaves the model as it was, yet the box itself must be emptied too.
  await boxes[0]!.setValue('x');
  expect([digits(), boxes[0]!.element.value]).toEqual(['.....', '']);
  // Of two digits in one box the last one counts, and the focus moves on.
  await boxes[0]!.setValue('17');
  expect([digits(), focused()]).toEqual(['7.....', 1]);
  // Pasting starts at the given box: 1 and 2 fill the fifth and sixth, 3 finds no room and is
  // dropped.
  await paste(4, '1-2-3');
  expect([digits(), focused()]).toEqual(['7....1.2', 5]);
  await paste(0, 'code: 123456');
  expect([digits(), focused()]).toEqual(['1.2.3.4.5.6', 5]);
  await boxes[5]!.setValue('');
  // Backspace in an empty box steps back without deleting. The 5 stays but is selected, from 0 to
  // 1, so the next digit typed replaces it.
  await boxes[5]!.trigger('keydown', { key: 'Backspace' });
  expect([digits(), focused()]).toEqual(['1.2.3.4.5.', 4]);
  expect(boxes[4]!.element.selectionEnd).toBe(1);
  expect(boxes[4]!.element.selectionStart).toBe(0);
});

it('somebody with all places taken by other computers gets in, as he could not make room otherwise', async () => {
  const { press, enterCode, service, auth, panel } = await open();
  service[enrolment] = () => reply(403, { error: { message: 'There are three devices already.' } });
  // Three devices with other machine ids: together with the refusal this counts as having no
  // place, and the sign-in succeeds all the same.
  service['GET /api/app/user-device'] = () => ['1', '2', '3'].map((id) => ({ id, machineId: id }));
  await enterCode();
  await press('Verify');
  expect(panel.emitted('success')).toHaveLength(1);
  expect([auth.canBootstrapAuthenticatedData, useDeviceStore().hasNoPlace]).toEqual([true, true]);
});
