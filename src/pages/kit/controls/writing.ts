import { delay } from '#app-shared/base/clock.ts';

/** After so long a pause whoever writes has seen what lies over the page. */
const PAUSE_MS = 1_500;
const TEXT_FIELDS = 'textarea, [contenteditable], input:not([type=checkbox], [type=radio])';

let lastKey: { field: Element; time: number } | undefined;
/** What opens at once is what the key was meant for. */
let isKeyAtWork = false;

/** Notes where the user writes, until he turns to something else. */
export function installWritingWatch(document: Document): void {
  const note = ({ target, key }: KeyboardEvent): void => {
    const isText = key !== 'Escape' && target instanceof Element && target.matches(TEXT_FIELDS);
    lastKey = isText ? { field: target, time: Date.now() } : undefined;
    isKeyAtWork = true;
    setTimeout(() => (isKeyAtWork = false));
  };
  document.addEventListener('keydown', note, true);
  document.addEventListener('pointerdown', () => (lastKey = undefined), true);
}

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
