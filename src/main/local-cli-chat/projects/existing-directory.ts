import { stat } from 'node:fs/promises';

/** A link to a directory counts as one. */
export const isExistingDirectory = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
