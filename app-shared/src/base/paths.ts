export type PathStyle = 'windows' | 'posix';

/** Rules for local paths of either system, whatever the system that this runs on. */
export interface PathRules {
  readonly style: PathStyle;
  isAbsolute(path: string): boolean;
  /** Without "." and "..", doubled or trailing separators; separators as the system writes them. */
  normalise(path: string): string;
  /** Equal for two texts that name the same place. Letter case counts only where the system keeps it apart. */
  key(path: string): string;
  /** `path` is `root` or lies in it. */
  contains(root: string, path: string): boolean;
  /** The way from `root` down to `path` with "/" between the names ("" for the root itself), if it lies there. */
  relative(root: string, path: string): string | undefined;
  join(root: string, ...names: string[]): string;
  parent(path: string): string;
  lastName(path: string): string;
}

/** `caseSensitive` is false on Windows and macOS. Left out, the path may come from a Mac or from Linux. */
export function pathRules(style: PathStyle, caseSensitive?: boolean): PathRules {
  const separator = style === 'windows' ? '\\' : '/';

  /** Windows has several ways to write the same path. */
  const unify = (path: string): string =>
    style === 'windows'
      ? path.replaceAll('/', '\\').replace(/^\\\\\?\\(UNC\\)?/i, (_, unc) => (unc ? '\\\\' : ''))
      : path;

  const rootOf = (unified: string): string => {
    if (style === 'posix') return unified.startsWith('/') ? '/' : '';
    return /^(?:[a-z]:\\|\\\\[^\\]+\\[^\\]+\\?|[a-z]:|\\)/i.exec(unified)?.[0] ?? '';
  };

  const parts = (path: string): { root: string; names: string[] } => {
    const unified = unify(path);
    const root = rootOf(unified);
    const names: string[] = [];
    for (const name of unified.slice(root.length).split(separator)) {
      if (name === '' || name === '.') continue;
      if (name !== '..') names.push(name);
      else if (names.length > 0 && names.at(-1) !== '..') names.pop();
      else if (!root) names.push(name);
    }
    return { root: root.startsWith('\\\\') && !root.endsWith('\\') ? `${root}\\` : root, names };
  };

  const write = ({ root, names }: { root: string; names: string[] }): string => {
    const text = root + names.join(separator);
    return text === '' ? '.' : names.length === 0 || !text.endsWith(separator) ? text : text.slice(0, -1);
  };

  const fold = (text: string): string => {
    if (caseSensitive) return text;
    if (style === 'windows') return text.toLowerCase();
    // macOS finds a file by either way to write "ü". Its own programs answer the longer one, Claude Code the shorter.
    const composed = text.normalize();
    return caseSensitive === undefined ? composed : composed.toLowerCase();
  };

  const rules: PathRules = {
    style,
    isAbsolute: (path) => (style === 'posix' ? path.startsWith('/') : /^(?:[a-z]:\\|\\\\)/i.test(rootOf(unify(path)))),
    normalise: (path) => write(parts(path)),
    key: (path) => fold(write(parts(path))),
    contains: (root, path) => rules.relative(root, path) !== undefined,
    relative(root, path) {
      const from = parts(root);
      const to = parts(path);
      const inside =
        fold(from.root) === fold(to.root) &&
        from.names.length <= to.names.length &&
        from.names.every((name, index) => fold(name) === fold(to.names[index]!));
      return inside ? to.names.slice(from.names.length).join('/') : undefined;
    },
    join: (root, ...names) => write(parts([root, ...names].join(separator))),
    parent(path) {
      const { root, names } = parts(path);
      return write({ root, names: names.slice(0, -1) });
    },
    lastName: (path) => parts(path).names.at(-1) ?? '',
  };
  return rules;
}

/** The style that an absolute path shows by itself. */
export const pathStyleOf = (path: string): PathStyle => (/^(?:[a-z]:[\\/]|\\\\)/i.test(path) ? 'windows' : 'posix');
