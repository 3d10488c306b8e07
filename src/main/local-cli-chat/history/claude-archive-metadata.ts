/*
 * Keeps a JSON list of archived session ids on disk and answers which of the sessions listed by
 * Claude Code are in it. Both public methods read the whole file, work on the list in memory and
 * write it back if it changed. They share one queue, so that a change is not computed from a list
 * that another call of the same store is about to replace. Nothing is cached between calls.
 */
import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { writeFileAtomically } from '../../kit/atomic-write.ts';
import { isMissingFile } from '../../kit/errors.ts';
import { isObject, isText } from '../../kit/json.ts';

export interface ClaudeArchiveMetadataEntry {
  vendorType: 'claude_code';
  nativeSessionId: string;
  archivedAt: string;
}

export interface ClaudeArchiveMetadataOptions {
  userDataDirectory: string;
  now?: () => Date;
  writeAtomic?: (path: string, text: string) => Promise<void>;
}

/** Claude Code knows no archive, so the flags are kept here: one file for everybody who uses this computer's account. */
export class ClaudeArchiveMetadataStore {
  readonly #path: string;
  readonly #now: () => Date;
  readonly #write: (path: string, text: string) => Promise<void>;
  readonly #queue = new SerialQueue();

  constructor({ userDataDirectory, now, writeAtomic }: ClaudeArchiveMetadataOptions) {
    this.#path = join(userDataDirectory, 'local-cli', 'session-metadata.json');
    this.#now = now ?? (() => new Date());
    this.#write = writeAtomic ?? ((path, text) => writeFileAtomically(path, text));
  }

  setArchived(nativeSessionId: string, archived: boolean): Promise<void> {
    return this.#queue.run(async () => {
      const entries = await this.#read();
      // Taking the session out first keeps one entry per id: archiving it again replaces the entry
      // and renews its time. Clearing a flag that was not set leaves both lists equally long, and
      // nothing is written.
      const others = entries.filter((entry) => entry.nativeSessionId !== nativeSessionId);
      if (archived) {
        others.push({ vendorType: 'claude_code', nativeSessionId, archivedAt: this.#now().toISOString() });
      } else if (others.length === entries.length) return;
      await this.#save(others);
    });
  }

  /** The archived sessions among those that Claude Code lists. The others are gone, and their flags with them. */
  readArchivedSessionIds(knownIds: ReadonlySet<string>): Promise<Set<string>> {
    return this.#queue.run(async () => {
      const entries = await this.#read();
      const kept = entries.filter((entry) => knownIds.has(entry.nativeSessionId));
      // Nothing listed at all: rather a store that is out of reach for a moment than one that was emptied.
      if (knownIds.size > 0 && kept.length < entries.length) await this.#save(kept);
      // With an empty knownIds the answer is empty too, though the file keeps its entries.
      return new Set(kept.map((entry) => entry.nativeSessionId));
    });
  }

  async #read(): Promise<ClaudeArchiveMetadataEntry[]> {
    let text: string;
    try {
      text = await readFile(this.#path, 'utf8');
    } catch (error) {
      // No file means that nothing is archived. Other errors must reach the caller: an empty list
      // in their place would let setArchived write over flags that it could not read.
      if (isMissingFile(error)) return [];
      throw error;
    }
    const entries = entriesIn(text);
    if (!entries) {
      // Windows allows no colons in file names, so 03:04:05.678Z becomes 03-04-05-678Z.
      const time = this.#now().toISOString().replace(/[:.]/g, '-');
      await rename(this.#path, `${this.#path}.corrupt-${time}`);
    }
    return entries ?? [];
  }

  #save(sessions: ClaudeArchiveMetadataEntry[]): Promise<void> {
    return this.#write(this.#path, `${JSON.stringify({ version: 1, sessions }, null, 2)}\n`);
  }
}

function entriesIn(text: string): ClaudeArchiveMetadataEntry[] | undefined {
  try {
    // A text of just null parses, but taking it apart throws, and the catch answers undefined for
    // it as well.
    const { version, sessions } = JSON.parse(text) as { version?: unknown; sessions?: unknown };
    // One entry that does not fit makes the whole list unreadable, and #read then moves the file
    // aside.
    const isReadable = version === 1 && Array.isArray(sessions) && sessions.every(isClaudeArchiveMetadataEntry);
    return isReadable ? sessions : undefined;
  } catch {
    return undefined;
  }
}

function isClaudeArchiveMetadataEntry(value: unknown): value is ClaudeArchiveMetadataEntry {
  if (!isObject(value)) return false;
  // Unknown fields gather in `others` and make the entry invalid, so a new field needs a change
  // here too.
  const { vendorType, nativeSessionId, archivedAt, ...others } = value;
  const texts = [nativeSessionId, archivedAt];
  return (
    vendorType === 'claude_code' &&
    texts.every((text) => isText(text) && text !== '') &&
    Object.keys(others).length === 0
  );
}
