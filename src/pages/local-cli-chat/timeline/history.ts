/** The finished turns of one session: its stored history, and what was seen live until the history tells it. */
import { computed, shallowRef } from 'vue';
import type {
  ResultEnvelope,
  SessionHistory,
  SessionRef,
  UnifiedError,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { isEqual } from '../plain-values.ts';
import { createReader } from '../reader.ts';
import type { HistoryState } from '../records.ts';
import { mergeEndedTurn, mergeSeenTurns, ownersOfMessages, withoutForeignMessages } from './timeline-merge.ts';
import { mainAssistantText } from './turn-content.ts';
import {
  findMatchingHistoryTurn,
  isKnownAs,
  isRicherTurnVersion,
  isUnsent,
  tellsAllOf,
  type TerminalTurnAnchor,
  type TurnAnchors,
} from './turn-matching.ts';
import { mergeTurnVersions } from './turn-merge.ts';

const TURNS_A_STEP = 50;
/** Of a long conversation the end is fetched, and more of it when the reader goes back. */
const TURNS_A_READING = 100;
const SEEN_TURNS = 50;
/** Among these a history that was read meanwhile has the running turn. */
const LATEST_TURNS = 5;

/** The agent has not written its store yet. */
const unavailableYet: ReadonlySet<string | undefined> = new Set(['native_session_missing', 'native_history_pending']);

interface SeenTurns {
  readonly turns: readonly UnifiedTurn[];
  readonly anchors: TurnAnchors;
}
const nothingSeen: SeenTurns = { turns: [], anchors: {} };

export type History = ReturnType<typeof createHistory>;

export interface HistoryPart {
  readonly latestTurns: number;
  readonly earlierTurns?: string;
}

export interface HistoryPorts {
  readonly session: SessionRef;
  listMessages(part: HistoryPart): Promise<ResultEnvelope<SessionHistory>>;
  loaded(history: SessionHistory): void;
  /** What stands before it has been fetched as well. */
  extended(earlier: readonly UnifiedTurn[]): void;
}

export function createHistory({ session, listMessages, loaded, extended }: HistoryPorts) {
  const stored = shallowRef<SessionHistory>();
  const seen = shallowRef(nothingSeen);
  const error = shallowRef<UnifiedError>();
  const shownTurns = shallowRef(TURNS_A_STEP);
  /** Begun on this page: its history is not missing, it is yet to come. */
  let isAwaited = false;
  let isOutdated = true;
  /** The host knew no such session when it was last asked. */
  let isMissing = false;

  /** Costs the length of the conversation: only when a history arrives or a turn ends, never while text streams. */
  const settled = computed(() => {
    const history = stored.value?.turns ?? [];
    const owners = ownersOfMessages(history);
    const merged = mergeSeenTurns(history, seen.value.turns, seen.value.anchors);
    const turns = merged.map((turn) => withoutForeignMessages(turn, owners));
    return { turns, owners, places: new Map(turns.map(({ turnId }, place) => [turnId, place])) };
  });

  const reader = createReader(async () => {
    isOutdated = false;
    const reply = await listMessages({ latestTurns: TURNS_A_READING });
    isOutdated ||= !reply.ok;
    isMissing = !reply.ok && reply.error.code === 'native_session_missing';
    if (!reply.ok) {
      error.value = isAwaited && unavailableYet.has(reply.error.code) ? undefined : reply.error;
      return false;
    }
    isAwaited = false;
    error.value = undefined;
    const { turns } = stored.value ?? {};
    // Most readings bring nothing new, and drawing a conversation takes its time.
    adopt(isEqual(turns, reply.data.turns) ? { ...reply.data, turns: turns! } : reply.data);
    forgetTold();
    loaded(stored.value!);
    return true;
  });

  /** What a reader has gone back to stays under his eyes when the agent ends a turn. */
  function adopt(history: SessionHistory): void {
    const { turns = [], earlierTurns } = stored.value ?? {};
    const shown = turns.slice(-shownTurns.value);
    const known = turns.findIndex(({ turnId }) => turnId === history.turns[0]?.turnId);
    const hasGoneBack = shownTurns.value > TURNS_A_STEP && known >= 0;
    const whole = hasGoneBack && history.earlierTurns ? [...turns.slice(0, known), ...history.turns] : history.turns;
    const first = hasGoneBack ? whole.findIndex(({ turnId }) => turnId === shown[0]!.turnId) : -1;
    stored.value = { ...history, turns: whole, ...(whole !== history.turns && { earlierTurns }) };
    shownTurns.value = first >= 0 ? whole.length - first : TURNS_A_STEP;
  }

  const earlierReader = createReader(async () => {
    const earlierTurns = stored.value?.earlierTurns;
    if (earlierTurns === undefined) return true;
    const reply = await listMessages({ latestTurns: TURNS_A_READING, earlierTurns });
    const history = stored.value;
    // It may have been read anew meanwhile.
    if (!reply.ok || history?.earlierTurns !== earlierTurns) return false;
    const { turns } = reply.data;
    stored.value = { ...history, turns: [...turns, ...history.turns], earlierTurns: reply.data.earlierTurns };
    extended(turns);
    return true;
  });

  const state = computed<HistoryState>(() => {
    const settledStatus = error.value ? 'error' : stored.value ? 'ready' : 'idle';
    return {
      status: reader.loading.value ? 'loading' : settledStatus,
      visibleTurnCount: Math.min(shownTurns.value, stored.value?.turns.length ?? 0),
      ...(stored.value && { history: stored.value }),
      ...(error.value && !reader.loading.value && { error: error.value }),
    };
  });

  // ---- What was seen ----

  /** Keeps what was seen of a turn, whether or not its end was seen, and where it stood. */
  function keep(turn: UnifiedTurn, nextTurnId: string | undefined): void {
    const known = seen.value.turns.find(({ turnId }) => turnId === turn.turnId);
    // Late news tells less than what was seen since.
    if (known && turn.status === 'running' && tellsAllOf(known, turn)) return;
    const { turns, places } = settled.value;
    const place = places.get(turn.turnId) ?? turns.length;
    const [previous, next] = [turns[place - 1], turns[places.get(nextTurnId ?? '') ?? -1]];
    const { turnId } = turn;
    const text = mainAssistantText(turn);
    const earlier = Object.entries(seen.value.anchors).map(([id, anchor = {}]) => {
      const isLast = id !== turnId && !anchor.beforeTurnId && anchor.beforeMainAssistantText === undefined;
      return [
        id,
        isLast ? { ...anchor, beforeTurnId: turnId, ...(text && { beforeMainAssistantText: text }) } : anchor,
      ];
    });
    const anchor: TerminalTurnAnchor = {
      ...anchorBetween(previous, next),
      ...seen.value.anchors[turnId],
      ...(nextTurnId !== undefined && nextTurnId !== turnId && { beforeTurnId: nextTurnId }),
    };
    const others = seen.value.turns.filter((other) => !hasBecome(other, turn));
    const kept = new Map([...others, turn].map((entry) => [entry.turnId, entry]));
    keepOnly([...kept.values()].slice(-SEEN_TURNS), { ...Object.fromEntries(earlier), [turnId]: anchor });
    forgetTold();
  }

  /** What the stored history tells as well leaves. */
  function forgetTold(): void {
    const history = stored.value?.turns;
    if (!history || seen.value.turns.length === 0) return;
    const { turns, anchors } = seen.value;
    const isUntold = (turn: UnifiedTurn): boolean => {
      const match = findMatchingHistoryTurn(turn, history, anchors[turn.turnId]);
      return isRicherTurnVersion(turn, match) && (match !== undefined || !isPassed(turn, history));
    };
    keepOnly(turns.filter(isUntold), anchors);
  }

  function keepOnly(turns: readonly UnifiedTurn[], anchors: TurnAnchors): void {
    seen.value = { turns, anchors: Object.fromEntries(turns.map(({ turnId }) => [turnId, anchors[turnId]])) };
  }

  /** The agent has the message after all. */
  function forgetUnsent(operationId: string): void {
    const { turns, anchors } = seen.value;
    keepOnly(
      turns.filter(({ turnId }) => turnId !== `input:${operationId}`),
      anchors,
    );
  }

  // ---- Loading ----

  function outdate(): void {
    isOutdated = true;
  }

  /** Answers whether the history is up to date. */
  const refresh = async (): Promise<boolean> => (isOutdated ? reader.fresh() : !reader.loading.value || reader.join());

  function expectFirst(): void {
    isAwaited = !stored.value;
  }

  /** Gives the memory back; the next look loads it again. */
  function unload(): void {
    stored.value = undefined;
    outdate();
  }

  function showEarlier(): void {
    const count = stored.value?.turns.length ?? 0;
    shownTurns.value = Math.min(shownTurns.value, count) + TURNS_A_STEP;
    // One step ahead of the reader.
    if (shownTurns.value + TURNS_A_STEP >= count) void earlierReader.join();
  }

  // ---- The timeline ----

  let found: { settled: object; turnId: string; items: number; place: number; isPassed: boolean } | undefined;

  /** The history may have been read while the turn ran, and be ahead of what has arrived. Looked up with each new item. */
  function placeRunning(running: UnifiedTurn): { readonly place: number; readonly turn: UnifiedTurn } {
    const { turns, places } = settled.value;
    const { turnId, items } = running;
    if (found?.settled !== settled.value || found.turnId !== turnId || found.items !== items.length) {
      // One stop gives many messages up, and each stands here as a turn of its own.
      const latest = turns.slice(-SEEN_TURNS - LATEST_TURNS).filter((turn) => !isUnsent(turn.turnId));
      const known = latest.slice(-LATEST_TURNS).findLast((turn) => isKnownAs(running, turn));
      const place = places.get(turnId) ?? places.get(known?.turnId ?? '') ?? turns.length;
      found = { settled: settled.value, turnId, items: items.length, place, isPassed: place === turns.length };
    }
    const { place } = found;
    found.isPassed ||= tellsAllOf(running, turns[place]!);
    const turn = found.isPassed ? running : mergeTurnVersions({ ...turns[place]!, turnId, status: 'running' }, running);
    return { place, turn };
  }

  /** All turns with the agent's last one after its end. */
  function turnsWith(ended: UnifiedTurn | undefined): readonly UnifiedTurn[] {
    const { turns, owners } = settled.value;
    return ended ? mergeEndedTurn(turns, ended).map((turn) => withoutForeignMessages(turn, owners)) : turns;
  }

  /** The last turns with the current one. While it runs this costs the turns shown, however long the conversation is. */
  function lastTurns(current: UnifiedTurn | undefined): readonly UnifiedTurn[] {
    const { turns } = settled.value;
    const unstored = turns.length - (stored.value?.turns.length ?? 0);
    const start = Math.max(turns.length - state.value.visibleTurnCount - Math.max(unstored, 0), 0);
    if (current?.status !== 'running') return turnsWith(current).slice(start);
    const { place, turn } = placeRunning(current);
    return place < start ? turns.slice(start) : turns.slice(start).toSpliced(place - start, 1, turn);
  }

  return {
    session,
    state,
    loading: reader.loading,
    stored,
    seen,
    settled,
    keep,
    forgetUnsent,
    outdate,
    refresh,
    expectFirst,
    unload,
    showEarlier,
    turnsWith,
    lastTurns,
    isAwaited: () => isAwaited,
    isMissing: () => isMissing,
  };
}

const anchorBetween = (previous: UnifiedTurn | undefined, next: UnifiedTurn | undefined): TerminalTurnAnchor => {
  const [before, after] = [mainAssistantText(previous), mainAssistantText(next)];
  return {
    ...(previous && { afterTurnId: previous.turnId }),
    ...(before !== undefined && { afterMainAssistantText: before }),
    ...(after !== undefined && { beforeMainAssistantText: after }),
  };
};

/** The message was given up while it was handed over, and the agent got it all the same. */
const hasBecome = (unsent: UnifiedTurn, { turnId, items }: UnifiedTurn): boolean =>
  isUnsent(unsent.turnId) && !isUnsent(turnId) && items.some(({ itemId }) => itemId === unsent.items[0]?.itemId);

/** The end of the turn was not seen, and the history tells of later ones: it knows what came of it. */
const isPassed = ({ status, startedAt }: UnifiedTurn, history: readonly UnifiedTurn[]): boolean =>
  status === 'running' && Date.parse(history.at(-1)?.startedAt ?? '') > Date.parse(startedAt ?? '');
