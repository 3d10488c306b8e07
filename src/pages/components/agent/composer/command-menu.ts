import { computed, reactive, shallowRef, useId } from 'vue';
import type { SelectionChoice } from '#shared-types/local-cli-chat/codecs.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { commandQueryOf, partsOf } from './composer-text.ts';

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

/** The commands that fit what is being typed. The focus stays in the text. */
export function useCommandMenu(newChatSelection: () => SelectionChoice | undefined) {
  const chat = useLocalCliChatStore();
  const id = useId();
  const isDismissed = shallowRef(true);
  const activeIndex = shallowRef(0);

  const query = computed(() => commandQueryOf(partsOf(chat.activeEditor).written));
  const isOpen = computed({
    get: () => !isDismissed.value && query.value !== undefined && chat.composerCommands.status !== 'idle',
    set: (open) => void (isDismissed.value = !open),
  });
  const active = computed(() => (isOpen.value ? chat.composerCommands.items[activeIndex.value] : undefined));

  /** After every change of the text by the user. */
  function follow(): void {
    isDismissed.value = false;
    activeIndex.value = 0;
    if (query.value !== undefined) void chat.loadComposerCommands(query.value, newChatSelection());
  }

  /** Whether the key moved the choice. */
  function move(key: string): boolean {
    const { length } = chat.composerCommands.items;
    const step = steps[key];
    if (!active.value || (step === undefined && key !== 'Home' && key !== 'End')) return false;
    if (step === undefined) activeIndex.value = key === 'Home' ? 0 : length - 1;
    else activeIndex.value = (activeIndex.value + step + length) % length;
    return true;
  }

  return reactive({ id, isOpen, activeIndex, active, follow, move });
}
