/**
 * Shortens a list of paths by the leading folders common to all of them, comparing without regard
 * to case only when every path looks like a Windows one.
 */
const isWindowsPath = (path: string): boolean => /^(?:[a-z]:[\\/]|\/\/|\\\\)/i.test(path);

/** Paths as they read beside each other: without the folders that they share. */
export function trimCommonDirectoryPrefix(paths: readonly string[]): string[] {
  const ignoresCase = paths.every(isWindowsPath);
  const comparable = (name: string | undefined): string | undefined =>
    ignoresCase ? name?.toLocaleLowerCase('en-US') : name;
  const names = paths.map((path) => path.split(/[\\/]+/).filter((name) => name !== ''));
  const [first = []] = names;
  // The last name of a path never counts as shared, so a file name survives even when all paths
  // are equal.
  const isShared = (name: string, depth: number): boolean =>
    names.every((other) => depth < other.length - 1 && comparable(other[depth]) === comparable(name));
  const end = first.findIndex((name, depth) => !isShared(name, depth));
  // For "src/a/x.ts" and "src/b.ts" end is 1, which leaves "a/x.ts" and "b.ts"; with nothing
  // shared the paths are copied unchanged.
  return end <= 0 ? [...paths] : names.map((path, place) => path.slice(end).join('/') || paths[place]!);
}
