/** The stream by which the pages follow every change of the local chat. */
import { checkedFirst, defineCodec, listOf, oneOf, optional, record, valueOrNone, variant } from '../codec.ts';
import type { Infer, Members } from '../codec.ts';
import { identifier, integer, text } from '../values.ts';
import { sessionActivitySummary } from './activity.ts';
import { unifiedError } from './errors.ts';
import { interactionRequest, messagePart } from './messages.ts';
import { permissionMode, sessionRef } from './session.ts';
import { executionSelection, queueItem, queueState, runtimeSnapshot, schemaVersion, sendability } from './snapshots.ts';
import { turnOutcome, unifiedContentItem, unifiedTurn } from './turns.ts';

/** Concerns no session, or names it itself. */
const workspaceEvent = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  record({ schemaVersion, type: oneOf(type), revision: integer, ...own });

/**
 * The three builders stack: this one adds session to the workspace members, and runtimeEvent adds
 * runtimeInstanceId and sequence to these. A turn.started event therefore carries schemaVersion,
 * type, revision, session, runtimeInstanceId, sequence and turn. Own members are spread last, so
 * one that repeats a base name would replace the base rule. The const type parameter keeps the
 * type name a literal, which the union below needs for narrowing.
 */
const sessionEvent = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  workspaceEvent(type, { session: sessionRef, ...own });

/** Comes from one run of a session's agent, in that run's own sequence. */
const runtimeEvent = <const Type extends string, Own extends Members>(type: Type, own: Own) =>
  sessionEvent(type, { runtimeInstanceId: identifier, sequence: integer, ...own });

/**
 * One piece of an item still in progress; the event around it names the turn and the item that it
 * belongs to.
 */
const itemDelta = record({ kind: oneOf('text', 'output'), text });
export interface ItemDelta extends Infer<typeof itemDelta> {}

/** Without a value the selection was cleared. */
const selection = valueOrNone(executionSelection);

/**
 * The schema version stands ahead of the variant, so an event of another version is refused for
 * that and not as an unknown type. Each table key must equal the name given to its builder,
 * because the record tests type again; a mismatch would make that event impossible to accept. An
 * input is reported in different ways: input.accepted ties its operationId to a turnId,
 * input.settled hands back the parts with failed or cancelled, and input.acceptance_unknown
 * requires an error.
 */
export const unifiedEvent = checkedFirst(
  { schemaVersion },
  variant(
    'type',
    {
      'turn.started': runtimeEvent('turn.started', { turn: unifiedTurn }),
      'item.started': runtimeEvent('item.started', { turnId: identifier, item: unifiedContentItem }),
      'item.completed': runtimeEvent('item.completed', { turnId: identifier, item: unifiedContentItem }),
      'item.delta': checkedFirst(
        { delta: itemDelta.keys },
        runtimeEvent('item.delta', { turnId: identifier, itemId: identifier, delta: itemDelta }),
      ),
      'turn.completed': runtimeEvent('turn.completed', {
        turnId: identifier,
        status: oneOf('completed', 'failed', 'cancelled', 'interrupted'),
        ...turnOutcome,
      }),
      'input.accepted': runtimeEvent('input.accepted', { operationId: identifier, turnId: identifier }),
      'input.settled': runtimeEvent('input.settled', {
        operationId: identifier,
        parts: listOf(messagePart),
        status: oneOf('failed', 'cancelled'),
        error: optional(unifiedError),
      }),
      'input.acceptance_unknown': runtimeEvent('input.acceptance_unknown', {
        operationId: identifier,
        error: unifiedError,
      }),
      'queue.changed': runtimeEvent('queue.changed', {
        queueState,
        queue: listOf(queueItem),
        reason: optional(text),
      }),
      'interaction.changed': runtimeEvent('interaction.changed', { interactions: listOf(interactionRequest) }),
      'execution_selection.changed': checkedFirst(
        { selection },
        runtimeEvent('execution_selection.changed', { selection }),
      ),
      'permission.changed': runtimeEvent('permission.changed', { permissionMode }),
      'runtime.snapshot.changed': runtimeEvent('runtime.snapshot.changed', { snapshot: runtimeSnapshot }),
      'session_activity.changed': runtimeEvent('session_activity.changed', { summary: sessionActivitySummary }),
      'session.sendability.changed': checkedFirst(
        { sendability: sendability.keys },
        sessionEvent('session.sendability.changed', { sendability }),
      ),
      'title.changed': sessionEvent('title.changed', { title: text, titleSource: oneOf('native', 'temporary') }),
      'session_index.invalidated': workspaceEvent('session_index.invalidated', { indexRevision: identifier }),
      'permission_preferences.changed': workspaceEvent('permission_preferences.changed', {}),
      'composer_commands.changed': workspaceEvent('composer_commands.changed', {
        cacheKey: identifier,
        session: optional(sessionRef),
        draftId: optional(identifier),
      }),
    },
    'unknown event type',
  ),
);
/**
 * A union told apart by type. An event added to the table joins it without further work, and a
 * switch that is meant to be exhaustive will then show the new case to the type checker.
 */
export type UnifiedEvent = Infer<typeof unifiedEvent>;
export type UnifiedEventType = UnifiedEvent['type'];
/**
 * Picks one event by name: UnifiedEventOf<'input.accepted'> has operationId and turnId but no
 * parts. It works because each member has a single literal as its type.
 */
export type UnifiedEventOf<Type extends UnifiedEventType> = Extract<UnifiedEvent, { type: Type }>;
export const unifiedEventCodec = defineCodec(unifiedEvent);
