import { stat } from 'node:fs/promises';
import { boundedWait } from '#app-shared/base/clock.ts';

/** A link to a directory counts as one. */
export const isExistingDirectory = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

const LOOK_MS = 1000;

/**
 * For lists, which must not wait for a share that has gone: its folders count as missing until it answers, if ever. Nobody
 * looks there a second time meanwhile, as every look takes one of the few threads that the host has for files.
 */
export function lookBriefly(onFoundLate: () => void, look = isExistingDirectory): (path: string) => Promise<boolean> {
  const answers = new Map<string, Promise<boolean>>();
  return (path) => {
    const known = answers.get(path);
    if (known) return known;
    const found = look(path).finally(() => answers.delete(path));
    const onLate = (): void => void found.then((exists) => exists && onFoundLate());
    const answer = boundedWait(found, LOOK_MS, { onLate }).catch(() => false);
    answers.set(path, answer);
    return answer;
  };
}
