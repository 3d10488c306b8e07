import { type Ref, ref, watch } from 'vue';
import { accountState } from './account-state.ts';

/** What could not be saved, by the address of its field. */
const unsaved = accountState(() => new Map<string, string>());

/**
 * For a field that is saved when it is left: it shows what others store meanwhile, until the user writes there. What
 * could not be saved is there again when its form is opened the next time.
 */
export function editedText(stored: () => string | undefined, address: string): Ref<string> {
  const text = ref(unsaved.value.get(address) ?? stored() ?? '');
  watch(stored, (now, former) => {
    if (now !== undefined && text.value === former) text.value = now;
  });
  return text;
}

/** Without a text there is nothing left to save. */
export function noteUnsaved(address: string, text?: string): void {
  if (text === undefined) unsaved.value.delete(address);
  else unsaved.value.set(address, text);
}
