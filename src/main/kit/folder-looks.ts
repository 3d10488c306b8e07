import { readFile, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { boundedWait } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/emitter.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { localPathRules } from './safe-files.ts';

const LOOK_MS = 1000;
/** Half as many as the host has threads for files. If each were held up by a share that has gone, no file could be read. */
const MOST_SHARES = 16;

/** A link to a directory counts as one. */
export const isExistingDirectory = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

/** The folders of other computers in a table of mounts, which names them as `computer:/folder` or `//computer/folder`. */
export const sharesIn = (mounts: string): string[] =>
  Array.from(mounts.matchAll(/^(?:\/\/|[^ :]+:)[^ ]* ([^ ]+) /gm), ([, path]) =>
    path!.replaceAll(/\\(\d{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8))),
  );

/** For those who must not wait for a share that has gone and does not even say so. */
export class FolderLooks {
  readonly #look: (path: string) => Promise<boolean>;
  readonly #looks = new SingleFlight<string, boolean | undefined>();
  /** The topmost folders that have not answered yet. */
  readonly #silent = new Set<string>();
  readonly #returns = new Emitter<void>();

  constructor(look = isExistingDirectory) {
    this.#look = look;
  }

  /** When a share answers after all. */
  onReturn(listener: () => void): () => void {
    return this.#returns.on(listener);
  }

  isSilent(path: string): boolean {
    return [...this.#silent].some((folder) => localPathRules.contains(folder, path));
  }

  /**
   * Whether the directory exists; nothing as long as its share is silent. Looks from the top down: each look that waits
   * takes one of the few threads that the host has for files, so a share gets only one.
   */
  find(path: string): Promise<boolean | undefined> {
    return this.#looks.run(path, async () => {
      const parent = dirname(path);
      if (parent !== path) await this.find(parent);
      if (this.isSilent(path)) return undefined;
      const found = this.#look(path);
      const onLate = (): void => {
        this.#silent.add(path);
        void found.then((exists) => {
          this.#silent.delete(path);
          if (exists) this.#returns.emit();
        });
      };
      return boundedWait(found, LOOK_MS, { onLate }).catch(() => undefined);
    });
  }

  /** For those who will look at files in one go, wherever they are: on Linux the shares that have gone are known then. */
  async findShares(): Promise<void> {
    const mounts = await readFile('/proc/self/mounts', 'utf8').catch(() => '');
    const shares = sharesIn(mounts).slice(0, MOST_SHARES);
    await Promise.all(shares.map((path) => this.find(path)));
  }
}

export const folderLooks = new FolderLooks();
