/*
 * Keeps drafts in memory, each in an entry with its owner, a busy mark and the session it was
 * locked to. Edits pass #changeable, which refuses missing and locked drafts; changes that must
 * not meet a running operation pass #assertIdle as well. A successful beginOperation needs its
 * endOperation, or the draft stays busy. Nothing here waits, so no other call can slip in between
 * a check and its change. Ownership is only answered by isOwned, so callers have to ask before
 * they change a draft.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { RegisteredInputFile } from '#shared-types/local-cli-chat/results.ts';
import { defineCodec } from '#shared-types/codec.ts';
import {
  isSameSession,
  type PermissionMode,
  permissionMode,
  type PersistenceMode,
  type SessionRef,
  type VendorType,
} from '#shared-types/local-cli-chat/session.ts';
import type { DraftSession, SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import { present } from '../../adapters/native-values.ts';

export interface DraftRequest extends SelectionChoice {
  operationId: string;
  permissionMode: PermissionMode;
  composerContextId?: string;
  persistenceMode?: PersistenceMode;
}

export interface DraftPlace {
  workingDirectory: string;
  /**
   * Set when a folder was chosen, absent when the default one serves.
   */
  projectRoot?: string;
}

/** Who made a draft. One of a paired browser belongs to that browser, as long as the same sign-in lasts. */
export interface DraftOwnership {
  accountId: string;
  authEpoch?: string;
  computerId?: string;
  authorizationId?: string;
}

export interface DraftProject {
  projectId: string;
  name: string;
}

/** What a paired browser sees of a draft besides the draft. */
export interface DraftProjection {
  project?: DraftProject;
  projectUpdate?: { operationId: string; state: 'pending' | 'applied' | 'failed' };
}

export interface AcceptedDraft extends DraftPlace {
  session: SessionRef;
  title: string;
  titleSource: 'temporary';
}

interface Entry extends DraftProjection {
  /** Replaced by every change, never changed itself. */
  draft: DraftSession;
  readonly ownership: DraftOwnership;
  /** "unknown": nobody knows whether the agent has the message. The draft is not sent again. */
  busy?: 'submit' | 'project' | 'unknown' | undefined;
  /**
   * Once set, edits and new operations fail with draft_locked.
   */
  lockedSession?: SessionRef;
}

/** New chats, until an agent has accepted their first message. They are not written down. */
export class DraftSessionController {
  readonly #entries = new Map<string, Entry>();

  create(
    request: DraftRequest,
    { vendorType, catalogRevision, ...place }: DraftPlace & { vendorType: VendorType; catalogRevision: number },
    ownership: DraftOwnership,
  ): DraftSession {
    // Comes first, so a refused request leaves no entry.
    validateDraftRequest(request);
    const draft = present<DraftSession>({
      draftId: randomUUID(),
      persistenceMode: request.persistenceMode ?? 'persistent',
      composerContextId: request.composerContextId?.trim(),
      vendorType,
      supplierId: request.supplierId.trim(),
      modelId: request.modelId.trim(),
      catalogRevision,
      requestedReasoningEffort: request.requestedReasoningEffort?.trim(),
      permissionMode: request.permissionMode,
      ...place,
      text: '',
      resources: [],
    });
    this.#entries.set(draft.draftId, { draft, ownership });
    return draft;
  }

  get(draftId: string): DraftSession | undefined {
    return this.#entries.get(draftId)?.draft;
  }

  list(): DraftSession[] {
    return [...this.#entries.values()].map(({ draft }) => draft);
  }

  isOwned(draftId: string, owner: DraftOwnership): boolean {
    // Each member has to match: an owner with only accountId "a" differs from one with accountId
    // "a" and an authEpoch. A missing draft belongs to nobody.
    return isDeepStrictEqual(this.#entries.get(draftId)?.ownership, owner);
  }

  // ---- What is written ----

  updateEditor(draftId: string, text: string, resources: ResourceDescriptor[]): void {
    // Replaces text and resources as a whole. There is no idle check, since the accepted text may
    // be written while the submit still holds its mark.
    this.#change(draftId, { text, resources });
  }

  addRegisteredFiles(draftId: string, files: readonly RegisteredInputFile[]): void {
    const { draft } = this.#changeable(draftId);
    // Keyed by resourceId, a later file replaces an earlier one but keeps its place: a, b with new
    // b, c gives a, new b, c.
    const resources = new Map(
      [...draft.resources, ...files.map(({ resource }) => resource)].map((resource) => [resource.resourceId, resource]),
    );
    this.#change(draftId, { resources: [...resources.values()] });
  }

  // ---- Where and how it runs ----

  changeWorkingDirectory(draftId: string, { workingDirectory, projectRoot }: DraftPlace): void {
    // Missing and locked drafts are reported before a blank folder. Being busy is no obstacle,
    // because updateDraftProject calls this under its own "project" mark.
    this.#changeable(draftId);
    if (workingDirectory.trim() === '') throw new Error('working_directory_missing');
    this.#change(draftId, { workingDirectory, projectRoot });
  }

  changePermissionMode(draftId: string, permissionMode: PermissionMode): void {
    this.#assertIdle(draftId);
    this.#change(draftId, { permissionMode });
  }

  changeExecutionSelection(
    draftId: string,
    { supplierId, modelId, requestedReasoningEffort }: SelectionChoice,
    catalogRevision: number,
  ): void {
    // The selection cannot change under a message that is being sent, nor after one whose fate is
    // unknown.
    this.#assertIdle(draftId);
    this.#change(draftId, { supplierId, modelId, requestedReasoningEffort, catalogRevision });
  }

  // ---- The project that a paired browser has chosen ----

  projection(draftId: string): DraftProjection {
    const { project, projectUpdate } = this.#entries.get(draftId) ?? {};
    return present({ project, projectUpdate });
  }

  setProjectMetadata(draftId: string, project: DraftProject | undefined): void {
    // Changes the entry, not the draft, so the draft object stays the same.
    this.#changeable(draftId).project = project;
  }

  setProjectReceipt(draftId: string, projectUpdate: NonNullable<DraftProjection['projectUpdate']>): void {
    // Works while busy: the "pending" receipt is written after beginOperation.
    this.#changeable(draftId).projectUpdate = projectUpdate;
  }

  // ---- Its way into a session ----

  beginOperation(draftId: string, kind: 'submit' | 'project'): void {
    // "unknown" counts as busy too, so neither kind can begin after it.
    this.#assertIdle(draftId);
    this.#changeable(draftId).busy = kind;
  }

  endOperation(draftId: string, isUnknown = false): void {
    const entry = this.#entries.get(draftId);
    // A missing draft is no error, since callers run this in a finally, where a throw would
    // replace their result. It clears whatever mark is set, so only the one whose beginOperation
    // succeeded may call it.
    if (entry) entry.busy = isUnknown ? 'unknown' : undefined;
  }

  /** From here on the draft stands for that session. */
  lockAccepted(draftId: string, session: SessionRef, title: string): AcceptedDraft {
    const entry = this.#entries.get(draftId);
    if (!entry) throw new Error('draft_missing');
    const { draft, lockedSession } = entry;
    // Locking again to the same session is allowed, which is why #changeable is not used here: it
    // would refuse the repeat.
    if (lockedSession && !isSameSession(lockedSession, session)) throw new Error('draft_locked');
    if (draft.vendorType !== session.vendorType) throw new Error('draft_vendor_mismatch');
    // Set after the checks, so a refused session leaves the draft open.
    entry.lockedSession = session;
    const { workingDirectory, projectRoot } = draft;
    return {
      session,
      workingDirectory,
      ...(projectRoot !== undefined && { projectRoot }),
      title,
      titleSource: 'temporary',
    };
  }

  discard(draftId: string): void {
    this.#entries.delete(draftId);
  }

  discardAll(): void {
    this.#entries.clear();
  }

  #changeable(draftId: string): Entry {
    const entry = this.#entries.get(draftId);
    if (!entry) throw new Error('draft_missing');
    if (entry.lockedSession) throw new Error('draft_locked');
    return entry;
  }

  #assertIdle(draftId: string): void {
    if (this.#changeable(draftId).busy) throw new Error('busy');
  }

  /**
   * Builds a new draft, so one handed out earlier keeps its old values. Given members win even
   * when undefined: that is how changeWorkingDirectory takes away a projectRoot.
   */
  #change(draftId: string, members: Partial<DraftSession>): void {
    const entry = this.#changeable(draftId);
    entry.draft = present({ ...entry.draft, ...members });
  }
}

/**
 * The codes for members that are present but blank. The order counts: with both supplierId and
 * modelId blank, provider_unavailable is thrown.
 */
const refusalOfBlank = {
  operationId: 'invalid_operation',
  supplierId: 'provider_unavailable',
  modelId: 'model_unavailable',
  requestedReasoningEffort: 'invalid_reasoning_effort',
  composerContextId: 'invalid_request',
} as const;

function validateDraftRequest(request: DraftRequest): void {
  for (const [member, code] of Object.entries(refusalOfBlank)) {
    // A missing optional member passes, since undefined is not an empty string; "  " is trimmed to
    // one and refused.
    if (request[member as keyof typeof refusalOfBlank]?.trim() === '') throw new Error(code);
  }
  // The type alone does not hold at run time, so the value itself is parsed.
  if (!defineCodec(permissionMode).safeParse(request.permissionMode).success)
    throw new Error('invalid_permission_mode');
}
