/** The state of the workbench: drafts, running sessions, what each agent can do, and what is unread. */
import { checkedFirst, exactly, listOf, oneOf, optional, record, refined, refuse } from '../codec.ts';
import type { Infer } from '../codec.ts';
import { boolean, identifier, integer, text } from '../values.ts';
import { backgroundTask, contextUsage, sessionActivitySummary } from './activity.ts';
import { unifiedError } from './errors.ts';
import { interactionRequest, messagePart, resourceDescriptor } from './messages.ts';
import { permissionMode, persistenceMode, sessionRef, vendorType } from './session.ts';
import { routeEvidence, unifiedTurn } from './turns.ts';

/**
 * How the message was admitted and how it stands now are separate members. The error is not bound
 * to a state, so look at the state and not at the presence of an error.
 */
export const queueItem = record({
  queueItemId: identifier,
  operationId: identifier,
  parts: listOf(messagePart),
  admission: oneOf('immediate', 'queued_behind_turn'),
  state: oneOf('queued', 'waiting_acceptance', 'acceptance_unknown'),
  enqueuedAt: identifier,
  error: optional(unifiedError),
});
export interface QueueItem extends Infer<typeof queueItem> {}

export const queueState = oneOf('running', 'paused');
export type QueueState = Infer<typeof queueState>;

/**
 * The snapshot has the reason as an optional member beside queueState, and nothing there ties the
 * two: the queueState alone says whether the queue is paused.
 */
export const queuePausedReason = oneOf(
  'turn_cancelled',
  'process_exited',
  'acceptance_unknown',
  'restart_failed',
  'bridge_recovery_failed',
  'selection_required',
  'provider_unavailable',
  'mcp_reload_failed',
);
export type QueuePausedReason = Infer<typeof queuePausedReason>;

// ---- Suppliers and models ----

export const executionSelection = record({
  supplierId: identifier,
  modelId: identifier,
  vendorType,
  catalogRevision: integer,
  requestedReasoningEffort: optional(identifier),
});
export interface ExecutionSelection extends Infer<typeof executionSelection> {}

/**
 * An execution selection without vendorType and catalogRevision: it tells what was chosen, but not
 * for which agent or from which state of the catalogue. Where the agent matters, the surrounding
 * record has to name it.
 */
export const selectionChoice = record({
  supplierId: identifier,
  modelId: identifier,
  requestedReasoningEffort: optional(identifier),
});
export interface SelectionChoice extends Infer<typeof selectionChoice> {}

export const supplierSummary = record({
  supplierId: identifier,
  displayName: text,
  vendorType,
  compatibleModelIds: listOf(identifier),
});
export interface SupplierSummary extends Infer<typeof supplierSummary> {}

// ---- Running sessions ----

export const processState = oneOf('stopped', 'starting', 'running', 'sleeping', 'stopping');
export type ProcessState = Infer<typeof processState>;
export const executionState = oneOf('idle', 'running', 'waiting_interaction');
export type ExecutionState = Infer<typeof executionState>;
/**
 * Some of these words also occur in executionState and processState, as 'running' and 'stopping'
 * do. They are separate lists, so a value of one must not be compared with that of another.
 */
export const presentationState = oneOf(
  'queued',
  'waiting_response',
  'running',
  'waiting_interaction',
  'stopping',
  'completed',
  'cancelled',
  'failed',
  'interrupted',
  'queue_paused',
);
export type PresentationState = Infer<typeof presentationState>;
/**
 * Has no value for a configuration in good order; the snapshot then leaves the member out. The two
 * failures are also reasons for a paused queue.
 */
export const configurationState = oneOf('restart_required', 'restarting', 'restart_failed', 'mcp_reload_failed');
export type ConfigurationState = Infer<typeof configurationState>;

export const sendability = record({ canSend: boolean, reason: optional(text) });
export interface Sendability extends Infer<typeof sendability> {}

/**
 * RepeatedItems builds these entries anew from just these two members. One added here would be
 * lost on the line to the page unless it is added there as well.
 */
const subagentTurn = record({ activityId: identifier, turn: unifiedTurn });
export interface SubagentTurn extends Infer<typeof subagentTurn> {}

/**
 * RepeatedItems matches turns by position, currentTurn first and then subagentTurns in their
 * order. A list in another order still arrives whole, but more items are sent again. A
 * processState of 'sleeping' or 'stopped' makes it drop what it remembers of the session.
 */
export const runtimeSnapshot = checkedFirst(
  { sendability: sendability.keys },
  record({
    selection: optional(executionSelection),
    session: sessionRef,
    persistenceMode,
    runtimeInstanceId: identifier,
    processState,
    executionState,
    presentationState,
    currentTurn: optional(unifiedTurn),
    contextUsage: optional(contextUsage),
    queueState,
    queuePausedReason: optional(queuePausedReason),
    queue: listOf(queueItem),
    interactions: listOf(interactionRequest),
    backgroundTasks: optional(listOf(backgroundTask)),
    activitySummary: optional(sessionActivitySummary),
    subagentTurns: optional(listOf(subagentTurn)),
    permissionMode,
    appliedRouteEvidence: optional(routeEvidence),
    configurationState: optional(configurationState),
    sendability,
  }),
);
export interface RuntimeSnapshot extends Infer<typeof runtimeSnapshot> {}

/** Subagents and commands in the background go on when the turn that began them is over. */
export const isAtWork = ({ currentTurn, activitySummary }: RuntimeSnapshot): boolean =>
  [currentTurn, ...(activitySummary?.subagents ?? []), ...(activitySummary?.backgroundTasks ?? [])].some(
    (one) => one?.status === 'running',
  );

// ---- The whole workbench ----

export const draftSession = record({
  draftId: identifier,
  persistenceMode,
  composerContextId: optional(identifier),
  vendorType,
  supplierId: identifier,
  modelId: identifier,
  catalogRevision: integer,
  requestedReasoningEffort: optional(identifier),
  permissionMode,
  workingDirectory: text,
  projectRoot: optional(identifier),
  text,
  resources: listOf(resourceDescriptor),
});
export interface DraftSession extends Infer<typeof draftSession> {}

/** What can be done with the sessions of an agent. */
export const sessionAbilities = {
  textInput: boolean,
  imageInput: boolean,
  regularFileInput: boolean,
  rename: boolean,
  archive: boolean,
  unarchive: boolean,
  permanentDelete: boolean,
  temporarySession: boolean,
};
type SessionAbilities = Record<keyof typeof sessionAbilities, boolean>;
/**
 * Takes the names from sessionAbilities, so a new ability is included without a change here:
 * everyAbility(false) gives all eight as false. The cast is needed because Object.fromEntries
 * forgets which keys it was given.
 */
export const everyAbility = (isThere: boolean): SessionAbilities =>
  Object.fromEntries(Object.keys(sessionAbilities).map((name) => [name, isThere])) as SessionAbilities;

/**
 * The abilities are required whatever the availability, so even an agent that is 'unavailable'
 * needs a value for each; everyAbility can supply them.
 */
const vendorCapabilities = record({
  availability: oneOf('available', 'unavailable', 'incompatible'),
  version: optional(identifier),
  probedAt: identifier,
  probeError: optional(unifiedError),
  ...sessionAbilities,
});
export interface VendorCapabilities extends Infer<typeof vendorCapabilities> {}

/**
 * Both agents must be present, unlike in productDefaults. One that is not installed is told by its
 * availability and not by a missing key.
 */
const capabilitiesByVendor = record({ claude_code: vendorCapabilities, codex: vendorCapabilities });
export interface CapabilitiesByVendor extends Infer<typeof capabilitiesByVendor> {}

/** Only Claude Code sessions are ever unread. */
const unreadMembers = {
  revision: integer,
  sessions: refined(listOf(sessionRef), (sessions) => {
    // A single session of another agent refuses the whole list. An empty list passes, as some()
    // finds nothing in it.
    if (sessions.some((session) => session.vendorType !== 'claude_code')) refuse('expected Claude sessions');
  }),
};
export const unreadState = record(unreadMembers, ['sessions']);
export interface UnreadState extends Infer<typeof unreadState> {}

/**
 * Shares its members with unreadState, so an event has the same revision and list as the state in
 * a snapshot, and a rule added to the members holds for both.
 */
export const unreadChangedEvent = record(
  { type: exactly('unread.changed', 'expected unread.changed'), ...unreadMembers },
  ['type', 'sessions'],
);
export interface UnreadChangedEvent extends Infer<typeof unreadChangedEvent> {}

/**
 * A number and not a string. Raising it makes each side that still expects 1 refuse the snapshot,
 * so both have to change together.
 */
export const schemaVersion = exactly(1, 'unsupported schema version');

/**
 * The version is named in the first argument too, so that a snapshot of another version is refused
 * for its version and not for some member that happens to differ.
 */
export const workspaceSnapshot = checkedFirst(
  { schemaVersion, capabilities: capabilitiesByVendor.keys },
  record({
    schemaVersion,
    revision: integer,
    activeSession: optional(sessionRef),
    drafts: listOf(draftSession),
    /** The messages that the host has, and that neither wait nor run yet: their agents are still starting. */
    sendingOperationIds: optional(listOf(identifier)),
    runtimes: listOf(runtimeSnapshot),
    capabilities: capabilitiesByVendor,
    unread: unreadState,
  }),
);
export interface WorkspaceSnapshot extends Infer<typeof workspaceSnapshot> {}
