/** Models, connectors, local plugins and remote access in the pages. The host alone guards them by the sign-in. */
import { RuntimeCodecError } from '#shared-types/codec.ts';
import type { Codec } from '#shared-types/codec.ts';
import {
  connectorChannels,
  localPluginChannels,
  modelCatalogChannels,
  remoteAccessChannels,
  serverStartChannels,
} from '#shared-types/extension-channels.ts';
import { invalidBridgeResponse } from '#shared-types/local-cli-chat/errors.ts';
import {
  connectorsMembers,
  localPluginsMembers,
  modelSettingsMembers,
  remoteAccessMembers,
  serverStartsMembers,
} from '#shared-types/page-bridge.ts';
import type {
  ConnectorsBridge,
  LocalPluginsBridge,
  ModelSettingsBridge,
  RemoteAccessBridge,
  ServerStartsBridge,
} from '#shared-types/page-bridge.ts';
import type { HostChannel } from './channel.ts';
import { createFamilyBridge } from './family-bridge.ts';

/**
 * Catches both a rejected request and an answer that its codec refused, since it is applied after
 * the parsing. Callers of these families look at the result and need no catch for either case.
 */
const neverFailing = (answer: Promise<unknown>) => answer.catch(invalidBridgeResponse);

/** Only an answer out of form is told as a result; a request that did not get through fails. */
const failingUnanswered = (answer: Promise<unknown>) =>
  answer.catch((failure: unknown) => {
    // This error comes from parsing the answer in `createFamilyBridge`. The host did reply, but
    // with something that is not in the agreed form.
    if (failure instanceof RuntimeCodecError) return invalidBridgeResponse();
    // Thrown again as it is, so that the page sees the message of the host.
    throw failure;
  });

export const createModelSettingsBridge = (host: HostChannel): ModelSettingsBridge =>
  createFamilyBridge(host, 'modelSettings', modelCatalogChannels, modelSettingsMembers, failingUnanswered);

export const createConnectorsBridge = (host: HostChannel): ConnectorsBridge =>
  createFamilyBridge(host, 'connectors', connectorChannels, connectorsMembers, neverFailing);

export const createServerStartsBridge = (host: HostChannel): ServerStartsBridge =>
  createFamilyBridge(host, 'serverStarts', serverStartChannels, serverStartsMembers, neverFailing);

export const createLocalPluginsBridge = (host: HostChannel): LocalPluginsBridge =>
  createFamilyBridge(host, 'localPlugins', localPluginChannels, localPluginsMembers, neverFailing);

/**
 * Two members check their input in the page before they send; the others stay as the family made
 * them. The spread makes a new, unfrozen object, so the result has to be frozen again.
 */
export function createRemoteAccessBridge(host: HostChannel): RemoteAccessBridge {
  const bridge = createFamilyBridge(host, 'remoteAccess', remoteAccessChannels, remoteAccessMembers, neverFailing);
  const { setEnabled, revokeAuthorization } = remoteAccessChannels;
  return Object.freeze({
    ...bridge,
    setEnabled: sentWhenValid(setEnabled.input, bridge.setEnabled),
    revokeAuthorization: sentWhenValid(revokeAuthorization.input, bridge.revokeAuthorization),
  });
}

/**
 * Puts a check before a member that sends. Input that fails it is answered with the same result as
 * a malformed answer, and no request is made.
 */
const sentWhenValid =
  <Input, Answer>(codec: Codec<Input>, send: (input: Input) => Promise<Answer>) =>
  async (input: Input) => {
    // `safeParse` reports a misfit instead of throwing, so `{ enabled: 'yes' }` ends in a result
    // and not in a rejection.
    const checked = codec.safeParse(input);
    return checked.success ? send(checked.data) : invalidBridgeResponse();
  };
