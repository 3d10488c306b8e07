import { computed, reactive, shallowRef, useId } from 'vue';
import type { ComposerCommand, SelectionChoice } from '#shared-types/local-cli-chat/codecs.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { commandQueryOf, partsOf } from './composer-text.ts';

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

/** The commands that fit what is being typed. The focus stays in the text. */
export function useCommandMenu(newChatSelection: () => SelectionChoice | undefined) {
  const chat = useLocalCliChatStore();
  const id = useId();
  const isDismissed = shallowRef(true);
  /** Where the arrow keys have led. */
  const chosenIndex = shallowRef<number>();

  const query = computed(() => commandQueryOf(partsOf(chat.activeEditor).written));
  const isOpen = computed({
    get: () => !isDismissed.value && query.value !== undefined && chat.composerCommands.status !== 'idle',
    set: (open) => void (isDismissed.value = !open),
  });
  const activeIndex = computed(() => chosenIndex.value ?? bestMatch(chat.composerCommands.items, query.value ?? ''));
  const active = computed(() => (isOpen.value ? chat.composerCommands.items[activeIndex.value] : undefined));

  /** After every change of the text by the user. */
  function follow(): void {
    isDismissed.value = false;
    chosenIndex.value = undefined;
    if (query.value !== undefined) void chat.loadComposerCommands(query.value, newChatSelection());
  }

  /** Whether the key moved the choice. */
  function move(key: string): boolean {
    const { length } = chat.composerCommands.items;
    const step = steps[key];
    if (!active.value || (step === undefined && key !== 'Home' && key !== 'End')) return false;
    if (step === undefined) chosenIndex.value = key === 'Home' ? 0 : length - 1;
    else chosenIndex.value = (activeIndex.value + step + length) % length;
    return true;
  }

  return reactive({ id, isOpen, activeIndex, active, follow, move });
}

/** Descriptions are searched too: who types the whole name of a command does not mean the one that mentions it. */
function bestMatch(commands: readonly ComposerCommand[], query: string): number {
  const names = commands.map(({ label }) => label.replace(/^[/$]+/, '').toLowerCase());
  const wanted = query.toLowerCase();
  const exact = names.indexOf(wanted);
  return Math.max(exact < 0 ? names.findIndex((name) => name.startsWith(wanted)) : exact, 0);
}
