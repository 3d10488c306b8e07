import { translate } from '#pages/messages/locale.ts';
import { getPlatformAdapter } from '#pages/platform/platform-adapter.ts';
import { uiToast } from './ui-feedback.ts';

/** The path of a link to a file on this computer: a path itself, or a path behind "file://" or "sandbox:". */
export function localPathOf(address: string): string | undefined {
  const [, scheme, rest = ''] = /^(file:\/\/|sandbox:)?(.*)$/is.exec(address) ?? [];
  const path = scheme ? decoded(rest).replace(/^\/(?=[a-z]:)/i, '') : rest;
  return /^(?:\/(?!\/)|[a-z]:[\\/])/i.test(path) ? path : undefined;
}

export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address) && URL.canParse(address);

/** Shows a file that somebody named in its folder. */
export async function revealFile(path: string): Promise<void> {
  if (!(await getPlatformAdapter().revealLocalPath(path))) uiToast.error(translate('localCliChat.resourceUnavailable'));
}

/**
 * Opens the link under a press outside of the page: web pages in the browser, files in their folder. Following it here
 * would replace the page and end the sign-in of its window.
 */
export function followLink(event: Event): void {
  const address = linkUnder(event)?.getAttribute('href');
  if (address == null || event.defaultPrevented) return;
  event.preventDefault();
  const path = localPathOf(address);
  if (isWebAddress(address)) getPlatformAdapter().openExternal(address);
  else if (path !== undefined) void revealFile(path);
}

/** For the links that no view takes care of. */
export function catchLinks(window: Window): void {
  for (const press of ['click', 'auxclick']) window.addEventListener(press, followLink);
}

const linkUnder = ({ target }: Event): Element | null | undefined =>
  target instanceof Element ? target.closest('a[href]') : undefined;

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
