/** What the parts of session execution know of each other. */
import type { ResultEnvelope, VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent, UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import type { InteractionRequest, ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { SubmitMessageRequest } from '#shared-types/local-cli-chat/requests.ts';
import type { SubmitMessageResult } from '#shared-types/local-cli-chat/results.ts';
import type { PermissionMode, PersistenceMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type {
  DraftSession,
  ExecutionSelection,
  RuntimeSnapshot,
  SelectionChoice,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { NativeInputRequest } from '../adapters/unified/native-input-mapper.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import type { AuthorizationLease as RequestLease } from '../authentication/index.ts';
import type { ResourceOwner } from '../authentication/resource-owner.ts';
import type { LocalCliDiagnostics } from '../diagnostics/index.ts';
import type { PermissionModeState } from '../adapters/permission-modes.ts';
import type {
  NativeComposerEvent,
  NativeInteraction,
  NativeRuntimeHandle,
  NativeTitleSettlement,
} from './native-runtime.ts';

/** Whoever asked for something: fails once his sign-in, his lease or his remote access has ended. Asked after every wait. */
export interface Caller {
  /** For the diagnostics of what he causes. */
  readonly operationId?: string;
  check(): void;
}

/** The right of one request to act for a signed-in window. */
export type AuthorizationLease = Pick<RequestLease, 'authEpoch' | 'assertCurrent'>;

// ---- Events ----

export interface RevisionClock {
  current(): number;
  next(): number;
}

/** The one way out for events. Whoever takes a revision emits its event in the same synchronous step. */
export interface EventOutlet {
  emit(events: readonly UnifiedEvent[]): void;
  setSink(sink: (batch: readonly UnifiedEvent[]) => void): void;
}

// ---- A live session ----

/** A session in use under one sign-in, as the features around it see it. It outlives its processes. */
export interface RuntimeRecord {
  readonly session: SessionRef;
  readonly persistenceMode: PersistenceMode;
  readonly workingDirectory: string;
  readonly projectRoot?: string;
  /** The installation of the agent that its process was started from. */
  readonly cliRegistrationId?: string;
  readonly diagnostics: LocalCliDiagnostics;
  /** To be read, neither kept nor changed. */
  readonly snapshot: Readonly<RuntimeSnapshot>;
  /** The running agent; absent while it starts, stops, sleeps, or does not answer. */
  readonly runtime?: NativeRuntimeHandle;
  /** From its release on nothing of the session is heard any more. */
  readonly released: boolean;
  /** Whether the agent already works with the supplier, model and effort that the user has chosen. */
  readonly routeApplied: boolean;
  readonly disabledMcpServerNames: ReadonlySet<string>;
  /** Servers whose switch the agent has not confirmed yet, with the state that the user wants. */
  readonly pendingMcpServers: ReadonlyMap<string, boolean>;
  /**
   * Set for a session that began with a permission mode of its own: it keeps that as long as the account's default mode is
   * still the one of that time.
   */
  readonly accountModeAtStart?: PermissionMode;

  /** Fails with `ProcessGone` when there is no running agent or it ends meanwhile, with `NoAnswer` after 60 s. */
  ask<T>(question: (runtime: NativeRuntimeHandle) => Promise<T> | T): Promise<T>;
  /** Folds the input into the snapshot and sends the events that this causes. */
  publish(input: RuntimeInput): void;
  publishSessionEvent(event: Pick<UnifiedEventOf<'title.changed'>, 'type' | 'title' | 'titleSource'>): void;
  /** Settles when everything that the agent has said so far is in the snapshot. */
  inputsApplied(): Promise<void>;
}

/** Something that follows one live session. Made with its record; asked in the order in which the features are listed. */
export interface RuntimeFeature {
  /** Answers what enters the snapshot in place of what the agent said, or nothing. */
  before?(input: RuntimeInput): RuntimeInput | undefined;
  /** Sees every input that has entered the snapshot, also those of the host. */
  after?(input: RuntimeInput): void;
  /** A process has been taken up, or has ended. */
  processChanged?(): void;
  /** Another supplier, model or effort has been chosen, or has come into force. */
  routeChanged?(): void;
  composerEvent?(event: NativeComposerEvent): void;
  titleSettled?(settlement: NativeTitleSettlement): void;
}

export type RuntimeFeatureFactory = (record: RuntimeRecord) => RuntimeFeature;

// ---- Prompts ----

/** Through which the prompts of one process reach the snapshot of its session. */
export interface InteractionBinding {
  readonly revisionClock: RevisionClock;
  readonly session: SessionRef;
  readonly runtimeInstanceId: string;
  readonly permission: PermissionModeState;
  getSnapshot(): RuntimeSnapshot;
  publishInteractions(interactions: InteractionRequest[]): void;
}

export interface InteractionPort {
  /** Answers how to end the registration; the prompts that are still open expire with it. */
  registerRuntime(binding: InteractionBinding): () => void;
  open(interaction: NativeInteraction): InteractionRequest;
  cancelNative(runtimeInstanceId: string, nativeRequestId: string | number): void;
}

// ---- The controller, as the operations of the local chat use it ----

/** A window, by its id, or a paired browser. */
export type MessageOwner = ResourceOwner;

export interface SessionExecution {
  /** For work that waits: checks the lease, the remote access and that the same sign-in still lasts. */
  callerOf(lease?: AuthorizationLease, operationId?: string): Caller;
  /** The session's record with a running process. Fails with a `SessionExecutionError` or the launch's own failure. */
  getOrResumeRuntime(session: SessionRef, caller: Caller): Promise<RuntimeRecord>;
  prepareSessionRuntime(session: SessionRef, operationId?: string): Promise<VoidResult>;
  /** Ends the session's process, also one that is just starting, unless it has work. The next use starts another. */
  putToSleep(session: SessionRef): Promise<void>;
  getRuntime(session: SessionRef): RuntimeRecord | undefined;
  getRuntimes(): RuntimeRecord[];
  getRuntimeSnapshot(session: SessionRef): RuntimeSnapshot | undefined;

  submitMessage(
    request: SubmitMessageRequest,
    owner: MessageOwner,
    lease?: AuthorizationLease,
    presentation?: 'internal_control',
  ): Promise<ResultEnvelope<SubmitMessageResult>>;
  cancelTurn(request: { operationId: string; session: SessionRef; turnId: string }): Promise<VoidResult>;
  continueQueue(request: { session: SessionRef }): VoidResult;
  cancelQueue(request: { session: SessionRef }): VoidResult;

  changeExecutionSelection(
    request: SelectionChoice & { operationId: string; session: SessionRef },
    lease?: AuthorizationLease,
  ): Promise<VoidResult>;
  getInactiveExecutionSelection(session: SessionRef): ExecutionSelection | undefined;
  setPermissionMode(request: { session: SessionRef; permissionMode: PermissionMode }): VoidResult;
  /** Brings a running agent in line with what is wanted, unless it works on a turn. */
  applyConfiguration(record: RuntimeRecord): Promise<boolean>;
  /** Answers false when the agent did not take the change; then the former choice is in force again. */
  setDisabledMcpServers(record: RuntimeRecord, names: readonly string[]): Promise<boolean>;

  prepareSessionDeletion(session: SessionRef): Promise<SessionDeletionPreparation>;
  commitSessionDeletion(session: SessionRef): void;
  endTemporaryRuntime(session: SessionRef): Promise<boolean>;
  stopAll(): Promise<void>;
}

export type SessionDeletionPreparation =
  { status: 'busy' } | { status: 'stop_failed' } | { status: 'ready'; release: () => void };

/** The drafts, as the first message of one needs them. */
export interface DraftPort {
  get(draftId: string): DraftSession | undefined;
  /** The title of the session that begins with this message. */
  titleOf(text: string, resources: readonly ResourceDescriptor[]): string;
  /** The agent has taken the first message: from now on the draft is a session. */
  accepted(acceptance: DraftAcceptance): Promise<void> | void;
}

export interface DraftAcceptance {
  draftId: string;
  session: SessionRef;
  text: string;
  resources: ResourceDescriptor[];
  selection: ExecutionSelection;
  persistenceMode: PersistenceMode;
}

/** The files that the user attaches to messages. */
export interface MessageResourcePort {
  resolveDescriptorsForInput(request: {
    owner: MessageOwner;
    resourceIds: string[];
    session: SessionRef;
  }): Promise<ResultEnvelope<ResourceDescriptor[]>>;
  bindToSession(
    owner: MessageOwner,
    draftId: string,
    session: SessionRef,
    resourceIds: string[],
  ): Promise<ResultEnvelope<undefined>>;
}

/** The slash commands and skills that messages may call. */
export interface ComposerCommandPort {
  /** Fails with a `LocalCliOperationError` when the id does not stand for a command that fits the text. */
  resolve(call: {
    session?: SessionRef;
    draft?: DraftSession;
    commandId: string;
    text: string;
  }): Promise<ComposerCommandCall>;
}

export interface ComposerCommandCall extends Pick<NativeInputRequest<MessageOwner>, 'claudeSkill' | 'codexSkill'> {
  /** Asked when the message's turn has come. */
  isAvailable(): Promise<boolean> | boolean;
}

// ---- Remote access ----

/** A paired browser under one sign-in. */
export interface RemoteBrowser {
  readonly accountId: string;
  readonly authEpoch: string;
  readonly computerId: string;
  readonly authorizationId: string;
  isCurrent(): boolean;
}

/** Whether an operation runs on behalf of a paired browser, and whether that one may still ask for it. */
export interface RemoteCaller extends RemoteAdmission {
  /** Nothing when the user at this computer has asked. */
  current(): RemoteBrowser | undefined;
  /** For what outlasts the request that starts it: a browser that has left keeps no hold on it. */
  leave<T>(work: () => T): T;
}

export interface RemoteAdmission {
  /** Fails with "remote_authorization_revoked" once the access has ended, unless the operation is committed. */
  check(): void;
  commit(): void;
}
