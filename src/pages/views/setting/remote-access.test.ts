// @vitest-environment happy-dom
import { flushPromises, mount } from '@vue/test-utils';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { errorResult, succeeded, type ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type { RemoteAccessState } from '#shared-types/local-cli-chat/remote-access.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useRemoteAccessStore } from '#pages/stores/remote-access.ts';
import { deviceLabel, lastActivity } from './remote-devices.ts';
import RemoteAccessSettingsView from './RemoteAccessSettingsView.vue';

vi.mock('qrcode', () => ({ toDataURL: async (text: string) => `data:,${text}` }));

const exchangeId = '5d0f1d2a-6f0e-4c7e-9d64-0f6f2a1c3b11';
const url = `https://relay.example/remote/#v=1&exchangeId=${exchangeId}`;
const phone = {
  authorizationId: 'a1',
  browserName: 'iPhone',
  authorizedAt: '2026-05-12T08:41:00.000Z',
  connected: true,
};

async function openSettings(initial: Partial<RemoteAccessState> = {}) {
  startTestPage();
  vi.useFakeTimers();
  const held = {
    state: {
      enabled: true,
      accepting: true,
      computerId: 'c',
      authorizations: [phone],
      ...initial,
    } as RemoteAccessState,
    expiresInMs: 180_000,
  };
  let tell = (): void => {};
  const answer = async (): Promise<ResultEnvelope<RemoteAccessState>> => succeeded({ ...held.state });
  const host = {
    getState: vi.fn(answer),
    setEnabled: vi.fn(answer),
    revokeAuthorization: vi.fn(answer),
    createExchange: async () => succeeded({ url, expiresAt: new Date(Date.now() + held.expiresInMs).toISOString() }),
    onStateChanged: (listener: () => void) => ((tell = listener), () => {}),
  };
  setPlatformAdapter({ getPlatform: () => 'desktop', remoteAccess: host } as unknown as PlatformAdapter);
  vi.spyOn(useAuthStore(), 'ensureLocalCliAuthentication').mockResolvedValue(true);
  const view = mount(RemoteAccessSettingsView, { attachTo: document.body });
  onTestFinished(() => view.unmount());
  await flushPromises();
  const part = (name: string) => view.find(`[data-skin-id="remoteAccessSettings-${name}"]`);
  const press = async (name: string): Promise<void> => {
    await part(name).trigger('click');
    await flushPromises();
  };
  const news = async (state: Partial<RemoteAccessState>): Promise<void> => {
    Object.assign(held.state, state);
    tell();
    await flushPromises();
  };
  const confirm = async (): Promise<void> => {
    await useUiFeedbackStore().confirm();
    await flushPromises();
  };
  return { view, part, press, news, confirm, host, held, tell: () => tell() };
}

it('the press that brings the window to the front is not lost to the refresh that follows', async () => {
  const { part, host } = await openSettings();
  window.dispatchEvent(new Event('focus'));
  await flushPromises();
  expect([host.getState.mock.calls.length, part('add').attributes('disabled')]).toEqual([1, undefined]);
  await vi.advanceTimersByTimeAsync(300);
  expect(host.getState).toHaveBeenCalledTimes(2);
});

it('the keyboard goes from the button to the code that comes in its place', async () => {
  const { part, press } = await openSettings();
  (part('add').element as HTMLElement).focus();
  await press('add');
  expect(document.activeElement).toBe(part('pairing').element);
});

it('a code lasts three minutes at most, whatever its date says, and tells when it ends', async () => {
  const { view, part, press, held } = await openSettings();
  held.expiresInMs = 600_000;
  await press('add');
  expect(part('qr').attributes('src')).toBe(`data:,${url}`);
  const spoken = () => view.get('[aria-live]').text();
  await vi.advanceTimersByTimeAsync(169_000);
  expect(spoken()).toBe('');
  await vi.advanceTimersByTimeAsync(1000);
  expect(spoken()).toBe('This QR code is about to expire.');
  await vi.advanceTimersByTimeAsync(10_000);
  expect([spoken(), part('qr').exists(), part('address').exists()]).toEqual([
    'QR code expired. Generate a new one.',
    false,
    false,
  ]);
  held.expiresInMs = -1;
  await press('regenerate');
  expect([part('qr').exists(), part('expiry').text()]).toEqual([false, 'QR code expired. Generate a new one.']);
});

it.each([
  [{ exchangeId, status: 'consumed' }, 'Used', 'Device authorized'],
  [{ exchangeId, status: 'expired' }, 'QR code expired. Generate a new one.', 'Connect remotely'],
  [{ exchangeId: 'another', status: 'pending' }, 'Code no longer valid', 'Connect remotely'],
] as const)('the host tells of the code: %j', async (currentExchange, placeholder, title) => {
  const { part, press, news } = await openSettings();
  await press('add');
  await news({ currentExchange });
  expect([part('qr-placeholder').text(), part('pairing-copy').get('h3').text()]).toEqual([placeholder, title]);
  expect([part('steps').exists(), part('address').exists()]).toEqual([false, false]);
});

it('switching off takes the code away before the host answers; news meanwhile are read once afterwards', async () => {
  const { part, press, confirm, host, held, tell } = await openSettings();
  await press('add');
  let answer = (_state: ResultEnvelope<RemoteAccessState>): void => {};
  host.setEnabled.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  await press('switch');
  expect(part('qr').exists()).toBe(true);
  await confirm();
  expect(part('qr').exists()).toBe(false);

  host.getState.mockClear();
  tell();
  tell();
  expect(await useRemoteAccessStore().refresh()).toBe(false);
  expect(await useRemoteAccessStore().revokeAuthorization('a1')).toBe(false);
  expect([host.getState.mock.calls.length, host.revokeAuthorization.mock.calls.length]).toEqual([0, 0]);
  held.state = { ...held.state, enabled: false, accepting: false };
  answer(succeeded(held.state));
  await vi.advanceTimersByTimeAsync(0);
  await flushPromises();
  expect(host.getState).toHaveBeenCalledOnce();
  expect(part('switch').attributes('aria-checked')).toBe('false');
});

it('a revocation that was not saved is tried again, with its question, as long as there is something to revoke', async () => {
  const { part, press, news, confirm, host } = await openSettings();
  host.revokeAuthorization.mockResolvedValue(errorResult('storage_unavailable'));
  await press('revoke');
  await confirm();
  expect(part('error').text()).toContain('The change could not be saved.');
  await press('retry');
  await confirm();
  expect(host.revokeAuthorization).toHaveBeenCalledTimes(2);
  await news({ authorizations: [] });
  await press('retry');
  expect(useUiFeedbackStore().activeConfirm).toBeNull();
  expect(host.revokeAuthorization).toHaveBeenCalledTimes(2);
  expect(useUiFeedbackStore().toasts.map(({ message }) => message)).toEqual(['Authorization list refreshed']);
  expect(part('error').exists()).toBe(false);
});

it('a list that cannot be read stays as the last known one; another account does not see it', async () => {
  const { view, part, news } = await openSettings();
  expect(part('presence').text()).toBe('Online');
  await news({ issue: 'storage_unavailable', computerId: undefined, authorizations: [] });
  expect([part('presence').text(), part('add').attributes('disabled')]).toEqual(['Unknown', '']);
  expect(part('error').text()).toContain('The list shows the last known records.');
  void endAccount();
  await flushPromises();
  expect(view.text()).not.toContain('iPhone');
});

it.each([
  ['', 'Remote device'],
  ['Browser', 'Remote device'],
  ['Firefox', 'Remote device · Firefox'],
  ['iPad', 'iPad'],
  ['Firefox · Windows', 'Firefox · Windows'],
])('a browser named "%s" is shown as "%s"', (browserName, label) => {
  expect(deviceLabel({ browserName })).toBe(label);
});

it.each([
  [-5, 'en', 'Just now'],
  [59, 'en', '59 minutes ago'],
  [119, 'en', '1 hour ago'],
  [1440, 'en', 'yesterday'],
  [1440, 'zh-Hans', '昨天'],
])('active %d minutes ago, in %s: %s', (minutes, locale, text) => {
  const now = Date.now();
  expect(lastActivity(new Date(now - minutes * 60_000).toISOString(), now, locale)).toBe(text);
});
