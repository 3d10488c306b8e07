/** The conversation: turns, and what happened in them. */
import { identifierValue, integerValue, listOf, oneOf, optional, record, variant } from '../codec.ts';
import type { Infer, Members } from '../codec.ts';
import { finiteNumber, identifier, integer, name, positiveInteger, text } from '../values.ts';
import { unifiedError } from './errors.ts';
import { fileChange, interactionRequest, messagePart, resourceDescriptor } from './messages.ts';
import { sessionRef, tokenUsage, vendorType } from './session.ts';

/**
 * An item knows no "interrupted", although a turn does, so the status of a turn cannot be copied
 * to its items unchecked.
 */
export const itemStatus = oneOf('running', 'completed', 'failed', 'cancelled');
export type ItemStatus = Infer<typeof itemStatus>;

export const itemActor = oneOf('main_agent', 'subagent', 'tool', 'hook', 'runtime');
export const toolCategory = oneOf('builtin', 'mcp', 'web', 'file_read', 'search', 'image_view', 'hook', 'other');

/**
 * A task item carries this next to the status of the item itself: the two are separate members and
 * nothing here ties their values together.
 */
export const taskStatus = oneOf('pending', 'in_progress', 'completed', 'failed');

/**
 * Builds the record of one kind of item: the common members, then its own. The const type
 * parameter keeps the type as a literal such as "plan", without which the union below could not be
 * narrowed by it. The own members are spread last, so one named like a common member would
 * silently replace it; that is why a task has taskStatus and not a second status.
 */
const item = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  record({
    itemId: identifier,
    turnId: identifier,
    status: itemStatus,
    type: oneOf(type),
    startedAt: optional(identifier),
    completedAt: optional(identifier),
    actor: optional(itemActor),
    parentItemId: optional(identifier),
    taskId: optional(identifier),
    ...own,
  });

/**
 * Only the kind is required: { kind: "memory" } alone is a full citation, so a reader has to cope
 * with one that has neither label nor address.
 */
export const citations = listOf(
  record({
    kind: oneOf('memory', 'url', 'file', 'other'),
    label: optional(text),
    uri: optional(text),
    text: optional(text),
  }),
);
/**
 * A step has no "failed", unlike the children of a task, which use taskStatus.
 */
export const planSteps = listOf(record({ text, status: oneOf('pending', 'in_progress', 'completed') }));

/**
 * The type member selects the record that checks the rest, and that record checks the type once
 * more. Each key must therefore equal the string handed to item, or no value of that kind could
 * pass. A type without an entry is refused and with it the turn that holds the item; something
 * without a form of its own can travel as "unsupported" under its nativeType.
 */
export const unifiedContentItem = variant(
  'type',
  {
    user_message: item('user_message', { parts: listOf(messagePart) }),
    assistant_message: item('assistant_message', {
      parts: listOf(messagePart),
      stage: oneOf('progress', 'final', 'unspecified'),
      citations: optional(citations),
    }),
    reasoning: item('reasoning', { summaries: listOf(text) }),
    plan: item('plan', { text, steps: optional(planSteps) }),
    tool_call: item('tool_call', {
      callId: identifier,
      toolName: name,
      displayName: optional(name),
      title: optional(text),
      inputSummary: optional(text),
      outputSummary: optional(text),
      category: optional(toolCategory),
      resources: optional(listOf(resourceDescriptor)),
      durationMs: optional(finiteNumber),
      error: optional(unifiedError),
    }),
    skill_call: item('skill_call', {
      callId: identifier,
      skillName: optional(name),
      inputSummary: optional(text),
      durationMs: optional(finiteNumber),
      error: optional(unifiedError),
    }),
    command_execution: item('command_execution', {
      callId: identifier,
      command: optional(text),
      workingDirectory: optional(text),
      exitCode: optional(integerValue(Number.MIN_SAFE_INTEGER)),
      durationMs: optional(finiteNumber),
      error: optional(unifiedError),
    }),
    file_change: item('file_change', { changes: listOf(fileChange) }),
    task: item('task', {
      title: text,
      description: optional(text),
      taskStatus,
      progress: optional(finiteNumber),
      children: optional(listOf(record({ taskId: identifier, title: text, status: taskStatus }))),
      childSessions: optional(listOf(sessionRef)),
    }),
    interaction_request: item('interaction_request', { request: interactionRequest }),
    generated_media: item('generated_media', { resources: listOf(resourceDescriptor) }),
    mode_change: item('mode_change', { name: text, value: text }),
    context_compaction: item('context_compaction', { summary: optional(text) }),
    notice: item('notice', {
      level: oneOf('info', 'warning'),
      message: text,
      code: optional(oneOf('upstream_service_retrying')),
      retry: optional(
        record({
          attempt: optional(positiveInteger),
          maxAttempts: optional(positiveInteger),
          reason: optional(identifierValue(100)),
          retryAfterSeconds: optional(finiteNumber),
        }),
      ),
    }),
    error: item('error', { error: unifiedError }),
    unsupported: item('unsupported', { nativeType: name, displayText: optional(text) }),
  },
  'unknown content item type',
);
export type UnifiedContentItem = Infer<typeof unifiedContentItem>;
export type ContentItemType = UnifiedContentItem['type'];
/**
 * Picks one record out of the union by its literal type: ContentItemOf<"plan"> is the item with
 * text and optional steps.
 */
export type ContentItemOf<Type extends ContentItemType> = Extract<UnifiedContentItem, { type: Type }>;

/** The supplier and model that really served a turn, a runtime or a count. */
export const routeEvidence = record({
  vendorType,
  supplierId: identifier,
  canonicalModelId: identifier,
  maximumContextWindowTokens: optional(positiveInteger),
  maximumOutputTokens: optional(positiveInteger),
});
export interface RouteEvidence extends Infer<typeof routeEvidence> {}

const fileDiffStat = record({ path: identifierValue(4096), added: integer, removed: integer });
export interface FileDiffStat extends Infer<typeof fileDiffStat> {}

/**
 * Any other origin makes the whole turn unreadable, so a new one has to be listed here or be told
 * as "unknown_native". That value differs from an absent origin, which a turn may have as well.
 */
export const turnOrigin = oneOf(
  'human',
  'scheduled',
  'task_notification',
  'channel',
  'peer',
  'coordinator',
  'auto_continuation',
  'local_command',
  'internal_control',
  'unknown_native',
);
export type TurnOrigin = Infer<typeof turnOrigin>;

export const turnStatus = oneOf('running', 'completed', 'failed', 'cancelled', 'interrupted');
export type TurnStatus = Infer<typeof turnStatus>;

/**
 * A turn must have its list of items under each of these views, so an empty list alone does not
 * show that nothing happened; read it together with the view.
 */
export const itemsView = oneOf('not_loaded', 'summary', 'full');

/** How a turn went, as its end tells it too. */
export const turnOutcome = {
  actualModel: optional(identifier),
  reasoningEffort: optional(identifier),
  startedAt: optional(identifier),
  completedAt: optional(identifier),
  durationMs: optional(finiteNumber),
  usage: optional(tokenUsage),
  error: optional(unifiedError),
};

/**
 * turnOutcome is a plain set of members and not a record, which is what lets it be spread here.
 * Members are checked one by one: a failed turn without an error passes, and so does a running one
 * with completedAt, so readers should not infer one member from another.
 */
export const unifiedTurn = record({
  turnId: identifier,
  status: turnStatus,
  itemsView,
  items: listOf(unifiedContentItem),
  ...turnOutcome,
  origin: optional(turnOrigin),
  turnRouteEvidence: optional(routeEvidence),
  fileDiffStats: optional(listOf(fileDiffStat)),
});
export interface UnifiedTurn extends Infer<typeof unifiedTurn> {}
