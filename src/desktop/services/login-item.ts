import { access, mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { LoginItem } from './ports.ts';

/** A file in the folder whose content the desktop starts at sign-in. */
export class FileLoginItem implements LoginItem {
  readonly #path: string;
  readonly #write: (path: string) => Promise<unknown>;

  constructor(path: string, write: string | ((path: string) => Promise<unknown>)) {
    this.#path = path;
    this.#write = typeof write === 'string' ? () => writeFile(path, write) : write;
  }

  isOpenAtLogin(): Promise<boolean> {
    return access(this.#path).then(
      () => true,
      () => false,
    );
  }

  async setOpenAtLogin(openAtLogin: boolean): Promise<void> {
    if (!openAtLogin) return rm(this.#path, { force: true });
    await mkdir(dirname(this.#path), { recursive: true });
    await this.#write(this.#path);
  }
}
