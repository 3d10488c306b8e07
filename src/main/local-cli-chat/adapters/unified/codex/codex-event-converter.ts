/*
 * Turns the notifications of one live Codex thread into session inputs: turns, items, deltas,
 * evidence and errors. `convert` drops what names another thread and picks a handler by method
 * name; the handlers read loose JSON through readers such as `textIn`, and whole items leave
 * through `announced`. The current turn, wordless thoughts, running commands, open questions and
 * tool calls are remembered between calls, so events must be fed in the order they arrive.
 * `turn/started` sets the current turn, later events fall back on it or are measured against it,
 * and a finished or failed turn closes what is still open.
 */
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import type { ContentItemOf, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { sha256Hex } from '../../../../kit/hash.ts';
import { isObject, isText, type JsonObject, objectIn, textIn } from '../../../../kit/json.ts';
import { codexItemStatus, convertCodexThreadItemWithProjections, planSteps } from './codex-content.ts';
import { codexErrorReport, codexRetryDetails } from './codex-errors.ts';
import { type ItemResolvers, retryNotice, toolResultText } from '../content-items.ts';
import {
  isGatewayQuotaMessage,
  isSubscriptionLimitMessage,
  normalizeErrorReport,
  vendorUnavailableError,
} from '../errors.ts';
import {
  countIn,
  isInterruptMarkerText,
  normalizeSessionTitle,
  present,
  timeIn,
  timeOfMillisecondsIn,
} from '../../native-values.ts';
import { publishableItem } from '../publishable-item.ts';
import { redactErrorText } from '../redact-error-text.ts';
import type { ConvertedInput, TurnCompletion, TurnEvidence } from '../runtime-inputs.ts';
import { projectGeneratedMedia, projectToolResultMedia } from '../tool-media.ts';
import { computeTurnDiffStats } from '../turn-diff-stats.ts';

/**
 * The Claude resolver is left out because no conversion here passes it on.
 */
export interface CodexEventConverterOptions extends Omit<ItemResolvers, 'resolveClaudeSkillDisplayName'> {
  threadId: string;
  /**
   * Needed only to count the changes of `turn/diff/updated`; the conversion of single items is not
   * given it.
   */
  workingDirectory: string;
}

/** A prompt of Codex, with the request as the user sees it. */
export interface CodexPrompt {
  threadId: string;
  /**
   * Without it the prompt is put on the current turn, and if there is none either, the prompt
   * gives no input.
   */
  turnId?: string;
  request: InteractionRequest;
}

type ItemPhase = 'started' | 'completed';

/** Tells what one live thread of Codex reports in the vocabulary of sessions. */
export class CodexEventConverter {
  readonly #options: CodexEventConverterOptions;
  /**
   * Set by `#startTurn` and emptied by `#endTurn`. While it is undefined, evidence is dropped, and
   * so are notices that bring no turn id of their own.
   */
  #currentTurnId: string | undefined;
  /**
   * Shared by notices and unsupported events and not reset between turns, so the ids built from it
   * do not repeat within one converter: `t1:unsupported:1` may be followed by `t1:notice:2`.
   */
  #sequence = 0;
  /** Thoughts of the current turn that came without a summary. They are shown with their first words. */
  readonly #reasoning = new Map<string, { startedAt?: string; text: string }>();
  /**
   * Keyed by the item id. The whole item is kept because the closing input repeats the request,
   * which the end of a turn does not bring.
   */
  readonly #openInteractions = new Map<string, ContentItemOf<'interaction_request'>>();
  /**
   * Commands of the current turn that have begun and not ended, keyed by item id. `#completeTurn`
   * closes the ones left over.
   */
  readonly #runningCommands = new Map<string, ContentItemOf<'command_execution'>>();
  /** Their results may bring pictures later. */
  readonly #toolCalls = new BoundedMap<string, ContentItemOf<'tool_call'>>({
    entries: 1024,
    bytes: 32 * 1024 * 1024,
    // The weight is the length of the output text alone, so the byte limit is an estimate. A call
    // without output weighs 0 and is bounded only by the number of entries.
    sizeOf: ({ outputSummary = '' }) => outputSummary.length,
    order: 'added',
  });

  constructor(options: CodexEventConverterOptions) {
    this.#options = options;
  }

  convert({ method, params }: { method: string; params: JsonObject }): ConvertedInput[] {
    // An event that names no thread is let through; only one that names a different thread is
    // dropped.
    const threadId = textIn(params.threadId);
    if (threadId && threadId !== this.#options.threadId) return [];
    switch (method) {
      case 'turn/started':
        return this.#startTurn(objectIn(params.turn));
      case 'turn/completed':
        return this.#completeTurn(objectIn(params.turn));
      case 'item/started':
        return this.#convertItem('started', params);
      case 'item/completed':
        return this.#convertItem('completed', params);
      case 'item/agentMessage/delta':
        return this.#appendText(params);
      case 'item/reasoning/summaryTextDelta':
        return this.#appendReasoning(params);
      case 'item/plan/delta':
        return this.#appendPlan(params);
      case 'turn/plan/updated':
        return this.#updatePlan(params);
      case 'rawResponseItem/completed':
        return this.#convertRawItem(params);
      case 'thread/tokenUsage/updated':
        return this.#evidence(params, { usage: tokenUsage(objectIn(params.tokenUsage)) });
      case 'model/rerouted':
        return this.#evidence(params, { actualModel: textIn(params.toModel) });
      case 'turn/diff/updated':
        // An empty diff is still a text and is counted. If no statistics come back, an empty list
        // is sent instead, so the fact is present all the same.
        return isText(params.diff)
          ? this.#evidence(params, {
              fileDiffStats: computeTurnDiffStats(params.diff, this.#options.workingDirectory) ?? [],
            })
          : [];
      case 'thread/name/updated': {
        // A name with nothing left after normalizing gives no input rather than an empty title.
        const title = normalizeSessionTitle(textIn(params.threadName) ?? '');
        return title ? [{ type: 'title.changed', title }] : [];
      }
      case 'error':
        // Only a literal `true` promises another attempt. With a missing or odd value the error
        // counts as final and closes the turn.
        return params.willRetry === true ? this.#announceRetry(params) : this.#fail(params);
      case 'thread/compacted':
        // The id is made of the turn alone, so a second compaction in the same turn comes under
        // the same item id.
        return this.#addItem(params, (turnId) => ({
          turnId,
          itemId: `${turnId}:context-compaction`,
          status: 'completed',
          type: 'context_compaction',
          summary: textIn(params.summary),
        }));
      // This case and the `thread/` cases above need to be named here, because `isBookkeeping`
      // silences both prefixes in the default branch.
      case 'hook/completed':
        return this.#addVerdict(params);
      case 'warning':
        return this.#addNotice(params, 'warning');
      case 'guardianWarning':
      case 'configWarning':
      case 'deprecationNotice':
        return this.#addNotice(params, 'info');
      default:
        // A method nobody knows is shown under its own name instead of vanishing. Silent ones are
        // sorted out first, or the progress of every command would appear as an unsupported item.
        if (isBookkeeping(method)) return [];
        return this.#addItem(params, (turnId) => ({
          turnId,
          itemId: `${turnId}:unsupported:${++this.#sequence}`,
          status: 'completed',
          type: 'unsupported',
          nativeType: method,
        }));
    }
  }

  /** Codex asks something, or has been answered. */
  convertInteraction({ threadId, turnId: ownTurnId, request }: CodexPrompt, opened: boolean): ConvertedInput[] {
    // The prompt's own turn wins over the current one, so a question can still be placed when the
    // two differ.
    const turnId = ownTurnId ?? this.#currentTurnId;
    if (threadId !== this.#options.threadId || !turnId) return [];
    const itemId = `interaction:${request.interactionId}`;
    if (opened) {
      const item = { itemId, turnId, status: 'running', type: 'interaction_request', request } as const;
      this.#openInteractions.set(itemId, item);
      return [announced('started', item)];
    }
    // The item is taken out as it is closed. A second answer, or one that comes after `#endTurn`
    // has cancelled the question, finds nothing and gives no input.
    const item = this.#openInteractions.get(itemId);
    this.#openInteractions.delete(itemId);
    return item ? [announced('completed', { ...item, status: 'completed' })] : [];
  }

  /** The pictures in the whole output of a tool call that was reported cut short. */
  convertToolOutput(turnId: string, callId: string, output: unknown): ConvertedInput[] {
    // Dressed up as a raw output so that it takes the same path as `rawResponseItem/completed`.
    // Whichever of the two comes first uses up the remembered call, and the other then adds
    // nothing.
    return this.#convertRawItem({ turnId, item: { type: 'function_call_output', call_id: callId, output } });
  }

  // ---- Turns ----

  #startTurn(turn: JsonObject): ConvertedInput[] {
    const turnId = textIn(turn.id);
    if (!turnId) return this.#contradiction('turn/started is missing turn.id');
    // Thoughts and commands belong to one turn and start afresh here. Open questions are not
    // touched; they wait for their answer or for `#endTurn`.
    this.#currentTurnId = turnId;
    this.#reasoning.clear();
    this.#runningCommands.clear();
    const startedAt = timeIn(turn.startedAt);
    // The start time is spread in only when it could be read, so the key is absent rather than
    // undefined.
    const origin = { origin: 'human', itemsView: 'full', ...(startedAt && { startedAt }) } as const;
    return [{ type: 'turn.started', turn: { turnId, status: 'running', items: [], ...origin } }];
  }

  #completeTurn(turn: JsonObject): ConvertedInput[] {
    const turnId = textIn(turn.id);
    if (!turnId) return this.#contradiction('turn/completed is missing turn.id');
    // Only these two endings are taken over. Any other status, a missing one included, counts as
    // completed.
    const status = turn.status === 'interrupted' || turn.status === 'failed' ? turn.status : 'completed';
    const completion = present<TurnCompletion>({
      turnId,
      status,
      startedAt: timeIn(turn.startedAt),
      completedAt: timeIn(turn.completedAt),
      durationMs: countIn(turn.durationMs),
      error: status === 'failed' ? normalizeErrorReport(codexErrorReport(objectIn(turn.error))) : undefined,
    });
    // Has to be read before `#endTurn` empties the map. If a turn completes while a server still
    // runs, the command is closed first, then open questions are cancelled, and `turn.completed`
    // comes last. After a failed or interrupted turn no closing item is made for commands.
    const inBackground = status === 'completed' ? [...this.#runningCommands.values()] : [];
    return [
      ...inBackground.map((item) => announced('completed', { ...item, status: 'completed' })),
      ...this.#endTurn(),
      { type: 'turn.completed', ...completion },
    ];
  }

  /** Codex takes back what it has asked without saying so when its turn ends. */
  #endTurn(): ConvertedInput[] {
    this.#currentTurnId = undefined;
    this.#reasoning.clear();
    this.#runningCommands.clear();
    // Copied before the map is cleared; mapping over the map afterwards would cancel nothing.
    const open = [...this.#openInteractions.values()];
    this.#openInteractions.clear();
    return open.map((item) => announced('completed', { ...item, status: 'cancelled' }));
  }

  #fail(params: JsonObject): ConvertedInput[] {
    // Read before `#endTurn` forgets the current turn, or an error without its own turn id would
    // lose its place.
    const turnId = this.#turnOf(params);
    // `retryable` comes after the spread so that it overrides the report: this path is taken when
    // Codex has not announced another attempt.
    const error = normalizeErrorReport({ ...codexErrorReport(objectIn(params.error)), retryable: false });
    // An error of `t1` that arrives while `t2` runs is reported on `t1` and closes nothing of
    // `t2`. When there is neither a turn id nor a current turn the two are equal as well, and
    // leftover questions are cancelled.
    const closed = turnId === this.#currentTurnId ? this.#endTurn() : [];
    return [...closed, { type: 'runtime.error', ...(turnId && { turnId }), error }];
  }

  #evidence(params: JsonObject, facts: Omit<TurnEvidence, 'turnId'>): ConvertedInput[] {
    const turnId = textIn(params.turnId);
    const known = present(facts);
    // There is no fallback to the current turn here: evidence has to name it. Late figures of an
    // earlier turn are dropped, and so is an event from which no fact could be read.
    const counts = turnId && turnId === this.#currentTurnId && Object.keys(known).length > 0;
    return counts ? [{ type: 'turn.evidence', turnId, ...known }] : [];
  }

  #turnOf(params: JsonObject): string | undefined {
    return textIn(params.turnId) ?? this.#currentTurnId;
  }

  /**
   * Malformed events are reported as an error input, not thrown, so the caller's stream goes on.
   * Unlike `#fail`, this leaves the turn and its open items as they are.
   */
  #contradiction(what: string, params: JsonObject = {}): ConvertedInput[] {
    const turnId = this.#turnOf(params);
    return [{ type: 'runtime.error', ...(turnId && { turnId }), error: vendorUnavailableError(`Codex ${what}`) }];
  }

  // ---- Items ----

  #convertItem(phase: ItemPhase, params: JsonObject): ConvertedInput[] {
    const native = objectIn(params.item);
    const turnId = textIn(params.turnId);
    if (!turnId || !textIn(native.id) || !textIn(native.type)) {
      return this.#contradiction(`item/${phase} is missing core fields`, params);
    }
    // A file change is held back until it is complete, so its files appear once, with the outcome.
    const hasOnlyBegun = phase === 'started' && native.type === 'fileChange';
    const isMarker = native.type === 'agentMessage' && isText(native.text) && isInterruptMarkerText(native.text);
    if (hasOnlyBegun || isMarker) return [];
    const { resolveResource, resolveInlineMedia, resolveMcpToolDisplayName } = this.#options;
    // A started item is running whatever it says itself. A completed one may name its own ending,
    // such as declined, and counts as completed if it does not.
    const items = convertCodexThreadItemWithProjections(native, {
      turnId,
      status: phase === 'started' ? 'running' : codexItemStatus(native, 'completed'),
      ...(phase === 'started'
        ? { startedAt: timeOfMillisecondsIn(params.startedAtMs) }
        : { completedAt: timeOfMillisecondsIn(params.completedAtMs) }),
      resolveResource,
      resolveInlineMedia,
      resolveMcpToolDisplayName,
    });
    // Done before anything is shown, and for both phases: the completed call replaces the started
    // one under the same call id, so a later raw output is joined to the latest state.
    for (const item of items) {
      if (item.type === 'tool_call') this.#toolCalls.set(item.callId, item);
      if (item.type === 'command_execution') this.#followCommand(item);
    }
    return items.flatMap((item) => {
      // Only thoughts can be held back at this point; other items pass unchanged.
      const shown = item.type === 'reasoning' ? this.#withSummary(phase, item) : item;
      return shown ? [announced(phase, shown)] : [];
    });
  }

  /** Codex leaves a server or a watch running when it has answered. */
  #followCommand(item: ContentItemOf<'command_execution'>): void {
    // Commands of another turn are not followed, since the end of the current turn must not close
    // them.
    if (item.status === 'running' && item.turnId === this.#currentTurnId) this.#runningCommands.set(item.itemId, item);
    else this.#runningCommands.delete(item.itemId);
  }

  /** Nothing as long as the thought has no words. */
  #withSummary(phase: ItemPhase, item: ContentItemOf<'reasoning'>): ContentItemOf<'reasoning'> | undefined {
    // The text is fetched before the entry is dropped, because it may be all there is to show. A
    // thought that starts without a summary leaves an empty entry and shows nothing. If it ends
    // without one too, the text gathered by `#appendReasoning` becomes its summary, and with no
    // text it stays hidden.
    const text = this.#reasoning.get(item.itemId)?.text;
    this.#reasoning.delete(item.itemId);
    if (item.summaries.length > 0) return item;
    if (phase === 'started') this.#reasoning.set(item.itemId, { startedAt: item.startedAt, text: '' });
    return text ? { ...item, summaries: [text] } : undefined;
  }

  #appendReasoning(params: JsonObject): ConvertedInput[] {
    const turnId = textIn(params.turnId);
    const itemId = textIn(params.itemId);
    if (!turnId || !itemId) return this.#contradiction('reasoning delta is missing core fields', params);
    const text = textIn(params.delta);
    if (!text) return [];
    // Three cases: no entry means the thought was not held back, an empty text means it was and is
    // still unseen, and any other text means it has been shown.
    const known = this.#reasoning.get(itemId);
    this.#reasoning.set(itemId, { ...known, text: (known?.text ?? '') + text });
    // For a held-back thought with the deltas `Let` and ` me`, the first gives `item.started` with
    // the summary `Let`, the second an `item.delta`. A delta sent first would refer to an item the
    // session has not been told of.
    if (known?.text !== '') return [{ type: 'item.delta', turnId, itemId, delta: { kind: 'text', text } }];
    const { startedAt } = known;
    return [
      announced('started', { itemId, turnId, status: 'running', startedAt, type: 'reasoning', summaries: [text] }),
    ];
  }

  #appendText(params: JsonObject): ConvertedInput[] {
    const turnId = textIn(params.turnId);
    const itemId = textIn(params.itemId);
    if (!turnId || !itemId) return this.#contradiction('item delta is missing core fields', params);
    const text = textIn(params.delta);
    // The marker of an interrupt is not something the agent said. This looks at the fragment;
    // `#convertItem` looks at the whole message.
    if (!text || isInterruptMarkerText(text)) return [];
    return [{ type: 'item.delta', turnId, itemId, delta: { kind: 'text', text } }];
  }

  /** A plan that is written out has an item of its own; the list of steps has none. */
  #appendPlan(params: JsonObject): ConvertedInput[] {
    // Incomplete plan deltas are passed over quietly, while deltas of text and reasoning with
    // missing ids are reported as contradictions.
    const turnId = textIn(params.turnId);
    const text = textIn(params.delta);
    if (!turnId || !text) return [];
    return [
      { type: 'item.delta', turnId, itemId: textIn(params.itemId) ?? `plan:${turnId}`, delta: { kind: 'text', text } },
    ];
  }

  #updatePlan(params: JsonObject): ConvertedInput[] {
    const turnId = textIn(params.turnId);
    if (!turnId) return this.#contradiction('plan update is missing turnId');
    // Every update carries the whole list, and all updates of a turn use the id `plan:` with the
    // turn id. So each one is a complete item in itself and needs no memory of the one before.
    const steps = planSteps(params.plan);
    const text = textIn(params.explanation) ?? '';
    return [
      announced('completed', { itemId: `plan:${turnId}`, turnId, status: 'completed', type: 'plan', text, steps }),
    ];
  }

  #announceRetry(params: JsonObject): ConvertedInput[] {
    const error = objectIn(params.error);
    const { message } = codexErrorReport(error);
    // These do not pass by themselves: the turn is about to fail with them.
    if (isSubscriptionLimitMessage(message) || isGatewayQuotaMessage(message)) return [];
    // The input is `item.completed`, yet the notice inside has the status running, since the retry
    // is still under way.
    return this.#addItem(params, (turnId) => retryNotice(turnId, codexRetryDetails(params, error)));
  }

  /** A hook of the user has kept his message from the model, so nobody else will answer it. */
  #addVerdict(params: JsonObject): ConvertedInput[] {
    const { eventName, status, entries } = objectIn(params.run);
    // Other hooks, and prompts that were let through, give nothing: in those cases the model goes
    // on to answer.
    if (eventName !== 'userPromptSubmit' || (status !== 'blocked' && status !== 'stopped')) return [];
    // A blocked prompt whose entry says `Too long` reads `userPromptSubmit (blocked): Too long`.
    // As a final message of the main agent it also counts as an answer for
    // `hasFinalAssistantAnswer`.
    const text = `${eventName} (${status}): ${toolResultText(entries)}`;
    return this.#addItem(params, (turnId) => ({
      itemId: `${turnId}:hook`,
      turnId,
      status: 'completed',
      actor: 'main_agent',
      type: 'assistant_message',
      parts: [{ type: 'text', text }],
      stage: 'final',
    }));
  }

  #addNotice(params: JsonObject, level: 'info' | 'warning'): ConvertedInput[] {
    // The message is looked for in two places, and passes through `redactErrorText` before
    // anything else is done with it.
    const message = redactErrorText(textIn(params.message) ?? textIn(objectIn(params.warning).message));
    if (!message) return [];
    return this.#addItem(params, (turnId) => ({
      itemId: `${turnId}:notice:${++this.#sequence}`,
      turnId,
      status: 'completed',
      type: 'notice',
      level,
      message,
    }));
  }

  #addItem(params: JsonObject, build: (turnId: string) => UnifiedContentItem): ConvertedInput[] {
    // The item is built only once a turn is found, so a dropped event does not use up a number of
    // `#sequence`.
    const turnId = this.#turnOf(params);
    return turnId ? [announced('completed', build(turnId))] : [];
  }

  /** The answers of the model as they came, read only for the pictures that the items leave out. */
  #convertRawItem(params: JsonObject): ConvertedInput[] {
    const turnId = this.#turnOf(params);
    // The record is accepted under either name; `responseItem` is read only if `item` is null or
    // missing.
    const raw = params.item ?? params.responseItem;
    if (!turnId || !isObject(raw)) return [];
    const context = { turnId, status: 'completed', resolveInlineMedia: this.#options.resolveInlineMedia } as const;
    const callId = textIn(raw.call_id);
    const id = textIn(raw.id);
    const added: UnifiedContentItem[] = [];
    if (raw.type === 'image_generation_call' && textIn(raw.result)) {
      const image = { type: 'image', data: raw.result, mimeType: 'image/png' };
      // The id of the record comes first, then that of the call. With neither, the id is derived
      // from the content, so the same record gives the same item again.
      const drawn = projectGeneratedMedia(image, id ?? callId ?? anonymousId(raw), context);
      if (drawn) added.push(drawn);
    } else if (raw.output !== undefined && isToolOutput(raw)) {
      // The output does not say which tool ran, so the call reported earlier is needed to attach
      // pictures to. It is removed at once, and a second output for the same call adds nothing.
      const toolCall = this.#toolCalls.get(callId ?? id ?? '');
      this.#toolCalls.delete(callId ?? id ?? '');
      if (toolCall) added.push(...projectToolResultMedia(toolCall, raw.output, context));
    }
    // A call that gained no resource would only repeat what `#convertItem` has already reported,
    // so it is left out.
    return added
      .filter((item) => item.type === 'generated_media' || (item.type === 'tool_call' && item.resources?.length))
      .map((item) => announced('completed', item));
  }
}

/**
 * Finished items of every kind pass `publishableItem` here. Deltas do not come this way, so a new
 * handler that reports a whole item should use this and not build the input by hand.
 */
const announced = (phase: ItemPhase, item: UnifiedContentItem): ConvertedInput => ({
  type: `item.${phase}`,
  turnId: item.turnId,
  item: publishableItem(item),
});

const isToolOutput = ({ type }: JsonObject): boolean =>
  type === 'function_call_output' || type === 'custom_tool_call_output';

/**
 * Sixteen hex digits keep 64 bits of the hash. The text hashed depends on key order, so only
 * records serialized alike share an id.
 */
const anonymousId = (raw: JsonObject): string => `codex-raw:${sha256Hex(JSON.stringify(raw)).slice(0, 16)}`;

/**
 * Counts are taken from `last`, and its total also stands for the context in use: a total of 900
 * gives 900 for both. A window of 0 is treated as unknown through `||`, whereas a count of 0 is
 * kept.
 */
function tokenUsage({ last, modelContextWindow }: JsonObject): TokenUsage | undefined {
  const { inputTokens, cachedInputTokens, outputTokens, reasoningOutputTokens, totalTokens } = objectIn(last);
  const usage = present<TokenUsage>({
    contextWindowTokens: countIn(modelContextWindow) || undefined,
    contextUsedTokens: countIn(totalTokens),
    inputTokens: countIn(inputTokens),
    cachedInputTokens: countIn(cachedInputTokens),
    outputTokens: countIn(outputTokens),
    reasoningTokens: countIn(reasoningOutputTokens),
    totalTokens: countIn(totalTokens),
  });
  return Object.keys(usage).length > 0 ? usage : undefined;
}

/** Progress of items that are told whole when they end, and news of the thread, the account and the servers. */
const isBookkeeping = (method: string): boolean =>
  /^(?:account|hook|mcpServer|remoteControl|thread)\//.test(method) || silentMethods.has(method);

/**
 * Listed by full name, because silencing the prefix `item/` would also hide new kinds of events
 * that ought to show up as unsupported.
 */
const silentMethods: ReadonlySet<string> = new Set([
  'item/commandExecution/outputDelta',
  'item/commandExecution/terminalInteraction',
  'item/fileChange/outputDelta',
  'item/fileChange/patchUpdated',
  'item/mcpToolCall/progress',
  'item/reasoning/summaryPartAdded',
  'item/reasoning/textDelta',
  'rawResponse/completed',
  'serverRequest/resolved',
]);
