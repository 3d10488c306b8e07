import { type Ref, ref, watch } from 'vue';

/** For a field that is saved when it is left: it shows what others store meanwhile, until the user writes there. */
export function editedText(stored: () => string | undefined): Ref<string> {
  const text = ref(stored() ?? '');
  watch(stored, (now, former) => {
    if (now !== undefined && text.value === former) text.value = now;
  });
  return text;
}
