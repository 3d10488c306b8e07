import type { DesktopServices } from './ports.ts';
import type { Environment } from './programs.ts';

export interface DesktopServicesOptions {
  /** Names the program to the desktop: letters, digits, dots and hyphens. */
  readonly appId: string;
  readonly appName: string;
  /** The program's own folder; only one running program uses it at a time. */
  readonly dataFolder: string;
  /** The user's own one when left out. */
  readonly loginItemFolder?: string;
  /** Starts this program: an executable and its arguments. */
  readonly startCommand: readonly string[];
  readonly environment: Environment;
}

/** What each operating system does in its own way. */
export type SystemServices = Omit<DesktopServices, 'locale'>;
