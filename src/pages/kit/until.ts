import { watch } from 'vue';

/** Settles as soon as a condition over reactive state holds. */
export const until = (condition: () => boolean): Promise<void> =>
  new Promise((resolve) => {
    if (condition()) resolve();
    else watch(condition, () => resolve(), { once: true });
  });
