/*
 * Sorts the links of a message by where they lead and takes paths and places in files out of them.
 * `classifyMarkdownLink` asks one small reader after the other, each of which returns undefined
 * for an address that is not its kind. `parseCitationLocation` reads the line and column that the
 * path readers for local files cut off. Decoding and the handling of drive letters are shared with
 * the resolving of images.
 */
import { isWebAddress } from '#pages/kit/links.ts';

export type MarkdownLinkTarget =
  | { readonly kind: 'fileCitation' | 'sandbox' | 'local'; readonly href: string; readonly path: string }
  | { readonly kind: 'anchor'; readonly href: string; readonly fragment: string }
  | { readonly kind: 'web'; readonly href: string; readonly faviconUrl: string }
  | { readonly kind: 'unsafe'; readonly href: string };

/** A place in a file that a message speaks of. */
export interface PathLocationRequest {
  readonly pathReference: { readonly sourceText: string; readonly line?: number; readonly column?: number };
  /** The link that was pressed. */
  readonly trigger: HTMLElement;
  readonly previewOnly?: true;
  readonly revealIfOutsideWorkingDirectory?: true;
}

const locationSuffix = /#L(\d+)(?:C(\d+))?$|:(\d+)(?::(\d+))?$/i;
const hiddenCharacters = /[\p{Cc}\p{Cf}]/u;

/**
 * Removes nothing: a single control or format character, even a tab, makes the whole text
 * undefined.
 */
export const withoutHiddenCharacters = (text: string | undefined): string | undefined =>
  text === undefined || hiddenCharacters.test(text) ? undefined : text;

/**
 * The order decides. A file citation needs a local path and is nothing else without one. Web
 * addresses come last, and whatever no reader has claimed by then is 'unsafe'.
 */
export function classifyMarkdownLink(href: string, isFileCitation: boolean): MarkdownLinkTarget {
  const path = localPathOfHref(href);
  if (isFileCitation) return path === undefined ? { kind: 'unsafe', href } : { kind: 'fileCitation', href, path };
  const fragment = anchorFragmentOfHref(href);
  if (fragment !== undefined) return { kind: 'anchor', href, fragment };
  const sandboxPath = sandboxPathOfHref(href);
  if (sandboxPath !== undefined) return { kind: 'sandbox', href, path: sandboxPath };
  if (path !== undefined) return { kind: 'local', href, path };
  if (!isWebAddress(href)) return { kind: 'unsafe', href };
  const url = new URL(href);
  return { kind: 'web', href: url.href, faviconUrl: `${url.origin}/favicon.ico` };
}

/** The line and column behind a path: "#L12C3" or ":12:3". */
export function parseCitationLocation(href: string): { line?: number; column?: number } {
  const [, hashLine, hashColumn, colonLine, colonColumn] = locationSuffix.exec(href) ?? [];
  const line = placeOf(hashLine ?? colonLine);
  const column = placeOf(hashColumn ?? colonColumn);
  // A missing place leaves its key out instead of setting it to undefined. "a.ts:12" gives a line
  // and no column.
  return { ...(line && { line }), ...(column && { column }) };
}

/**
 * Lines and columns count from 1. Missing digits become 0 and are refused like a written "0", as
 * are numbers too large to be exact.
 */
function placeOf(digits = ''): number | undefined {
  const place = Number(digits);
  return Number.isSafeInteger(place) && place > 0 ? place : undefined;
}

function anchorFragmentOfHref(href: string): string | undefined {
  // An address of "#" alone has an empty fragment, which counts as none.
  return href.startsWith('#') ? withoutHiddenCharacters(decoded(href.slice(1))) || undefined : undefined;
}

function sandboxPathOfHref(href: string): string | undefined {
  const [, path] = /^sandbox:(\/.*)$/is.exec(href) ?? [];
  return path === undefined ? undefined : withoutSlashBeforeDrive(pathOf(path));
}

function localPathOfHref(href: string): string | undefined {
  // The place is cut off before decoding, so that an encoded "#" or ":" in a file name is not
  // taken for one. "/src/a.ts:12:3" gives "/src/a.ts".
  const target = href.replace(locationSuffix, '');
  if (!/^(?:\/|[a-z]:[\\/]|file:\/\/)/i.test(target)) return undefined;
  const path = /^file:/i.test(target) ? pathOfFileUrl(target) : target;
  return withoutSlashBeforeDrive(path === undefined ? undefined : pathOf(path)) || undefined;
}

function pathOfFileUrl(target: string): string | undefined {
  const url = URL.parse(target);
  // A host is kept as the start of a network path: host "server" and path "/share/a.txt" give
  // "//server/share/a.txt". Without a host the path stands alone.
  return url ? `${url.host && `//${url.host}`}${url.pathname}` : undefined;
}

/** Agents write names such as "50%.txt" as they are. */
const pathOf = (text: string): string => decoded(text) ?? text;

/** Nothing for a text that no percent encoding gives. */
export function decoded(text: string): string | undefined {
  try {
    // Throws on a percent sign without two hex digits behind it, as in "50%.txt".
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

/**
 * The path of a file URL has a slash before the drive: "/C:/a.txt" becomes "C:/a.txt". Other paths
 * and undefined pass unchanged.
 */
export const withoutSlashBeforeDrive = <Path extends string | undefined>(path: Path): Path =>
  path?.replace(/^\/(?=[a-z]:[\\/])/i, '') as Path;
