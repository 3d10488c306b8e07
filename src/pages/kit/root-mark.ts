import { watchEffect } from 'vue';

/**
 * Sets a data attribute of the root element, for styles of what lies outside of a component. A `:has()` high up in the
 * page would be looked at again with every word that streams in.
 */
export function useRootMark(name: string, isSet: () => boolean): void {
  const marks = document.documentElement.dataset;
  watchEffect((onCleanup) => {
    if (!isSet()) return;
    marks[name] = 'true';
    onCleanup(() => delete marks[name]);
  });
}
