import { delay } from '#app-shared/base/clock.ts';
import { isForInputMethod } from '../input-method.ts';

/** After so long a pause whoever writes has seen what lies over the page. */
const PAUSE_MS = 1_500;
const TEXT_FIELDS = 'textarea, [contenteditable], input:not([type=checkbox], [type=radio])';

interface Key {
  readonly field: Element;
  readonly time: number;
  /** With it the user leaves the field, or has something done. */
  readonly isLast: boolean;
  /** It was meant for a field that has gone. */
  readonly isStray: boolean;
}
let lastKey: Key | undefined;
/** When something else took the place of what the user wrote in. */
let takenAt = -Infinity;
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
    const isStray = isMeantForLostField(target);
    // With Shift a text goes on in the next line.
    const isEnter = key === 'Enter' && !(isText && event.shiftKey);
    const isPress = isEnter || (key === ' ' && !isText);
    if (isStray && isPress && !isForInputMethod(event)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    // Whoever presses Enter once more means it.
    const isLast = isEnter || key === 'Tab' || event.ctrlKey || event.metaKey;
    const goesOn = key !== 'Escape' && (isStray ? !isLast : isText);
    lastKey = goesOn ? { field: target, time: Date.now(), isLast, isStray } : undefined;
    isKeyAtWork = true;
    setTimeout(() => (isKeyAtWork = false));
  };
  document.addEventListener('keydown', note, true);
  document.addEventListener('pointerdown', () => (lastKey = undefined), true);
}

function isMeantForLostField(target: Element): boolean {
  if (!lastKey) return false;
  const { field, time, isLast, isStray } = lastKey;
  const isTaken = takenAt >= time;
  if (Date.now() - (isTaken ? takenAt : time) > PAUSE_MS) return false;
  // A field that was made anew has his words.
  return isTaken || isStray || (!field.isConnected && !isLast && !textOf(target).includes(textOf(field)));
}

const textOf = (field: Element): string => ('value' in field ? String(field.value) : '');

const isInHand = (): boolean => lastKey !== undefined && lastKey.field === document.activeElement;

/** Whether what appears now comes unasked to somebody who writes. */
export const disturbsWriting = (): boolean => isInHand() && !isKeyAtWork;

export async function pauseInWriting(): Promise<void> {
  while (isInHand()) {
    const left = lastKey!.time + PAUSE_MS - Date.now();
    if (left <= 0) return;
    await delay(left);
  }
}

/** For what then takes the place of his field, or is written in the same one. He may go on before he has seen it. */
export async function pauseBeforeLoss(): Promise<void> {
  await pauseInWriting();
  if (isInHand()) takenAt = Date.now();
}
