import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { LoginItem } from './ports.ts';

/** So the settings of Linux desktops switch an entry off, which they leave where it is. */
const SWITCHED_OFF = /^(?:Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/m;

/** A file in the folder whose content the desktop starts at sign-in. */
export class FileLoginItem implements LoginItem {
  readonly #path: string;
  readonly #write: (path: string) => Promise<unknown>;

  constructor(path: string, write: string | ((path: string) => Promise<unknown>)) {
    this.#path = path;
    this.#write = typeof write === 'string' ? () => writeFile(path, write) : write;
  }

  isOpenAtLogin(): Promise<boolean> {
    return readFile(this.#path, 'utf8').then(
      (entry) => !SWITCHED_OFF.test(entry),
      () => false,
    );
  }

  async setOpenAtLogin(openAtLogin: boolean): Promise<void> {
    if (!openAtLogin) return rm(this.#path, { force: true });
    await mkdir(dirname(this.#path), { recursive: true });
    await this.#write(this.#path);
  }
}
