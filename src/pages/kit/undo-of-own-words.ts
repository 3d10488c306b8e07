import { type ShallowRef, watch } from 'vue';

/**
 * For a field whose text the program changes too, as when it has been sent: the browser would go on undoing what was
 * written before, at places where something else stands by now. A field that is moved, if only to its own place, is rid
 * of that, and keeps keyboard, caret and a word that is being composed.
 */
export function useUndoOfOwnWords(field: Readonly<ShallowRef<HTMLTextAreaElement | null>>, text: () => string): void {
  watch(text, (next) => {
    const element = field.value;
    if (element && element.value !== next) element.parentElement?.moveBefore?.(element, element.nextSibling);
  });
}
