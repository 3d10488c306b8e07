/** What the pages can do with the model catalog. Sessions that run follow each change. */
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import type { Infer } from '#shared-types/codec.ts';
import type { modelCatalogChannels } from '#shared-types/extension-channels.ts';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type {
  CatalogModel,
  CatalogSupplier,
  ModelCatalogSnapshot,
  ProtocolSelection,
  updateProviderInputCodec,
} from '#shared-types/model-catalog.ts';
import type { RuntimeSelectionTarget } from '../interaction/runtime-configuration.ts';
import type { GuardedOperations, OperationRequest } from '../ipc/guarded-surface.ts';
import type { DeletionRuntime } from './deletion-runtime.ts';
import type { ModelCatalogCoordinator } from './model-catalog-coordinator.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { connectionTo, type ProviderConnection, withoutEndpoint } from './provider-connection.ts';
import {
  detectProviderProtocol,
  discoverProviderModels,
  type ProbeTarget,
  type ProviderAccess,
  testProviderProtocol,
} from './provider-requests.ts';

export interface ModelCatalogOperationsOptions extends ProviderAccess {
  readonly coordinator: ModelCatalogCoordinator;
  readonly deletionRuntime: DeletionRuntime;
}

export function createModelCatalogOperations(options: ModelCatalogOperationsOptions) {
  const { coordinator, deletionRuntime } = options;
  /** A detection takes its time; the next change of the same provider builds on what it finds. */
  const changes = new KeyedSerialQueue<string>();

  const connect = (protocol: ProtocolSelection = 'auto', target: ProbeTarget) =>
    protocol === 'auto' ? detectProviderProtocol(target, options) : connectionTo(target.baseUrl, protocol);

  /** Nothing when the provider is reached as before. */
  const reconnect = async (
    { credentialState, wireProtocol, baseUrl: formerUrl, models: [formerModel] }: CatalogSupplier,
    { providerId, baseUrl, apiKey, models, protocolSelection }: Infer<typeof updateProviderInputCodec>,
    { accountId, lease: { signal } }: OperationRequest,
  ): Promise<ProviderConnection | undefined> => {
    const isSameProtocol = protocolSelection === undefined || protocolSelection === wireProtocol;
    const isSameAddress = credentialState === 'configured' && baseUrl === formerUrl;
    // The first model is the one that answers a detection.
    const isSameModel = formerModel?.modelId === models[0]!.modelId;
    if (isSameProtocol && isSameAddress && isSameModel && apiKey === undefined) return undefined;
    const key = apiKey ?? (await coordinator.revealForAddress(accountId, providerId, baseUrl));
    return connect(protocolSelection, { baseUrl, apiKey: key, signal, modelId: models[0]!.modelId });
  };

  const restart = (target: RuntimeSelectionTarget, catalogRevision: number) =>
    deletionRuntime.applyRuntimeConfigurationChange({ target, catalogRevision, runtimeFieldsChanged: true });

  /** An agent learns only at its start how large the window of its model is. */
  const followWindows = async (before: CatalogSupplier | undefined, after: CatalogSupplier, revision: number) => {
    for (const { modelId, maximumContextWindowTokens } of after.models) {
      const former = before?.models.find((model) => model.modelId === modelId);
      const isResized = former && former.maximumContextWindowTokens !== maximumContextWindowTokens;
      if (isResized) await restart({ supplierId: after.supplierId, modelId }, revision);
    }
  };

  /** Once the catalog has changed there is no way back for the sessions: what they used is gone. */
  const deleteModels = async (
    targets: readonly RuntimeSelectionTarget[],
    change: () => Promise<ModelCatalogSnapshot>,
  ): Promise<ModelCatalogSnapshot> => {
    const prepared = targets.map((target) => deletionRuntime.prepare(target));
    const catalog = await change().catch((failure: unknown) => {
      for (const deletion of prepared) deletion.rollback();
      throw failure;
    });
    await Promise.all(prepared.map((deletion) => deletion.commit(catalog)));
    return catalog;
  };

  return {
    get: async ({ accountId }) => succeeded(await coordinator.getCatalog(accountId)),

    async replaceOfficial({ models, specifications }, request) {
      const before = coordinator.officialSuppliers();
      const catalog = await coordinator.replaceOfficial(request, models, specifications);
      for (const supplier of catalog.suppliers.filter(({ supplierKind }) => supplierKind === 'official')) {
        const former = before.find(({ supplierId }) => supplierId === supplier.supplierId);
        await followWindows(former, supplier, catalog.catalogRevision);
      }
      deletionRuntime.applyCatalogAvailability(catalog);
      return succeeded(undefined);
    },

    async discoverModels({ baseUrl, providerId = '', apiKey }, { accountId, lease: { signal } }) {
      const key = apiKey ?? (await coordinator.resolveDiscoveryApiKey(accountId, providerId, baseUrl));
      const models = await discoverProviderModels({ baseUrl, apiKey: key, signal }, options);
      return succeeded(coordinator.projectDiscoveredModels(models));
    },

    async testProviderConnection({ wireProtocol, providerId = '', ...given }, { accountId, lease: { signal } }) {
      const target = atRoot(given);
      const apiKey = target.apiKey ?? (await coordinator.revealForAddress(accountId, providerId, target.baseUrl));
      await testProviderProtocol({ ...target, apiKey, signal }, wireProtocol, options);
      return succeeded(undefined);
    },

    createProvider: ({ protocolSelection, ...given }, request) =>
      changes.run(request.accountId, async () => {
        const provider = atRoot(given);
        const { baseUrl, apiKey, models } = provider;
        const { signal } = request.lease;
        const connection = await connect(protocolSelection, { baseUrl, apiKey, signal, modelId: models[0]!.modelId });
        return succeeded(await coordinator.createProvider(request, provider, connection));
      }),

    updateProvider: (given, request) =>
      changes.run(given.providerId, async () => {
        const input = atRoot(given);
        const former = supplierIn(await coordinator.getCatalog(request.accountId), input.providerId);
        const connection = await reconnect(former, input, request);
        const { supplierId } = former;
        const dropped = former.models
          .filter(({ modelId }) => !input.models.some((model) => model.modelId === modelId))
          .map(({ modelId }) => ({ supplierId, modelId }));
        const catalog = await deleteModels(dropped, () => coordinator.updateProvider(request, input, connection));
        if (connection) await restart({ supplierId }, catalog.catalogRevision);
        else await followWindows(former, supplierIn(catalog, input.providerId), catalog.catalogRevision);
        deletionRuntime.applyRestoredModels(catalog);
        return succeeded(catalog);
      }),

    revealApiKey: async ({ providerId }, { accountId }) =>
      succeeded({ apiKey: await coordinator.reveal(accountId, providerId) }),

    async addModel(model, request) {
      const catalog = await coordinator.addModel(request, model);
      deletionRuntime.applyRestoredModels(catalog);
      return succeeded(catalog);
    },

    async updateModel(model, request) {
      const { providerId, modelConfigId, modelId } = model;
      const former = modelIn(await coordinator.getCatalog(request.accountId), providerId, modelConfigId);
      const catalog = await coordinator.updateModel(request, model);
      const changed = modelIn(catalog, providerId, modelConfigId);
      const isRenamed = former.modelId !== modelId;
      await deletionRuntime.applyRuntimeConfigurationChange({
        target: { supplierId: `custom:${providerId}`, modelId: former.modelId },
        catalogRevision: catalog.catalogRevision,
        runtimeFieldsChanged: isRenamed || former.maximumContextWindowTokens !== changed.maximumContextWindowTokens,
        ...(isRenamed && { replacementModelId: modelId }),
      });
      return succeeded(catalog);
    },

    async previewDeletion({ target }, { accountId }) {
      const stored = await coordinator.findBindingImpacts(accountId, target);
      return succeeded(deletionRuntime.preview(await coordinator.resolveRuntimeTarget(accountId, target), stored));
    },

    async confirmDeletion({ target }, request) {
      const runtimeTarget = await coordinator.resolveRuntimeTarget(request.accountId, target);
      return succeeded(await deleteModels([runtimeTarget], () => coordinator.deleteTarget(request, target)));
    },
  } satisfies GuardedOperations<typeof modelCatalogChannels>;
}

/** Each protocol has an endpoint of its own below the address of the provider. */
const atRoot = <Input extends { baseUrl: string }>(input: Input): Input => ({
  ...input,
  baseUrl: withoutEndpoint(input.baseUrl),
});

function supplierIn({ suppliers }: ModelCatalogSnapshot, providerId: string): CatalogSupplier {
  const supplier = suppliers.find((one) => one.providerId === providerId);
  if (!supplier) throw new ModelCatalogError('provider_not_found');
  return supplier;
}

function modelIn(catalog: ModelCatalogSnapshot, providerId: string, modelConfigId: string): CatalogModel {
  const model = supplierIn(catalog, providerId).models.find((one) => one.modelConfigId === modelConfigId);
  if (!model) throw new ModelCatalogError('model_not_found');
  return model;
}
