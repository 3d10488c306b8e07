/*
 * Takes a new chat from its creation to the moment an agent accepts its first message, for the
 * window and for remote callers. The drafts, with their busy marks and locks, lie in the
 * controller; this class adds what has to wait, such as catalog lookups and folder checks, and
 * turns errors into result envelopes. While it waits, a sign-in can end or a draft can go, so
 * authority is checked again before a draft is created, moved or given another model. Project
 * updates and submits hold the busy mark of a draft until they end, and bumpRevision tells the
 * pages of changes that no event reports.
 */
import { Scope } from '#app-shared/base/scope.ts';
import { temporaryTitle } from '#app-shared/base/text.ts';
import { hostLocale, message } from '#app-shared/messages/messages.ts';
import type { ResultEnvelope, VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { RegisteredInputFile, SubmitMessageResult } from '#shared-types/local-cli-chat/results.ts';
import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import type { CapabilitiesByVendor, DraftSession, SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import { isExistingDirectory } from '../../../kit/folder-looks.ts';
import { answerOf, outcomeOf, toOperationFailure } from '../operation-failure.ts';
import type { DefaultDraftWorkingDirectory } from './default-draft-working-directory.ts';
import {
  type AcceptedDraft,
  type DraftOwnership,
  type DraftProject,
  type DraftProjection,
  type DraftRequest,
  DraftSessionController,
} from './draft-session-controller.ts';
import type {
  AuthorizationLease,
  Caller,
  DraftAcceptance,
  DraftPort,
  RemoteBrowser,
  RemoteCaller,
} from '../../contract/ports.ts';
import { normalizedSelection, resolveSelection, type SupplierCatalog } from '../supplier-catalog.ts';

export interface AcceptedDraftSelection
  extends AcceptedDraft, Pick<DraftAcceptance, 'draftId' | 'selection' | 'persistenceMode'> {}

/** Where a paired browser wants a draft to work, as long as that folder is still the same. */
export interface PreparedDirectory {
  workingDirectory: string;
  /**
   * Without a project the draft loses its earlier project and projectRoot, and keeps only the
   * folder.
   */
  project?: DraftProject;
  /**
   * Runs after prepare and before the draft is touched: an error here leaves the folder of the
   * draft as it was and turns the receipt to "failed".
   */
  assertCurrent(): Promise<void> | void;
}

export type ProjectedDraft = DraftSession & DraftProjection;

export interface DraftOperationsOptions {
  catalog: SupplierCatalog;
  defaultWorkingDirectory: Pick<DefaultDraftWorkingDirectory, 'resolve'>;
  getCapabilities(): CapabilitiesByVendor;
  remoteCaller: Pick<RemoteCaller, 'current'>;
  /** The language of the pages. */
  readLocale(): string;
  /** A draft has become a session, which the host now lists and remembers. */
  onDraftAcceptedSelection(accepted: AcceptedDraftSelection): Promise<void> | void;
  callerOf(lease?: AuthorizationLease, operationId?: string): Caller;
  /** The workbench looks different now, and no event tells of it. */
  bumpRevision(): void;
}

/**
 * Drafts made here are bound to this vendor; lockAccepted refuses a session of another one with
 * draft_vendor_mismatch.
 */
const vendorType = 'claude_code';

/** New chats, as the window and paired browsers work on them. */
export class DraftOperations implements DraftPort {
  readonly #drafts = new DraftSessionController();
  readonly #options: DraftOperationsOptions;
  /** The newest choice of a model for each draft counts. */
  readonly #choices = new Map<string, Scope>();

  constructor(options: DraftOperationsOptions) {
    this.#options = options;
  }

  get(draftId: string): DraftSession | undefined {
    return this.#drafts.get(draftId);
  }

  /** A paired browser sees its own drafts only. */
  list(): ProjectedDraft[] {
    const drafts = this.#drafts.list();
    // Without a remote caller the plain drafts go out, without the project and receipt that
    // #projected adds.
    if (!this.#options.remoteCaller.current()) return drafts;
    return drafts.filter(({ draftId }) => this.#isOwn(draftId)).map(({ draftId }) => this.#projected(draftId));
  }

  /**
   * A local caller passes without a look at the draft, so a missing one is noticed only by the
   * controller. For a browser, an ended sign-in is reported first; a missing draft then fails with
   * draft_not_mutable, just like one of somebody else.
   */
  assertRemoteDraftOwner(draftId: string): void {
    const remote = this.#options.remoteCaller.current();
    if (remote && !remote.isCurrent()) throw new Error('remote_authorization_revoked');
    if (remote && !this.#drafts.isOwned(draftId, ownershipOf(remote))) throw new Error('draft_not_mutable');
  }

  // ---- Beginning ----

  createDraftSession(
    request: DraftRequest,
    chosenDirectory?: string,
    accountId = '',
  ): Promise<ResultEnvelope<DraftSession>> {
    return answerOf(async () => {
      const { catalog, getCapabilities, defaultWorkingDirectory, remoteCaller } = this.#options;
      const caller = this.#options.callerOf(undefined, request.operationId);
      // The result is not used: what counts is that a rejection ends the creation here.
      await resolveSelection(catalog, vendorType, request);
      const { requestedReasoningEffort } = await normalizedSelection(catalog, vendorType, request);
      caller.check();
      if (request.persistenceMode === 'ephemeral' && !getCapabilities()[vendorType].temporarySession) {
        throw new Error('unsupported_capability');
      }
      const catalogRevision = await catalog.getCatalogRevision();
      caller.check();
      // A directory of blanks counts as none and leads to the default folder. A chosen one becomes
      // both workingDirectory and projectRoot.
      const projectRoot = chosenDirectory?.trim() ? chosenDirectory : undefined;
      if (projectRoot && !(await isExistingDirectory(projectRoot))) throw new Error('working_directory_missing');
      // This may make a folder on disk, so it comes after the checks above: a request refused
      // there leaves no folder behind.
      const workingDirectory = projectRoot ?? (await defaultWorkingDirectory.resolve(request.composerContextId));
      caller.check();
      // Read after the last wait, so the draft belongs to the caller of this moment. The accountId
      // argument counts only when there is no remote caller.
      const remote = remoteCaller.current();
      const draft = this.#drafts.create(
        { ...request, requestedReasoningEffort },
        { vendorType, catalogRevision, workingDirectory, projectRoot },
        remote ? ownershipOf(remote) : { accountId },
      );
      this.#options.bumpRevision();
      return draft;
    });
  }

  resolveDraftImplicitDirectory({ composerContextId }: DraftSession): Promise<string> {
    return this.#options.defaultWorkingDirectory.resolve(composerContextId);
  }

  // ---- Changes ----

  changeExecutionSelection(
    { draftId, operationId, ...wanted }: SelectionChoice & { operationId: string; draftId: string },
    lease?: AuthorizationLease,
  ): Promise<VoidResult> {
    return outcomeOf(async () => {
      const { catalog, callerOf } = this.#options;
      this.assertRemoteDraftOwner(draftId);
      const choices = this.#choices.get(draftId) ?? new Scope();
      this.#choices.set(draftId, choices);
      // Makes the token of an earlier call stale. If choice A still waits for the catalog when B
      // arrives, A finds isCurrent false below and cannot overwrite B, whichever lookup ends
      // first.
      const latest = choices.renew();
      const caller = callerOf(lease, operationId);
      await resolveSelection(catalog, vendorType, wanted);
      const selection = await normalizedSelection(catalog, vendorType, wanted);
      const catalogRevision = await catalog.getCatalogRevision();
      caller.check();
      // An overtaken choice ends without an error and without a new revision.
      if (!latest.isCurrent) return;
      // The draft may have gone while the catalog was awaited.
      this.assertRemoteDraftOwner(draftId);
      this.#drafts.changeExecutionSelection(draftId, selection, catalogRevision);
      this.#options.bumpRevision();
    });
  }

  setDraftPermissionMode({
    draftId,
    permissionMode,
  }: {
    draftId: string;
    permissionMode: PermissionMode;
  }): Promise<VoidResult> {
    // Nothing is awaited in here, so one look at the owner is enough.
    return outcomeOf(() => {
      this.assertRemoteDraftOwner(draftId);
      this.#drafts.changePermissionMode(draftId, permissionMode);
      this.#options.bumpRevision();
    });
  }

  acceptRegisteredFilesForTarget(draftId: string, files: readonly RegisteredInputFile[]): Promise<VoidResult> {
    return outcomeOf(() => {
      this.#drafts.addRegisteredFiles(draftId, files);
      this.#options.bumpRevision();
    });
  }

  setProjectMetadata(draftId: string, project?: DraftProject): void {
    this.#drafts.setProjectMetadata(draftId, project);
  }

  /** The browser that asked can follow the receipt in its snapshots. */
  async updateDraftProject(
    draftId: string,
    operationId: string,
    prepare: (draft: DraftSession) => Promise<PreparedDirectory>,
  ): Promise<ResultEnvelope<ProjectedDraft>> {
    const tell = (state: 'pending' | 'applied' | 'failed'): void => {
      this.#drafts.setProjectReceipt(draftId, { operationId, state });
      this.#options.bumpRevision();
    };
    // A refusal must return before the second try: its finally would otherwise clear the busy mark
    // of the operation that is already running, and a receipt would replace that one's.
    try {
      this.assertRemoteDraftOwner(draftId);
      this.#drafts.beginOperation(draftId, 'project');
    } catch (reason) {
      return toOperationFailure(reason);
    }
    try {
      tell('pending');
      // The draft exists, because beginOperation throws for a missing one and nothing is awaited
      // in between.
      const { workingDirectory, project, assertCurrent } = await prepare(this.#drafts.get(draftId)!);
      await assertCurrent();
      this.assertRemoteDraftOwner(draftId);
      this.#drafts.changeWorkingDirectory(draftId, {
        workingDirectory,
        ...(project && { projectRoot: workingDirectory }),
      });
      this.#drafts.setProjectMetadata(draftId, project);
      tell('applied');
      return { ok: true, data: this.#projected(draftId) };
    } catch (reason) {
      // The draft may have been discarded during prepare. Writing a receipt would then throw
      // draft_missing and hide the real reason.
      if (this.#drafts.get(draftId)) tell('failed');
      return toOperationFailure(reason);
    } finally {
      this.#drafts.endOperation(draftId);
    }
  }

  // ---- The first message ----

  /** One message at a time; none after one that the agent may have. */
  async submit(
    draftId: string,
    send: () => Promise<ResultEnvelope<SubmitMessageResult>>,
  ): Promise<ResultEnvelope<SubmitMessageResult>> {
    // Refused apart from the sending, so that a second submit cannot end the busy mark of the
    // first.
    try {
      this.assertRemoteDraftOwner(draftId);
      this.#drafts.beginOperation(draftId, 'submit');
    } catch (reason) {
      return toOperationFailure(reason);
    }
    let isUnknown = false;
    try {
      const result = await send();
      // An unknown acceptance leaves the draft marked "unknown", and beginOperation answers "busy"
      // from then on. When send throws, the flag stays false and the draft can be submitted again.
      isUnknown = result.ok && result.data.status === 'acceptance_unknown';
      return result;
    } finally {
      this.#drafts.endOperation(draftId, isUnknown);
    }
  }

  titleOf(text: string, resources: readonly ResourceDescriptor[]): string {
    const fileWord = message(hostLocale(this.#options.readLocale()), 'localCliChat.temporaryFileTitle');
    return temporaryTitle(text, resources, fileWord);
  }

  /**
   * The order matters: the text is written first, because a locked draft refuses changes, and
   * lockAccepted copies the folder before #forget deletes the entry. The host hears of the session
   * when the draft has already left the list.
   */
  async accepted({ draftId, session, text, resources, selection, persistenceMode }: DraftAcceptance): Promise<void> {
    this.#drafts.updateEditor(draftId, text, resources);
    const accepted = this.#drafts.lockAccepted(draftId, session, this.titleOf(text, resources));
    this.#forget(draftId);
    await this.#options.onDraftAcceptedSelection({ ...accepted, draftId, selection, persistenceMode });
  }

  // ---- The end ----

  discardTemporaryDraft(draftId: string): boolean {
    // A missing draft gives false, like a persistent one.
    const isTemporary = this.#drafts.get(draftId)?.persistenceMode === 'ephemeral';
    if (isTemporary) this.#forget(draftId);
    return isTemporary;
  }

  discardAll(): void {
    this.#drafts.discardAll();
    // A choice still waiting for the catalog finds no draft to write to when it goes on.
    this.#choices.clear();
  }

  #forget(draftId: string): void {
    this.#drafts.discard(draftId);
    this.#choices.delete(draftId);
    this.#options.bumpRevision();
  }

  /**
   * Only for a draft that exists: for a missing one the spread would give an object without a
   * draftId instead of an error.
   */
  #projected(draftId: string): ProjectedDraft {
    return { ...this.#drafts.get(draftId)!, ...this.#drafts.projection(draftId) };
  }

  /**
   * Turns the refusal into a filter for list, so a browser whose sign-in has ended gets an empty
   * list and no error.
   */
  #isOwn(draftId: string): boolean {
    try {
      this.assertRemoteDraftOwner(draftId);
      return true;
    } catch {
      return false;
    }
  }
}

/**
 * Drops isCurrent because isOwned compares owners by deep equality, where functions are equal only
 * by reference. What remains can match on a later request.
 */
const ownershipOf = ({ isCurrent: _, ...owner }: RemoteBrowser): DraftOwnership => owner;
