/*
 * Turns a stored Codex thread into unified turns by joining two sources: what the thread reader
 * answers and what the thread's log adds. The native turns are read first, in part or whole,
 * because their ids and items steer the pass over the log. That pass gathers usage and untold
 * items, while the full outputs of shortened calls are fetched beside it. Only when both are done
 * are the items converted, turn by turn. A failing log costs details but not the conversation,
 * whereas a failing thread read rejects.
 */
import { createReadStream } from 'node:fs';
import type { TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import {
  type ItemStatus,
  type TurnStatus,
  type UnifiedContentItem,
  type UnifiedTurn,
} from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, wordsIn } from '../../../kit/json.ts';
import { readAllLines } from '../../../kit/lines.ts';
import { CodexJsonRpcError, readCodexRolloutToolOutputs } from '../../adapters/codex/index.ts';
import { codexItemStatus, convertCodexThreadItemWithProjections } from '../../adapters/unified/codex/codex-content.ts';
import { codexErrorReport } from '../../adapters/unified/codex/codex-errors.ts';
import type { ItemResolvers } from '../../adapters/unified/content-items.ts';
import { normalizeErrorReport } from '../../adapters/unified/errors.ts';
import { countIn, present, timeIn } from '../../adapters/native-values.ts';
import type { ConversationPart } from '../conversation-part.ts';
import { createPace } from '../pacing.ts';
import type { SessionIndexEntry } from '../session-entry.ts';
import { findRollout, findStartOfTurn } from './codex-rollout-place.ts';
import { RolloutTurnUsage } from './codex-rollout-usage.ts';
import type { CodexThreadReader } from './codex-thread-reader.ts';
import { CodexUntoldItems } from './codex-untold-items.ts';

type Resolvers = Omit<ItemResolvers, 'resolveClaudeSkillDisplayName'>;

/**
 * readTurns may be missing; readPart then yields undefined and the thread is read whole.
 */
type Threads = Pick<CodexThreadReader, 'readThread'> & Partial<Pick<CodexThreadReader, 'readTurns'>>;

export async function readCodexHistoryTurns(
  threads: Threads,
  entry: SessionIndexEntry,
  itemsView: UnifiedTurn['itemsView'],
  resolvers: Resolvers,
  part?: ConversationPart,
): Promise<{ turns: UnifiedTurn[]; earlierTurns?: string }> {
  const { nativeSessionId } = entry.session;
  // The whole thread is read when no part was asked for, when the reader has no readTurns, or when
  // the first part was refused.
  const native =
    (part && (await readPart(threads, nativeSessionId, part))) ?? (await readWhole(threads, nativeSessionId));
  // Entries that are no objects are dropped, but the position still counts them: a turn without an
  // id in second place of session "s" is called "s:turn:2", even if the first entry was dropped.
  const turns = native.turns.flatMap((turn, position) => {
    return isObject(turn) ? { turn, turnId: wordsIn(turn.id) ?? `${nativeSessionId}:turn:${position + 1}` } : [];
  });
  // The turns are a part when older ones remain before them or when they were themselves asked for
  // by a mark. The log is then read only from the first of them on.
  const evidence = await readRollout(
    entry,
    turns,
    native.earlierTurns !== undefined || part?.earlierTurns !== undefined,
  );
  const pace = createPace();
  const shown: UnifiedTurn[] = [];
  for (const { turn, turnId } of turns) {
    const items: UnifiedContentItem[] = [];
    for (const item of evidence.untold.complete(turnId)) {
      const converted = convertItem(item, turn, turnId, resolvers, evidence.toolOutputs);
      // The dollar is replaced only in turns for which the log has shown a skill. Elsewhere "$fix
      // it" stays as it is, since it may be what the user wrote.
      items.push(...(evidence.untold.skillTurnIds.has(turnId) ? converted.map(asTyped) : converted));
      // Awaited after each item and not after each turn, because a single turn can hold very many
      // items.
      await pace();
    }
    shown.push(toTurn(turn, turnId, itemsView, items, evidence.usages.get(turnId)));
  }
  const { earlierTurns } = native;
  return { turns: shown, ...(earlierTurns && { earlierTurns }) };
}

type NativeTurns = Awaited<ReturnType<CodexThreadReader['readTurns']>>;

/** Nothing when this Codex, or this thread, can only be read whole. */
async function readPart(threads: Threads, threadId: string, part: ConversationPart): Promise<NativeTurns | undefined> {
  try {
    return await threads.readTurns?.(threadId, part);
  } catch (failure) {
    const isRefused = failure instanceof CodexJsonRpcError;
    // A refused first part can be replaced by the whole thread. A later part cannot: the caller
    // already has the newer turns, and the whole would repeat them. Failures that are not JSON-RPC
    // errors are passed on in both cases.
    if (!isRefused || part.earlierTurns !== undefined) throw failure;
    return undefined;
  }
}

async function readWhole(threads: Threads, threadId: string): Promise<NativeTurns> {
  const { thread } = await threads.readThread(threadId);
  if (!isObject(thread)) throw new Error('Invalid Codex thread/read response');
  // Otherwise another conversation would be shown under this session's id.
  if (thread.id !== threadId) throw new Error('Codex thread/read returned another thread');
  return { turns: listIn(thread.turns), earlierTurns: undefined };
}

/**
 * A turn with the id under which its items, its usage and its finds in the log are joined. The id
 * may be one made from the position.
 */
interface NamedTurn {
  turn: JsonObject;
  turnId: string;
}

/** What only the log of the thread knows. Without it the conversation is still there. */
async function readRollout(
  { locator, workingDirectory }: SessionIndexEntry,
  turns: readonly NamedTurn[],
  isPart: boolean,
) {
  // Another kind of locator has no log to read; the empty results below then take its place.
  const rolloutPath = locator.kind === 'codex_sqlite' ? await findRollout(locator.rolloutPath) : undefined;
  const itemsByTurn = new Map(turns.map(({ turn, turnId }) => [turnId, listIn(turn.items).map(objectIn)]));
  const items = [...itemsByTurn.values()].flat();
  const callIds = new Set(items.filter(isShortenedCall).map(({ id }) => String(id)));
  // Usage that Codex tells itself goes first, so the log is searched only for the turns that lack
  // it.
  const withoutUsage = turns.filter(({ turn }) => !codexTurnUsage(turn)).map(({ turnId }) => turnId);
  const [first] = turns;
  const usage = new RolloutTurnUsage(withoutUsage);
  const untold = new CodexUntoldItems(itemsByTurn, workingDirectory);
  const readLog = async (path: string): Promise<void> => {
    // A part starts at the place of its first turn. If that place is not found, the log is not
    // read at all, rather than from byte 0, and its usage and untold items are missing.
    const start = isPart && first ? await findStartOfTurn(path, first.turnId) : 0;
    if (start === undefined) return;
    await readAllLines(createReadStream(path, { start }), (line) => {
      usage.read(line);
      untold.read(line);
    });
  };
  // Each read catches its own failure, so a broken log neither rejects the history nor takes away
  // what the other read has found. The tool outputs are a pass of their own, made only when a
  // shortened call needs it.
  const [toolOutputs] = await Promise.all([
    rolloutPath && callIds.size > 0
      ? readCodexRolloutToolOutputs(rolloutPath, callIds).catch(() => new Map<string, unknown>())
      : new Map<string, unknown>(),
    rolloutPath && readLog(rolloutPath).catch(() => {}),
  ]);
  return { toolOutputs, usages: usage.usages, untold };
}

/** Codex leaves out the middle of long results, and with it the pictures. */
const isShortenedCall = ({ type, id, result }: JsonObject): boolean =>
  type === 'mcpToolCall' && isText(id) && result != null && JSON.stringify(result).includes('chars truncated');

/**
 * The words taken over from Codex as they are; statusOf turns others into "completed".
 */
const turnStatuses = ['running', 'completed', 'failed', 'cancelled', 'interrupted'] as const;

/** Codex calls every turn interrupted that has not come to its end, but only one that was stopped has a time of its end. */
function statusOf({ status, completedAt }: JsonObject): TurnStatus {
  // The status is either a plain word or an object with a type. { type: 'interrupted' } with a
  // completedAt becomes "cancelled", without one it stays "interrupted", and a missing status
  // counts as "completed".
  const told = isObject(status) ? status.type : status;
  if (told === 'interrupted' && completedAt != null) return 'cancelled';
  return turnStatuses.find((known) => known === told) ?? 'completed';
}

function convertItem(
  native: JsonObject,
  turn: JsonObject,
  turnId: string,
  resolvers: Resolvers,
  toolOutputs: ReadonlyMap<string, unknown>,
): UnifiedContentItem[] {
  const turnStatus = statusOf(turn);
  // What was left open in an interrupted turn will not go on, so its items fall back to
  // "cancelled".
  const ofTurn: ItemStatus = turnStatus === 'interrupted' ? 'cancelled' : turnStatus;
  // Only whole thoughts are stored.
  const otherwise = native.type === 'reasoning' ? 'completed' : ofTurn;
  // The command that was running when the user stopped the turn.
  const wasStopped = otherwise === 'cancelled' && native.exitCode === -1;
  // Found only for the shortened calls whose ids readRollout has collected. It is laid beside the
  // shortened result and does not replace its other fields.
  const wholeOutput = toolOutputs.get(String(native.id));
  const item = {
    ...native,
    ...(wasStopped && { exitCode: undefined, durationMs: undefined }),
    ...(wholeOutput !== undefined && { result: { ...objectIn(native.result), wholeOutput } }),
  };
  return convertCodexThreadItemWithProjections(item, {
    ...resolvers,
    turnId,
    status: wasStopped ? 'cancelled' : codexItemStatus(native, otherwise),
    startedAt: timeIn(turn.startedAt),
    // A message was written when its turn began, however long the answer took.
    completedAt: timeIn(native.type === 'userMessage' ? turn.startedAt : turn.completedAt),
  });
}

/** Codex calls skills with "$", the user with "/". */
export const skillCallAsTyped = (text: string): string => text.replace(/^\$(?=[a-z][a-z\d-]*(?!\S))/, '/');

function asTyped(item: UnifiedContentItem): UnifiedContentItem {
  if (item.type !== 'user_message') return item;
  // Finds the first text part that the replacement would change. Without one the index is -1, the
  // part is undefined and the item goes back untouched. "$fix it" becomes "/fix it", while "$5 is
  // too much" stays, as no lower-case letter follows the dollar.
  const call = item.parts.findIndex((part) => part.type === 'text' && skillCallAsTyped(part.text) !== part.text);
  const part = item.parts[call];
  if (part?.type !== 'text') return item;
  return { ...item, parts: item.parts.with(call, { type: 'text', text: skillCallAsTyped(part.text) }) };
}

function toTurn(
  turn: JsonObject,
  turnId: string,
  itemsView: UnifiedTurn['itemsView'],
  items: UnifiedContentItem[],
  rolloutUsage: TokenUsage | undefined,
): UnifiedTurn {
  const status = statusOf(turn);
  // What Codex says about the turn's items goes before the view that was asked for, but only if it
  // is one of these three words.
  const ownView = (['not_loaded', 'summary', 'full'] as const).find((view) => view === turn.itemsView);
  // Fields without a value are left out, so a durationMs of -1 does not appear at all. An error is
  // told only for failed turns.
  return present<UnifiedTurn>({
    turnId,
    status,
    itemsView: ownView ?? itemsView,
    items,
    error: status === 'failed' ? normalizeErrorReport(codexErrorReport(objectIn(turn.error))) : undefined,
    startedAt: timeIn(turn.startedAt),
    completedAt: timeIn(turn.completedAt),
    durationMs: countIn(turn.durationMs),
    usage: codexTurnUsage(turn) ?? rolloutUsage,
    origin: items.some(({ type }) => type === 'user_message') ? 'human' : 'unknown_native',
  });
}

// ---- Usage ----

function codexTurnUsage({ usage, tokenUsage }: JsonObject): TokenUsage | undefined {
  // Later sources override earlier ones field by field. With last { inputTokens: 10, outputTokens:
  // 2 } and usage { inputTokens: 30 } the result has 30 input and 2 output tokens. This works only
  // because codexUsageFields leaves out the fields that a source lacks.
  const last = objectIn(objectIn(tokenUsage).last);
  const found = [last, objectIn(tokenUsage), objectIn(usage)].reduce<TokenUsage>(
    (known, source) => ({ ...known, ...codexUsageFields(source) }),
    {},
  );
  // The total of "last" goes before a stated contextUsedTokens: a last total of 900 gives 900,
  // whatever the other sources say.
  const contextUsedTokens = countIn(last.totalTokens ?? last.total_tokens) ?? found.contextUsedTokens;
  const complete = present<TokenUsage>({ ...found, contextUsedTokens });
  // An empty object would count as usage, and the turn would then not be looked up in the log.
  return Object.keys(complete).length > 0 ? complete : undefined;
}

function codexUsageFields(source: JsonObject): TokenUsage {
  // Takes the first name that has a value; null and undefined are passed over, but 0 ends the
  // search.
  const first = (record: JsonObject, ...names: string[]): unknown =>
    names.map((name) => record[name]).find((value) => value != null);
  const input = objectIn(first(source, 'inputTokensDetails', 'input_tokens_details'));
  const output = objectIn(first(source, 'outputTokensDetails', 'output_tokens_details'));
  const window = countIn(first(source, 'contextWindowTokens', 'modelContextWindow', 'model_context_window'));
  const cacheWrites = ['cacheCreationInputTokens', 'cache_creation_input_tokens', 'cacheWriteInputTokens'];
  const reasoning = ['reasoningTokens', 'reasoningOutputTokens', 'reasoning_tokens', 'reasoning_output_tokens'];
  // A window of 0 counts as unknown. Flat names go before nested details: cached_input_tokens 5
  // wins over a cached_tokens of 7 in input_tokens_details.
  return present<TokenUsage>({
    contextWindowTokens: window || undefined,
    contextUsedTokens: countIn(first(source, 'contextUsedTokens', 'context_used_tokens')),
    inputTokens: countIn(first(source, 'inputTokens', 'input_tokens')),
    cacheCreationInputTokens: countIn(first(source, ...cacheWrites, 'cache_write_input_tokens')),
    cachedInputTokens: countIn(
      first(source, 'cachedInputTokens', 'cached_input_tokens') ?? first(input, 'cachedTokens', 'cached_tokens'),
    ),
    outputTokens: countIn(first(source, 'outputTokens', 'output_tokens')),
    reasoningTokens: countIn(first(source, ...reasoning) ?? first(output, 'reasoningTokens', 'reasoning_tokens')),
    totalTokens: countIn(first(source, 'totalTokens', 'total_tokens')),
  });
}
