import { ChromiumShell } from './chromium/chromium-shell.ts';
import type { DesktopShell, ShellOptions } from './port.ts';

export type * from './port.ts';

/** Fails with a `BrowserMissingError`, whose message says what to install, when nothing can draw the windows. */
export function startDesktopShell(options: ShellOptions): Promise<DesktopShell> {
  return ChromiumShell.start(options);
}
