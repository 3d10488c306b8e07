/*
 * Holds the memory entries as last read and derives the shown groups from them by scope and search
 * text, so both filters act before the service answers. A new search text also starts a reading
 * after a pause; a new scope does so when the entries held were read for a different one. A failed
 * reading leaves the entries in place and sets the mark that lets the recovery helper read again.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { apiClient } from '#pages/client/index.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { readAgainWhile } from '#pages/kit/recovery.ts';

/** Something that the agents of the workspace remember. */
export interface MemoryEntry {
  readonly id: string;
  readonly key: string;
  readonly value: string;
  /** "global", "agent" or "channel". */
  readonly scope: string;
  readonly agentName?: string;
  readonly channelName?: string;
  readonly updatedAt: string;
  readonly metadata?: unknown;
}

const sections = ['global', 'agent', 'channel'];

/** What is held is filtered at once; what was typed is asked for, too. */
export function useMemoryEntries() {
  const entries = shallowRef<readonly MemoryEntry[]>([]);
  const loading = ref(false);
  const failed = ref(false);
  const scope = ref('');
  const search = ref('');
  const reads = new Scope();
  /** Entries of other scopes are not held. */
  let heldScope = '';

  async function load(): Promise<void> {
    const ticket = allOf(accountTicket(), reads.renew());
    const asked = scope.value;
    loading.value = true;
    try {
      const params = { ...(asked && { scope: asked }), ...(search.value && { search: search.value }) };
      const answer = await apiClient.get<MemoryEntry[]>('/app/memory', { params });
      if (!ticket.isCurrent) return;
      entries.value = answer;
      heldScope = asked;
      failed.value = false;
    } catch {
      // What is held stays.
      if (ticket.isCurrent) failed.value = true;
    } finally {
      // A reading that was overtaken leaves the mark alone, because it now belongs to the later
      // one.
      if (ticket.isCurrent) loading.value = false;
    }
  }

  readAgainWhile(() => failed.value, load);

  let pause: ReturnType<typeof setTimeout> | undefined;
  const stop = (): void => clearTimeout(pause);
  watch(search, () => {
    stop();
    // Each keystroke clears the timer before it, so typing without a break of 300 ms leads to one
    // reading, with the text as it is when the timer ends.
    pause = setTimeout(load, 300);
  });
  // An empty held scope means the entries were read without that restriction, and filtering will
  // do. After a reading for agent, choosing global or no scope has to ask again.
  watch(scope, (chosen) => heldScope && heldScope !== chosen && void load());
  onScopeDispose(stop);
  onAccountEnd(() => {
    stop();
    reads.renew();
    entries.value = [];
    loading.value = failed.value = false;
  });

  const groups = computed(() => {
    const wanted = search.value.toLowerCase();
    const isWanted = ({ key, value }: MemoryEntry): boolean =>
      key.toLowerCase().includes(wanted) || value.toLowerCase().includes(wanted);
    return sections
      .filter((name) => !scope.value || name === scope.value)
      .map((name) => ({ name, entries: entries.value.filter((entry) => entry.scope === name && isWanted(entry)) }))
      .filter((group) => group.entries.length > 0);
  });

  return reactive({ loading, failed, scope, search, groups, load });
}
