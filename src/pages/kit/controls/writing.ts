import { delay } from '#app-shared/base/clock.ts';

/** After so long a pause whoever writes has seen what lies over the page. */
const PAUSE_MS = 1_500;
const TEXT_FIELDS = 'textarea, [contenteditable], input:not([type=checkbox], [type=radio])';

let lastKey: { field: Element; time: number } | undefined;

/** Notes where the user writes, until he turns to something else. */
export function installWritingWatch(document: Document): void {
  const note = ({ target, key }: KeyboardEvent): void => {
    const isWriting = key !== 'Escape' && target instanceof Element && target.matches(TEXT_FIELDS);
    lastKey = isWriting ? { field: target, time: Date.now() } : undefined;
  };
  document.addEventListener('keydown', note, true);
  document.addEventListener('pointerdown', () => (lastKey = undefined), true);
}

export const isWriting = (): boolean => lastKey !== undefined && lastKey.field === document.activeElement;

export async function pauseInWriting(): Promise<void> {
  while (isWriting()) {
    const left = lastKey!.time + PAUSE_MS - Date.now();
    if (left <= 0) return;
    await delay(left);
  }
}
