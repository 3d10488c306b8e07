import { computed, reactive, shallowRef, useId, watch } from 'vue';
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
  const activeIndex = computed(() => chosenIndex.value ?? typedName(chat.composerCommands.items));
  const active = computed(() => (isOpen.value ? chat.composerCommands.items[activeIndex.value] : undefined));

  /** After every change of the text by the user. */
  function follow(): void {
    isDismissed.value = false;
    chosenIndex.value = undefined;
    load();
  }

  function load(): void {
    if (query.value !== undefined) void chat.loadComposerCommands(query.value, newChatSelection());
  }

  /** Agents tell some of their commands late: whoever looks for one then gets the new list, not none. */
  watch([() => chat.composerCommands.status, () => chat.activeSessionKey], ([status, session], [, formerSession]) => {
    // A new chat that gets its session is the same chat.
    if (formerSession !== undefined && session !== formerSession) isDismissed.value = true;
    else if (status === 'idle' && !isDismissed.value) load();
  });

  /** Whether the key moved the choice. */
  function move(key: string): boolean {
    const { length } = chat.composerCommands.items;
    const step = steps[key];
    if (!isOpen.value || length === 0 || (step === undefined && key !== 'Home' && key !== 'End')) return false;
    if (step === undefined) chosenIndex.value = key === 'Home' ? 0 : length - 1;
    else chosenIndex.value = (Math.max(activeIndex.value, step < 0 ? 0 : -1) + step + length) % length;
    return true;
  }

  /** A message may speak of paths and mention what a command is about: only a whole name counts behind other words. */
  function typedName(commands: readonly ComposerCommand[]): number {
    const names = commands.map(({ label }) => label.replace(/^[/$]+/, '').toLowerCase());
    const wanted = query.value?.toLowerCase() ?? '';
    const exact = names.indexOf(wanted);
    const isAlone = partsOf(chat.activeEditor).written === `/${query.value}`;
    return exact < 0 && isAlone ? names.findIndex((name) => name.startsWith(wanted)) : exact;
  }

  return reactive({ id, isOpen, activeIndex, active, follow, move });
}
