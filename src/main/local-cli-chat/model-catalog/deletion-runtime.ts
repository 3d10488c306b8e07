/** What the sessions that run have to do with a change of the catalog. */
import { sessionHostKey } from '#shared-types/local-cli-chat/session.ts';
import type { DeletionPreview, ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { ExecutionSelections } from '../interaction/execution-selection.ts';
import type { RuntimeConfiguration, RuntimeSelectionTarget } from '../interaction/runtime-configuration.ts';
import type { SessionSelection } from './catalog-document.ts';

/** Sessions that wait until they know what becomes of their model. */
export interface PreparedDeletion {
  /** Each waits until the user has chosen another one. */
  commit(catalog: ModelCatalogSnapshot): Promise<void>;
  /**
   * Takes the place of commit when the target was not deleted after all.
   */
  rollback(): void;
}

/**
 * A deletion runs in steps: preview counts what is affected, prepare holds the sessions, then the
 * catalog changes, and commit gets the new snapshot. Whoever calls prepare must end it with commit
 * or rollback, or the hold remains.
 */
export interface DeletionRuntime extends Pick<RuntimeConfiguration, 'applyRuntimeConfigurationChange'> {
  preview(target: RuntimeSelectionTarget, stored: readonly SessionSelection[]): DeletionPreview;
  prepare(target: RuntimeSelectionTarget): PreparedDeletion;
  applyCatalogAvailability(catalog: ModelCatalogSnapshot): void;
  applyRestoredModels(catalog: ModelCatalogSnapshot): void;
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
    | 'applyRestoredModels'
  >;
}

export function createDeletionRuntime({ configuration, selections }: SelectionUsers): DeletionRuntime {
  return {
    preview(target, stored) {
      const usage = selections.getRuntimeSelectionUsage(target);
      // A session can be both stored and running. Both lists are brought to the same kind of key,
      // so that the Set counts it once: `a` and `b` stored with `b` and `c` running make 3
      // affected sessions.
      const sessions = [
        ...stored.map(({ sessionKey }) => sessionKey),
        ...usage.map((use) => sessionHostKey(use.session)),
      ];
      // Turns and queued messages come from the running sessions alone; a session that is merely
      // stored adds to neither.
      return {
        affectedSessions: new Set(sessions).size,
        activeTurns: usage.filter(({ activeTurn }) => activeTurn).length,
        queuedMessages: usage.reduce((sum, { queuedMessages }) => sum + queuedMessages, 0),
      };
    },

    prepare(target) {
      const hold = selections.prepareSelectionDeletion(target);
      return {
        async commit({ catalogRevision }) {
          // A rejection is swallowed so that the release below still happens; otherwise the
          // sessions would stay held. The release waits until the call has settled, and only the
          // revision of the new catalog is passed on.
          await selections.applyExplicitSelectionDeletion({ target, catalogRevision }).catch(() => {});
          hold.release();
        },
        rollback: () => hold.rollback(),
      };
    },

    applyRuntimeConfigurationChange: (change) => configuration.applyRuntimeConfigurationChange(change),
    applyCatalogAvailability: (catalog) => selections.applyCatalogAvailability(catalog),
    applyRestoredModels: (catalog) => selections.applyRestoredModels(catalog),
  };
}
