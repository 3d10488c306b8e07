import { errorResult, succeeded, type VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import { type PermissionMode, sessionHostKey, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type {
  ExecutionSelection,
  QueuePausedReason,
  QueueState,
  SelectionChoice,
  Sendability,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import { errorMessage } from '../../kit/errors.ts';
import { toErrorResult } from './execution-errors.ts';
import type { Caller } from '../contract/ports.ts';
import {
  hasConfigurationTrouble,
  type RuntimeConfiguration,
  type RuntimeSelectionTarget,
  type StoreSelection,
} from './runtime-configuration.ts';
import type { SessionRuntimeRecord } from './runtime-record.ts';
import type { SessionRecords } from './session-records.ts';
import { normalizedSelection, resolveSelection, type SupplierCatalog } from './supplier-catalog.ts';

export interface RuntimeSelectionUsage {
  session: SessionRef;
  selection: ExecutionSelection;
  activeTurn: boolean;
  queuedMessages: number;
}

/** Sessions that wait while something that they use is being deleted. */
export interface SelectionDeletionHold {
  usage: RuntimeSelectionUsage[];
  /** The deletion is done. */
  release(): void;
  /** Nothing has been deleted. */
  rollback(): void;
}

export interface ExplicitSelectionDeletion {
  target: RuntimeSelectionTarget;
  catalogRevision: number;
}

export interface ExecutionSelectionOptions {
  catalog: SupplierCatalog;
  configuration: RuntimeConfiguration;
  records: SessionRecords;
  storeSelection: StoreSelection;
}

interface HeldSession {
  sendability: Sendability;
  state: QueueState;
  pausedReason: QueuePausedReason | undefined;
}

/** Which model and permission mode sessions work with, whether they run or not. */
export class ExecutionSelections {
  readonly #options: ExecutionSelectionOptions;
  /** For sessions that do not run: their next start takes it. */
  readonly #inactive = new Map<string, { selection?: ExecutionSelection; permissionMode?: PermissionMode }>();
  /** Sessions that wait for the end of a deletion, as they were before. */
  readonly #held = new Map<SessionRuntimeRecord, HeldSession & { holds: number }>();
  /** The latest change of each session wins. */
  readonly #latestChanges = new Map<string, object>();

  constructor(options: ExecutionSelectionOptions) {
    this.#options = options;
  }

  inactive(session: SessionRef): { selection?: ExecutionSelection; permissionMode?: PermissionMode } {
    return { ...this.#inactive.get(sessionHostKey(session)) };
  }

  /** What was chosen before the session's agent runs counts for its start, or else for the next turn. */
  takeOver(record: SessionRuntimeRecord, session: SessionRef): void {
    const { selection, permissionMode } = this.inactive(session);
    this.#inactive.delete(sessionHostKey(session));
    if (selection) record.selection = selection;
    if (permissionMode) record.permission.requestForNextTurn(permissionMode);
  }

  forget(session: SessionRef): void {
    this.#inactive.delete(sessionHostKey(session));
    this.#latestChanges.delete(sessionHostKey(session));
  }

  forgetAll(): void {
    this.#inactive.clear();
    this.#latestChanges.clear();
  }

  setPermissionMode(session: SessionRef, permissionMode: PermissionMode): void {
    const record = this.#options.records.get(session);
    if (!record) {
      this.#inactive.set(sessionHostKey(session), { ...this.inactive(session), permissionMode });
      return;
    }
    record.permission.requestForNextTurn(permissionMode);
    record.runtime?.permissionModeChosen?.();
  }

  async changeExecutionSelection(session: SessionRef, wanted: SelectionChoice, caller: Caller): Promise<VoidResult> {
    const key = sessionHostKey(session);
    const change = {};
    this.#latestChanges.set(key, change);
    const isOvertaken = (): boolean => this.#latestChanges.get(key) !== change;
    const { catalog } = this.#options;
    const { vendorType } = session;
    try {
      await resolveSelection(catalog, vendorType, wanted);
      if (isOvertaken()) return succeeded(undefined);
      const choice = await normalizedSelection(catalog, vendorType, wanted);
      const catalogRevision = await catalog.getCatalogRevision();
      if (isOvertaken()) return succeeded(undefined);
      caller.check();
      const record = this.#options.records.get(session);
      const selection = { ...choice, vendorType, catalogRevision };
      if (record) return await this.#changeLive(record, selection);
      this.#inactive.set(key, { ...this.inactive(session), selection });
      await this.#options.storeSelection(session, selection);
      return succeeded(undefined);
    } catch (failure) {
      const isRefused = errorMessage(failure) === 'unsupported_capability';
      return isRefused ? errorResult('unsupported_capability') : toErrorResult(failure);
    }
  }

  async #changeLive(record: SessionRuntimeRecord, choice: ExecutionSelection): Promise<VoidResult> {
    const catalogRevision = Math.max(choice.catalogRevision, record.catalogRevision);
    const selection = { ...choice, catalogRevision };
    const link = record.slot.usableLink;
    const changesSupplier = (link?.configuration ?? record).selection.supplierId !== selection.supplierId;
    if (changesSupplier && record.persistenceMode === 'ephemeral') return errorResult('unsupported_capability');
    const isBlocked = hasConfigurationTrouble(record);
    record.select(selection);
    record.publish({ type: 'sendability.changed', sendability: { canSend: true } });
    // At rest it goes on only when its agent has the new model.
    if (record.turnRuns && record.queue.pausedReason === 'selection_required') record.queue.continueQueue();
    if (changesSupplier && link) record.setConfigurationState('restart_required');
    // Only a running agent can refuse a model, so only then the choice is not yet certain.
    const isCertain = changesSupplier || !link;
    record.selectionToStore = isCertain ? undefined : selection;
    if (isCertain) await this.#options.storeSelection(record.session, selection);
    // Otherwise the next message brings the agent in line, or its next start.
    const isWanted = isBlocked || (link && record.queue.length === 0);
    if (!isWanted || record.turnRuns) return succeeded(undefined);
    const outcome = await this.#options.configuration.applyNow(record);
    return outcome === 'unsupported_capability' ? errorResult(outcome) : succeeded(undefined);
  }

  // ---- The catalog changes ----

  getRuntimeSelectionUsage(target?: RuntimeSelectionTarget): RuntimeSelectionUsage[] {
    const records = target ? this.#options.configuration.recordsWith(target) : this.#options.records.getAll();
    return records.flatMap(({ session, snapshot: { selection }, turnRuns: activeTurn, queue }) =>
      selection ? [{ session, selection, activeTurn, queuedMessages: queue.length }] : [],
    );
  }

  prepareSelectionDeletion(target: RuntimeSelectionTarget): SelectionDeletionHold {
    const records = this.#options.configuration.recordsWith(target);
    const holds = records.map((record) => this.#hold(record));
    const end = (): void => {
      for (const release of holds.splice(0)) release();
    };
    return { usage: this.getRuntimeSelectionUsage(target), release: end, rollback: end };
  }

  /** Several deletions may hold a session: it goes on after the last, provided that it still has a model. */
  #hold(record: SessionRuntimeRecord): () => void {
    const { sendability } = record.snapshot;
    const { state, pausedReason } = record.queue;
    const held = this.#held.get(record) ?? { sendability, state, pausedReason, holds: 0 };
    held.holds++;
    this.#held.set(record, held);
    const releaseQueue = record.queue.acquireDispatchHold();
    record.publish({ type: 'sendability.changed', sendability: { canSend: false, reason: 'provider_unavailable' } });
    record.queue.pause('provider_unavailable');
    return () => {
      held.holds--;
      if (held.holds === 0) {
        this.#held.delete(record);
        if (record.snapshot.selection) restore(record, held);
      }
      releaseQueue();
    };
  }

  /** Another model may belong to another company, or be billed: only the user puts it in the place of the deleted one. */
  async applyExplicitSelectionDeletion({ target, catalogRevision }: ExplicitSelectionDeletion): Promise<void> {
    const deletions = this.#options.configuration.recordsWith(target).map(async (record) => {
      record.catalogRevision = Math.max(record.catalogRevision, catalogRevision);
      record.publish({ type: 'execution_selection.changed' });
      waitForSelection(record);
      await this.#options.configuration.stopBetweenTurns(record);
    });
    await Promise.all(deletions);
  }

  /** A deleted model that the user has put back looks chosen, and needs no new choice. */
  applyRestoredModels({ suppliers, catalogRevision }: ModelCatalogSnapshot): void {
    for (const record of this.#options.records.getAll()) {
      const { selection, snapshot, queue } = record;
      const supplier = suppliers.find(({ supplierId }) => supplierId === selection.supplierId);
      const isBack = !snapshot.selection && supplier?.models.some(({ modelId }) => modelId === selection.modelId);
      if (!isBack) continue;
      record.select({ ...selection, catalogRevision });
      record.publish({ type: 'sendability.changed', sendability: { canSend: true } });
      // Without messages that wait, the next one starts the agent.
      if (queue.length > 0) void this.#options.configuration.applyNow(record);
    }
  }

  applyCatalogAvailability({ suppliers }: ModelCatalogSnapshot): void {
    for (const record of this.#options.records.getAll()) {
      const { selection, configurationState, sendability } = record.snapshot;
      if (!selection) continue;
      const offers = suppliers.filter(
        ({ supplierId, availableVendorTypes, vendorType, models }) =>
          supplierId === selection.supplierId &&
          (availableVendorTypes ?? [vendorType]).includes(selection.vendorType) &&
          models.some(({ modelId }) => modelId === selection.modelId),
      );
      if (offers.length !== 1) waitForSelection(record);
      else if (!configurationState || sendability.reason === 'selection_required') {
        record.publish({ type: 'sendability.changed', sendability: { canSend: true } });
        if (record.queue.pausedReason === 'selection_required') record.queue.continueQueue();
      }
    }
  }
}

function waitForSelection(record: SessionRuntimeRecord): void {
  record.publish({ type: 'sendability.changed', sendability: { canSend: false, reason: 'selection_required' } });
  record.queue.pause('selection_required');
}

/** What has changed in the meantime stays. */
function restore(record: SessionRuntimeRecord, { sendability, state, pausedReason }: HeldSession): void {
  const { queue, snapshot } = record;
  if (snapshot.sendability.reason === 'provider_unavailable')
    record.publish({ type: 'sendability.changed', sendability });
  if (queue.pausedReason === 'provider_unavailable') queue.restorePauseState(state, pausedReason);
}
