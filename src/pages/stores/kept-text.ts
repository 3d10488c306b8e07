import { defineStore } from 'pinia';
import { onScopeDispose, shallowReactive, shallowRef, watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { parseJson } from '#pages/kit/page-storage.ts';
import { pageBridge } from '#pages/platform/index.ts';

const WRITE_MS = 300;

/**
 * Text that somebody typed and has neither sent nor saved. It has an address ("chat:new", "file:/home/ann/notes.md"), not
 * a view, and outlives the page, the program and a sign-in that the service has ended; a new sign-in of the same user
 * brings it back. Only the user's own sign-out removes it. What nobody may keep (incognito, secrets) stays out.
 */
export const useKeptTextStore = defineStore('keptText', () => {
  const auth = useAuthStore();
  const texts = shallowReactive(new Map<string, string>());
  /** Rises when the texts of an earlier page or sign-in are here again. */
  const readings = shallowRef(0);
  let owner: string | null = null;
  let isRead = false;
  let writing: ReturnType<typeof setTimeout> | undefined;

  /** An empty text needs no keeping. */
  function keep(address: string, text: string): void {
    if ((texts.get(address) ?? '') === text) return;
    if (text === '') texts.delete(address);
    else texts.set(address, text);
    writing ??= setTimeout(write, WRITE_MS);
  }

  function write(): void {
    clearTimeout(writing);
    writing = undefined;
    if (owner !== null && isRead) send(owner, texts.size > 0 ? JSON.stringify(Object.fromEntries(texts)) : '');
  }

  /** What was typed before the sign-in is the new user's, and stands behind what he left the last time. */
  async function open(account: string | null): Promise<void> {
    if (writing !== undefined) write();
    if (owner !== null) texts.clear();
    owner = account;
    isRead = false;
    if (account === null) return;
    const stored = parseJson(await pageBridge().varlune?.keptText?.read(account)) ?? {};
    if (owner !== account) return;
    for (const [address, text] of Object.entries(stored as Record<string, string>)) {
      texts.set(address, [text, texts.get(address)].filter(Boolean).join('\n\n'));
    }
    isRead = true;
    readings.value++;
    write();
  }

  /** For the user's own sign-out, right before it. */
  function forget(): void {
    clearTimeout(writing);
    writing = undefined;
    texts.clear();
    if (owner !== null) send(owner, '');
    owner = null;
  }

  watch(() => auth.userId, open, { immediate: true, flush: 'sync' });
  const leaving = new AbortController();
  globalThis.addEventListener('pagehide', () => writing !== undefined && write(), leaving);
  onScopeDispose(() => leaving.abort());

  return { texts, readings, keep, forget };
});

function send(accountId: string, text: string): void {
  pageBridge()
    .varlune?.keptText?.write({ accountId, text })
    .catch((error: unknown) => console.warn('Typed text could not be kept', error));
}
