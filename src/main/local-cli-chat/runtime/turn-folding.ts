import { isDeepStrictEqual } from 'node:util';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { TurnOrigin, UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { hasFinalAssistantAnswer } from '../adapters/unified/content-items.ts';
import { reduceContextUsage } from '../adapters/unified/context-usage.ts';
import { nativeProtocolError, settleExecutionItem } from '../adapters/unified/execution-items.ts';
import { present } from '../adapters/native-values.ts';
import { publishableItem } from '../adapters/unified/publishable-item.ts';
import type { RuntimeInputOf, TurnCompletion, TurnEvidence } from '../adapters/unified/runtime-inputs.ts';
import type { GrowingTurn } from './growing-turn.ts';
import {
  countsAsResponse,
  grown,
  hasVisibleContent,
  isUpstreamRetryNotice,
  mergeTurnOrigin,
  withStreamedContent,
} from './item-rules.ts';
import type { SessionSnapshot } from './session-snapshot.ts';

type RuntimeEvent = Extract<UnifiedEvent, { sequence: number }>;
type Unstamped<Event> = Event extends RuntimeEvent
  ? Omit<Event, 'schemaVersion' | 'revision' | 'session' | 'runtimeInstanceId' | 'sequence'>
  : never;
/** What the pages get to know, before it has its place among all events. */
export type RuntimeNews = Unstamped<RuntimeEvent>;

const submittedPrefix = 'user:';
const isSubmittedCopy = ({ itemId }: UnifiedContentItem): boolean => itemId.startsWith(submittedPrefix);

/** What is told of a turn more than once; null once it was told in two ways. */
interface Evidence extends Omit<TurnEvidence, 'turnId' | 'actualModel' | 'reasoningEffort'> {
  actualModel?: string | null;
  reasoningEffort?: string | null;
}

/** Builds the latest turn of a session. Earlier ones are left to the history. */
export class TurnFolding {
  /** The agent has begun to answer. */
  hasVisibleResponse = false;
  /** The user has cancelled the turn. */
  stopRequested = false;
  readonly #snapshot: SessionSnapshot;
  readonly #now: () => number;
  /** What comes late for one of them must not begin it again: nobody would ever end it. */
  readonly #endedTurnIds = new BoundedMap<string, true>({ entries: 100, order: 'added' });
  #evidence: Evidence = {};
  /** The message as it was sent, which stands in place of the agent's echo. */
  #submitted: { turnId: string; parts: MessagePart[] } | undefined;
  readonly #fullStreams = new Set<string>();
  readonly #retryNoticeIds = new Set<string>();
  /** What the agent has said in a response that it asks for anew. It stays until the next one begins, if ever. */
  readonly #brokenOffIds = new Set<string>();

  constructor(snapshot: SessionSnapshot, now: () => number) {
    this.#snapshot = snapshot;
    this.#now = now;
  }

  get #turn(): GrowingTurn | undefined {
    return this.#snapshot.currentTurn;
  }

  // ---- Turns ----

  start({ turn }: RuntimeInputOf<'turn.started'>): RuntimeNews[] {
    this.#begin(turn);
    return [{ type: 'turn.started', turn: this.#turn!.publish() }];
  }

  addEvidence({ type: _type, turnId, ...evidence }: RuntimeInputOf<'turn.evidence'>): void {
    if (this.#turn?.turn.turnId === turnId) this.#noteEvidence(evidence);
  }

  complete({ type: _type, ...completion }: RuntimeInputOf<'turn.completed'>): RuntimeNews[] {
    const settled = this.#settleExecutionItems(completion.turnId, completion.status);
    const isBroken = completion.status === 'completed' && settled.length > 0;
    return isBroken && !hasFinalAssistantAnswer(this.#turn!.turn.items)
      ? [...settled, ...this.#end({ ...completion, status: 'failed', error: nativeProtocolError() })]
      : [...settled, ...this.#end(completion)];
  }

  fail(turnId: string, error: UnifiedError): RuntimeNews[] {
    const settled = this.#settleExecutionItems(turnId, 'failed');
    const item = this.#store({ itemId: `${turnId}:runtime-error`, turnId, status: 'failed', type: 'error', error });
    const told: RuntimeNews[] = item ? [{ type: 'item.completed', turnId, item }] : [];
    return [...settled, ...told, ...this.#end({ turnId, status: 'failed', error })];
  }

  isRunning(turnId: string | undefined): boolean {
    return this.#turn !== undefined && this.#turn.isRunning && this.#turn.turn.turnId === turnId;
  }

  #begin({ turnId, itemsView, items, origin, startedAt, fileDiffStats, turnRouteEvidence }: UnifiedTurn): void {
    const { contextUsage, appliedRouteEvidence } = this.#snapshot.state;
    const previous = this.#turn?.turn.turnId === turnId ? this.#turn.turn : undefined;
    if (contextUsage && !previous && origin !== 'local_command') {
      this.#snapshot.set({
        contextUsage: reduceContextUsage(contextUsage, { kind: 'stale', reason: 'turn_changed' }),
      });
    }
    if (this.#submitted?.turnId !== turnId) this.#submitted = undefined;
    this.#endedTurnIds.delete(turnId);
    this.#fullStreams.clear();
    if (!previous) this.#retryNoticeIds.clear();
    this.#brokenOffIds.clear();
    this.#evidence = {};
    this.stopRequested = false;
    const turn = this.#snapshot.replaceTurn(
      present<UnifiedTurn>({
        turnId,
        status: 'running',
        itemsView,
        items: previous?.items ?? [],
        origin: previous ? mergeTurnOrigin(previous.origin, origin) : origin,
        startedAt: startedAt ?? previous?.startedAt,
        fileDiffStats: fileDiffStats ?? previous?.fileDiffStats,
        turnRouteEvidence: turnRouteEvidence ?? appliedRouteEvidence,
      }),
    );
    for (const item of items) this.#store(item);
    this.hasVisibleResponse = turn.turn.items.some(({ type }) => type !== 'user_message');
    this.#snapshot.set({ processState: 'running' });
  }

  /** The turn that something belongs to. It begins with that, unless it is long over. */
  #turnOf(turnId: string): GrowingTurn | undefined {
    if (this.#turn?.turn.turnId === turnId) return this.#turn;
    if (this.#endedTurnIds.has(turnId)) return undefined;
    this.#begin(bareTurn(turnId));
    return this.#turn;
  }

  #end(completion: TurnCompletion): RuntimeNews[] {
    const { turnId, status, startedAt, completedAt, durationMs, error, refineTerminal } = completion;
    const current = this.#turn;
    const isOfOther = current !== undefined && current.turn.turnId !== turnId;
    const isRefinement = current !== undefined && !current.isRunning;
    if (isOfOther || (isRefinement && !refineTerminal)) return [];
    const ended = this.#turnOf(turnId);
    if (!ended) return [];
    const changed = ended.set({
      status,
      error,
      ...(startedAt !== undefined && { startedAt }),
      ...(completedAt !== undefined && { completedAt }),
      ...(durationMs !== undefined && durationMs >= 0 && { durationMs }),
    });
    // Codex tells these facts ahead of the end.
    const { actualModel, reasoningEffort, usage } = completion;
    const isClaude = this.#snapshot.state.session.vendorType === 'claude_code';
    const learned = this.#noteEvidence(isClaude ? { actualModel, reasoningEffort, usage } : {});
    this.stopRequested = false;
    this.#endedTurnIds.set(turnId, true);
    if (changed) this.#snapshot.changed = true;
    return changed || learned ? [{ type: 'turn.completed', ...outcomeOf(ended.turn, status) }] : [];
  }

  /** Tools that still run when the turn is over will never tell their result. */
  #settleExecutionItems(turnId: string, turnStatus: TurnCompletion['status']): RuntimeNews[] {
    if (!this.isRunning(turnId)) return [];
    const status = turnStatus === 'cancelled' || turnStatus === 'interrupted' ? 'cancelled' : 'failed';
    return this.#turn!.runningExecutionItems.flatMap((running): RuntimeNews[] => {
      const item = this.#store(settleExecutionItem(running, status, 'protocol'));
      return item ? [{ type: 'item.completed', turnId, item }] : [];
    });
  }

  /** Answers whether the turn changed. */
  #noteEvidence({ origin, usage, fileDiffStats, ...told }: Omit<TurnEvidence, 'turnId'>): boolean {
    const known = this.#evidence;
    known.actualModel = agreed(known.actualModel, told.actualModel);
    known.reasoningEffort = agreed(known.reasoningEffort, told.reasoningEffort);
    if (origin && origin !== 'unknown_native') known.origin = origin;
    if (usage) known.usage = { ...known.usage, ...usage };
    if (fileDiffStats) known.fileDiffStats = fileDiffStats;
    const turn = this.#turn!;
    const changed = turn.set({
      actualModel: known.actualModel ?? undefined,
      reasoningEffort: known.reasoningEffort ?? undefined,
      origin: mergeTurnOrigin(turn.turn.origin, known.origin),
      ...(known.usage && { usage: known.usage }),
      ...(known.fileDiffStats && { fileDiffStats: known.fileDiffStats }),
    });
    if (changed) this.#snapshot.changed = true;
    return changed;
  }

  // ---- Items ----

  addItem({ type, turnId, item }: RuntimeInputOf<'item.started' | 'item.completed'>): RuntimeNews[] {
    if (type === 'item.completed' && isUpstreamRetryNotice(item)) this.#noteBrokenOffAnswer(turnId);
    const ended = hasVisibleContent(item) ? this.#endRetry(item) : [];
    const stored = this.#store(item);
    if (!stored) return ended;
    if (countsAsResponse(item)) this.hasVisibleResponse = true;
    return [...ended, { type, turnId, item: stored }];
  }

  addText({ turnId, itemId, delta }: RuntimeInputOf<'item.delta'>): RuntimeNews[] {
    const stream = `${itemId}:${delta.kind}`;
    const item = this.#turn?.find(itemId);
    const growth = item && !this.#fullStreams.has(stream) ? grown(item, delta) : undefined;
    if (growth?.isFull) this.#fullStreams.add(stream);
    if (!growth?.accepted) return [];
    const isAnswer = growth.item.type === 'assistant_message' || growth.item.type === 'reasoning';
    const ended = isAnswer ? this.#endRetry(growth.item) : [];
    this.#put(growth.item);
    this.hasVisibleResponse = true;
    return [...ended, { type: 'item.delta', turnId, itemId, delta: { kind: delta.kind, text: growth.accepted } }];
  }

  /** Answers the item as it stands in its turn now; nothing when it has no place there. */
  #store(item: UnifiedContentItem): UnifiedContentItem | undefined {
    const turn = this.#turnOf(item.turnId);
    if (!turn) return undefined;
    const candidate = publishableItem(this.#asSubmitted(item));
    let stored = turn.find(item.itemId);
    if (!stored && item.type === 'user_message') {
      // A turn has one message of the user: the agent's own, once that has come.
      stored = turn.turn.items.find(({ type }) => type === 'user_message');
      if (stored && isSubmittedCopy(item) && !isSubmittedCopy(stored)) return undefined;
    }
    const merged = stored ? withStreamedContent(stored, candidate) : candidate;
    if (!isDeepStrictEqual(stored, merged)) this.#put(merged, stored);
    return merged;
  }

  #put(item: UnifiedContentItem, replaced?: UnifiedContentItem): void {
    this.#turn!.put(item, replaced);
    this.#snapshot.changed = true;
    if (isUpstreamRetryNotice(item)) this.#retryNoticeIds.add(item.itemId);
    else this.#retryNoticeIds.delete(item.itemId);
  }

  #asSubmitted(item: UnifiedContentItem): UnifiedContentItem {
    const { turnId } = item;
    if (item.type !== 'user_message') return item;
    if (this.#submitted?.turnId !== turnId && this.isRunning(turnId)) {
      const [inHand, another] = this.#snapshot.state.queue.filter(({ state }) => state === 'waiting_acceptance');
      if (inHand && !another) this.#submitted = { turnId, parts: inHand.parts };
    }
    return this.#submitted?.turnId === turnId ? { ...item, parts: this.#submitted.parts } : item;
  }

  /**
   * The agent asks its provider again, so what it has said since its last tool or message comes once more. Codex goes on
   * after what it had finished.
   */
  #noteBrokenOffAnswer(turnId: string): void {
    if (!this.isRunning(turnId)) return;
    const keepsFinished = this.#snapshot.state.session.vendorType === 'codex';
    const { items } = this.#turn!.turn;
    const start = items.findLastIndex(
      ({ type, actor, parentItemId }) => type === 'user_message' || (actor === 'tool' && parentItemId === undefined),
    );
    if (start === -1) return;
    for (const { itemId, type, actor, status } of items.slice(start + 1)) {
      const isSaid = (type === 'assistant_message' || type === 'reasoning') && actor !== 'subagent';
      if (isSaid && !(keepsFinished && status === 'completed')) this.#brokenOffIds.add(itemId);
    }
  }

  /** The agent goes on with this item, which may be one that broke off. */
  #endRetry({ turnId, itemId, actor, parentItemId }: UnifiedContentItem): RuntimeNews[] {
    const isOfSubagent = actor === 'subagent' || parentItemId !== undefined;
    if (!isOfSubagent && this.#brokenOffIds.size > 0 && this.isRunning(turnId)) {
      this.#brokenOffIds.delete(itemId);
      this.#turn!.remove((item) => this.#brokenOffIds.has(item.itemId));
      this.#brokenOffIds.clear();
      this.#snapshot.changed = true;
    }
    return this.#completeRetryNotice(turnId);
  }

  #completeRetryNotice(turnId: string): RuntimeNews[] {
    const [noticeId] = this.#retryNoticeIds;
    const notice = noticeId !== undefined && this.isRunning(turnId) ? this.#turn!.find(noticeId) : undefined;
    const item = notice && this.#store({ ...notice, status: 'completed' });
    return item ? [{ type: 'item.completed', turnId, item }] : [];
  }

  // ---- Messages of the user ----

  accept({ operationId, turnId, parts, origin = 'human' }: RuntimeInputOf<'input.accepted'>): RuntimeNews[] {
    this.#leaveQueue(operationId);
    const turn = this.#turnOf(turnId);
    if (turn) {
      const { startedAt = this.#timestamp(), origin: known } = turn.turn;
      if (turn.set({ startedAt, origin: mergeTurnOrigin(known, origin) })) this.#snapshot.changed = true;
    }
    if (turn && parts) {
      this.#submitted = { turnId, parts };
      this.#store(submittedMessage(operationId, turnId, parts));
    }
    return [{ type: 'input.accepted', operationId, turnId }];
  }

  settle({ operationId, parts, status, origin, error }: RuntimeInputOf<'input.settled'>): RuntimeNews[] {
    this.#leaveQueue(operationId);
    if (!this.#turn?.isRunning && !this.#wasCutOff(error)) {
      this.#showSettled(operationId, parts, { status, origin, error });
    }
    return [{ type: 'input.settled', operationId, parts, status, ...(error && { error }) }];
  }

  /** The message waited behind a turn that ended with its agent. Nobody else has the last words of that turn. */
  #wasCutOff(error: UnifiedError | undefined): boolean {
    const { status, error: end } = this.#turn?.turn ?? {};
    return status === 'interrupted' && end?.code !== undefined && end.code === error?.code;
  }

  /** The message keeps a place in the conversation although no turn came of it. */
  #showSettled(
    operationId: string,
    parts: MessagePart[],
    { status, origin = 'human', error }: { status: 'failed' | 'cancelled'; origin?: TurnOrigin; error?: UnifiedError },
  ): void {
    const turnId = `input:${operationId}`;
    const now = this.#timestamp();
    this.#snapshot.replaceTurn({
      turnId,
      status,
      itemsView: 'full',
      items: [publishableItem(submittedMessage(operationId, turnId, parts))],
      startedAt: now,
      completedAt: now,
      origin,
      ...(error && { error }),
    });
    this.forgetSubmitted();
    this.#evidence = {};
    this.hasVisibleResponse = false;
    this.stopRequested = false;
  }

  forgetSubmitted(): void {
    this.#submitted = undefined;
  }

  #leaveQueue(operationId: string): void {
    this.#snapshot.set({ queue: this.#snapshot.state.queue.filter((item) => item.operationId !== operationId) });
  }

  #timestamp(): string {
    return new Date(this.#now()).toISOString();
  }
}

const bareTurn = (turnId: string): UnifiedTurn => ({ turnId, status: 'running', itemsView: 'full', items: [] });

const submittedMessage = (operationId: string, turnId: string, parts: MessagePart[]): UnifiedContentItem => ({
  itemId: `${submittedPrefix}${operationId}`,
  turnId,
  status: 'completed',
  type: 'user_message',
  parts,
});

function agreed(known: string | null | undefined, told: string | undefined): string | null | undefined {
  if (told === undefined || known === null) return known;
  return known === undefined || known === told ? told : null;
}

const outcomeOf = (
  { turnId, actualModel, reasoningEffort, startedAt, completedAt, durationMs, usage, error }: UnifiedTurn,
  status: TurnCompletion['status'],
) => present({ turnId, status, actualModel, reasoningEffort, startedAt, completedAt, durationMs, usage, error });
