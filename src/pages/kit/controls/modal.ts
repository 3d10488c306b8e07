import { inject, nextTick, onBeforeUnmount, watch, type Ref } from 'vue';
import { matchedRouteKey, type RouteLocationMatched } from 'vue-router';
import { isForInputMethod } from '../input-method.ts';
import { focusLastIn, focusOnceOn } from './focus-return.ts';
import { closePopups, openerBelowPopups } from './popup-stack.ts';
import { disturbsWriting, pauseInWriting } from './writing.ts';

export interface Modal {
  readonly open: Ref<boolean>;
  readonly dialog: Readonly<Ref<HTMLElement | null>>;
  /** The element that takes the focus on opening; the dialog itself when there is none. */
  readonly firstFocus?: (dialog: HTMLElement) => HTMLElement | null | undefined;
  readonly escape: () => void;
  /** Whether it stays open whatever is pressed, as while it saves. */
  readonly isHeld?: () => boolean | undefined;
}

const openModals: Modal[] = [];

/** Whether no other dialog lies over this one, be it of this kit or not. */
export function isTopmostModal(modal: Modal): boolean {
  const dialog = modal.dialog.value;
  const holder = document.activeElement?.closest('[role="dialog"][aria-modal="true"]');
  return uppermost() === modal && (!holder || holder === dialog);
}

/** Whether a dialog is open over it. */
export function isBehindModal(element: Element): boolean {
  const dialog = uppermost()?.dialog.value;
  return Boolean(dialog && !dialog.contains(element));
}

type Page = Pick<RouteLocationMatched, 'components'>;
/** Of the open dialogs that stand on a page, whether each may close. */
const closings = new Map<() => true | Promise<boolean>, Readonly<Ref<Page | undefined>>>();

/** Whether the page may give way to these. What is filled in in a dialog goes with it, unless that stays over them. */
export async function mayLeavePage(next: readonly Page[]): Promise<boolean> {
  for (const [mayClose, page] of closings) {
    const stays = next.some(({ components }) => components?.default === page.value?.components?.default);
    if (!stays && !(await mayClose())) return false;
  }
  return true;
}

let afterModals: (() => void) | undefined;
/** For what came to a page behind an open dialog: only the newest is done when no dialog is left. */
export const onceModalsClose = (act: () => void): void => void (afterModals = act);

/** On the highest level, and there the one that was opened last. */
const uppermost = (): Modal | undefined => openModals.toSorted((one, other) => levelOf(one) - levelOf(other)).at(-1);

function levelOf({ dialog }: Modal): number {
  const scrim = dialog.value?.closest('.ui-scrim');
  return (scrim && Number(getComputedStyle(scrim).zIndex)) || 0;
}

/**
 * Keeps the keyboard inside an open dialog and gives the focus back to where it came from. Answers what a click on the
 * ground around it does: the same as Escape.
 */
export function useModal(modal: Modal): () => void {
  const page = inject(matchedRouteKey, undefined);
  let opener: Element | null = null;
  /** What the user has written into since the dialog opened. */
  const written = new Set<EventTarget | null>();
  let question = new AbortController();
  const noteInput = ({ target }: Event): void => void written.add(target);
  let isPressedInside = false;
  const notePress = ({ target }: Event): void => {
    isPressedInside = modal.dialog.value?.contains(target as Node) ?? false;
  };

  watch(
    modal.open,
    (isOpen) => {
      if (isOpen) void enter();
      else leave();
    },
    { immediate: true },
  );
  onBeforeUnmount(leave);

  async function enter(): Promise<void> {
    opener = openerBelowPopups(document.activeElement);
    closePopups();
    openModals.push(modal);
    if (page) closings.set(mayClose, page);
    document.addEventListener('keydown', handleKey);
    document.addEventListener('input', noteInput);
    document.addEventListener('pointerdown', notePress, true);
    document.addEventListener('click', dropEndOfPress, true);
    // The next key of somebody who writes must not answer it.
    const isUnasked = disturbsWriting();
    await (isUnasked ? pauseInWriting() : nextTick());
    const dialog = modal.dialog.value;
    if (!dialog || uppermost() !== modal || dialog.contains(document.activeElement)) return;
    const first = isUnasked ? undefined : modal.firstFocus?.(dialog);
    (first && !isBelowFold(first) ? first : dialog).focus({ preventScroll: true });
  }

  function leave(): void {
    const index = openModals.indexOf(modal);
    if (index < 0) return;
    openModals.splice(index, 1);
    closings.delete(mayClose);
    question.abort();
    document.removeEventListener('keydown', handleKey);
    document.removeEventListener('input', noteInput);
    document.removeEventListener('pointerdown', notePress, true);
    document.removeEventListener('click', dropEndOfPress, true);
    written.clear();
    const focused = document.activeElement;
    const keepsFocus = focused !== document.body && !modal.dialog.value?.contains(focused);
    if (!keepsFocus) {
      if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true });
      // The button that asked may be busy, and then takes no focus.
      const below = uppermost()?.dialog.value;
      const isLost = document.activeElement === document.body || document.activeElement === focused;
      if (below && isLost) {
        if (opener?.isConnected) below.focus({ preventScroll: true });
        else focusLastIn(below);
      }
      if (opener instanceof HTMLElement && opener.isConnected && opener.matches(':disabled')) focusOnceOn(opener);
    }
    opener = null;
    if (openModals.length > 0) return;
    afterModals?.();
    afterModals = undefined;
  }

  /** Text that is marked up to beyond the dialog's edge ends with a click on the ground, which would close it. */
  function dropEndOfPress(event: Event): void {
    if (isPressedInside && event.target === modal.dialog.value?.parentElement) event.stopPropagation();
    isPressedInside = false;
  }

  /** Whether nothing is filled in, or the user gives it up. */
  function mayClose(): true | Promise<boolean> {
    const fields = modal.dialog.value?.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea');
    if (!isFilled([...(fields ?? [])].filter((field) => written.has(field)))) return true;
    question = new AbortController();
    return mayDiscard(question.signal);
  }

  async function escape(): Promise<void> {
    if (modal.isHeld?.()) return;
    const mayGo = mayClose();
    if (mayGo === true || (await mayGo)) modal.escape();
  }

  function handleKey(event: KeyboardEvent): void {
    const dialog = modal.dialog.value;
    if (!dialog || event.defaultPrevented || !isTopmostModal(modal)) return;
    if (event.key === 'Escape' && !isForInputMethod(event)) {
      event.preventDefault();
      void escape();
    } else if (event.key === 'Tab') {
      keepTabInside(dialog, event);
    }
  }

  return () => void (modal.dialog.value && escape());
}

/** Nobody writes where he sees nothing of it. */
function isBelowFold(field: HTMLElement): boolean {
  const content = field.closest('.ui-content');
  return content !== null && field.getBoundingClientRect().top > content.getBoundingClientRect().bottom;
}

/** One field is soon written again; a form, or a text of several lines, is not. */
function isFilled(fields: readonly (HTMLInputElement | HTMLTextAreaElement)[]): boolean {
  const texts = fields.filter(({ type, value }) => /^(?:text|url|email|password|textarea)$/.test(type) && value.trim());
  return texts.length > 1 || texts.some(({ type }) => type === 'textarea');
}

type DiscardQuestion = (signal: AbortSignal) => Promise<boolean>;
let mayDiscard: DiscardQuestion = async () => true;

/** How the user is asked before a dialog throws away what he has filled in, until that closes by itself. */
export function setDiscardQuestion(ask: DiscardQuestion): void {
  mayDiscard = ask;
}

const focusable = ':is(button, input, textarea, select):not(:disabled), a[href], summary, [tabindex="0"]';

export function keepTabInside(dialog: HTMLElement, event: KeyboardEvent): void {
  const elements = [...dialog.querySelectorAll<HTMLElement>(focusable)].filter(
    (element) => element.tabIndex >= 0 && element.checkVisibility({ visibilityProperty: true }),
  );
  const [first, last] = event.shiftKey ? [elements.at(-1), elements[0]] : [elements[0], elements.at(-1)];
  const focused = document.activeElement;
  const inside = focused !== dialog && dialog.contains(focused);
  if (inside && focused !== last) return;
  event.preventDefault();
  (first ?? dialog).focus();
}
