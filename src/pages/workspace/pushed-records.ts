import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';

/** The service only tells of these; there is no way to ask for them. */
export interface PushedRecord {
  readonly id: string;
  readonly [field: string]: unknown;
}

/** The newest form of each, by its id. */
function newestRecords() {
  const records = shallowRef<ReadonlyMap<string, PushedRecord>>(new Map());
  const keep = (record: PushedRecord): void => {
    records.value = new Map(records.value).set(record.id, record);
  };
  const reset = (): void => {
    records.value = new Map();
  };
  onAccountEnd(reset);
  return { records, keep, reset };
}

/** What agents are to do. */
export const useTaskStore = defineStore('task', () => {
  const { records: tasks, keep: handleTaskUpdate, reset } = newestRecords();
  return { tasks, handleTaskUpdate, reset };
});

/** What agents ask people to decide. */
export const useActionCardStore = defineStore('actionCard', () => {
  const { records: cards, keep: handleCardUpdate, reset } = newestRecords();
  return { cards, handleCardUpdate, reset };
});
