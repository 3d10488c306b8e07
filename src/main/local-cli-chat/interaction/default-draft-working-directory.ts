import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import type { PathStyle } from '#app-shared/base/paths.ts';
import { errorCode } from '../../kit/errors.ts';
import { isWithin, normalizeWorkingDirectory } from '../history/working-directories.ts';

const NAMES_A_DAY = 1000;
/** Behind the folder of the program: a day, a chat, and whatever lies in it. */
const chatFolder = /^\d{4}-\d{2}-\d{2}[\\/]+new-chat(-\d+)?([\\/]|$)/;

export interface DefaultDraftWorkingDirectoryOptions {
  documentsDirectory: string;
  homeDirectory: string;
  now?: () => Date;
  onFallback?: (error: unknown) => void;
}

/** The folders of chats for which the user has chosen none: one for each, sorted by day. */
export class DefaultDraftWorkingDirectory {
  readonly #options: DefaultDraftWorkingDirectoryOptions;
  readonly #root: string;
  /** By the composer for which a folder was made: the draft gets the one that its commands were listed for. */
  readonly #ofContext = new BoundedMap<string, Promise<string>>({ entries: 1000 });

  constructor(options: DefaultDraftWorkingDirectoryOptions) {
    this.#options = options;
    this.#root = join(options.documentsDirectory, 'Varlune');
  }

  /** Makes the folder when there is none yet. Where that fails, the home directory serves. */
  resolve(composerContextId = ''): Promise<string> {
    const context = composerContextId.trim();
    const known = this.#ofContext.get(context);
    if (known) return known;
    const resolved = this.#create().catch((error: unknown) => {
      this.#options.onFallback?.(error);
      return this.#options.homeDirectory;
    });
    if (context !== '') this.#ofContext.set(context, resolved);
    return resolved;
  }

  /** Whether a normalised folder is one of these, or lies in one. */
  isImplicitWorkingDirectory(directory: string, style: PathStyle): boolean {
    const root = normalizeWorkingDirectory(this.#root, style);
    return isWithin(root, directory) && chatFolder.test(directory.slice(root.length).replace(/^[\\/]+/, ''));
  }

  async #create(): Promise<string> {
    const now = this.#options.now?.() ?? new Date();
    const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()];
    const folder = join(this.#root, day.map((part) => String(part).padStart(2, '0')).join('-'));
    await mkdir(folder, { recursive: true });
    for (let number = 1; number <= NAMES_A_DAY; number++) {
      const directory = join(folder, number === 1 ? 'new-chat' : `new-chat-${number}`);
      try {
        await mkdir(directory);
        return directory;
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
      }
    }
    throw new Error('default_working_directory_exhausted');
  }
}
