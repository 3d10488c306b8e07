/*
 * Keeps, for each message, the latest known state of every agent that has been told of. Full reads
 * through `load` and single news through `receive` both end in `store`, which merges agent by
 * agent by the time of change, so a slow read cannot undo newer news. The map is changed in place
 * behind a shallow ref, which is why `store` has to trigger the ref by hand.
 */
import { shallowRef, triggerRef } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { isLater } from '../service-time.ts';

export type ProcessingState = 'unread' | 'queued' | 'processing' | 'failed' | 'processed';

/** How far one agent is with one message. */
export interface ProcessingItem {
  readonly agentId: string;
  readonly agentName?: string;
  readonly status: ProcessingState;
  readonly queuedAt?: string;
  readonly processingAt?: string;
  readonly processedAt?: string;
  readonly failedAt?: string;
  readonly lastStatusChangedAt?: string;
  readonly failureReason?: string;
}

export interface ProcessingDetails {
  readonly totalRecipients: number;
  readonly items: readonly ProcessingItem[];
}

export type ProcessingNews = ProcessingItem & { readonly messageId: string };

/** What the agents have done with each message. Of an agent the latest word counts, whichever came first. */
export function createProcessingStatus(read: (messageId: string) => Promise<ProcessingDetails>) {
  const detailsByMessage = shallowRef(new Map<string, ProcessingDetails>());
  const reads = new SingleFlight<string, void>();

  const load = (messageId: string): Promise<void> =>
    reads.run(messageId, async () => store(messageId, await read(messageId)));

  async function receive({ messageId, ...item }: ProcessingNews): Promise<void> {
    // A function and not a value, because `load` replaces the entry during the wait below.
    const held = (): ProcessingDetails | undefined => detailsByMessage.value.get(messageId);
    // News of an agent not yet held needs the details first: they alone tell its name and the
    // number of recipients. If the read fails, `receive` rejects and stores nothing.
    if (!held()?.items.some(({ agentId }) => agentId === item.agentId)) await load(messageId);
    store(messageId, { totalRecipients: held()?.totalRecipients ?? 0, items: [item] });
  }

  function store(messageId: string, { totalRecipients, items }: ProcessingDetails): void {
    const held = detailsByMessage.value.get(messageId);
    const byAgent = new Map(held?.items.map((item) => [item.agentId, item]));
    // Agents that are held but missing from `items` stay, which lets `receive` pass a single one.
    for (const item of items) byAgent.set(item.agentId, laterOf(byAgent.get(item.agentId), item));
    // The total is never below the number of agents known: 2 told with 3 agents held gives 3.
    const total = Math.max(totalRecipients, byAgent.size);
    detailsByMessage.value.set(messageId, { totalRecipients: total, items: [...byAgent.values()] });
    triggerRef(detailsByMessage);
  }

  /** After an outage: work that was under way may have ended. */
  function catchUp(): Promise<unknown> {
    const unsettled = [...detailsByMessage.value].filter(([, { items }]) => items.some(isUnderWay));
    // One failed read does not stop the others, and the answer does not reject.
    return Promise.allSettled(unsettled.map(([messageId]) => load(messageId)));
  }

  return { detailsByMessage, load, receive, catchUp };
}

const isUnderWay = ({ status }: ProcessingItem): boolean => status !== 'processed' && status !== 'failed';

/** On a tie the held word stays. An agent's name is told by the details alone. */
function laterOf(held: ProcessingItem | undefined, item: ProcessingItem): ProcessingItem {
  if (!held) return item;
  const [later, other] = isLater(changeTimeOf(item), changeTimeOf(held)) ? [item, held] : [held, item];
  return later.agentName ? later : { ...later, agentName: other.agentName };
}

/**
 * Without a general time the field named after the status is used, so "processed" reads
 * `processedAt`. "unread" has no such field and may have no time at all.
 */
const changeTimeOf = ({ status, ...item }: ProcessingItem): string | undefined =>
  item.lastStatusChangedAt ?? (status === 'unread' ? undefined : item[`${status}At`]);
