/*
 * Decides what an image in a message shows. Data URLs and web addresses are used directly; other
 * texts are read as file references and compared with the resources of the message. If none
 * matches, a picture within the working directory may stand in. The last function is separate: it
 * turns raw bytes into an object URL.
 */
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import { isWebAddress } from '#pages/kit/links.ts';
import { decoded, withoutHiddenCharacters, withoutSlashBeforeDrive } from './markdown-links.ts';

export type MarkdownImageSource =
  | { readonly kind: 'direct'; readonly src: string }
  | { readonly kind: 'resource'; readonly resource: ResourceDescriptor }
  | { readonly kind: 'unavailable' };

const imageDataUrl = /^data:image\/[a-z\d.+-]+(?:;[^,]*)?,/i;

/** An address, or the one image of the message that the text means. */
export function resolveMarkdownImageSource(
  source: string,
  resources: readonly ResourceDescriptor[],
  workingDirectory?: string,
): MarkdownImageSource {
  // Undefined for a text with hidden characters, so such a text ends as 'unavailable', just like
  // an empty one.
  const text = withoutHiddenCharacters(source.trim());
  if (!text) return { kind: 'unavailable' };
  if (imageDataUrl.test(text)) return { kind: 'direct', src: text };
  if (isWebAddress(text)) return { kind: 'direct', src: new URL(text).href };
  const reference = fileReferenceOf(text);
  const matches = resources.filter((resource) => isShowable(resource) && isMeantBy(reference, resource));
  const [resource] = matches;
  // Two matches leave open which one is meant. The result is then 'unavailable', and the working
  // directory is not tried either.
  if (resource && matches.length === 1) return { kind: 'resource', resource };
  const own = matches.length === 0 && pictureIn(workingDirectory, reference);
  return own ? { kind: 'resource', resource: own } : { kind: 'unavailable' };
}

const pictureName = /\.(?:avif|bmp|gif|jpe?g|png|webp)$/i;

/** Agents show what they have just drawn, and lies where they work. */
function pictureIn(workingDirectory: string | undefined, reference: string): ResourceDescriptor | undefined {
  if (!workingDirectory || !pictureName.test(reference)) return undefined;
  const rules = pathRules(pathStyleOf(workingDirectory));
  const localPath = rules.isAbsolute(reference) ? reference : rules.join(workingDirectory, reference);
  // Checked after joining, so that a relative reference that climbs out with ".." is judged by
  // where it ends up. Absolute references pass the same check.
  if (!rules.contains(workingDirectory, localPath)) return undefined;
  const name = reference.split(/[\\/]/).at(-1)!;
  return { resourceId: localPath, kind: 'image', name, localPath, preview: 'image', availability: 'available' };
}

const isShowable = ({ kind, preview, availability, localPath }: ResourceDescriptor): boolean =>
  (kind === 'image' || preview === 'image') && availability === 'available' && localPath !== undefined;

/**
 * Brings the ways of writing a file down to a plain path: "img%201.png?raw=1" becomes "img 1.png".
 * The query and fragment are cut before decoding, so that an encoded "#" stays part of the name.
 * If decoding fails, the last case returns the text uncut.
 */
function fileReferenceOf(text: string): string {
  if (/^sandbox:/i.test(text)) return decoded(text.slice('sandbox:'.length)) ?? text;
  if (/^file:/i.test(text)) {
    const path = URL.parse(text)?.pathname;
    return path === undefined ? text : withoutSlashBeforeDrive(decoded(path) ?? path);
  }
  const [path = ''] = text.split(/[?#]/, 1);
  return decoded(path) ?? text;
}

/**
 * An absolute reference must equal one of the paths as a whole. For a relative one it is enough
 * that its last part is the resource's name or that a path ends with it: "./out/a.png" fits
 * "/work/out/a.png". The slash put before it keeps "a.png" from fitting "/work/extra.png" by its
 * path.
 */
function isMeantBy(reference: string, { name, localPath, displayPath }: ResourceDescriptor): boolean {
  const paths = [localPath, displayPath].flatMap((path) => (path === undefined ? [] : comparable(path)));
  const wanted = comparable(reference);
  if (/^(?:\/|[a-z]:[\\/]|\\\\)/i.test(reference)) return paths.includes(wanted);
  const relative = wanted.replace(/^\.\//, '');
  return name === relative.split('/').at(-1) || paths.some((path) => path.endsWith(`/${relative}`));
}

/**
 * Makes separators alike and joins runs of them. Case is dropped for paths with a drive letter:
 * "C:\Pics\A.PNG" becomes "c:/pics/a.png", while "/Pics/A.PNG" keeps its case.
 */
function comparable(path: string): string {
  const unified = path.trim().replace(/[\\/]+/g, '/');
  return /^[a-z]:\//i.test(unified) ? unified.toLocaleLowerCase('en-US') : unified;
}

/** The address of a picture that can be shown. Whoever asks revokes it. */
export async function decodeImageBytesToUrl(bytes: ArrayLike<number>, mimeType: string): Promise<string> {
  const url = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: mimeType }));
  try {
    const image = new Image();
    image.src = url;
    // Rejects when the bytes are no readable picture. The URL is then revoked below, since the
    // caller never gets to see it.
    await image.decode();
    return url;
  } catch (error) {
    URL.revokeObjectURL(url);
    throw error;
  }
}
