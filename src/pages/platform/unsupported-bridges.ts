/** The operation families as a page finds them where the desktop does not offer them: nothing throws, all is refused. */
import type { Family } from '#shared-types/catalogue.ts';
import { connectorChannels, localPluginChannels, modelCatalogChannels } from '#shared-types/extension-channels.ts';
import { errorResult, unsupportedCapabilityResult } from '#shared-types/local-cli-chat/errors.ts';
import { localCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import {
  connectorsMembers,
  localPluginsMembers,
  modelSettingsMembers,
  type Varlune,
} from '#shared-types/page-bridge.ts';
import { getOptionalPlatformAdapter, type RemoteAccessApi } from './platform-adapter.ts';

/**
 * Streams are left out because their callers expect an unsubscribe function at once, not a
 * promise; the names below get one.
 */
const operations = Object.entries(localCliChatChannels).flatMap(([name, { kind }]) =>
  kind === 'stream' ? [] : [name],
);
const subscriptions = ['subscribeEvents', 'subscribeUnreadChanges', 'subscribeNavigationTargets'];

/**
 * Built from the channel table, so a new operation there is refused here without further work. The
 * cast is needed because Object.fromEntries loses the member names.
 */
export const unsupportedLocalCliChatApi = Object.freeze(
  Object.fromEntries([
    ...operations.map((name) => [name, async () => unsupportedCapabilityResult()]),
    ...subscriptions.map((name) => [name, () => () => {}]),
  ]),
) as unknown as Varlune['localCliChat'];

export const unsupportedModelSettingsBridge = refusing<Varlune['modelSettings']>(
  modelCatalogChannels,
  modelSettingsMembers,
);
export const unsupportedConnectorsBridge = refusing<Varlune['connectors']>(connectorChannels, connectorsMembers);
export const unsupportedLocalPluginsBridge = refusing<Varlune['localPlugins']>(
  localPluginChannels,
  localPluginsMembers,
);

/**
 * Remote access refuses with its own error code and has no subscriptions, which RemoteAccessApi
 * leaves optional.
 */
const platformUnsupported = async () => errorResult('platform_unsupported');
export const unsupportedRemoteAccessApi: RemoteAccessApi = Object.freeze({
  getState: platformUnsupported,
  setEnabled: platformUnsupported,
  createExchange: platformUnsupported,
  revokeAuthorization: platformUnsupported,
});

type HostFamilies = Pick<Varlune, 'localCliChat' | 'modelSettings' | 'connectors' | 'localPlugins'>;
/**
 * These have to be the same objects that the desktop adapter falls back to, because bridgeOf
 * compares by identity.
 */
const unsupported: HostFamilies = {
  localCliChat: unsupportedLocalCliChatApi,
  modelSettings: unsupportedModelSettingsBridge,
  connectors: unsupportedConnectorsBridge,
  localPlugins: unsupportedLocalPluginsBridge,
};

/** A family of the host's operations, and whether there is one at all. */
const bridgeOf =
  <Name extends keyof HostFamilies>(family: Name) =>
  (): { readonly supported: boolean; readonly api: HostFamilies[Name] } => {
    // Asked at each call, since the adapter may be installed after this module has loaded; until
    // then it is null and the refusing family is returned.
    const offered: HostFamilies | null = getOptionalPlatformAdapter();
    const api = offered?.[family] ?? unsupported[family];
    // An adapter that fell back to the refusing object counts as unsupported, just like no
    // adapter. A copy of that object would be taken for a real bridge.
    return { supported: api !== unsupported[family], api };
  };
export const getLocalCliChatBridge = bridgeOf('localCliChat');
export const getModelSettingsBridge = bridgeOf('modelSettings');
export const getConnectorsBridge = bridgeOf('connectors');
export const getLocalPluginsBridge = bridgeOf('localPlugins');

/**
 * Maps each member name to its channel entry and picks the refusal by kind: a stream gives an
 * unsubscribe function that does nothing, anything else a promise of the unsupported result. An
 * entry that the family lacks is treated as the latter.
 */
function refusing<Bridge>(family: Family, members: Readonly<Record<string, string>>): Bridge {
  const member = ([name, entry]: [string, string]) => [
    name,
    family[entry]?.kind === 'stream' ? () => () => {} : async () => unsupportedCapabilityResult(),
  ];
  return Object.freeze(Object.fromEntries(Object.entries(members).map(member))) as Bridge;
}
