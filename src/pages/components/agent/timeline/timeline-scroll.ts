/**
 * Where the view of a conversation stands. At its end it follows what is new; after the reader has moved away it is left
 * alone; and a conversation that is opened again is shown where it was left.
 */
import { onMounted, onScopeDispose, ref, watch, type Ref } from 'vue';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import type { SessionKey } from '#pages/local-cli-chat/index.ts';

/** So far from the end the reader still follows. */
const END_PX = 32;
/** So long after the last movement the reader has come to rest, and what he has opened has unfolded. */
const REST_MS = 300;
const TURNS_IN_VIEW = 6;

/** In pixels below the top of a turn. */
interface ReadingPlace {
  readonly turnId: string;
  readonly offset: number;
  readonly wasAtEnd: boolean;
  /** The last one, if it was over: nothing has come since while it still is. */
  readonly lastTurnId?: string;
}
/** How far below the upper edge of the view an answer ends. */
interface LastWords {
  readonly bottom: number;
}
type Target = 'end' | ReadingPlace | LastWords | undefined;

/** Turns are drawn as they come near, so that their places say more than distances from the top. */
const places = new Map<SessionKey, ReadingPlace>();
onAccountEnd(() => places.clear());

export interface TimelineView {
  readonly scroller: Readonly<Ref<HTMLElement | null>>;
  readonly content: Readonly<Ref<HTMLElement | null>>;
  sessionKey(): SessionKey | undefined;
  latest(): Pick<UnifiedTurn, 'turnId' | 'status' | 'items'> | undefined;
  /** The message that the user has sent last, until a turn tells it. */
  sent(): string | undefined;
  /** How many messages stand behind the turns. */
  pending(): number;
}

export function useTimelineScroll({ scroller, content, sessionKey, latest, sent, pending }: TimelineView) {
  const following = ref(true);
  /** What is kept in view while heights change: nothing, once the reader has moved. */
  let target: Target;
  /** Where the view stood when it was last looked at. */
  let knownTop = 0;
  /** How high the view was then. */
  let knownHeight = 0;
  let moving: ReturnType<typeof setTimeout> | undefined;
  let arriving: ReturnType<typeof setTimeout> | undefined;
  /** When the reader has last turned the wheel, swiped or pressed a key here. */
  let handledAt = -Infinity;
  /** Text is being marked, or is about to be. */
  let isHeld = false;
  /** The keyboard came in while the end was in view, and has only gone from button to button since. */
  let isPassing = false;
  /** Whose turns are shown: when the view goes for a new chat, that one is active already. */
  let shown = { key: sessionKey(), last: latest() };

  /** Without a target the browser keeps what is read where it is; with one it would only be taken for the reader. */
  function aim(next: Target): void {
    target = next;
    if (scroller.value) scroller.value.style.overflowAnchor = next ? 'none' : 'auto';
  }

  const distanceToEnd = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement): number =>
    scrollHeight - scrollTop - clientHeight;
  const isNearEnd = (element: HTMLElement): boolean => distanceToEnd(element) <= END_PX;
  const turnElements = (): HTMLElement[] => [
    ...(content.value?.querySelectorAll<HTMLElement>(':scope > [data-turn-id]') ?? []),
  ];

  /** Before anything is painted, so that nothing is seen to move. */
  function settle(): void {
    const element = scroller.value;
    if (!element || moving !== undefined || isHeld) return;
    if (target === 'end') element.scrollTop = element.scrollHeight;
    else if (target && 'bottom' in target) element.scrollTop += (lastWords()?.bottom ?? target.bottom) - target.bottom;
    else if (target) returnTo(target, element);
    knownTop = element.scrollTop;
  }

  function returnTo(left: ReadingPlace, element: HTMLElement): void {
    const { turnId, offset, wasAtEnd, lastTurnId } = left;
    const turn = turnElements().find(({ dataset }) => dataset.turnId === turnId);
    // It may still be on its way, or have left the history.
    element.scrollTop = turn ? turn.offsetTop + Math.min(offset, turn.offsetHeight) : element.scrollHeight;
    // In a smaller window, or with larger letters, the same end is further down.
    const isAsLeft = wasAtEnd && lastTurnId !== undefined && latest()?.turnId === lastTurnId;
    // Of a short answer that came meanwhile only the last line and the footer would be missing.
    following.value = isAsLeft || distanceToEnd(element) <= (wasAtEnd ? 3 : 1) * END_PX;
    // A long turn takes some frames to reach its height; until then any place in it seems to be the end.
    if (turn && wasAtEnd && following.value) {
      aim('end');
      element.scrollTop = element.scrollHeight;
    }
    clearTimeout(arriving);
    if (turn && turn.offsetHeight > offset) arriving = setTimeout(() => arriveAt(left, element), REST_MS);
  }

  /** In a narrower view the same text lies further down: only the browser finds it there. */
  function arriveAt(left: ReadingPlace, element: HTMLElement): void {
    if (target !== left) return;
    if (isNearEnd(element)) goTo('end');
    else aim(undefined);
  }

  function lastWords(): LastWords | undefined {
    const words = turnElements().at(-1)?.querySelectorAll('.local-cli-markdown-content');
    const last = words?.[words.length - 1];
    return last && { bottom: last.getBoundingClientRect().bottom - scroller.value!.getBoundingClientRect().top };
  }

  /** Files and pictures that the turn has made stand below its last words, also those that a tool has handed over. */
  const hasFiles = (): boolean =>
    latest()?.items.some(
      (item) =>
        item.type === 'file_change' ||
        item.type === 'generated_media' ||
        (item.type === 'tool_call' && item.category === 'mcp' && item.resources !== undefined),
    ) ?? false;

  /** When the view grows or its content shrinks, the browser moves it up to the new end. More may have come below since. */
  const isMovedByItself = (element: HTMLElement): boolean =>
    distanceToEnd(element) < 1 ||
    element.scrollHeight - element.clientHeight < knownTop ||
    element.clientHeight !== knownHeight ||
    // Its content has shrunk for a moment only: the end is further down than before.
    (target === 'end' &&
      element.scrollHeight - element.clientHeight - knownTop > END_PX &&
      performance.now() - handledAt > REST_MS);

  function handleScroll(): void {
    const element = scroller.value;
    if (!element) return;
    const isDownwards = element.scrollTop > knownTop;
    if (element.scrollTop === knownTop || (target && !isDownwards && isMovedByItself(element))) return;
    knownTop = element.scrollTop;
    // Judged now: a moment later the end of a streaming answer has run away.
    following.value = isNearEnd(element);
    if (following.value && isDownwards) resume();
    // The view may have been narrow for a moment only.
    else pause(() => (following.value ||= isNearEnd(element)) && resume());
  }

  /** What the reader unfolds stays under his pointer, even if that takes the end out of view. */
  function handlePress({ target: pressed }: Event): void {
    if (!(pressed instanceof Element) || !pressed.closest('[aria-expanded]')) return;
    pause(() => {
      following.value = scroller.value !== null && isNearEnd(scroller.value);
      if (following.value) resume();
    });
  }

  const noteReader = (): void => void (handledAt = performance.now());

  const isInside = (element: EventTarget | null): boolean => scroller.value?.contains(element as Node | null) ?? false;

  function noteFocus({ target: focused, relatedTarget }: FocusEvent): void {
    if (!isInside(relatedTarget)) isPassing = following.value && (focused as Element).matches(':focus-visible');
  }

  /** Each button comes into view when Tab reaches it; whoever only passes through has read no older answer. */
  function noteKey({ key }: KeyboardEvent): void {
    noteReader();
    if (key === 'Tab') setTimeout(() => isPassing && !isInside(document.activeElement) && goTo('end'));
    else if (key !== 'Shift') isPassing = false;
  }

  /** What the reader marks must not run away under his pointer. */
  function hold({ button }: PointerEvent): void {
    if (button !== 0 || !following.value) return;
    isHeld = true;
    aim(undefined);
    for (const end of ['pointerup', 'pointercancel']) addEventListener(end, letGo, { once: true });
  }

  /** Whoever has marked something finds it where it is. */
  function letGo(): void {
    if (!isHeld || !scroller.value) return;
    isHeld = false;
    following.value = getSelection()?.isCollapsed !== false || isNearEnd(scroller.value);
    pause(() => following.value && goTo('end'));
  }

  /** The view is left alone until the reader is done. */
  function pause(atRest: () => void): void {
    aim(undefined);
    clearTimeout(moving);
    moving = setTimeout(() => {
      moving = undefined;
      atRest();
    }, REST_MS);
  }

  function resume(): void {
    clearTimeout(moving);
    moving = undefined;
    aim('end');
  }

  function place(): ReadingPlace | undefined {
    // What lies around the view can have gone already, and it has grown.
    const turn = turnElements().find(({ offsetTop, offsetHeight }) => offsetTop + offsetHeight > knownTop);
    return turn && { turnId: turn.dataset.turnId!, offset: knownTop - turn.offsetTop, wasAtEnd: following.value };
  }

  /** What is drawn above must not push away what is read. */
  function keepPlace(): void {
    goTo(place() ?? 'end');
  }

  /** A few turns around it fill the view before anything is seen. */
  function isNearPlace(turns: readonly Pick<UnifiedTurn, 'turnId'>[], index: number): boolean {
    if (typeof target !== 'object' || 'bottom' in target) return false;
    const { turnId } = target;
    return turns.slice(Math.max(index - TURNS_IN_VIEW, 0), index + 2).some((turn) => turn.turnId === turnId);
  }

  function leave(): void {
    const { key, last } = shown;
    // A long turn may not be drawn as far yet.
    const left = typeof target === 'object' && 'turnId' in target ? target : place();
    if (key && left) places.set(key, { ...(last?.status !== 'running' && { lastTurnId: last?.turnId }), ...left });
  }

  function enter(key: SessionKey | undefined): void {
    const left = key && places.get(key);
    // Whoever followed an answer finds what it has come to, and what its agent asks.
    const follows = left?.wasAtEnd && latest()?.status === 'running';
    goTo((!follows && left) || 'end');
  }

  function goTo(next: 'end' | ReadingPlace): void {
    clearTimeout(moving);
    moving = undefined;
    isHeld = false;
    following.value = next === 'end';
    aim(next);
    settle();
  }

  enter(sessionKey());
  watch(
    [sessionKey, sent, () => latest()?.turnId, pending, () => latest()?.status],
    (
      [key, message, turnId, waiting, status],
      [formerKey, formerMessage, formerTurnId, formerWaiting, formerStatus],
    ) => {
      // A new chat that becomes a session goes on.
      const goesOn = key === formerKey || (formerKey === undefined && following.value);
      if (!goesOn) leave();
      shown = { key, last: latest() };
      if (!goesOn) enter(key);
      else if (message !== undefined && message !== formerMessage) goTo('end');
      else if (!following.value) return;
      else if (turnId !== formerTurnId || waiting !== formerWaiting) aim('end');
      else if (status !== formerStatus && status === 'completed') {
        // What has changed above since the last frame is not in its place yet.
        settle();
        // The answer stays where it is read while its footer appears below; its files are to be seen.
        aim((hasFiles() ? undefined : lastWords()) ?? 'end');
      }
    },
  );
  watch(
    sessionKey,
    () => {
      settle();
      // A turn takes its own height when it is drawn. No change is seen where the former conversation was as high.
      requestAnimationFrame(() => requestAnimationFrame(settle));
    },
    { flush: 'post' },
  );

  const observer = new ResizeObserver((entries) => {
    // In a view of another size the last words have no place to keep.
    const isResized = entries.some((entry) => entry.target === scroller.value);
    knownHeight = scroller.value!.clientHeight;
    if (isResized && typeof target === 'object' && 'bottom' in target) aim('end');
    // The end can come into view without anybody scrolling.
    if (!target && moving === undefined && !isHeld && isNearEnd(scroller.value!)) goTo('end');
    settle();
  });
  onMounted(() => {
    aim(target);
    observer.observe(scroller.value!);
    observer.observe(content.value!);
    settle();
  });
  onScopeDispose(() => {
    observer.disconnect();
    clearTimeout(moving);
    clearTimeout(arriving);
  });

  return {
    following,
    handleScroll,
    noteReader,
    handlePress,
    hold,
    noteFocus,
    noteKey,
    keepPlace,
    goToEnd: () => goTo('end'),
    isNearPlace,
    leave,
  };
}
