import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';

const isGiven = (path: string | undefined): path is string => path !== undefined && path.trim() !== '';
const rulesOf = (path: string) => pathRules(pathStyleOf(path));

/** Whether both name the same folder. A folder that is not known is no other's. */
export function isSameWorkingDirectory(a: string | undefined, b: string | undefined): boolean {
  return isGiven(a) && isGiven(b) && rulesOf(a.trim()).key(a.trim()) === rulesOf(b.trim()).key(b.trim());
}

export function isPathWithinDirectory(directory: string | undefined, path: string | undefined): boolean {
  return isGiven(directory) && isGiven(path) && rulesOf(directory.trim()).contains(directory.trim(), path.trim());
}
