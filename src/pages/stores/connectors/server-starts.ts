import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { WaitedServer } from '#shared-types/connectors.ts';
import { pageBridge } from '#pages/platform/index.ts';

/** The MCP servers that keep an agent from its work, as they do not answer. */
export const useServerStartsStore = defineStore('server-starts', () => {
  const waitedFor = shallowRef<readonly WaitedServer[]>([]);
  const bridge = pageBridge().varlune?.serverStarts;
  bridge?.subscribe((servers) => (waitedFor.value = servers));

  /** The agent goes on without them; the session shows them as failed. */
  async function skip(): Promise<void> {
    for (const { key } of waitedFor.value) await bridge?.skip({ key });
  }

  return { waitedFor, skip };
});
