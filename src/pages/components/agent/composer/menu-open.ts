import { shallowRef, watch, type Ref } from 'vue';

/** Whether a menu of the composer is open. It closes when its button can no longer be used. */
export function useMenuOpen(isDisabled: () => boolean): Ref<boolean> {
  const isOpen = shallowRef(false);
  watch(isDisabled, () => void (isOpen.value = false));
  return isOpen;
}
