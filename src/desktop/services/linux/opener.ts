/*
 * Opens files, folders and web addresses with `xdg-open`, and shows a file in its folder by asking
 * the file manager over the bus. `openPath` turns a failure into a text, while the other ways of
 * opening reject.
 */
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Opener } from '../ports.ts';
import { type Environment, launchProgram } from '../programs.ts';
import type { Bus } from './bus.ts';

const FILE_MANAGER = 'org.freedesktop.FileManager1';
const MANAGER = { destination: FILE_MANAGER, path: '/org/freedesktop/FileManager1', interface: FILE_MANAGER };

export class LinuxOpener implements Opener {
  readonly #bus: Bus;
  readonly #environment: Environment;

  constructor(bus: Bus, environment: Environment) {
    this.#bus = bus;
    this.#environment = environment;
  }

  async openPath(path: string): Promise<string> {
    try {
      await this.#open(path);
      return '';
    } catch (error) {
      return error instanceof Error ? error.message : String(error);
    }
  }

  async revealPath(path: string): Promise<void> {
    try {
      await this.#bus.call(MANAGER, 'ShowItems', 'ass', [[pathToFileURL(path).href], '']);
    } catch {
      await this.#open(dirname(path));
    }
  }

  openExternal(url: string): Promise<void> {
    return this.#open(url);
  }

  async programIcon(): Promise<undefined> {
    return undefined;
  }

  async #open(target: string): Promise<void> {
    const exitCode = await launchProgram('xdg-open', [target], { environment: this.#environment });
    // Both 0 and undefined pass as success: undefined means that the opener was still running when
    // the grace time of `launchProgram` ended.
    if (exitCode) throw new Error(`xdg-open ended with code ${exitCode}`);
  }
}
