import {
  type PermissionMode,
  type PersistenceMode,
  sessionHostKey,
  type SessionRef,
  type VendorType,
} from '#shared-types/local-cli-chat/session.ts';
import type {
  DraftSession,
  ExecutionSelection,
  SelectionChoice,
  Sendability,
  VendorCapabilities,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { Caller, MessageOwner } from '../contract/ports.ts';
import { PreparedChat, type PreparedChatOptions } from './prepared-chat.ts';
import { publicReason, SessionExecutionError } from './execution-errors.ts';
import type { ExecutionSelections } from './execution-selection.ts';
import { hasConfigurationTrouble } from './runtime-configuration.ts';
import { type RuntimeHost, type SessionPlace, SessionRuntimeRecord, type SessionStart } from './runtime-record.ts';
import type { SessionRecords } from './session-records.ts';
import { normalizedSelection, resolveSelection, type SupplierCatalog } from './supplier-catalog.ts';

/** Where and with what a stored session goes on. */
export interface ExistingSessionContext extends Partial<SelectionChoice> {
  permissionMode: PermissionMode;
  workingDirectory: string;
  projectRoot?: string;
  sendability: Sendability;
}

export interface ResolvedSession {
  session: SessionRef;
  workingDirectory: string;
  projectRoot?: string;
  operation: 'start' | 'resume';
  persistenceMode: PersistenceMode;
}

/** A new chat whose first message is being written. */
export interface NewChat extends SelectionChoice {
  persistenceMode: PersistenceMode;
  workingDirectory: string;
  projectRoot?: string;
}

export interface LiveSessionsOptions extends Omit<RuntimeHost, 'sessions'>, Pick<PreparedChatOptions, 'stateOfFolder'> {
  records: SessionRecords;
  selections: ExecutionSelections;
  managedCliRegistry: {
    getLaunchTarget(
      vendorType: VendorType,
    ): { ok: true; executablePath: string; registrationId: string } | { ok: false };
    getCapabilities(vendorType: VendorType): VendorCapabilities;
  };
  catalog: SupplierCatalog;
  existingSessions: { resolve(session: SessionRef): Promise<ExistingSessionContext | undefined> };
  sessionMcpPreferences: {
    readDisabled(session: SessionRef, persistenceMode: PersistenceMode): Promise<readonly string[]>;
  };
  resolveDefaultPermissionMode(): Promise<PermissionMode>;
  /** The first process of a session has started. A failure stops it again. */
  onNativeSessionResolved(start: ResolvedSession): Promise<void>;
}

/** Starts sessions, and brings stored ones back. */
export class LiveSessions implements SessionPlace {
  readonly #options: LiveSessionsOptions;
  readonly #host: RuntimeHost;
  readonly #deleting = new Set<string>();
  readonly #prepared: PreparedChat;

  constructor(options: LiveSessionsOptions) {
    this.#options = options;
    this.#host = { ...options, sessions: this };
    this.#prepared = new PreparedChat({
      ...options,
      facts: options.configuration.facts,
      launchTarget: (vendorType) => this.launchTarget(vendorType),
      begin: (start) => new SessionRuntimeRecord(start, this.#host),
    });
  }

  async getOrResume(session: SessionRef, caller: Caller): Promise<SessionRuntimeRecord> {
    this.assertUsable(session);
    const record = await this.#open(session, caller);
    // An agent that is slow to answer amid its work is not replaced for that.
    if (record.started && record.turnRuns) return record;
    // Its model has been deleted: there is nothing to start it with until the user chooses another.
    if (record.started && !record.snapshot.selection) return record;
    await this.#sleepIfContinuedElsewhere(record);
    try {
      await record.slot.up(caller);
      this.#options.lifecycle.noteActivity(record);
    } catch (failure) {
      caller.check();
      this.assertUsable(session);
      throw failure;
    }
    if (hasConfigurationTrouble(record) && !record.turnRuns) await this.#options.configuration.applyNow(record);
    return record;
  }

  /** What was said in a terminal would vanish behind the next message: only a new process knows of it. */
  async #sleepIfContinuedElsewhere(record: SessionRuntimeRecord): Promise<void> {
    const isContinued = await record.runtime?.isContinuedElsewhere?.().catch(() => false);
    if (isContinued) await record.slot.down('sleep', () => record.isIdle).catch(() => {});
  }

  async #open(session: SessionRef, caller: Caller): Promise<SessionRuntimeRecord> {
    const { records, selections } = this.#options;
    let start: SessionStart | undefined;
    for (;;) {
      const record = records.find(session);
      if (record && !record.released) {
        if (record.started) return record;
        // A first start that has failed is tried again with what the session has by now: its model may be gone.
        const isStarting = record.slot.isBusy;
        if (start && !isStarting) record.selection = start.selection;
        if (start || isStarting) {
          selections.takeOver(record, session);
          return record;
        }
      }
      // What an earlier sign-in has left behind ends first.
      if (record?.released) await record.release();
      else if (start) records.set(session, new SessionRuntimeRecord(start, this.#host));
      else start = await this.#startOf(session);
      caller.check();
      this.assertUsable(session);
    }
  }

  async #startOf(session: SessionRef): Promise<SessionStart> {
    const { vendorType, nativeSessionId } = session;
    const context = await this.#options.existingSessions.resolve(session);
    if (!context) throw new SessionExecutionError('native_session_missing');
    const { permissionMode, workingDirectory, projectRoot, sendability } = context;
    if (!sendability.canSend) throw new SessionExecutionError(publicReason(sendability.reason));
    const selection =
      this.#options.selections.inactive(session).selection ?? (await this.#publishedSelection(vendorType, context));
    return {
      vendorType,
      nativeSessionId,
      persistenceMode: 'persistent',
      workingDirectory,
      ...(projectRoot !== undefined && { projectRoot }),
      permissionMode,
      selection,
    };
  }

  async #publishedSelection(
    vendorType: VendorType,
    { supplierId, modelId, requestedReasoningEffort }: Partial<SelectionChoice>,
  ): Promise<ExecutionSelection> {
    if (!supplierId || !modelId) throw new SessionExecutionError('provider_unavailable');
    const { catalog } = this.#options;
    const wanted = { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) };
    const choice = await normalizedSelection(catalog, vendorType, wanted);
    await resolveSelection(catalog, vendorType, choice);
    return { ...choice, vendorType, catalogRevision: await catalog.getCatalogRevision() };
  }

  /** Its first message will find the agent running. */
  prepareNewChat(chat: NewChat, caller: Caller): Promise<void> {
    const startOf = async (): Promise<SessionStart> => {
      const selection = await this.#publishedSelection('claude_code', chat);
      return startOfNew({ ...chat, permissionMode: await this.#options.resolveDefaultPermissionMode() }, selection);
    };
    return this.#prepared.keep(startOf, caller);
  }

  leaveNewChat(): Promise<void> {
    return this.#prepared.drop();
  }

  async startDraft(
    draft: DraftSession,
    { caller, owner }: { caller: Caller; owner: MessageOwner },
  ): Promise<SessionRuntimeRecord> {
    const { vendorType, persistenceMode } = draft;
    const { temporarySession } = this.#options.managedCliRegistry.getCapabilities(vendorType);
    if (persistenceMode === 'ephemeral' && !temporarySession) {
      throw new SessionExecutionError('unsupported_capability');
    }
    const selection = await this.#publishedSelection(vendorType, draft);
    const accountMode = await this.#options.resolveDefaultPermissionMode();
    caller.check();
    const start = startOfNew(draft, selection);
    const isOfWindow = typeof owner === 'number';
    const prepared = isOfWindow ? await this.#prepared.take(start) : undefined;
    const record = prepared ?? new SessionRuntimeRecord(start, this.#host);
    // A paired browser has chosen the mode for this chat alone.
    if (!isOfWindow) record.accountModeAtStart = accountMode;
    try {
      await record.slot.up(caller);
      return record;
    } catch (failure) {
      void record.release().catch(() => {});
      caller.check();
      throw failure;
    }
  }

  async enter(record: SessionRuntimeRecord, session: SessionRef): Promise<void> {
    const { records, selections, sessionMcpPreferences, onNativeSessionResolved } = this.#options;
    const known = records.find(session);
    const isNew = known !== record;
    if (isNew && known) throw new Error('Local CLI session runtime is already active');
    const { workingDirectory, projectRoot, persistenceMode } = record;
    await onNativeSessionResolved({
      session,
      workingDirectory,
      ...(projectRoot !== undefined && { projectRoot }),
      operation: isNew ? 'start' : 'resume',
      persistenceMode,
    });
    const disabled = await sessionMcpPreferences.readDisabled(session, persistenceMode);
    record.disabledMcpServerNames = new Set(disabled);
    selections.takeOver(record, session);
    records.set(session, record);
  }

  leave(record: SessionRuntimeRecord): void {
    this.#options.records.remove(record);
    this.#options.lifecycle.forgetSession(record);
  }

  launchTarget(vendorType: VendorType): { executablePath: string; registrationId: string } {
    const target = this.#options.managedCliRegistry.getLaunchTarget(vendorType);
    if (!target.ok) throw new SessionExecutionError('vendor_unavailable');
    return target;
  }

  assertUsable(session: SessionRef): void {
    if (this.#deleting.has(sessionHostKey(session))) throw new SessionExecutionError('session_busy');
  }

  /** The one that the next message runs on, whatever the session has used so far. */
  async supplierOf(session: SessionRef): Promise<string> {
    const { records, selections } = this.#options;
    const chosen = records.get(session)?.selection ?? selections.inactive(session).selection;
    return (chosen ?? (await this.#startOf(session)).selection).supplierId;
  }

  /** Nobody uses the session until the answered action is called. Nothing when it is fenced already. */
  fence(session: SessionRef): (() => void) | undefined {
    const key = sessionHostKey(session);
    if (this.#deleting.has(key)) return undefined;
    this.#deleting.add(key);
    let isFenced = true;
    return () => {
      if (isFenced) this.#deleting.delete(key);
      isFenced = false;
    };
  }
}

const startOfNew = (
  { persistenceMode, workingDirectory, projectRoot, permissionMode }: NewChat & Pick<SessionStart, 'permissionMode'>,
  selection: ExecutionSelection,
): SessionStart => ({
  vendorType: selection.vendorType,
  persistenceMode,
  workingDirectory,
  ...(projectRoot !== undefined && { projectRoot }),
  permissionMode,
  selection,
});
