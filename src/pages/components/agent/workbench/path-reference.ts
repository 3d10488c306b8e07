import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import type { PathLocationRequest } from '#pages/components/message/markdown/index.ts';
import { decoded, withoutSlashBeforeDrive } from '#pages/components/message/markdown/markdown-links.ts';

const place = /(?:#L\d+(?:C\d+)?|:\d+(?::\d+)?)$/i;

/** The names that lead from the working directory to a path as somebody wrote it; nothing for what lies elsewhere. */
export function pathReferenceSegments(
  { sourceText, line }: PathLocationRequest['pathReference'],
  workingDirectory: string,
): string[] | undefined {
  const written = sourceText.trim().replace(/^<|>$/g, '');
  const path = plainPath(line === undefined ? written : written.replace(place, ''));
  const isWindows = [workingDirectory, path].some((text) => pathStyleOf(text) === 'windows');
  const rules = pathRules(isWindows ? 'windows' : 'posix');
  // A relative path leads from the top of the tree, also while the folder's own path is not known.
  const isAbsolute = rules.isAbsolute(path);
  const folder = workingDirectory || (isAbsolute ? '' : '/top');
  return rules
    .relative(folder, isAbsolute ? path : rules.join(folder, path))
    ?.split('/')
    .filter(Boolean);
}

/** Not every "%" in a name stands for something else. */
function plainPath(text: string): string {
  const url = /^file:/i.test(text) ? URL.parse(text) : null;
  const path = url ? `${url.host && `//${url.host}`}${url.pathname}` : text;
  return withoutSlashBeforeDrive(decoded(path) ?? path);
}
