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

const operations = Object.entries(localCliChatChannels).flatMap(([name, { kind }]) =>
  kind === 'stream' ? [] : [name],
);
const subscriptions = ['subscribeEvents', 'subscribeUnreadChanges', 'subscribeNavigationTargets'];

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

const platformUnsupported = async () => errorResult('platform_unsupported');
export const unsupportedRemoteAccessApi: RemoteAccessApi = Object.freeze({
  getState: platformUnsupported,
  setEnabled: platformUnsupported,
  createExchange: platformUnsupported,
  revokeAuthorization: platformUnsupported,
});

/** The local chat of the host, and whether there is one at all. */
export function getLocalCliChatBridge(): { supported: boolean; api: Varlune['localCliChat'] } {
  const api = getOptionalPlatformAdapter()?.localCliChat ?? unsupportedLocalCliChatApi;
  return { supported: api !== unsupportedLocalCliChatApi, api };
}

function refusing<Bridge>(family: Family, members: Readonly<Record<string, string>>): Bridge {
  const member = ([name, entry]: [string, string]) => [
    name,
    family[entry]?.kind === 'stream' ? () => () => {} : async () => unsupportedCapabilityResult(),
  ];
  return Object.freeze(Object.fromEntries(Object.entries(members).map(member))) as Bridge;
}
