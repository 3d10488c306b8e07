/*
 * Holds a growing list of audit events and the state of reading it. `load` asks for the page that
 * `page` names and appends what is new; `loadMore` first steps on to the next page, and `reload`
 * empties everything and begins at page 1. Each load takes a new ticket, and an answer whose
 * ticket is no longer current changes nothing.
 */
import { computed, reactive, ref, shallowRef } from 'vue';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { apiClient } from '#pages/client/index.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { readAgainWhile } from '#pages/kit/recovery.ts';
import type { AuditEvent } from './audit-events.ts';

export const auditPageSize = 50;

/** The events of the workspace, read page by page. */
export function useAuditLog() {
  const events = shallowRef<readonly AuditEvent[]>([]);
  const total = ref(0);
  const page = ref(1);
  const hasMore = ref(true);
  const loading = ref(false);
  const failed = ref(false);
  const reads = new Scope();

  async function load(): Promise<void> {
    const ticket = allOf(accountTicket(), reads.renew());
    loading.value = true;
    try {
      const params = { page: String(page.value), pageSize: String(auditPageSize) };
      const answer = await apiClient.get<AuditEvent[] | { items: AuditEvent[]; totalCount?: number }>('/audit-log', {
        params,
      });
      if (!ticket.isCurrent) return;
      const { items, totalCount } = Array.isArray(answer) ? { items: answer, totalCount: undefined } : answer;
      // What has happened since the last page was read has moved the others on.
      const held = new Set(events.value.map(({ id }) => id));
      // Puts a new array in place, since a shallowRef does not notice a push. If two new events
      // push two known ones onto the next page, those two are skipped.
      events.value = [...events.value, ...items.filter(({ id }) => !held.has(id))];
      total.value = totalCount ?? events.value.length;
      // With a total of 120 the third page brings 20 events, fewer than a full page, and ends the
      // reading.
      hasMore.value = items.length === auditPageSize && events.value.length < total.value;
      failed.value = false;
    } catch {
      if (!ticket.isCurrent) return;
      failed.value = true;
      // Stops further paging after a failure. `page` stays as it is, so a repeated `load` asks for
      // the same page again.
      hasMore.value = false;
    } finally {
      if (ticket.isCurrent) loading.value = false;
    }
  }

  readAgainWhile(() => failed.value, load);

  function empty(): void {
    // Without this, an answer still on its way could fill the emptied list again. That load then
    // no longer clears `loading`, so it is cleared here.
    reads.renew();
    events.value = [];
    total.value = 0;
    page.value = 1;
    hasMore.value = true;
    loading.value = failed.value = false;
  }
  onAccountEnd(empty);

  return reactive({
    events,
    total,
    page,
    hasMore,
    loading,
    failed,
    actorNames: computed(() => [...new Set(events.value.flatMap(({ actorName }) => actorName || []))].toSorted()),
    load,
    loadMore(): Promise<void> {
      page.value++;
      return load();
    },
    reload(): Promise<void> {
      empty();
      return load();
    },
  });
}
