/*
 * Rebuilds sessions, turns, drafts, snapshots and events member by member for a paired browser.
 * Identifiers and states are copied by name, free texts go through path redaction, files become
 * handles from projectResource, and sessions of vendors other than Claude Code are filtered out or
 * refused. Before they build a result, history, runtime, turns and event derive a projection tied
 * to the record at hand. A projection does not change once made, so several can be at work
 * together. For a finished turn withFinalFiles has to run before event, while the turn can still
 * be looked up.
 */
import { visibleText } from '#app-shared/base/visible-text.ts';
import { IDENTIFIER_MAXIMUM } from '#shared-types/codec.ts';
import type {
  ActivityEntry,
  CapabilityInvocation,
  SessionActivitySummary,
} from '#shared-types/local-cli-chat/activity.ts';
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionHistory } from '#shared-types/local-cli-chat/listings.ts';
import type { ProductResource } from '#shared-types/local-cli-chat/local-resources.ts';
import type { InteractionRequest, MessagePart, ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { RemoteRelayProtocolError } from '#shared-types/local-cli-chat/remote-relay.ts';
import {
  type RemoteActivitySummary,
  type RemoteContentItem,
  type RemoteDraft,
  type RemoteError,
  type RemoteEvent,
  type RemoteFinalFileEntry,
  type RemoteInteractionRequest,
  type RemoteMessagePart,
  type RemoteQueueItem,
  type RemoteResource,
  type RemoteRuntimeSnapshot,
  type RemoteSessionHistory,
  type RemoteSessionRef,
  type RemoteTurn,
  type RemoteWorkspaceSnapshot,
} from '#shared-types/local-cli-chat/remote-runtime.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type {
  DraftSession,
  ExecutionSelection,
  QueueItem,
  RuntimeSnapshot,
  Sendability,
  WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/snapshots.ts';
import type { RouteEvidence, UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { createPace } from '../history/pacing.ts';
import type { PublicEvent } from '../ipc/public-events.ts';
import { optionName } from '../remote-workspace/index.ts';
import { deriveProductResourcesNow } from '../resources/index.ts';
import { buildFinalFileSummary, type FinalFile } from './final-files.ts';
import { PathRedaction, pathStartOffset, safeBaseName } from './local-paths.ts';
import { copied, given } from './members.ts';
import { streamedTextOf, withStreamedText } from './streamed-text.ts';

type Project = { projectId: string; name: string };

export interface RemoteProjectionOptions {
  /**
   * Handed to buildFinalFileSummary along with the session, and used for nothing else here.
   */
  readonly accountId: string;
  /** The handle by which this browser can read the file. */
  projectResource(resource: ResourceDescriptor): RemoteResource;
  /** A turn that is still in memory, with the folder in which the agent works. */
  sourceTurn(session: SessionRef, turnId: string): { turn: UnifiedTurn; workingDirectory: string } | undefined;
  /**
   * Tells how long a running turn has lasted. Date.now stands in when it is left out.
   */
  now?(): number;
}

/** Where the turns come from that are projected now. */
interface Source {
  readonly session: SessionRef;
  /**
   * Lets all turns of one history share a single search. Without it the products are derived from
   * the turn itself, in the folder that sourceTurn gives.
   */
  readonly findProducts?: () => readonly ProductResource[];
}

/** The end of a running item that the browser gets with a later event. */
export type HeldBack = (item: UnifiedContentItem, text: string) => number;

/** A path that is not complete yet cannot be told from other text. */
export const unfinishedPath: HeldBack = (_, text) => text.length - (pathStartOffset(text) ?? text.length);

/** An event of a finished turn, with what its files come from: the turn itself may soon be forgotten. */
export type SourcedEvent = PublicEvent & { readonly finalFiles?: readonly FinalFile[] };

/**
 * Makes of the records of this computer what a paired browser may know. It lets through what it names, and no more;
 * texts lose the paths that stand in them.
 */
export class RemoteProjection {
  /**
   * None of these fields is set again after construction: holdingBack, #knowing and #from make a
   * new projection instead. Work that waits between two items is therefore not disturbed by an
   * event that arrives meanwhile.
   */
  readonly #options: RemoteProjectionOptions;
  readonly #paths: PathRedaction;
  /**
   * Where this is undefined, turns come out without a finalFileSummary.
   */
  readonly #source: Source | undefined;
  readonly #heldBack: HeldBack;

  /**
   * The defaults suit a projection that is not tied to a session yet: general redaction, no
   * source, and unfinished paths held back.
   */
  constructor(
    options: RemoteProjectionOptions,
    paths = PathRedaction.general,
    source?: Source,
    heldBack = unfinishedPath,
  ) {
    this.#options = options;
    this.#paths = paths;
    this.#source = source;
    this.#heldBack = heldBack;
  }

  /**
   * Changes the rule for running items and keeps redaction and source. The given function returns
   * how many characters to leave off at the end, 0 for none.
   */
  holdingBack(heldBack: HeldBack): RemoteProjection {
    return new RemoteProjection(this.#options, this.#paths, this.#source, heldBack);
  }

  /**
   * Ties the redaction to the record at hand. When that yields the same redaction as before, this
   * projection serves on and no copy is made.
   */
  #knowing(value: unknown): RemoteProjection {
    const paths = this.#paths.knowing(value);
    return paths === this.#paths ? this : new RemoteProjection(this.#options, paths, this.#source, this.#heldBack);
  }

  /**
   * Changes where turns come from, and keeps the redaction and the rule for running items.
   */
  #from(source: Source): RemoteProjection {
    return new RemoteProjection(this.#options, this.#paths, source, this.#heldBack);
  }

  // ---- Texts ----

  text = (text: string): string => this.#paths.text(text);

  /**
   * A value passes when it is short enough for an identifier and the redaction leaves it as it is.
   * One from which a path would be cut fails, since a shortened value would no longer be the same
   * value.
   */
  #isTellable = (value: string): boolean => value.length <= IDENTIFIER_MAXIMUM && this.text(value) === value;

  /**
   * visibleText goes first, so the redaction works on the text that the browser will show. In the
   * test the character U+202E comes out written as an escape.
   */
  #command = (command: string): string => this.#paths.command(visibleText(command));

  /** These members, as far as they hold something, without paths. */
  #told<Record extends object, Key extends keyof Record>(record: Record, ...keys: Key[]): Pick<Record, Key> {
    // copied leaves undefined members out, and the test for a string below passes them over, so
    // that none comes back. Numbers and booleans stay as they are.
    const copy = copied(record, ...keys);
    for (const key of keys) {
      const member = copy[key];
      if (typeof member === 'string') copy[key] = this.text(member) as Record[Key];
    }
    return copy;
  }

  // ---- Small records ----

  session = ({ vendorType, nativeSessionId }: SessionRef): RemoteSessionRef => {
    // Whoever may meet another vendor has to filter with isClaude first, as workspace and the
    // child sessions of a task do; otherwise this error ends the whole answer. The result names
    // its two members, so others on the reference stay behind.
    if (vendorType !== 'claude_code') throw new RemoteRelayProtocolError('session_not_visible');
    return { vendorType, nativeSessionId };
  };

  /**
   * details is not named and so stays behind. vendorType and session are tested one by one,
   * because an error can come from another agent, and this.session would then throw in the middle
   * of telling it.
   */
  error = (error: UnifiedError): RemoteError => ({
    ...copied(error, 'category', 'code', 'retryable', 'availableCreditsAtFailure', 'stage'),
    message: this.text(error.message),
    ...(error.vendorType === 'claude_code' && { vendorType: error.vendorType }),
    ...(error.session?.vendorType === 'claude_code' && { session: this.session(error.session) }),
  });

  /**
   * Like text, session and error, this is an arrow function in a field: it keeps its this when map
   * or given gets it by name. A plain method would lose it.
   */
  resource = (resource: ResourceDescriptor): RemoteResource => this.#options.projectResource(resource);

  #parts = (parts: readonly MessagePart[]): RemoteMessagePart[] =>
    parts.map((part) =>
      part.type === 'text'
        ? { type: part.type, text: this.text(part.text) }
        : { type: part.type, resource: this.resource(part.resource) },
    );

  /**
   * The parts of a waiting message are redacted as those of a sent one are, and error appears just
   * where the item has one.
   */
  #queue = (queue: readonly QueueItem[]): RemoteQueueItem[] =>
    queue.map((item) => ({
      ...copied(item, 'queueItemId', 'operationId', 'admission', 'state', 'enqueuedAt'),
      parts: this.#parts(item.parts),
      ...given('error', item.error, this.error),
    }));

  #sendability = (sendability: Sendability): Sendability => ({
    canSend: sendability.canSend,
    ...this.#told(sendability, 'reason'),
  });

  /**
   * An empty list gives no member at all rather than an empty one. Otherwise the entry is kept and
   * its resource replaced by the handle, since the raw one names a place on this computer.
   */
  #files = (files: readonly FinalFile[]): { finalFileSummary?: RemoteFinalFileEntry[] } =>
    files.length === 0
      ? {}
      : { finalFileSummary: files.map((file) => ({ ...file, resource: this.resource(file.resource) })) };

  #interaction = (request: InteractionRequest): RemoteInteractionRequest => {
    const common = copied(request, 'interactionId', 'expiresAt');
    switch (request.kind) {
      case 'permission': {
        const { kind, scopes } = request;
        // The part that the permission requests share, whatever their subject. reason is free text
        // and can name a path, so it is redacted, while kind and scopes go as they are.
        const asked = { ...common, kind, scopes, ...this.#told(request, 'reason') };
        // The subject decides which detail is added: a redacted command, a bare file name or the
        // name of a tool. A targetPath of '/w/b.txt' becomes the targetName 'b.txt', and the
        // folder is not sent.
        switch (request.subject) {
          case 'command_execution':
            return { ...asked, subject: request.subject, ...given('command', request.command, this.#command) };
          case 'file_change':
            return { ...asked, subject: request.subject, ...given('targetName', request.targetPath, safeBaseName) };
          case 'tool':
          case 'other':
            // The test by truth leaves out an empty toolName as well as a missing one.
            return { ...asked, subject: request.subject, ...(request.toolName && this.#told(request, 'toolName')) };
          default:
            return { ...asked, subject: request.subject };
        }
      }
      // An option value that is too long or holds a path is replaced by a name made from its
      // place: in the test the first becomes 'option-1', while 'No' stays. Filtering or sorting
      // the options before this step would shift these names.
      case 'question':
        return {
          ...common,
          kind: request.kind,
          ...this.#told(request, 'title', 'prompt'),
          questions: request.questions.map((question) => ({
            ...copied(question, 'questionId', 'secret'),
            ...this.#told(question, 'header', 'prompt'),
            ...given('options', question.options, (options) =>
              options.map((option, index) => ({
                value: this.#isTellable(option.value) ? option.value : optionName(index),
                ...this.#told(option, 'label', 'description'),
              })),
            ),
          })),
        };
      case 'confirmation':
        return {
          ...common,
          ...copied(request, 'kind', 'subject'),
          ...this.#told(request, 'title', 'prompt', 'confirmLabel', 'cancelLabel'),
        };
      case 'mcp_elicitation':
        return { ...common, kind: request.kind, ...this.#told(request, 'serverName', 'prompt') };
    }
  };

  // ---- Turns ----

  #item = (item: UnifiedContentItem, isTurnRunning: boolean): RemoteContentItem => {
    // The end of a text is held back just while turn and item both run. In any other state the
    // item is shown to its end, for no later event would bring the rest.
    const streamed = isTurnRunning && item.status === 'running' ? streamedTextOf(item) : undefined;
    // With unfinishedPath, a text of 20 characters in which a path starts at offset 12 gives 8, so
    // that the first 12 are shown. Without such a start it gives 0.
    const held = streamed ? this.#heldBack(item, streamed.text) : 0;
    // The test against 0 is needed: slice(0, -0) gives an empty text, not the whole one.
    const shown = held > 0 ? withStreamedText(item, streamed!.text.slice(0, -held)) : item;
    return this.#wholeItem(shown);
  };

  #wholeItem(item: UnifiedContentItem): RemoteContentItem {
    // The members that do not depend on the type. Beyond these, an item shows what its case below
    // names, so a member that is new on an item stays hidden until it is added there. A type
    // without a case would come out as undefined.
    const common = copied(
      item,
      'itemId',
      'turnId',
      'status',
      'startedAt',
      'completedAt',
      'actor',
      'parentItemId',
      'taskId',
    );
    switch (item.type) {
      case 'user_message':
        return { ...common, type: item.type, parts: this.#parts(item.parts) };
      // A citation keeps its uri for http and https alone, in capitals or not. A file address is
      // left out, and a missing uri is tested as an empty text and fails as well. Label and text
      // remain, redacted.
      case 'assistant_message':
        return {
          ...common,
          ...copied(item, 'type', 'stage'),
          parts: this.#parts(item.parts),
          ...given('citations', item.citations, (citations) =>
            citations.map((citation) => ({
              kind: citation.kind,
              ...this.#told(citation, 'label', 'text'),
              ...(/^https?:\/\//i.test(citation.uri ?? '') && copied(citation, 'uri')),
            })),
          ),
        };
      case 'reasoning':
        return { ...common, type: item.type, summaries: item.summaries.map(this.text) };
      case 'plan':
        return {
          ...common,
          type: item.type,
          text: this.text(item.text),
          ...given('steps', item.steps, (steps) =>
            steps.map(({ text, status }) => ({ text: this.text(text), status })),
          ),
        };
      // The title and the two summaries can quote paths from the arguments or the output of the
      // tool, so they are redacted along with the names. Identifiers, category and duration hold
      // no free text and are copied.
      case 'tool_call':
        return {
          ...common,
          ...copied(item, 'type', 'callId', 'category', 'durationMs'),
          ...this.#told(item, 'toolName', 'displayName', 'title', 'inputSummary', 'outputSummary'),
          ...given('resources', item.resources, (resources) => resources.map(this.resource)),
          ...given('error', item.error, this.error),
        };
      case 'skill_call':
        return {
          ...common,
          ...copied(item, 'type', 'callId', 'durationMs'),
          ...this.#told(item, 'skillName', 'inputSummary'),
          ...given('error', item.error, this.error),
        };
      // workingDirectory is not among the named members, so the folder in which the command ran is
      // not sent.
      case 'command_execution':
        return {
          ...common,
          ...copied(item, 'type', 'callId', 'exitCode', 'durationMs'),
          ...given('command', item.command, this.#command),
          ...given('error', item.error, this.error),
        };
      // A diff names its files in the head lines, so it is redacted like any text. In the test
      // '---' with the full path becomes '--- b.txt', while the changed lines '-- x' and '+y'
      // stay.
      case 'file_change':
        return {
          ...common,
          type: item.type,
          changes: item.changes.map((change) => ({
            changeType: change.changeType,
            resource: this.resource(change.resource),
            ...given('previousResource', change.previousResource, this.resource),
            ...this.#told(change, 'diff'),
          })),
        };
      // The filter has to come before session, which would throw at the first child of another
      // agent. A task whose child sessions are all of other agents gets an empty list.
      case 'task':
        return {
          ...common,
          ...copied(item, 'type', 'taskStatus', 'progress'),
          ...this.#told(item, 'title', 'description'),
          ...given('children', item.children, (children) =>
            children.map((child) => ({ ...copied(child, 'taskId', 'status'), title: this.text(child.title) })),
          ),
          ...given('childSessions', item.childSessions, (sessions) => sessions.filter(isClaude).map(this.session)),
        };
      case 'interaction_request':
        return { ...common, type: item.type, request: this.#interaction(item.request) };
      case 'generated_media':
        return { ...common, type: item.type, resources: item.resources.map(this.resource) };
      case 'mode_change':
        return { ...common, type: item.type, ...this.#told(item, 'name', 'value') };
      case 'context_compaction':
        return { ...common, type: item.type, ...this.#told(item, 'summary') };
      case 'notice':
        return {
          ...common,
          ...copied(item, 'type', 'level', 'code'),
          message: this.text(item.message),
          ...given('retry', item.retry, (retry) => ({
            ...copied(retry, 'attempt', 'maxAttempts', 'retryAfterSeconds'),
            ...this.#told(retry, 'reason'),
          })),
        };
      case 'error':
        return { ...common, type: item.type, error: this.error(item.error) };
      case 'unsupported':
        return { ...common, type: item.type, ...this.#told(item, 'displayText') };
    }
  }

  /** Their items can be many: others have their turn between them. */
  async turns(turns: readonly UnifiedTurn[]): Promise<RemoteTurn[]> {
    // Made once for the whole call, not once per turn, and awaited after every item.
    const pace = createPace();
    const shown: RemoteTurn[] = [];
    for (const turn of turns) {
      // What this turn tells about paths serves its own items and closing members. The next turn
      // starts again from this projection, so nothing is carried over.
      const within = this.#knowing(turn);
      const items: RemoteContentItem[] = [];
      for (const item of turn.items) {
        items.push(within.#item(item, turn.status === 'running'));
        await pace();
      }
      shown.push(within.#turn(turn, items));
    }
    return shown;
  }

  #turn(turn: UnifiedTurn, items: RemoteContentItem[]): RemoteTurn {
    // A turn that is not running gives NaN, and so does one without a readable start, as
    // Date.parse('') does. NaN then means that the stored durationMs stands.
    const startedAt = turn.status === 'running' ? Date.parse(turn.startedAt ?? '') : Number.NaN;
    // For a running turn the counted duration is spread after the copied one and replaces it:
    // started at 00:00:00, with now at 00:01:30, a stored 5 becomes 90,000. A start that lies
    // ahead of the clock gives 0, not a negative time.
    const now = this.#options.now?.() ?? Date.now();
    return {
      ...copied(turn, 'turnId', 'status', 'itemsView', 'actualModel', 'reasoningEffort', 'startedAt', 'completedAt'),
      ...copied(turn, 'durationMs', 'origin', 'usage'),
      ...(!Number.isNaN(startedAt) && { durationMs: Math.max(0, now - startedAt) }),
      items,
      ...given('error', turn.error, this.error),
      ...(isClaude(turn.turnRouteEvidence) && { turnRouteEvidence: evidence(turn.turnRouteEvidence) }),
      ...given('fileDiffStats', turn.fileDiffStats, (stats) =>
        stats.map(({ path, added, removed }) => ({ name: safeBaseName(path), added, removed })),
      ),
      ...this.#files(this.#source ? this.#finalFilesOf(turn, this.#source) : []),
    };
  }

  #finalFilesOf(turn: UnifiedTurn, { session, findProducts }: Source): FinalFile[] {
    // Stands in when the source has no findProducts. As a function it derives nothing until
    // buildFinalFileSummary calls it.
    const ofThisTurn = (): readonly ProductResource[] => {
      const workingDirectory = this.#options.sourceTurn(session, turn.turnId)?.workingDirectory;
      // Without a known folder there are no products to derive, and the summary has to do with
      // what the turn itself records. The list passed on holds this one turn, so products are not
      // drawn from earlier ones.
      return workingDirectory ? deriveProductResourcesNow({ workingDirectory, turns: [turn] }).items : [];
    };
    return buildFinalFileSummary(turn, this.#options.accountId, session, findProducts ?? ofThisTurn);
  }

  // ---- Running sessions ----

  #activity = (summary: SessionActivitySummary): RemoteActivitySummary => {
    // One form for subagents and background tasks. It names the members that either kind may have,
    // and those that an activity lacks drop out.
    const entry = (activity: ActivityEntry) => ({
      ...copied(activity, 'activityId', 'kind', 'status', 'mode', 'startedAt', 'completedAt', 'durationMs', 'usage'),
      ...copied(activity, 'recurring', 'durable', 'runCount', 'lastRunStatus', 'lastRunStartedAt', 'lastRunAt'),
      ...copied(activity, 'childTranscriptAvailable', 'stoppable'),
      ...this.#told(activity, 'title', 'description', 'subagentType', 'model', 'taskType', 'toolName'),
      ...this.#told(activity, 'resultSummary', 'schedule', 'humanSchedule'),
    });
    const invocation = (used: CapabilityInvocation) => ({
      ...copied(used, 'invocationCount', 'lastInvokedAt', 'lastStatus'),
      ...this.#told(used, 'capabilityKey', 'displayName'),
    });
    const { revision, plan } = summary;
    return {
      revision,
      plan: {
        ...copied(plan, 'completedCount', 'totalCount'),
        steps: plan.steps.map((step) => ({
          ...copied(step, 'activityId', 'status', 'createdAt', 'updatedAt'),
          ...this.#told(step, 'title', 'description', 'activeForm'),
        })),
      },
      subagents: summary.subagents.map(entry),
      backgroundTasks: summary.backgroundTasks.map(entry),
      skillInvocations: summary.skillInvocations.map(invocation),
      mcpInvocations: summary.mcpInvocations.map(invocation),
    };
  };

  async runtime(runtime: RuntimeSnapshot & { project?: Project }): Promise<RemoteRuntimeSnapshot> {
    // The default lets the turns be mapped without a test. The result asks runtime.subagentTurns
    // itself, so a missing list stays missing and an empty one stays empty.
    const { currentTurn, subagentTurns = [] } = runtime;
    // The new source has no findProducts, so final files are derived turn by turn for this
    // session. The redaction is tied to the whole snapshot, so queue, interactions and turns are
    // treated alike.
    const within = this.#from({ session: runtime.session }).#knowing(runtime);
    const [turn] = currentTurn ? await within.turns([currentTurn]) : [];
    // turns gives one result for each turn, in the same order. The index below relies on this to
    // find the activityId that belongs to it.
    const ofSubagents = await within.turns(subagentTurns.map((subagent) => subagent.turn));
    return {
      ...within.#surroundings(runtime),
      ...(turn && { currentTurn: turn }),
      ...(runtime.subagentTurns && {
        subagentTurns: ofSubagents.map((shown, index) => ({
          activityId: subagentTurns[index]!.activityId,
          turn: shown,
        })),
      }),
    };
  }

  /**
   * Everything of a runtime but its turns. session throws in here for another vendor, which makes
   * runtime reject as a whole.
   */
  #surroundings(runtime: RuntimeSnapshot & { project?: Project }): RemoteRuntimeSnapshot {
    // Both can belong to another agent even where the session is Claude Code's, so each is tested
    // by itself and left out if need be.
    const { selection, appliedRouteEvidence } = runtime;
    return {
      ...copied(runtime, 'persistenceMode', 'runtimeInstanceId', 'processState', 'executionState', 'presentationState'),
      ...copied(runtime, 'queueState', 'queuePausedReason', 'permissionMode', 'configurationState', 'project'),
      session: this.session(runtime.session),
      queue: this.#queue(runtime.queue),
      interactions: runtime.interactions.map(this.#interaction),
      sendability: this.#sendability(runtime.sendability),
      ...given('backgroundTasks', runtime.backgroundTasks, (tasks) =>
        tasks.map((task) => ({
          ...copied(task, 'taskId', 'status', 'active', 'progress', 'usage'),
          ...this.#told(task, 'taskType', 'description', 'summary', 'subagentType', 'toolName'),
        })),
      ),
      ...given('activitySummary', runtime.activitySummary, this.#activity),
      ...(isClaude(selection) && { selection: chosen(selection) }),
      ...(isClaude(appliedRouteEvidence) && { appliedRouteEvidence: evidence(appliedRouteEvidence) }),
    };
  }

  draft = (draft: DraftSession & { project?: Project; projectUpdate?: RemoteDraft['projectUpdate'] }): RemoteDraft => {
    // Taken into a constant, so that the test below narrows its type and the result can use it as
    // 'claude_code'.
    const { vendorType } = draft;
    // A draft has no session reference to hand to session, so the same refusal is made here.
    if (vendorType !== 'claude_code') throw new RemoteRelayProtocolError('session_not_visible');
    // Serves the text of the draft. The resources do without it, because projectResource does not
    // depend on the redaction.
    const known = this.#knowing(draft);
    return {
      ...copied(draft, 'draftId', 'persistenceMode', 'supplierId', 'modelId', 'catalogRevision', 'permissionMode'),
      ...copied(draft, 'requestedReasoningEffort', 'project', 'projectUpdate'),
      vendorType,
      text: known.text(draft.text),
      resources: draft.resources.map(this.resource),
    };
  };

  async workspace(snapshot: WorkspaceSnapshot): Promise<RemoteWorkspaceSnapshot> {
    // Of the capabilities just this entry is read, so other agents do not show up even by name.
    const { claude_code: claude } = snapshot.capabilities;
    const runtimes: RemoteRuntimeSnapshot[] = [];
    // The test comes before the call because runtime rejects for another vendor, and one rejection
    // would lose the whole snapshot. Waiting for one before the next keeps the runtimes in their
    // order.
    for (const runtime of snapshot.runtimes) if (isClaude(runtime.session)) runtimes.push(await this.runtime(runtime));
    return {
      ...copied(snapshot, 'schemaVersion', 'revision'),
      drafts: snapshot.drafts.filter(isClaude).map(this.draft),
      runtimes,
      capabilities: {
        claude_code: {
          ...copied(claude, 'availability', 'version', 'probedAt', 'textInput', 'imageInput', 'regularFileInput'),
          ...copied(claude, 'rename', 'archive', 'unarchive', 'permanentDelete', 'temporarySession'),
          ...given('probeError', claude.probeError, this.error),
        },
      },
      unread: {
        revision: snapshot.unread.revision,
        sessions: snapshot.unread.sessions.filter(isClaude).map(this.session),
      },
    };
  }

  async history(history: SessionHistory & { project?: Project }): Promise<RemoteSessionHistory> {
    const { session, workingDirectory, turns, parentSession, forkedFrom } = history;
    let products: readonly ProductResource[] | undefined;
    // Derived on first demand, over all turns, and then kept: a history of 50 turns searches once,
    // not 50 times. An empty result is kept too, since ??= replaces nothing but null and
    // undefined.
    const findProducts = () => (products ??= deriveProductResourcesNow({ workingDirectory, turns }).items);
    // Here the redaction is given the working directory alone, which suffices for the title and
    // the activity; turns adds what each turn holds.
    const within = this.#from({ session, findProducts }).#knowing({ workingDirectory });
    return {
      ...copied(history, 'persistenceMode', 'temporaryState', 'titleSource', 'cliVersion', 'createdAt', 'updatedAt'),
      ...copied(history, 'project'),
      session: this.session(session),
      title: within.text(history.title),
      turns: await within.turns(turns),
      ...(isClaude(parentSession) && { parentSession: this.session(parentSession) }),
      ...(isClaude(forkedFrom) && { forkedFrom: this.session(forkedFrom) }),
      ...given('activitySummary', history.activitySummary, within.#activity),
    };
  }

  // ---- Events ----

  /** To be done while the turn is still in memory. */
  withFinalFiles(event: PublicEvent): SourcedEvent {
    // Other events come back as the same object.
    if (event.type !== 'turn.completed') return event;
    // If the turn is no longer in memory, the event goes on without finalFiles, and the browser
    // gets it without a summary.
    const source = this.#options.sourceTurn(event.session, event.turnId);
    // The event itself serves as the source: it has the session and brings no findProducts, so the
    // products come from this turn and its folder.
    return source ? { ...event, finalFiles: this.#finalFilesOf(source.turn, event) } : event;
  }

  /** Nothing for what concerns the window alone, or no session that the browser can see. */
  async event(event: SourcedEvent): Promise<RemoteEvent | undefined> {
    // An event without a session passes this test, one of another vendor does not. It has to come
    // first, since session would throw for the latter further on.
    if (!isForBrowsers(event)) return undefined;
    // An event that names no session keeps the source that this projection already has.
    const within = 'session' in event && event.session ? this.#from({ session: event.session }) : this;
    return within.#knowing(event).#eventWithin(event);
  }

  async #eventWithin(event: SourcedEvent): Promise<RemoteEvent | undefined> {
    const header = copied(event, 'schemaVersion', 'revision');
    switch (event.type) {
      case 'session_unread.changed':
        return { ...header, type: event.type, unreadRevision: event.unreadRevision };
      case 'session_index.invalidated':
        return { ...header, type: event.type, indexRevision: event.indexRevision };
      // isForBrowsers has turned this one away already. The case still narrows the type, so that
      // default is left with events of a runtime.
      case 'permission_preferences.changed':
        return undefined;
      case 'composer_commands.changed':
        return {
          ...header,
          ...copied(event, 'type', 'draftId'),
          cacheKey: this.text(event.cacheKey),
          ...given('session', event.session, this.session),
        };
      case 'title.changed':
        return {
          ...header,
          ...this.#ofSession(event),
          ...copied(event, 'type', 'titleSource'),
          title: this.text(event.title),
        };
      case 'session.sendability.changed':
        return {
          ...header,
          ...this.#ofSession(event),
          type: event.type,
          sendability: this.#sendability(event.sendability),
        };
      default:
        // The cast bridges the plain object that #runtimeNews promises, so the compiler does not
        // check here that header, session and news make a full event.
        return { ...header, ...this.#ofRuntime(event), ...(await this.#runtimeNews(event)) } as RemoteEvent;
    }
  }

  #ofSession = ({ session }: { session: SessionRef }) => ({ session: this.session(session) });

  #ofRuntime = (event: RuntimeEvent) => ({
    ...copied(event, 'runtimeInstanceId', 'sequence'),
    session: this.session(event.session),
  });

  async #runtimeNews(event: RuntimeEvent & { finalFiles?: readonly FinalFile[] }): Promise<object> {
    switch (event.type) {
      case 'turn.started': {
        // One turn goes in and one comes out, so turn is present.
        const [turn] = await this.turns([event.turn]);
        return { type: event.type, turn };
      }
      case 'item.started':
      case 'item.completed':
        // A started item is treated as part of a running turn, so a path still unfinished at its
        // end waits. A completed one is shown whole.
        return { ...copied(event, 'type', 'turnId'), item: this.#item(event.item, event.type === 'item.started') };
      case 'item.delta':
        // A piece of a text says too little: its paths are left out by who knows what stands before it.
        return copied(event, 'type', 'turnId', 'itemId', 'delta');
      // finalFiles is there if withFinalFiles found the turn. Otherwise the empty list makes
      // #files leave the summary out.
      case 'turn.completed':
        return {
          ...copied(event, 'type', 'turnId', 'status', 'actualModel', 'reasoningEffort', 'startedAt', 'completedAt'),
          ...copied(event, 'durationMs', 'usage'),
          ...given('error', event.error, this.error),
          ...this.#files(event.finalFiles ?? []),
        };
      case 'input.accepted':
        return copied(event, 'type', 'operationId', 'turnId');
      case 'input.settled':
        return {
          ...copied(event, 'type', 'operationId', 'status'),
          parts: this.#parts(event.parts),
          ...given('error', event.error, this.error),
        };
      case 'input.acceptance_unknown':
        return { ...copied(event, 'type', 'operationId'), error: this.error(event.error) };
      case 'queue.changed':
        return {
          ...copied(event, 'type', 'queueState'),
          queue: this.#queue(event.queue),
          ...this.#told(event, 'reason'),
        };
      case 'interaction.changed':
        return { type: event.type, interactions: event.interactions.map(this.#interaction) };
      case 'execution_selection.changed':
        // When another agent was chosen, the event is still sent, but without the selection.
        return { type: event.type, ...(isClaude(event.selection) && { selection: chosen(event.selection) }) };
      case 'permission.changed':
        return copied(event, 'type', 'permissionMode');
      case 'runtime.snapshot.changed':
        // runtime ties itself anew to the session and the texts of the snapshot, whatever source
        // the event had.
        return { type: event.type, snapshot: await this.runtime(event.snapshot) };
      case 'session_activity.changed':
        return { type: event.type, summary: this.#activity(event.summary) };
    }
  }
}

/**
 * Picked by a member, not by a list of types: a new event with a runtimeInstanceId falls in here
 * by itself and then needs its case in #runtimeNews.
 */
type RuntimeEvent = Extract<PublicEvent, { runtimeInstanceId: string }>;

/** Browsers know of Claude Code alone. */
export const isForBrowsers = (event: PublicEvent): boolean =>
  !('session' in event && event.session && !isClaude(event.session)) && event.type !== 'permission_preferences.changed';

/**
 * undefined counts as no, so an optional member can be tested and narrowed in one step. Given to
 * filter, it narrows the type of the whole list.
 */
const isClaude = <Entry extends { vendorType: string }>(
  entry: Entry | undefined,
): entry is Entry & { vendorType: 'claude_code' } => entry?.vendorType === 'claude_code';

/**
 * The parameter type asks for a selection that isClaude has narrowed, so a caller cannot skip that
 * test unnoticed.
 */
const chosen = (selection: ExecutionSelection & { vendorType: 'claude_code' }) =>
  copied(selection, 'supplierId', 'modelId', 'vendorType', 'catalogRevision', 'requestedReasoningEffort');

/**
 * Asks for the same test beforehand as chosen does. Members of the route that are not named here
 * stay on this computer.
 */
const evidence = (route: RouteEvidence & { vendorType: 'claude_code' }) =>
  copied(route, 'vendorType', 'supplierId', 'canonicalModelId', 'maximumContextWindowTokens', 'maximumOutputTokens');
