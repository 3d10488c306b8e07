/*
 * Keeps the ids of the blocks picked for sharing: undefined while nothing is being picked, a list
 * once it has begun. A change of session drops the selection.
 */
import { shallowRef, watch } from 'vue';
import { buildShareBlocks } from '#pages/components/agent/share/share-blocks.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';

/** The messages that are chosen for a picture of the conversation; nothing while none is made. */
export function useSharing() {
  const chat = useLocalCliChatStore();
  const chosen = shallowRef<readonly string[]>();
  watch(
    () => chat.activeSessionKey,
    () => (chosen.value = undefined),
  );

  return {
    chosen,
    begin(blockId: string): void {
      // A block that cannot be shared still starts the selection, but an empty one.
      const isShareable = buildShareBlocks(chat.activeTimelineTurns).some((block) => block.blockId === blockId);
      chosen.value = isShareable ? [blockId] : [];
    },
    toggle(blockId: string): void {
      const others = chosen.value?.filter((id) => id !== blockId) ?? [];
      chosen.value = others.length === chosen.value?.length ? [...others, blockId] : others;
    },
  };
}
