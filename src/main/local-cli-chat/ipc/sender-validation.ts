import type { Sender, ShellWindow } from '#desktop/index.ts';
import type { FrameIdentity } from '../authentication/index.ts';

/** The document that the window shows. */
export const currentFrameIdentity = (window: ShellWindow | undefined): FrameIdentity | undefined =>
  window?.isOpen && window.page !== undefined ? { windowId: window.id, page: window.page } : undefined;

export const isSameFrame = (a: FrameIdentity | undefined, b: FrameIdentity | undefined): boolean =>
  a !== undefined && a.windowId === b?.windowId && a.page === b.page;

/** Only the page that the main window shows may speak, and nothing that is embedded in it. */
export function validateRequestSender(
  { window, page, url, mainFrame }: Sender,
  mainWindow: ShellWindow | undefined,
  isTrustedFrameUrl: (url: string) => boolean,
): FrameIdentity | undefined {
  const frame = { windowId: window.id, page };
  const isTrusted = mainFrame && isSameFrame(frame, currentFrameIdentity(mainWindow)) && isTrustedFrameUrl(url);
  return isTrusted ? frame : undefined;
}

/** Tells the program's own pages by their address: by its origin, or by the file where they are files. */
export function createPageOriginMatcher(pageUrl: string): (url: string) => boolean {
  const page = URL.parse(pageUrl);
  switch (page?.protocol) {
    case 'file:':
      return (url) => {
        const { protocol, host, pathname } = URL.parse(url) ?? {};
        return protocol === page.protocol && host === page.host && pathname === page.pathname;
      };
    case 'http:':
    case 'https:':
      return (url) => URL.parse(url)?.origin === page.origin;
    default:
      return () => false;
  }
}
