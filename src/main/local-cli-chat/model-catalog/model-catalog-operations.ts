/** What the pages can do with the model catalog. Sessions that run follow each change. */
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import type { modelCatalogChannels } from '#shared-types/extension-channels.ts';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type {
  CatalogModel,
  CatalogSupplier,
  ModelCatalogSnapshot,
  ProtocolSelection,
} from '#shared-types/model-catalog.ts';
import type { GuardedOperations } from '../ipc/guarded-surface.ts';
import type { DeletionRuntime } from './deletion-runtime.ts';
import type { ModelCatalogCoordinator } from './model-catalog-coordinator.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { connectionTo, type ProviderConnection } from './provider-connection.ts';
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

  /** Restarts what works with a window of another size than the model has now. */
  const followWindows = async (
    before: CatalogSupplier | undefined,
    after: CatalogSupplier,
    catalogRevision: number,
  ) => {
    const { supplierId } = after;
    for (const { modelId, maximumContextWindowTokens } of after.models) {
      const former = before?.models.find((model) => model.modelId === modelId);
      if (!former || former.maximumContextWindowTokens === maximumContextWindowTokens) continue;
      const target = { supplierId, modelId };
      await deletionRuntime.applyRuntimeConfigurationChange({ target, catalogRevision, runtimeFieldsChanged: true });
    }
  };

  /** Once the catalog has changed there is no way back for the sessions: what they used is gone. */
  const deleteModels = async (
    targets: readonly { supplierId: string; modelId?: string }[],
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

    async testProviderConnection({ wireProtocol, providerId = '', ...target }, { accountId, lease: { signal } }) {
      const apiKey = target.apiKey ?? (await coordinator.revealForAddress(accountId, providerId, target.baseUrl));
      await testProviderProtocol({ ...target, apiKey, signal }, wireProtocol, options);
      return succeeded(undefined);
    },

    createProvider: ({ protocolSelection, ...provider }, request) =>
      changes.run(request.accountId, async () => {
        const { baseUrl, apiKey, models } = provider;
        const { signal } = request.lease;
        const connection = await connect(protocolSelection, { baseUrl, apiKey, signal, modelId: models[0]!.modelId });
        return succeeded(await coordinator.createProvider(request, provider, connection));
      }),

    updateProvider: ({ protocolSelection, ...provider }, request) =>
      changes.run(provider.providerId, async () => {
        const { providerId, baseUrl, models } = provider;
        const { accountId, lease } = request;
        const former = supplierIn(await coordinator.getCatalog(accountId), providerId);
        const { supplierId, wireProtocol } = former;
        const isSameRoute =
          former.credentialState === 'configured' &&
          provider.apiKey === undefined &&
          baseUrl === former.baseUrl &&
          (protocolSelection ?? wireProtocol) === wireProtocol;

        let connection: ProviderConnection | undefined;
        if (!isSameRoute) {
          const apiKey = provider.apiKey ?? (await coordinator.revealForAddress(accountId, providerId, baseUrl));
          const target = { baseUrl, apiKey, signal: lease.signal, modelId: models[0]!.modelId };
          connection = await connect(protocolSelection, target);
        }
        const dropped = former.models.filter(({ modelId }) => !models.some((model) => model.modelId === modelId));
        const catalog = await deleteModels(
          dropped.map(({ modelId }) => ({ supplierId, modelId })),
          () => coordinator.updateProvider(request, provider, connection),
        );
        const { catalogRevision } = catalog;
        if (!connection) await followWindows(former, supplierIn(catalog, providerId), catalogRevision);
        else {
          const target = { supplierId };
          await deletionRuntime.applyRuntimeConfigurationChange({
            target,
            catalogRevision,
            runtimeFieldsChanged: true,
          });
        }
        return succeeded(catalog);
      }),

    revealApiKey: async ({ providerId }, { accountId }) =>
      succeeded({ apiKey: await coordinator.reveal(accountId, providerId) }),

    addModel: async (model, request) => succeeded(await coordinator.addModel(request, model)),

    async updateModel(model, request) {
      const { providerId, modelConfigId, modelId } = model;
      const modelsIn = (catalog: ModelCatalogSnapshot) => supplierIn(catalog, providerId).models;
      const isSame = (other: CatalogModel) => other.modelConfigId === modelConfigId;
      const former = modelsIn(await coordinator.getCatalog(request.accountId)).find(isSame);
      const catalog = await coordinator.updateModel(request, model);
      const changed = modelsIn(catalog).find(isSame);
      if (former) {
        const isRenamed = former.modelId !== modelId;
        await deletionRuntime.applyRuntimeConfigurationChange({
          target: { supplierId: `custom:${providerId}`, modelId: former.modelId },
          catalogRevision: catalog.catalogRevision,
          runtimeFieldsChanged: isRenamed || former.maximumContextWindowTokens !== changed?.maximumContextWindowTokens,
          ...(isRenamed && { replacementModelId: modelId }),
        });
      }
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

function supplierIn({ suppliers }: ModelCatalogSnapshot, providerId: string): CatalogSupplier {
  const supplier = suppliers.find((one) => one.providerId === providerId);
  if (!supplier) throw new ModelCatalogError('provider_not_found');
  return supplier;
}
