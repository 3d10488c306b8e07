/** For tests: a signed-in page, and a host whose connectors answer as the test says. */
import { vi } from 'vitest';
import type { BuiltInConnectorState, ConnectorSnapshot, CustomConnectorState } from '#shared-types/connectors.ts';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { ConnectorsBridge } from '#shared-types/page-bridge.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';

/**
 * `more` is spread last and wins over each default, so a test names just the fields it cares
 * about. The id follows the name: `builtIn('reddit')` has the id `tikhub:reddit`, unless `more`
 * brings another.
 */
export const builtIn = (name: string, more: Partial<BuiltInConnectorState> = {}): BuiltInConnectorState => ({
  source: 'built_in',
  id: `tikhub:${name}`,
  name,
  description: '',
  category: 'data',
  endpointCount: 3,
  iconUrl: null,
  status: 'disconnected',
  ...more,
});

export const custom = (name: string): CustomConnectorState => ({
  source: 'varlune_custom',
  id: `custom_${name}`,
  name,
  transport: 'http',
  enabled: false,
  status: 'disconnected',
});

/**
 * A list in `more` replaces the default list whole: with `{ builtIns: [] }` there is no `reddit`
 * left, while `notes` stays.
 */
export const snapshotOf = (revision: number, more: Partial<ConnectorSnapshot> = {}): ConnectorSnapshot => ({
  schemaVersion: 1,
  revision,
  catalogVersion: 'v1',
  bindingRevision: 7,
  customRevision: 0,
  stale: false,
  builtIns: [builtIn('reddit')],
  customs: [custom('notes')],
  cliOwned: [],
  cliOwnedHealth: [],
  ...more,
});

export function startConnectorsHost(first: ConnectorSnapshot) {
  startTestPage();
  const listeners = new Set<(snapshot: ConnectorSnapshot) => void>();
  // A `vi.fn` without an implementation returns undefined and no promise, so a test that gets as
  // far as one of those calls has to give it an answer first.
  const host = {
    getSnapshot: vi.fn<ConnectorsBridge['getSnapshot']>(async () => succeeded(first)),
    getCustom: vi.fn<ConnectorsBridge['getCustom']>(),
    setBuiltIn: vi.fn<ConnectorsBridge['setBuiltIn']>(),
    importCustom: vi.fn<ConnectorsBridge['importCustom']>(),
    updateCustom: vi.fn<ConnectorsBridge['updateCustom']>(),
    setCustomEnabled: vi.fn<ConnectorsBridge['setCustomEnabled']>(),
    deleteCustom: vi.fn<ConnectorsBridge['deleteCustom']>(),
    refreshCliOwned: vi.fn<ConnectorsBridge['refreshCliOwned']>(),
    listTools: vi.fn<ConnectorsBridge['listTools']>(async ({ id }) =>
      succeeded({ connectorId: id, tools: [{ name: `tool of ${id}` }] }),
    ),
    subscribe(listener: (snapshot: ConnectorSnapshot) => void) {
      // A Set holds a function once. The fresh wrapper lets one listener subscribe twice and be
      // called twice, and each unsubscription takes away its own entry alone.
      const own = (snapshot: ConnectorSnapshot) => listener(snapshot);
      listeners.add(own);
      return () => listeners.delete(own);
    },
  };
  // The check answers true without running; the spy is returned so that a test can count its calls
  // or let it answer otherwise.
  const signInCheck = vi.spyOn(useAuthStore(), 'ensureLocalCliAuthentication').mockResolvedValue(true);
  // The adapter has connectors and nothing else, which the cast hides from the type checker.
  setPlatformAdapter({ connectors: host } as unknown as PlatformAdapter);
  const push = (snapshot: ConnectorSnapshot): void => listeners.forEach((listener) => listener(snapshot));
  return { host, listeners, push, signInCheck };
}
