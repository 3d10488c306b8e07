/** What the sessions that run have to do with a change of the catalog. */
import { sessionHostKey, type VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import type { DeletionPreview, ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { ExecutionSelections } from '../interaction/execution-selection.ts';
import type { RuntimeConfiguration, RuntimeSelectionTarget } from '../interaction/runtime-configuration.ts';
import type { SessionSelection } from './catalog-document.ts';

/** Sessions that wait until they know what becomes of their model. */
export interface PreparedDeletion {
  /** One that cannot follow shows that itself; the others do. */
  commit(catalog: ModelCatalogSnapshot): Promise<void>;
  rollback(): void;
}

export interface DeletionRuntime extends Pick<RuntimeConfiguration, 'applyRuntimeConfigurationChange'> {
  preview(target: RuntimeSelectionTarget, stored: readonly SessionSelection[]): DeletionPreview;
  prepare(target: RuntimeSelectionTarget): PreparedDeletion;
  applyCatalogAvailability(catalog: ModelCatalogSnapshot): void;
}

/** The execution of sessions, as far as it is needed here. */
export interface SelectionUsers {
  readonly configuration: Pick<RuntimeConfiguration, 'applyRuntimeConfigurationChange'>;
  readonly selections: Pick<
    ExecutionSelections,
    | 'getRuntimeSelectionUsage'
    | 'prepareSelectionDeletion'
    | 'applyExplicitSelectionDeletion'
    | 'applyCatalogAvailability'
  >;
}

export function createDeletionRuntime({ configuration, selections }: SelectionUsers): DeletionRuntime {
  return {
    preview(target, stored) {
      const usage = selections.getRuntimeSelectionUsage(target);
      const sessions = [
        ...stored.map(({ sessionKey }) => sessionKey),
        ...usage.map((use) => sessionHostKey(use.session)),
      ];
      return {
        affectedSessions: new Set(sessions).size,
        activeTurns: usage.filter(({ activeTurn }) => activeTurn).length,
        queuedMessages: usage.reduce((sum, { queuedMessages }) => sum + queuedMessages, 0),
      };
    },

    prepare(target) {
      const hold = selections.prepareSelectionDeletion(target);
      return {
        async commit(catalog) {
          const vendorTypes = new Set(hold.usage.map(({ selection }) => selection.vendorType));
          const { catalogRevision } = catalog;
          const moves = Array.from(vendorTypes, (vendorType) => {
            const fallback = officialChoice(catalog, vendorType);
            return selections.applyExplicitSelectionDeletion({ target, vendorType, catalogRevision, fallback });
          });
          await Promise.allSettled(moves);
          hold.release();
        },
        rollback: () => hold.rollback(),
      };
    },

    applyRuntimeConfigurationChange: (change) => configuration.applyRuntimeConfigurationChange(change),
    applyCatalogAvailability: (catalog) => selections.applyCatalogAvailability(catalog),
  };
}

function officialChoice({ suppliers }: ModelCatalogSnapshot, vendorType: VendorType): SelectionChoice | undefined {
  const supplier = suppliers.find(
    ({ supplierKind, availableVendorTypes, models }) =>
      supplierKind === 'official' && availableVendorTypes.includes(vendorType) && models.length > 0,
  );
  const model = supplier?.models[0];
  return supplier && model && { supplierId: supplier.supplierId, modelId: model.modelId };
}
