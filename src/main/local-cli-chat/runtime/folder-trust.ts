import { existsSync } from 'node:fs';
import { open, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { SerialQueue, SingleFlight } from '#app-shared/base/queues.ts';
import { writeFileAtomically } from '../../kit/atomic-write.ts';
import { isObject, isTextList, jsonIn, objectIn } from '../../kit/json.ts';
import { realPathOf } from '../../kit/real-path.ts';
import { localPathRules, readBounded, withoutWaiting } from '../../kit/safe-files.ts';

export interface FolderTrustOptions {
  readonly home: string;
  /** Where the folders stand that the user trusts. */
  readonly file: string;
  /** Made by the program itself. */
  isOwnFolder(folder: string): boolean;
  /** Whether the file lies in a repository without being a part of it. */
  isUntracked(file: string): Promise<boolean>;
  /** Nothing when nobody can be asked. */
  ask(folder: string): Promise<boolean | undefined>;
}

/** All of them can name programs that run without a further question. */
const BEARERS = ['.mcp.json', '.claude/agents', '.claude/commands', '.claude/skills'];
const SETTINGS = ['.claude/settings.json', '.claude/settings.local.json'];
/** Claude Code writes them itself when a user allows something for good. */
const NOTED_SETTINGS = new Set(['$schema', 'permissions']);

/** Whether an agent may run what a folder brings along, as a repository that was only just cloned may do. */
export class FolderTrust {
  readonly #options: FolderTrustOptions;
  readonly #questions = new SingleFlight<string, boolean>();
  /** Asked again after the next start. */
  readonly #refused = new Set<string>();
  /** Two folders can be trusted at the same moment. */
  readonly #notes = new SerialQueue();

  constructor(options: FolderTrustOptions) {
    this.#options = options;
  }

  async isTrusted(workingDirectory: string): Promise<boolean> {
    if (await this.isKnownAsTrusted(workingDirectory)) return true;
    const folder = await realPathOf(workingDirectory);
    return this.#questions.run(folder, () => this.#ask(folder));
  }

  /** Without asking anybody. */
  async isKnownAsTrusted(workingDirectory: string): Promise<boolean> {
    const { isOwnFolder } = this.#options;
    const folder = await realPathOf(workingDirectory);
    const home = await realPathOf(this.#options.home);
    if (isOwnFolder(workingDirectory) || !(await this.#bringsPrograms(folder, home))) return true;
    const trusted = [...(await this.#remembered()), ...(await trustedByClaude(home))];
    // Whoever has once worked in his home has not thereby trusted all that he will ever put there.
    const { contains, key } = localPathRules;
    const counts = (one: string): boolean =>
      key(one) === key(folder) || (contains(one, folder) && !contains(one, home));
    return trusted.some(counts);
  }

  /**
   * Claude Code looks into the folders above too; the user's own settings lie in his home. Only the file system knows which
   * other spellings of a name lead to the same file.
   */
  async #bringsPrograms(folder: string, home: string): Promise<boolean> {
    if (folder === home) return false;
    const found = (names: readonly string[]): string[] => names.map((name) => join(folder, name)).filter(existsSync);
    if (found(BEARERS).length > 0) return true;
    const areNoted = await Promise.all(found(SETTINGS).map((file) => this.#isNotedHere(file)));
    if (areNoted.includes(false)) return true;
    const above = dirname(folder);
    return above !== folder && this.#bringsPrograms(above, home);
  }

  /** What came with a repository or an archive may allow anything. */
  async #isNotedHere(settings: string): Promise<boolean> {
    const read = await readSettings(settings).catch(() => undefined);
    const isNoted = isObject(read) && Object.keys(read).every((key) => NOTED_SETTINGS.has(key));
    return isNoted && this.#options.isUntracked(settings);
  }

  async #ask(folder: string): Promise<boolean> {
    if (this.#refused.has(folder)) return false;
    const answer = await this.#options.ask(folder);
    if (answer === false) this.#refused.add(folder);
    if (!answer) return false;
    await this.#notes.run(() => this.#remember(folder)).catch(console.error);
    return true;
  }

  async #remember(folder: string): Promise<void> {
    const folders = [...(await this.#remembered()), folder];
    await writeFileAtomically(this.#options.file, JSON.stringify(folders));
  }

  async #remembered(): Promise<string[]> {
    const stored = await readJson(this.#options.file);
    return isTextList(stored) ? stored : [];
  }
}

async function trustedByClaude(home: string): Promise<string[]> {
  const { projects } = objectIn(await readJson(join(home, '.claude.json')));
  return Object.entries(objectIn(projects))
    .filter(([, project]) => isObject(project) && project.hasTrustDialogAccepted === true)
    .map(([folder]) => folder);
}

const MOST_SETTINGS_BYTES = 1024 * 1024;

/** What a folder brings along can be a pipe or a link to a device: reading one would never end. */
async function readSettings(path: string): Promise<unknown> {
  await using file = await open(path, withoutWaiting);
  return jsonIn(String(await readBounded(file, MOST_SETTINGS_BYTES)));
}

const readJson = async (path: string): Promise<unknown> => jsonIn(await readFile(path, 'utf8').catch(() => ''));
