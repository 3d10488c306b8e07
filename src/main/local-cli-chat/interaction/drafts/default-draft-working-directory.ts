import { mkdir, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import type { PathStyle } from '#app-shared/base/paths.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { errorCode } from '../../../kit/errors.ts';
import { physicalPath } from '../../../kit/real-path.ts';
import { isWithin, normalizeWorkingDirectory, styleOfPlatform } from '../../history/working-directories.ts';

const NAMES_A_DAY = 1000;
/** Behind the folder of the program: a day, a chat, and whatever lies in it. */
const chatFolder = /^\d{4}-\d{2}-\d{2}[\\/]+new-chat(-\d+)?([\\/]|$)/;

export interface DefaultDraftWorkingDirectoryOptions {
  documentsDirectory: string;
  homeDirectory: string;
  now?: () => Date;
  onFallback?: (error: unknown) => void;
}

interface ChatFolder {
  path: Promise<string>;
  isKept: boolean;
}

/** The folders of chats for which the user has chosen none: one for each, sorted by day. */
export class DefaultDraftWorkingDirectory {
  readonly #options: DefaultDraftWorkingDirectoryOptions;
  readonly #root: string;
  /** The same folder as those tell it who work there: a user's documents often lie behind a link. */
  #physicalRoot: string;
  readonly #changes = new SerialQueue();
  /** By the composer for which a folder was made: the draft gets the one that its commands were listed for. */
  readonly #ofContext = new BoundedMap<string, ChatFolder>({ entries: 1000 });

  constructor(options: DefaultDraftWorkingDirectoryOptions) {
    this.#options = options;
    this.#root = this.#physicalRoot = join(options.documentsDirectory, 'Varlune');
    void physicalPath(this.#root).then((path) => (this.#physicalRoot = path));
  }

  /** Makes the folder when there is none yet. Where that fails, the home directory serves. */
  resolve(composerContextId = ''): Promise<string> {
    const folder = this.#folderOf(composerContextId.trim());
    folder.isKept = true;
    return folder.path;
  }

  /** The same folder, for as long as nobody knows whether the chat will ever begin. */
  lend(composerContextId: string): Promise<string> {
    return this.#folderOf(composerContextId.trim()).path;
  }

  /** The chat was left before it began: its folder goes, unless something lies in it, as soon as nobody works there. */
  async takeBack(composerContextId: string, isFree: Promise<unknown>): Promise<void> {
    const context = composerContextId.trim();
    const folder = this.#ofContext.get(context);
    if (!folder || folder.isKept) return;
    this.#ofContext.delete(context);
    const path = await folder.path;
    await isFree;
    // The home directory serves where there is no folder.
    if (!folder.isKept) await this.#removeEmpty(path);
  }

  /** For a chat that was deleted. What its agent has written there is the user's. */
  async clear(directory: string): Promise<void> {
    if (this.isOwn(directory)) await this.#removeEmpty(directory);
  }

  /** With its day, when it was the last one. */
  #removeEmpty(path: string): Promise<void> {
    return this.#changes
      .run(async () => {
        await rmdir(path);
        await rmdir(dirname(path));
      })
      .catch(() => {});
  }

  /** Whether a folder, as an agent tells it, is one of these or lies in one. */
  isOwn(directory: string, style = styleOfPlatform()): boolean {
    return this.isImplicitWorkingDirectory(normalizeWorkingDirectory(directory, style), style);
  }

  /** The same for a normalised one. */
  isImplicitWorkingDirectory(directory: string, style: PathStyle): boolean {
    return [this.#physicalRoot, this.#root].some((path) => {
      const root = normalizeWorkingDirectory(path, style);
      return isWithin(root, directory) && chatFolder.test(directory.slice(root.length).replace(/^[\\/]+/, ''));
    });
  }

  #folderOf(context: string): ChatFolder {
    const known = this.#ofContext.get(context);
    if (known) return known;
    const path = this.#changes
      .run(() => this.#create())
      .catch((error: unknown) => {
        folder.isKept = true;
        this.#options.onFallback?.(error);
        return this.#options.homeDirectory;
      });
    const folder: ChatFolder = { path, isKept: false };
    if (context !== '') this.#ofContext.set(context, folder);
    return folder;
  }

  async #create(): Promise<string> {
    const now = this.#options.now?.() ?? new Date();
    const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()];
    await mkdir(this.#root, { recursive: true });
    this.#physicalRoot = await physicalPath(this.#root);
    const folder = join(this.#physicalRoot, day.map((part) => String(part).padStart(2, '0')).join('-'));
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
