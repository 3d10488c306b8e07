import { computed, shallowRef, watch } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import type { ProductResource, UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';

/** What the session on screen has made, read anew whenever its agent has touched files. */
export function useProductResources() {
  const chat = useLocalCliChatStore();
  /** Not known while the session has just been opened. */
  const products = shallowRef<readonly ProductResource[]>();
  const loads = new Scope();

  async function reload(): Promise<void> {
    const load = loads.renew();
    const session = chat.activeSession;
    const answer = session && (await chat.listProductResources(session));
    if (load.isCurrent) products.value = answer?.ok ? answer.data.items : [];
  }

  const fileWork = computed(() => chat.activeTimelineTurns.slice(-1).map(fileWorkOf).join());
  /** The host reads the whole conversation for them: the reader gets it first. */
  const isOpening = computed(() => chat.activeHistoryState.status === 'loading' && fileWork.value === '');
  watch(
    () => chat.activeSessionKey,
    () => (products.value = undefined),
    // Else the selection of the next session is looked for among them.
    { flush: 'sync' },
  );
  watch([() => chat.activeSessionKey, fileWork, isOpening], () => (isOpening.value ? loads.renew() : reload()), {
    immediate: true,
    flush: 'post',
  });

  return { products, reload };
}

/** Turns are never changed, and while text streams only one of them is new. */
const known = new WeakMap<UnifiedTurn, string>();

function fileWorkOf(turn: UnifiedTurn): string {
  const work = known.get(turn) ?? describeFileWork(turn);
  known.set(turn, work);
  return work;
}

const describeFileWork = ({ turnId, status, items }: UnifiedTurn): string =>
  [
    turnId,
    status === 'running',
    ...items
      .filter((item) => item.type === 'file_change' || (item.type === 'tool_call' && item.category === 'mcp'))
      .map((item) => `${item.itemId} ${item.status}`),
  ].join(' ');
