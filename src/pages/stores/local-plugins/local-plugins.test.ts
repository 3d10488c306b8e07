// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { effectScope } from 'vue';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalPluginState } from '#shared-types/local-plugins.ts';
import type { LocalPluginsBridge } from '#shared-types/page-bridge.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { readAgainWhile } from '#pages/kit/recovery.ts';
import { type PlatformAdapter, setPlatformAdapter } from '#pages/platform/index.ts';
import { localPluginActions, localPluginStatus } from '#pages/views/plugins/local-plugin-presentation.ts';
import { useLocalPluginsStore } from './local-plugins.ts';

/**
 * Overrides replace whole top-level fields: a given `operation` takes the place of the idle one
 * and is not merged with it.
 */
const plugin = (more: Partial<LocalPluginState> = {}): LocalPluginState => ({
  pluginId: 'words',
  displayName: 'Words',
  description: '',
  catalogStatus: 'available',
  installStatus: 'not_installed',
  accountEnabled: false,
  effectiveContribution: 'none',
  hasUpdate: false,
  revision: 1,
  operation: { status: 'idle' },
  ...more,
});
const installed = { installStatus: 'installed' } as const;

/**
 * Sets up a page whose host answers from mocks; the sign-in check is spied on to answer true.
 * `states` is what each listing says unless a test queues another answer first.
 */
function open(states = [plugin()]) {
  startTestPage();
  vi.spyOn(useAuthStore(), 'ensureLocalCliAuthentication').mockResolvedValue(true);
  const listeners = new Set<(state: LocalPluginState) => void>();
  // Only what these tests call is here, hence the cast below: an enable or disable would find no
  // `setEnabled`.
  const host = {
    listStates: vi.fn<LocalPluginsBridge['listStates']>(async () => succeeded(states)),
    install: vi.fn<LocalPluginsBridge['install']>(async () => succeeded(plugin(installed))),
    // The set is handed to the tests, so that they can see whether the store has let go of its
    // subscription.
    subscribe(listener: (state: LocalPluginState) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  setPlatformAdapter({ localPlugins: host } as unknown as PlatformAdapter);
  const push = (state: LocalPluginState): void => listeners.forEach((listener) => listener(state));
  return { host, push, listeners, store: useLocalPluginsStore() };
}
const told = () => useUiFeedbackStore().toasts.map(({ message }) => message);

// The store joins the list and then the news, by plugin id: the last state wins but keeps the
// place of the first, so "words" stays second and is installed. The pushed revision 0 is lower
// than the listed 1, which shows that the order of arrival decides here and not the revision.
it('a list that was on its way when a plugin changed does not undo the change', async () => {
  const { host, push, store } = open();
  const list = Promise.withResolvers<ResultEnvelope<LocalPluginState[]>>();
  host.listStates.mockReturnValueOnce(list.promise);
  const loading = store.load();
  // The store subscribes right before it asks for the list. A push before this point would reach
  // no listener.
  await vi.waitFor(() => expect(host.listStates).toHaveBeenCalled());
  push(plugin({ ...installed, revision: 0 }));
  list.resolve(succeeded([plugin({ pluginId: 'other' }), plugin()]));
  await loading;
  expect(store.states?.map(({ pluginId, installStatus }) => [pluginId, installStatus])).toEqual([
    ['other', 'not_installed'],
    ['words', 'installed'],
  ]);
});

// The first answer is an error and the second lacks the catalog, so both leave `isIncomplete`
// true. The third is the default one, "available", and ends the reading: the count is still 3
// after ten minutes of fake time.
it('what the service offers is read again until it answers', async () => {
  const { host, store } = open();
  vi.useFakeTimers();
  host.listStates
    .mockResolvedValueOnce(errorResult('local_plugin_catalog_unavailable'))
    .mockResolvedValueOnce(succeeded([plugin({ ...installed, catalogStatus: 'catalog_unavailable' })]));
  // The repeated reading belongs to a scope of its own, which is stopped even when an expectation
  // fails.
  const tab = effectScope();
  onTestFinished(() => tab.stop());
  tab.run(() => readAgainWhile(() => store.isIncomplete, store.load));
  await store.load();
  await vi.advanceTimersByTimeAsync(600_000);
  expect([host.listStates.mock.calls.length, store.states?.[0]?.catalogStatus]).toEqual([3, 'available']);
});

// `run` marks the plugin as pending before its first await, so the second call returns at once and
// the host hears of one install.
it('does one thing at a time with a plugin, and tells a failure once', async () => {
  const { host, store } = open();
  await store.load();
  const error = { code: 'local_plugin_download_failed', message: '', retryable: true } as const;
  // The envelope says ok although the operation has failed. The error stands in two places of the
  // state, yet one toast is expected, as `run` reads only `operation.error`.
  host.install.mockResolvedValueOnce(succeeded(plugin({ operation: { status: 'failed', error }, error })));
  await Promise.all([store.run('words', 'install'), store.run('words', 'install')]);
  expect([host.install.mock.calls.length, told()]).toEqual([1, ['The local plugin download failed.']]);
  expect(localPluginActions(store.states![0]!)).toEqual([{ id: 'install', disabled: false, loading: false }]);
  // This time the envelope itself is the failure. It is told too, as the second toast, and the
  // pending mark must go all the same.
  host.install.mockResolvedValueOnce(errorResult('local_plugin_state_corrupt'));
  await store.run('words', 'install');
  expect([told().length, store.pendingActions.size]).toEqual([2, 0]);
});

// The answer comes after the account has ended. `run` then finds its ticket out of date and shows
// nothing, while the end of the account has already emptied the states, the pending actions and
// the subscription.
it('nothing of an account reaches the next one', async () => {
  const { host, store, listeners } = open();
  await store.load();
  const answer = Promise.withResolvers<ResultEnvelope<LocalPluginState>>();
  host.install.mockReturnValueOnce(answer.promise);
  const installing = store.run('words', 'install');
  // The request must be with the host before the account ends; otherwise no late answer would be
  // tested.
  await vi.waitFor(() => expect(host.install).toHaveBeenCalled());
  await endAccount();
  answer.resolve(succeeded(plugin(installed)));
  await installing;
  expect([store.states, store.pendingActions.size, listeners.size]).toEqual([undefined, 0, 0]);
});

/**
 * Sets the error inside `operation` alone, so the presentation has to find it there.
 */
const failed = (code: NonNullable<LocalPluginState['error']>['code']): Partial<LocalPluginState> => ({
  operation: { status: 'failed', error: { code, message: '', retryable: false } },
});

// Each row has a title, the last part of the status key, the actions in the order they are
// offered, and what differs from a plugin that is not installed. Parentheses mark an action that
// is shown but disabled.
it.each<[string, string, string, Partial<LocalPluginState>]>([
  ['Not installed', 'notInstalled', 'install', {}],
  ['switched off', 'disabled', 'enable update uninstall', { ...installed, hasUpdate: true }],
  ['in use', 'enabled', 'disable', { ...installed, accountEnabled: true, effectiveContribution: 'ready' }],
  [
    'withdrawn, in use',
    'enabled',
    'disable',
    { ...installed, accountEnabled: true, effectiveContribution: 'ready', catalogStatus: 'not_published' },
  ],
  ['for another plan', 'requiresPlan', '', { catalogStatus: 'requires_plan', effectiveContribution: 'blocked_error' }],
  ['damaged', 'invalidInstall', 'install uninstall', { installStatus: 'invalid_install' }],
  [
    'without its program',
    'invalidInstall',
    'install uninstall',
    { ...installed, ...failed('local_plugin_entry_missing') },
  ],
  [
    'being updated elsewhere',
    'updating',
    '(disable) (update)',
    { ...installed, accountEnabled: true, operation: { status: 'updating' } },
  ],
  [
    'after a refused sign-in',
    'disabled',
    '(enable) (uninstall)',
    { ...installed, ...failed('local_plugin_auth_required') },
  ],
])('a plugin %s', (_, status, actions, state) => {
  expect(localPluginStatus(plugin(state)).key).toBe(`localPlugins.status.${status}`);
  // An update under way gives "(disable) (update)", and a plugin without actions gives an empty
  // string.
  const offered = localPluginActions(plugin(state)).map(({ id, disabled }) => (disabled ? `(${id})` : id));
  expect(offered.join(' ')).toBe(actions);
});
