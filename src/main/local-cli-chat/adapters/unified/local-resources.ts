/** Files that an agent names, as the handles that the pages may open. */
import { pathRules, type PathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { sha256Base64Url } from '../../../kit/hash.ts';
import type { InlineMedia } from './inline-media.ts';

/** Nothing when there is no such file, or none of this kind. */
export type ResolveResource = (path: string, kind: ResourceDescriptor['kind']) => ResourceDescriptor | undefined;

export interface InlineMediaRequest extends InlineMedia {
  name: string;
  identity: string;
}

/** Keeps the bytes as a file that the pages may open. */
export type ResolveInlineMedia = (request: InlineMediaRequest) => ResourceDescriptor | undefined;

const rulesOfStyle = { windows: pathRules('windows'), posix: pathRules('posix') };

const rulesOf = (path: string): PathRules => rulesOfStyle[/^\/\/[^/]/.test(path) ? 'windows' : pathStyleOf(path)];

export const resourceAt = (
  path: string,
  kind: ResourceDescriptor['kind'],
  resolveResource: ResolveResource | undefined,
): ResourceDescriptor => resolveResource?.(path, kind) ?? unavailableResource(path, kind);

/** The same path gives the same id, live and read back, so that a file stays one file. */
export const unavailableResource = (path: string, kind: ResourceDescriptor['kind']): ResourceDescriptor => ({
  resourceId: `unavailable-${sha256Base64Url(pathIdentityKey(path))}`,
  kind,
  name: rulesOf(path).lastName(path) || path || 'unnamed',
  ...(kind === 'image' && { localPath: path }),
  preview: 'none',
  availability: 'missing',
});

export const pathIdentityKey = (path: string): string => rulesOf(path).key(path);

export const parentDirectory = (path: string): string => rulesOf(path).parent(path);

/** Nothing for a relative path of which nobody knows where it begins. */
export function absolutePath(path: string, workingDirectory = ''): string | undefined {
  const rules = rulesOf(path);
  if (rules.isAbsolute(path)) return rules.normalise(path);
  const base = rulesOf(workingDirectory);
  return base.isAbsolute(workingDirectory) ? base.join(workingDirectory, path) : undefined;
}

/** Within the working directory the way from there, elsewhere the whole path; always with "/". */
export function displayPath(path: string, workingDirectory = ''): string {
  const rules = rulesOf(path);
  const within = rules === rulesOf(workingDirectory) ? rules.relative(workingDirectory, path) : undefined;
  return within || path.replaceAll('\\', '/');
}
