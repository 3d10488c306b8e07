/**
 * The local chat as paired browsers know it: Claude Code alone, no path of this computer, and files only by handles that
 * are good for one connection.
 */
import {
  type Codec,
  defineCodec,
  type Infer,
  integerValue,
  listOf,
  type Members,
  oneOf,
  optional,
  record,
  refuse,
  RuntimeCodecError,
  type Validator,
  variant,
} from '../codec.ts';
import { boolean, finiteNumber, integer, name as id, text, utcTimestamp as time } from '../values.ts';
import { errorCategory, errorStage } from './errors.ts';
import { interactionSubject, permissionScope } from './messages.ts';
import { permissionMode, persistenceMode, tokenUsage } from './session.ts';
import {
  configurationState,
  executionState,
  presentationState,
  processState,
  queuePausedReason,
  queueState,
  sendability,
  sessionAbilities,
} from './snapshots.ts';
import {
  citations,
  itemActor,
  itemStatus,
  itemsView,
  planSteps,
  taskStatus,
  toolCategory,
  turnOrigin,
  turnStatus,
} from './turns.ts';

/** Peers hear one reason, whatever is wrong. */
export const remoteCodec = <T>(validate: Validator<T>): Codec<T> => {
  const codec = defineCodec(validate);
  return defineCodec((value) => {
    const checked = codec.safeParse(value);
    if (checked.success) return checked.data;
    throw new RuntimeCodecError(checked.error.path, 'protocol_version_unsupported');
  });
};

// ---- Single values ----

export const fileName: Validator<string> = (value) => {
  const isName =
    typeof value === 'string' && value !== '' && value.length <= 1024 && !/[/\\\u0000-\u001f\u007f]/.test(value);
  return isName ? value : refuse('expected a file name');
};
const capability: Validator<string> = (value) =>
  typeof value === 'string' && /^[\w-]{43}$/.test(value) ? value : refuse('expected a capability');

export const remoteVendorType = oneOf('claude_code');
export const remoteSession = record({ vendorType: remoteVendorType, nativeSessionId: id });
export interface RemoteSessionRef extends Infer<typeof remoteSession> {}

export const remoteError = record({
  category: errorCategory,
  message: text,
  retryable: boolean,
  code: optional(id),
  availableCreditsAtFailure: optional(finiteNumber),
  stage: optional(errorStage),
  vendorType: optional(remoteVendorType),
  session: optional(remoteSession),
});
export interface RemoteError extends Infer<typeof remoteError> {}

// ---- Files and projects ----

export const remoteResource = record({
  resourceId: id,
  kind: oneOf('file', 'directory', 'image'),
  name: fileName,
  availability: oneOf('available', 'missing', 'changed', 'denied'),
  mimeType: optional(id),
  sizeBytes: optional(integer),
  preview: optional(oneOf('none', 'image', 'text')),
  capability: optional(capability),
});
export interface RemoteResource extends Infer<typeof remoteResource> {}

export const remoteProjectRef = record({ projectId: id, name: text });

const finalFileEntry = record({
  fileId: id,
  changeType: oneOf('created', 'modified', 'overwritten'),
  resource: remoteResource,
  added: integer,
  removed: integer,
});
export interface RemoteFinalFileEntry extends Infer<typeof finalFileEntry> {}
const finalFileSummary = optional(listOf(finalFileEntry));

// ---- Messages and prompts ----

const messagePart = variant('type', {
  text: record({ type: oneOf('text'), text }),
  resource: record({ type: oneOf('resource'), resource: remoteResource }),
});
export type RemoteMessagePart = Infer<typeof messagePart>;
const parts = listOf(messagePart);

const permissionFor = <const Subject extends string>(subject: Subject) => ({
  interactionId: id,
  kind: oneOf('permission'),
  subject: oneOf(subject),
  scopes: listOf(permissionScope),
  expiresAt: optional(time),
  reason: optional(text),
});

const remoteInteraction = variant('kind', {
  permission: variant('subject', {
    command_execution: record({ ...permissionFor('command_execution'), command: optional(text) }),
    file_change: record({ ...permissionFor('file_change'), targetName: optional(fileName) }),
    permission_profile: record(permissionFor('permission_profile')),
    plan_exit: record(permissionFor('plan_exit')),
    tool: record({ ...permissionFor('tool'), toolName: optional(id) }),
    other: record({ ...permissionFor('other'), toolName: optional(id) }),
  }),
  question: record({
    interactionId: id,
    kind: oneOf('question'),
    prompt: text,
    questions: listOf(
      record({
        questionId: id,
        prompt: text,
        secret: boolean,
        header: optional(text),
        options: optional(listOf(record({ value: id, label: text, description: optional(text) }))),
      }),
    ),
    title: optional(text),
    expiresAt: optional(time),
  }),
  confirmation: record({
    interactionId: id,
    kind: oneOf('confirmation'),
    title: text,
    prompt: text,
    subject: optional(interactionSubject),
    confirmLabel: optional(text),
    cancelLabel: optional(text),
    expiresAt: optional(time),
  }),
  mcp_elicitation: record({
    interactionId: id,
    kind: oneOf('mcp_elicitation'),
    prompt: text,
    serverName: optional(id),
    expiresAt: optional(time),
  }),
});
export type RemoteInteractionRequest = Infer<typeof remoteInteraction>;

// ---- Turns ----

const item = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  record({
    itemId: id,
    turnId: id,
    status: itemStatus,
    type: oneOf(type),
    startedAt: optional(time),
    completedAt: optional(time),
    actor: optional(itemActor),
    parentItemId: optional(id),
    taskId: optional(id),
    ...own,
  });

const called = { callId: id, durationMs: optional(finiteNumber), error: optional(remoteError) };

const remoteItem = variant('type', {
  user_message: item('user_message', { parts }),
  assistant_message: item('assistant_message', {
    parts,
    stage: oneOf('progress', 'final', 'unspecified'),
    citations: optional(citations),
  }),
  reasoning: item('reasoning', { summaries: listOf(text) }),
  plan: item('plan', { text, steps: optional(planSteps) }),
  tool_call: item('tool_call', {
    ...called,
    toolName: id,
    displayName: optional(text),
    title: optional(text),
    inputSummary: optional(text),
    outputSummary: optional(text),
    category: optional(toolCategory),
    resources: optional(listOf(remoteResource)),
  }),
  skill_call: item('skill_call', { ...called, skillName: optional(text), inputSummary: optional(text) }),
  command_execution: item('command_execution', {
    ...called,
    command: optional(text),
    exitCode: optional(integerValue(Number.MIN_SAFE_INTEGER)),
  }),
  file_change: item('file_change', {
    changes: listOf(
      record({
        changeType: oneOf('created', 'modified', 'overwritten', 'moved', 'deleted'),
        resource: remoteResource,
        previousResource: optional(remoteResource),
        diff: optional(text),
      }),
    ),
  }),
  task: item('task', {
    title: text,
    taskStatus,
    description: optional(text),
    progress: optional(finiteNumber),
    children: optional(listOf(record({ taskId: id, title: text, status: taskStatus }))),
    childSessions: optional(listOf(remoteSession)),
  }),
  interaction_request: item('interaction_request', { request: remoteInteraction }),
  generated_media: item('generated_media', { resources: listOf(remoteResource) }),
  mode_change: item('mode_change', { name: id, value: text }),
  context_compaction: item('context_compaction', { summary: optional(text) }),
  notice: item('notice', {
    level: oneOf('info', 'warning'),
    message: text,
    code: optional(oneOf('upstream_service_retrying')),
    retry: optional(
      record({
        attempt: optional(integer),
        maxAttempts: optional(integer),
        reason: optional(text),
        retryAfterSeconds: optional(finiteNumber),
      }),
    ),
  }),
  error: item('error', { error: remoteError }),
  unsupported: item('unsupported', { displayText: optional(text) }),
});
export type RemoteContentItem = Infer<typeof remoteItem>;

const routeEvidence = record({
  vendorType: remoteVendorType,
  supplierId: id,
  canonicalModelId: id,
  maximumContextWindowTokens: optional(integer),
  maximumOutputTokens: optional(integer),
});

/** How a turn went, as its end tells it too. */
const outcome = {
  actualModel: optional(id),
  reasoningEffort: optional(id),
  startedAt: optional(time),
  completedAt: optional(time),
  durationMs: optional(finiteNumber),
  usage: optional(tokenUsage),
  error: optional(remoteError),
  finalFileSummary,
};

export const remoteTurn = record({
  turnId: id,
  status: turnStatus,
  itemsView: itemsView,
  items: listOf(remoteItem),
  ...outcome,
  origin: optional(turnOrigin),
  turnRouteEvidence: optional(routeEvidence),
  fileDiffStats: optional(listOf(record({ name: id, added: integer, removed: integer }))),
});
export interface RemoteTurn extends Infer<typeof remoteTurn> {}

// ---- Activity ----

const activityEntry = record({
  activityId: id,
  kind: oneOf('subagent', 'background_task'),
  title: text,
  status: oneOf('scheduled', 'running', 'completed', 'failed', 'cancelled', 'interrupted'),
  stoppable: boolean,
  description: optional(text),
  mode: optional(oneOf('foreground', 'background')),
  subagentType: optional(id),
  model: optional(id),
  taskType: optional(id),
  toolName: optional(id),
  startedAt: optional(time),
  completedAt: optional(time),
  durationMs: optional(finiteNumber),
  usage: optional(tokenUsage),
  resultSummary: optional(text),
  schedule: optional(text),
  humanSchedule: optional(text),
  recurring: optional(boolean),
  durable: optional(boolean),
  runCount: optional(integer),
  lastRunStatus: optional(oneOf('running', 'completed', 'failed', 'cancelled')),
  lastRunStartedAt: optional(time),
  lastRunAt: optional(time),
  childTranscriptAvailable: optional(boolean),
});
const capabilityInvocation = record({
  capabilityKey: id,
  displayName: text,
  invocationCount: integer,
  lastInvokedAt: optional(time),
  lastStatus: optional(oneOf('running', 'completed', 'failed')),
});
const planStep = record({
  activityId: id,
  title: text,
  status: oneOf('pending', 'in_progress', 'completed', 'interrupted'),
  description: optional(text),
  activeForm: optional(text),
  createdAt: optional(time),
  updatedAt: optional(time),
});
const remoteActivitySummary = record({
  revision: id,
  plan: record({ steps: listOf(planStep), completedCount: integer, totalCount: integer }),
  subagents: listOf(activityEntry),
  backgroundTasks: listOf(activityEntry),
  skillInvocations: listOf(capabilityInvocation),
  mcpInvocations: listOf(capabilityInvocation),
});
export interface RemoteActivitySummary extends Infer<typeof remoteActivitySummary> {}

// ---- Running sessions, drafts and the whole ----

const queueItem = record({
  queueItemId: id,
  operationId: id,
  parts,
  admission: oneOf('immediate', 'queued_behind_turn'),
  state: oneOf('queued', 'waiting_acceptance', 'acceptance_unknown'),
  enqueuedAt: time,
  error: optional(remoteError),
});
export interface RemoteQueueItem extends Infer<typeof queueItem> {}
const queue = listOf(queueItem);
const interactions = listOf(remoteInteraction);

const executionSelection = record({
  supplierId: id,
  modelId: id,
  vendorType: remoteVendorType,
  catalogRevision: integer,
  requestedReasoningEffort: optional(id),
});

const remoteRuntime = record({
  session: remoteSession,
  persistenceMode,
  runtimeInstanceId: id,
  processState,
  executionState,
  presentationState,
  queueState,
  queue,
  interactions,
  permissionMode,
  sendability,
  currentTurn: optional(remoteTurn),
  queuePausedReason: optional(queuePausedReason),
  backgroundTasks: optional(
    listOf(
      record({
        taskId: id,
        status: oneOf('pending', 'running', 'completed', 'failed', 'cancelled'),
        active: boolean,
        taskType: optional(text),
        description: optional(text),
        summary: optional(text),
        subagentType: optional(id),
        toolName: optional(id),
        progress: optional(finiteNumber),
        usage: optional(tokenUsage),
      }),
    ),
  ),
  activitySummary: optional(remoteActivitySummary),
  subagentTurns: optional(listOf(record({ activityId: id, turn: remoteTurn }))),
  selection: optional(executionSelection),
  appliedRouteEvidence: optional(routeEvidence),
  configurationState: optional(configurationState),
  project: optional(remoteProjectRef),
});
export interface RemoteRuntimeSnapshot extends Infer<typeof remoteRuntime> {}

export const remoteDraft = record({
  draftId: id,
  persistenceMode,
  vendorType: remoteVendorType,
  supplierId: id,
  modelId: id,
  catalogRevision: integer,
  permissionMode,
  text,
  resources: listOf(remoteResource),
  requestedReasoningEffort: optional(id),
  project: optional(remoteProjectRef),
  projectUpdate: optional(record({ operationId: id, state: oneOf('pending', 'applied', 'failed') })),
});
export interface RemoteDraft extends Infer<typeof remoteDraft> {}

export const remoteUnread = record({ revision: integer, sessions: listOf(remoteSession) });

export const remoteWorkspace = record({
  schemaVersion: oneOf(1),
  revision: integer,
  drafts: listOf(remoteDraft),
  runtimes: listOf(remoteRuntime),
  capabilities: record({
    claude_code: record({
      availability: oneOf('available', 'unavailable', 'incompatible'),
      probedAt: time,
      ...sessionAbilities,
      version: optional(id),
      probeError: optional(remoteError),
    }),
  }),
  unread: remoteUnread,
});
export interface RemoteWorkspaceSnapshot extends Infer<typeof remoteWorkspace> {}

export const titleSource = oneOf('native', 'temporary');
export const temporaryState = oneOf('active', 'ending', 'ended');

export const remoteHistory = record({
  session: remoteSession,
  persistenceMode,
  title: text,
  titleSource,
  turns: listOf(remoteTurn),
  temporaryState: optional(temporaryState),
  cliVersion: optional(id),
  createdAt: optional(time),
  updatedAt: optional(time),
  parentSession: optional(remoteSession),
  forkedFrom: optional(remoteSession),
  activitySummary: optional(remoteActivitySummary),
  project: optional(remoteProjectRef),
});
export interface RemoteSessionHistory extends Infer<typeof remoteHistory> {}

// ---- Events ----

const workspaceEvent = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  record({ schemaVersion: oneOf(1), revision: integer, type: oneOf(type), ...own });
const sessionEvent = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  workspaceEvent(type, { session: remoteSession, ...own });
const runtimeEvent = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  sessionEvent(type, { runtimeInstanceId: id, sequence: integer, ...own });

const remoteEvent = variant('type', {
  'turn.started': runtimeEvent('turn.started', { turn: remoteTurn }),
  'item.started': runtimeEvent('item.started', { turnId: id, item: remoteItem }),
  'item.delta': runtimeEvent('item.delta', {
    turnId: id,
    itemId: id,
    delta: record({ kind: oneOf('text', 'output'), text }),
  }),
  'item.completed': runtimeEvent('item.completed', { turnId: id, item: remoteItem }),
  'turn.completed': runtimeEvent('turn.completed', {
    turnId: id,
    status: oneOf('completed', 'failed', 'cancelled', 'interrupted'),
    ...outcome,
  }),
  'input.accepted': runtimeEvent('input.accepted', { operationId: id, turnId: id }),
  'input.settled': runtimeEvent('input.settled', {
    operationId: id,
    parts,
    status: oneOf('failed', 'cancelled'),
    error: optional(remoteError),
  }),
  'input.acceptance_unknown': runtimeEvent('input.acceptance_unknown', { operationId: id, error: remoteError }),
  'queue.changed': runtimeEvent('queue.changed', { queueState, queue, reason: optional(text) }),
  'interaction.changed': runtimeEvent('interaction.changed', { interactions }),
  'execution_selection.changed': runtimeEvent('execution_selection.changed', {
    selection: optional(executionSelection),
  }),
  'permission.changed': runtimeEvent('permission.changed', { permissionMode }),
  'runtime.snapshot.changed': runtimeEvent('runtime.snapshot.changed', { snapshot: remoteRuntime }),
  'session_activity.changed': runtimeEvent('session_activity.changed', { summary: remoteActivitySummary }),
  'session.sendability.changed': sessionEvent('session.sendability.changed', { sendability }),
  'title.changed': sessionEvent('title.changed', { title: text, titleSource }),
  'session_index.invalidated': workspaceEvent('session_index.invalidated', { indexRevision: id }),
  'session_unread.changed': workspaceEvent('session_unread.changed', { unreadRevision: integer }),
  'composer_commands.changed': workspaceEvent('composer_commands.changed', {
    cacheKey: id,
    session: optional(remoteSession),
    draftId: optional(id),
  }),
});
export type RemoteEvent = Infer<typeof remoteEvent>;

// ---- Whole records ----

export const remoteResourceCodec = remoteCodec(remoteResource);
export const remoteContentItemCodec = remoteCodec(remoteItem);
export const remoteTurnCodec = remoteCodec(remoteTurn);
export const remoteEventCodec = remoteCodec(remoteEvent);
