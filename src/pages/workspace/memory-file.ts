/*
 * Keeps the one opened file with its content and loading state. Opening or closing makes readings
 * already under way stale, so their answers are dropped. The last opening leaves behind a function
 * that repeats its reading, which is run again after a failure.
 */
import { ref, shallowRef } from 'vue';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { readAgainWhile } from '#pages/kit/recovery.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { agentsApi } from './agents/agent-api.ts';
import type { AgentMemoryFiles } from './records.ts';

export type MemoryFile = AgentMemoryFiles['files'][number];

/** One file of an agent's memory, as it is shown. */
export function useMemoryFile() {
  const file = shallowRef<MemoryFile | null>(null);
  /** Nothing until it is found. */
  const content = shallowRef<string | null>(null);
  const loading = ref(false);
  const reads = new Scope();
  const hasFailed = ref(false);
  let readOpened = async (): Promise<void> => {};
  readAgainWhile(
    () => hasFailed.value,
    () => readOpened(),
  );

  async function open(agentId: string, chosen: MemoryFile): Promise<void> {
    const own = allOf(accountTicket(), reads.renew());
    file.value = chosen;
    content.value = null;
    loading.value = true;
    hasFailed.value = false;
    readOpened = async () => {
      // Undefined stands for a failed reading and null for one that found no text; the page shows
      // nothing for both, but the first alone is tried again.
      const found = await read(agentId, chosen.path).catch(() => undefined);
      if (!own.isCurrent) return;
      content.value = found ?? null;
      hasFailed.value = found === undefined;
    };
    await readOpened();
    if (own.isCurrent) loading.value = false;
  }

  function close(): void {
    reads.renew();
    file.value = content.value = null;
    loading.value = hasFailed.value = false;
  }

  return { file, content, loading, open, close };
}

/** This desktop has copies of the files whose agents it runs. */
async function read(agentId: string, relativePath: string): Promise<string | null> {
  // A missing bridge or null content leads on to the service, while an empty copy counts as found.
  // A rejection is passed to the caller and does not fall back.
  const copy = await pageBridge().desktopApi?.readAgentMemoryFile({ agentId, relativePath });
  return copy?.content ?? agentsApi.readMemoryFile(agentId, relativePath);
}
