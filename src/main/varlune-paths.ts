import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import type { Folders } from './desktop.ts';
import { physicalPathNow } from './kit/real-path.ts';

/** The product's own files in the user's home: runtime, agents, daemon, plugins, machine id, debug log. */
export const appHomeDirectory = (home = homedir()): string => join(home, '.varlune');

/** The private script runtime. */
export const privateNodeDirectory = (home?: string): string => join(appHomeDirectory(home), 'node');
export const privateRuntimeExecutable = (home?: string): string =>
  process.platform === 'win32'
    ? join(privateNodeDirectory(home), 'node.exe')
    : join(privateNodeDirectory(home), 'bin/node');

/** A relative CODEX_HOME is ignored, as one that begins with a "~" which no shell has read. */
export const codexHomeOf = (codexHome: string | undefined, home = homedir()): string =>
  codexHome && isAbsolute(codexHome) ? codexHome : join(home, '.codex');

export const readFolders = (): Folders => ({
  home: physicalPathNow(homedir()),
  product: appHomeDirectory(),
  userData: userDataDirectory('Varlune'),
  codexHome: codexHomeOf(process.env.CODEX_HOME),
  resources: join(import.meta.dirname, '../../dist'),
});

/** The folder that the operating system gives an application for the data of one user. */
function userDataDirectory(name: string, home = homedir(), environment = process.env): string {
  if (process.platform === 'win32') return join(environment.APPDATA ?? join(home, 'AppData/Roaming'), name);
  if (process.platform === 'darwin') return join(home, 'Library/Application Support', name);
  return join(environment.XDG_CONFIG_HOME || join(home, '.config'), name);
}
