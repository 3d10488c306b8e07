import { linuxServices } from './linux/index.ts';
import { macosServices } from './macos.ts';
import type { DesktopServicesOptions, SystemServices } from './options.ts';
import type { DesktopServices } from './ports.ts';
import { windowsServices } from './windows.ts';

export * from './ports.ts';

/** Ready within a few seconds on every desktop: a service that is missing answers so when it is used. */
export async function createDesktopServices(options: DesktopServicesOptions): Promise<DesktopServices> {
  return { ...(await systemServices(options)), locale: new Intl.DateTimeFormat().resolvedOptions().locale };
}

function systemServices(options: DesktopServicesOptions): Promise<SystemServices> {
  if (process.platform === 'darwin') return macosServices(options);
  if (process.platform === 'win32') return windowsServices(options);
  return linuxServices(options);
}
