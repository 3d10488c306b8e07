import { onScopeDispose } from 'vue';
import { delay } from '#app-shared/base/clock.ts';

const PRESS_MS = 300;

/**
 * Looks again when the user comes back to the window, as long as the component is there. Not at once: the press that
 * brings the window to the front may be for a button that would change under it.
 */
export function onReturn(look: () => unknown): void {
  const leaving = new AbortController();
  async function lookAfterPress(): Promise<void> {
    await delay(PRESS_MS);
    if (!leaving.signal.aborted) look();
  }
  window.addEventListener('focus', lookAfterPress, leaving);
  onScopeDispose(() => leaving.abort());
}
