import type { PageScriptOptions, Tell } from './page-news.ts';

/** Keeps the page in its window, and Chromium's own windows away. Runs in the isolated world of the page. */
export function keepPage(tell: Tell, { origin }: PageScriptOptions): void {
  // Chromium asks before it closes such a page; the host then knows that somebody wants the window closed.
  addEventListener('beforeunload', (event) => event.preventDefault());

  for (const change of ['load', 'focus', 'blur']) {
    addEventListener(change, () => tell({ kind: 'focus', isFocused: document.hasFocus() }));
  }
  addEventListener('resize', () => tell({ kind: 'resized' }));
  document.addEventListener('visibilitychange', () => tell({ kind: 'resized' }));

  // A blob's address has our origin too, but its text may come from anywhere.
  const isOwn = (url: string): boolean => url.startsWith(`${origin}/`);
  navigation.addEventListener('navigate', (event) => {
    if (isOwn(event.destination.url) || event.downloadRequest !== null) return;
    event.preventDefault();
    tell({ kind: 'outsideAddress', url: event.destination.url });
  });
  for (const click of ['click', 'auxclick'] as const) {
    addEventListener(click, (event) => {
      const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement);
      const hasKey = event.ctrlKey || event.metaKey || event.shiftKey;
      const wantsWindow = link?.target === '_blank' || event.button === 1 || hasKey;
      if (event.defaultPrevented || !link?.href || !wantsWindow) return;
      event.preventDefault();
      tell({ kind: 'outsideAddress', url: link.href });
    });
  }

  // A file or a link that is dropped where nothing takes it would replace the page. A text field takes words.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer) return;
      const isField = event.target instanceof Element && event.target.matches(':read-write');
      if (isField && !event.dataTransfer.types.includes('Files')) return;
      event.dataTransfer.dropEffect = 'none';
      event.preventDefault();
    });
  }
}

/**
 * Holds back the shortcuts with which Chromium opens windows, tabs and dialogs of its own, or leaves the page. The
 * developer tools keep theirs.
 */
export function keepKeys(tell: Tell): void {
  const withAnyKey = new Set(['f1', 'f3', 'f5', 'f6', 'f7']);
  const withShift = new Set(['escape']);
  const withControl = new Set('dghjnoprstuw').add('f4');
  const withControlAndShift = new Set('abdmnoprtw').add('delete');
  // On macOS the control key edits text, Cmd+H hides the program, and Cmd+W closes its window.
  const isMac = navigator.userAgent.includes('Macintosh');
  const commandKey = isMac ? 'metaKey' : 'ctrlKey';
  if (isMac) {
    for (const key of 'hw') withControl.delete(key);
    // The browser's settings, its history and its downloads.
    withControl.add(',').add('y');
    withControlAndShift.add('j');
  }
  addEventListener(
    'keydown',
    (event) => {
      const key = event.key.toLowerCase();
      const withCommand = event.shiftKey ? withControlAndShift : withControl;
      const isQuit = key === 'q' && event[commandKey] && !event.shiftKey && !event.altKey && event.isTrusted;
      const isOfBrowser =
        withAnyKey.has(key) || (event[commandKey] ? withCommand.has(key) : event.shiftKey && withShift.has(key));
      if (isQuit || isOfBrowser) event.preventDefault();
      if (isQuit) tell({ kind: 'quit' });
    },
    true,
  );
}
