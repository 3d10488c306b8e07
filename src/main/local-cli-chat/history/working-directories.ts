import { pathRules, type PathStyle, pathStyleOf } from '#app-shared/base/paths.ts';

const rules = { windows: pathRules('windows'), posix: pathRules('posix') };

export const styleOfPlatform = (platform: NodeJS.Platform = process.platform): PathStyle =>
  platform === 'win32' ? 'windows' : 'posix';

/** Two texts that name the same folder give the same form. Without a style, the path's own counts. */
export function normalizeWorkingDirectory(path: string, style?: PathStyle): string {
  const directory = path.trim();
  if (directory === '') return '';
  const isWindows = pathStyleOf(directory) === 'windows';
  const applied = rules[style ?? (isWindows ? 'windows' : styleOfPlatform())];
  return applied.key(applied.isAbsolute(directory) ? directory : applied.join(process.cwd(), directory));
}

/** The name that a folder goes by in lists. */
export const directoryName = (path: string, style: PathStyle): string =>
  rules[style].lastName(path) || rules[style].normalise(path);

/** Both normalised: `directory` is `root` or lies in it. */
export function isWithin(root: string, directory: string): boolean {
  if (!directory.startsWith(root)) return false;
  const endsInSeparator = /[\\/]$/.test(root);
  return directory.length === root.length || endsInSeparator || /[\\/]/.test(directory[root.length] ?? '');
}
