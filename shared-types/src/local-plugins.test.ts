/*
 * Checks the codec for the state of a plugin and the rule for plugin ids. One valid state must
 * come back unchanged, and each refusal lays a single change over that same state, so the message
 * can stem from that change alone.
 */
import { expect, it } from 'vitest';
import { isLocalPluginId, localPluginStateCodec } from './local-plugins.ts';

const state = {
  pluginId: 'notes',
  displayName: 'Notes',
  description: '',
  iconUrl: null,
  catalogStatus: 'available',
  installStatus: 'installed',
  accountEnabled: true,
  effectiveContribution: 'ready',
  hasUpdate: false,
  revision: 1,
  operation: { status: 'failed', error: { code: 'local_plugin_stop_timeout', message: '', retryable: true } },
};

it('accepts the state of a plugin', () => expect(localPluginStateCodec.parse(state)).toStrictEqual(state));

// An undefined currentVersion is refused although the member may be left out, as it is in the
// valid state.
it.each([
  [{ hasUpdate: 'yes' }, '$: expected boolean'],
  [{ iconUrl: '' }, '$.iconUrl: must not be empty'],
  [{ currentVersion: undefined }, '$.currentVersion: expected string'],
  [{ pluginId: 'My-Plugin' }, '$.pluginId: invalid local plugin id'],
  [{ operation: { status: 'paused' } }, '$.operation.status: invalid operation status'],
  [{ error: { code: 'other', message: '', retryable: true } }, '$.error.code: invalid local plugin error'],
])('refuses the state of a plugin: case %#', (change, message) => {
  expect(localPluginStateCodec.safeParse({ ...state, ...change })).toMatchObject({ error: { message } });
});

// 80 is one first character plus the 79 that may follow.
it('limits the length of a plugin id', () => {
  expect([isLocalPluginId('a'.repeat(80)), isLocalPluginId('a'.repeat(81))]).toStrictEqual([true, false]);
});
