import { delay } from '#app-shared/base/clock.ts';
import { isForInputMethod } from '../input-method.ts';

/** After so long a pause whoever writes has seen what lies over the page. */
const PAUSE_MS = 1_500;
const TEXT_FIELDS = 'textarea, [contenteditable], input:not([type=checkbox], [type=radio])';

interface Writing {
  /** The field for which the user's keys are meant. */
  readonly field: Element;
  /** When he pressed the last one there, or it lost the keyboard. */
  readonly time: number;
  /** With the last one he has something done: the field may go. What he writes next is meant for it nevertheless. */
  readonly isDone: boolean;
}
let writing: Writing | undefined;
/** What opens at once is what the key was meant for. */
let isKeyAtWork = false;

/**
 * Notes where the user writes, until he turns to something else. When his field goes under his hands, as with a question
 * that is answered elsewhere, the rest of his words sets off nothing in what has the keyboard then.
 */
export function installWritingWatch(document: Document): void {
  const note = (event: KeyboardEvent): void => {
    const { target, key } = event;
    if (!(target instanceof Element)) return;
    const isText = target.matches(TEXT_FIELDS);
    const lostField = lostFieldOf(target);
    // With Shift a text goes on in the next line.
    const isEnter = key === 'Enter' && !(isText && event.shiftKey) && !isForInputMethod(event);
    if (lostField && (isEnter || (key === ' ' && !isText))) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    // Whoever presses Enter once more means it.
    const isDone = isEnter || key === 'Tab' || event.ctrlKey || event.metaKey;
    const field = (!isDone && lostField) || (isText && target);
    writing = key !== 'Escape' && field ? { field, time: Date.now(), isDone } : undefined;
    isKeyAtWork = true;
    setTimeout(() => (isKeyAtWork = false));
  };
  document.addEventListener('keydown', note, true);
  document.addEventListener('pointerdown', () => (writing = undefined), true);
  document.addEventListener('focusout', ({ target }) => {
    if (writing?.field === target) writing = { ...writing, time: Date.now() };
  });
}

/** For what he does beside the page. */
export const endWriting = (): void => void (writing = undefined);

/** A field that was made anew has his words. */
function lostFieldOf(target: Element): Element | undefined {
  if (!writing || writing.isDone || writing.field.isConnected || Date.now() - writing.time > PAUSE_MS) return undefined;
  return textOf(target).includes(textOf(writing.field)) ? undefined : writing.field;
}

const textOf = (field: Element): string => ('value' in field ? String(field.value) : '');

const isInHand = (): boolean => writing !== undefined && writing.field === document.activeElement;

/** Whether what appears now comes unasked to somebody who writes. */
export const disturbsWriting = (): boolean => isInHand() && !isKeyAtWork;

export async function pauseInWriting(): Promise<void> {
  while (isInHand()) {
    const left = writing!.time + PAUSE_MS - Date.now();
    if (left <= 0) return;
    await delay(left);
  }
}
