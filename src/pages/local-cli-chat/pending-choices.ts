import { shallowRef } from 'vue';
import type { VoidResult } from '#shared-types/local-cli-chat/codecs.ts';

/** Choices that are shown before the host has confirmed them. Of each key only the latest request settles anything. */
export function createPendingChoices<Key, Value>() {
  const values = shallowRef<ReadonlyMap<Key, Value>>(new Map());
  const requests = new Map<Key, object>();

  async function change(
    key: Key,
    value: Value,
    request: () => Promise<VoidResult>,
    adopt: () => void,
  ): Promise<VoidResult> {
    const mine = {};
    requests.set(key, mine);
    values.value = new Map(values.value).set(key, value);
    const reply = await request();
    if (requests.get(key) !== mine) return reply;
    if (reply.ok) adopt();
    settle(key);
    return reply;
  }

  function settle(key: Key): void {
    requests.delete(key);
    const remaining = new Map(values.value);
    if (remaining.delete(key)) values.value = remaining;
  }

  return { values, change, settle };
}
