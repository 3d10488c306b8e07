/** The families beside the local chat: models, connectors, local plugins and remote access. */
import type { Family, Operation, Stream } from './catalogue.ts';
import { unchecked } from './catalogue.ts';
import { defineCodec, objectValue, refuse, RuntimeCodecError, within } from './codec.ts';
import type { Codec, Validator } from './codec.ts';
import * as connectors from './connectors.ts';
import { resultEnvelopeCodec } from './local-cli-chat/errors.ts';
import type { FailedResult, ResultEnvelope } from './local-cli-chat/errors.ts';
import * as remote from './local-cli-chat/remote-access.ts';
import * as plugins from './local-plugins.ts';
import * as models from './model-catalog.ts';

const leased = <Input extends Codec<unknown> | undefined, Result extends Codec<unknown>>(
  input: Input,
  result: Result,
): Operation<Input, Result> => ({ kind: 'request', input, result, admission: 'leased' });

const stream = <Payload extends Codec<unknown> | undefined>(payload: Payload): Stream<Payload> => ({
  kind: 'stream',
  payload,
});

/** A failure passes as the host tells it: its code may hold the whole reason why a request was refused. */
const answerWith = <T>(data: Validator<T>): Codec<ResultEnvelope<T>> =>
  defineCodec((value) => {
    const answer = objectValue(value);
    if (!Object.hasOwn(answer, 'ok')) refuse('required field', '.ok');
    if (answer.ok === false) return { ok: false, error: answer.error } as FailedResult;
    return { ok: true, data: within('.data', () => data(answer.data)) };
  });

const catalogAnswer = answerWith(models.modelCatalogSnapshotCodec);

export const modelCatalogChannels = {
  get: leased(undefined, catalogAnswer),
  replaceOfficial: leased(models.replaceOfficialCatalogInputCodec, answerWith(unchecked<undefined>())),
  discoverModels: leased(models.discoverModelsInputCodec, answerWith(models.discoveredModelListCodec)),
  testProviderConnection: leased(models.testProviderConnectionInputCodec, answerWith(unchecked<undefined>())),
  createProvider: leased(models.createProviderInputCodec, catalogAnswer),
  updateProvider: leased(models.updateProviderInputCodec, catalogAnswer),
  revealApiKey: leased(models.revealApiKeyInputCodec, answerWith(unchecked<{ apiKey: string }>())),
  addModel: leased(models.addModelInputCodec, catalogAnswer),
  updateModel: leased(models.updateModelInputCodec, catalogAnswer),
  previewDeletion: leased(models.previewDeletionInputCodec, answerWith(models.deletionPreviewCodec)),
  confirmDeletion: leased(models.confirmDeletionInputCodec, catalogAnswer),
  changed: stream(models.modelCatalogChangedEventCodec),
} satisfies Family;

const connectorsAnswer = answerWith(connectors.connectorSnapshotCodec);

export const connectorChannels = {
  get: leased(undefined, connectorsAnswer),
  getCustom: leased(connectors.connectorIdInputCodec, answerWith(connectors.customConnectorEditViewCodec)),
  setBuiltIn: leased(connectors.setBuiltInConnectorInputCodec, connectorsAnswer),
  importCustom: leased(connectors.importCustomConnectorsInputCodec, connectorsAnswer),
  updateCustom: leased(connectors.updateCustomConnectorInputCodec, connectorsAnswer),
  setCustomEnabled: leased(connectors.setCustomConnectorEnabledInputCodec, connectorsAnswer),
  deleteCustom: leased(connectors.deleteCustomConnectorInputCodec, connectorsAnswer),
  refreshCliOwned: leased(undefined, connectorsAnswer),
  listTools: leased(connectors.listConnectorToolsInputCodec, answerWith(connectors.connectorToolListCodec)),
  changed: stream(connectors.connectorSnapshotCodec),
} satisfies Family;

/** MCP servers that keep an agent from its work, as they do not answer. */
export const serverStartChannels = {
  skip: leased(connectors.waitedServerInputCodec, answerWith(unchecked<undefined>())),
  waitedFor: stream(connectors.waitedServersCodec),
} satisfies Family;

export const localPluginStateResultCodec = resultEnvelopeCodec(plugins.localPluginStateCodec.parse);
export const localPluginStateListResultCodec = resultEnvelopeCodec((value) => {
  if (!Array.isArray(value)) throw new RuntimeCodecError('result.data', 'expected local plugin state array');
  return value.map((state) => plugins.localPluginStateCodec.parse(state));
});

export const localPluginChannels = {
  list: leased(undefined, localPluginStateListResultCodec),
  get: leased(plugins.localPluginIdInputCodec, localPluginStateResultCodec),
  install: leased(plugins.localPluginOperationInputCodec, localPluginStateResultCodec),
  setEnabled: leased(plugins.localPluginEnabledInputCodec, localPluginStateResultCodec),
  update: leased(plugins.localPluginOperationInputCodec, localPluginStateResultCodec),
  uninstall: leased(plugins.localPluginOperationInputCodec, localPluginStateResultCodec),
  changed: stream(plugins.localPluginStateCodec),
} satisfies Family;

const remoteStateAnswer = remote.remoteAccessResultCodec(remote.remoteAccessStateCodec);

export const remoteAccessChannels = {
  stateChanged: stream(undefined),
  authenticationRefresh: stream(remote.authenticationRefreshCodec),
  getState: leased(undefined, remoteStateAnswer),
  createExchange: leased(undefined, remote.remoteAccessResultCodec(remote.remoteAccessExchangeCodec)),
  setEnabled: leased(remote.remoteAccessEnabledInputCodec, remoteStateAnswer),
  revokeAuthorization: leased(remote.remoteAccessAuthorizationInputCodec, remoteStateAnswer),
} satisfies Family;
