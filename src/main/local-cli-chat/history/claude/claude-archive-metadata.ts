import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { readWithPatience, writeFileAtomically } from '../../../kit/atomic-write.ts';
import { isMissingFile } from '../../../kit/errors.ts';
import { isObject, isText } from '../../../kit/json.ts';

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

/** A file that cannot be read for a moment is missing from the list just like one that is gone. */
const GONE_AFTER_MS = 60 * 60_000;

/** Claude Code knows no archive, so the flags are kept here: one file for everybody who uses this computer's account. */
export class ClaudeArchiveMetadataStore {
  readonly #path: string;
  readonly #now: () => Date;
  readonly #write: (path: string, text: string) => Promise<void>;
  readonly #queue = new SerialQueue();
  #missingSince = new Map<string, number>();

  constructor({ userDataDirectory, now, writeAtomic }: ClaudeArchiveMetadataOptions) {
    this.#path = join(userDataDirectory, 'local-cli', 'session-metadata.json');
    this.#now = now ?? (() => new Date());
    this.#write = writeAtomic ?? ((path, text) => writeFileAtomically(path, text));
  }

  setArchived(nativeSessionId: string, archived: boolean): Promise<void> {
    return this.#queue.run(async () => {
      const entries = await this.#read();
      const others = entries.filter((entry) => entry.nativeSessionId !== nativeSessionId);
      if (archived) {
        others.push({ vendorType: 'claude_code', nativeSessionId, archivedAt: this.#now().toISOString() });
      } else if (others.length === entries.length) return;
      await this.#save(others);
    });
  }

  /** The archived sessions among those that Claude Code lists. The others lose their flags when they stay away. */
  readArchivedSessionIds(knownIds: ReadonlySet<string>): Promise<Set<string>> {
    return this.#queue.run(async () => {
      const entries = await this.#read();
      const ids = entries.map((entry) => entry.nativeSessionId);
      const now = this.#now().getTime();
      // Nothing listed at all: rather a store that is out of reach than one that was emptied.
      const missing = knownIds.size > 0 ? ids.filter((id) => !knownIds.has(id)) : [];
      this.#missingSince = new Map(missing.map((id) => [id, this.#missingSince.get(id) ?? now]));
      const kept = entries.filter(
        (entry) => now - (this.#missingSince.get(entry.nativeSessionId) ?? now) < GONE_AFTER_MS,
      );
      // On a full disk they stay a while longer; that is no reason to list nothing.
      if (kept.length < entries.length) await this.#save(kept).catch(() => {});
      return new Set(ids.filter((id) => knownIds.has(id)));
    });
  }

  async #read(): Promise<ClaudeArchiveMetadataEntry[]> {
    let text: string;
    try {
      text = await readWithPatience(this.#path);
    } catch (error) {
      if (isMissingFile(error)) return [];
      throw error;
    }
    const entries = entriesIn(text);
    if (!entries) {
      const time = this.#now().toISOString().replace(/[:.]/g, '-');
      await rename(this.#path, `${this.#path}.corrupt-${time}`).catch(() => {});
    }
    return entries ?? [];
  }

  #save(sessions: ClaudeArchiveMetadataEntry[]): Promise<void> {
    return this.#write(this.#path, `${JSON.stringify({ version: 1, sessions }, null, 2)}\n`);
  }
}

function entriesIn(text: string): ClaudeArchiveMetadataEntry[] | undefined {
  try {
    const { version, sessions } = JSON.parse(text) as { version?: unknown; sessions?: unknown };
    const isReadable = version === 1 && Array.isArray(sessions) && sessions.every(isClaudeArchiveMetadataEntry);
    return isReadable ? sessions : undefined;
  } catch {
    return undefined;
  }
}

function isClaudeArchiveMetadataEntry(value: unknown): value is ClaudeArchiveMetadataEntry {
  if (!isObject(value)) return false;
  const { vendorType, nativeSessionId, archivedAt, ...others } = value;
  const texts = [nativeSessionId, archivedAt];
  return (
    vendorType === 'claude_code' &&
    texts.every((text) => isText(text) && text !== '') &&
    Object.keys(others).length === 0
  );
}
