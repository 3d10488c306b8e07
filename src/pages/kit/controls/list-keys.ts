import { computed, onWatcherCleanup, shallowRef, useId, watch } from 'vue';
import { isForInputMethod } from '../input-method.ts';

const state = 'data-skin-state';
let count = 0;

/**
 * The keyboard stays in a text field while its arrow keys walk the options of a list, and Enter presses the one that is
 * meant. Bind `fieldAttributes` to the field and give it the keys.
 */
export function useListKeys(list: () => HTMLElement | null | undefined) {
  const id = useId();
  const active = shallowRef<HTMLElement>();

  const options = (): HTMLElement[] =>
    [...(list()?.querySelectorAll<HTMLElement>('[role="option"]') ?? [])].filter(
      (option) => !option.matches(':disabled, [aria-disabled="true"]'),
    );

  function activate(option: HTMLElement | undefined): void {
    active.value?.removeAttribute(state);
    active.value = option;
    if (!option) return;
    option.id ||= `${id}-${(count += 1)}`;
    option.setAttribute(state, 'hover');
    option.scrollIntoView?.({ block: 'nearest' });
  }

  /** The chosen option when there is one, else the first. */
  function begin(): void {
    const all = options();
    activate(all.find((option) => option.matches('[aria-selected="true"]')) ?? all[0]);
  }

  watch(
    list,
    (element) => {
      if (!element) return activate(undefined);
      element.id ||= id;
      const observer = new MutationObserver(() => {
        if (!element.contains(active.value ?? null)) activate(options()[0]);
      });
      observer.observe(element, { childList: true, subtree: true });
      onWatcherCleanup(() => observer.disconnect());
      begin();
    },
    { flush: 'post' },
  );

  /** Whether the key was meant for the list. */
  function handleKey(event: KeyboardEvent): boolean {
    if (isForInputMethod(event)) return false;
    const all = options();
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && all.length > 0) {
      const current = active.value ? all.indexOf(active.value) : -1;
      activate(all.at((current < 0 && step < 0 ? -1 : current + step) % all.length));
    } else if (event.key === 'Enter' && active.value?.isConnected) {
      active.value.click();
    } else {
      return false;
    }
    event.preventDefault();
    return true;
  }

  const fieldAttributes = computed(() => ({
    role: 'combobox',
    'aria-autocomplete': 'list' as const,
    'aria-expanded': Boolean(list()),
    'aria-controls': list()?.id,
    'aria-activedescendant': active.value?.id,
  }));

  return { fieldAttributes, handleKey, activate, options };
}
