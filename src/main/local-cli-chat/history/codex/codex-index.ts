/*
 * Turns the thread rows of Codex's SQLite state database into session index entries. readIndex
 * finds the numbered state files in the Codex home, hands their paths to the SQLite reader, asks
 * the name resolver for further names of the ids found, and maps the rows one by one with pauses
 * between them. A home without a state file and an unsupported schema have results of their own,
 * while a thrown failure goes to indexSourceFailure.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { PathStyle } from '#app-shared/base/paths.ts';
import { errorResult } from '#shared-types/local-cli-chat/errors.ts';
import { normalizeSessionTitle } from '../../adapters/native-values.ts';
import { splitAttachmentMarkers } from '../../adapters/unified/attachment-texts.ts';
import { createPace } from '../pacing.ts';
import {
  indexSourceFailure,
  type IndexSourceResult,
  type SessionIndexEntry,
  type SessionIndexReader,
  unavailableSource,
} from '../session-entry.ts';
import { normalizeWorkingDirectory } from '../working-directories.ts';
import { skillCallAsTyped } from './codex-history-turns.ts';
import { type CodexStateDatabaseResult, type CodexThreadRow, readCodexStateDatabase } from './codex-state-database.ts';
import { CodexThreadNameResolver } from './codex-thread-names.ts';

export interface CodexSessionIndexOptions {
  codexHome: string;
  sqliteReader?: (databasePaths: readonly string[]) => Promise<CodexStateDatabaseResult>;
  threadNameResolver?: Pick<CodexThreadNameResolver, 'resolve'>;
  pathStyle?: PathStyle;
}

/** Lists the threads that Codex has stored, without starting it. */
export class CodexSessionIndexReader implements SessionIndexReader {
  readonly #options: CodexSessionIndexOptions;

  constructor(options: CodexSessionIndexOptions) {
    this.#options = options;
  }

  async readIndex(): Promise<IndexSourceResult> {
    const { codexHome, sqliteReader = readCodexStateDatabase, pathStyle } = this.#options;
    const { threadNameResolver = new CodexThreadNameResolver(codexHome) } = this.#options;
    try {
      const databasePaths = await stateDatabasesIn(codexHome);
      if (databasePaths.length === 0) return unavailableSource('codex');
      const state = await sqliteReader(databasePaths);
      if (state.status === 'incompatible') {
        const { error: reason } = errorResult('history_schema_incompatible');
        return { vendorType: 'codex', status: 'incompatible', reason };
      }
      const ids = new Set(state.rows.map(({ id }) => id));
      // Names from here only improve titles, so a failing resolver must not cost the whole index:
      // toEntry then works with the texts of the row.
      const names = await threadNameResolver.resolve(ids).catch(() => new Map<string, string>());
      const pace = createPace();
      const entries: SessionIndexEntry[] = [];
      for (const row of state.rows) {
        // The path is that of the database the rows came from, which need not be the newest in the
        // list.
        entries.push(toEntry(row, state.databasePath, names.get(row.id), pathStyle));
        await pace();
      }
      return { vendorType: 'codex', status: 'available', entries };
    } catch (failure) {
      return indexSourceFailure('codex', failure);
    }
  }
}

/** The newest first: every larger change of its form gives the database another number. */
async function stateDatabasesIn(codexHome: string): Promise<string[]> {
  // A home that does not exist makes stat throw, which ends in the catch of readIndex. One that
  // exists but is no folder gives an empty list and so an unavailable source.
  if (!(await stat(codexHome)).isDirectory()) return [];
  const files = await readdir(codexHome, { withFileTypes: true });
  // The numbers are compared as numbers: state_10.sqlite comes before state_9.sqlite, which an
  // order by text would reverse. Other names give NaN and are filtered out.
  const numberOf = (name: string): number => Number(/^state_(\d+)\.sqlite$/i.exec(name)?.[1] ?? NaN);
  return files
    .filter((file) => file.isFile() && !Number.isNaN(numberOf(file.name)))
    .toSorted((a, b) => numberOf(b.name) - numberOf(a.name))
    .map(({ name }) => join(codexHome, name));
}

function toEntry(
  { id, name, title, preview, workingDirectory, updatedAtMs, archived, nativeProviderId, rolloutPath }: CodexThreadRow,
  databasePath: string,
  indexedName: string | undefined,
  pathStyle: PathStyle | undefined,
): SessionIndexEntry {
  // Normalized like the candidates below, so that a text that merely repeats the id is not taken
  // for a title.
  const ownId = normalizeSessionTitle(id);
  // The order is the precedence. A row without a name, with the title "Fix the build", is called
  // that unless the resolver knows a name for its id.
  const found = [name, indexedName, wordsOfMessage(title), wordsOfMessage(preview)]
    .map((text) => normalizeSessionTitle(text ?? ''))
    .find((text) => text !== '' && text !== ownId);
  return {
    session: { vendorType: 'codex', nativeSessionId: id },
    title: found ?? id,
    titleSource: found ? 'native' : 'temporary',
    workingDirectory,
    normalizedWorkingDirectory: normalizeWorkingDirectory(workingDirectory, pathStyle),
    updatedAtMs: toMilliseconds(updatedAtMs),
    archived,
    ...(nativeProviderId !== undefined && { nativeProviderId }),
    locator: { kind: 'codex_sqlite', databasePath, rolloutPath },
  };
}

/** A thread without a name is called by its first message, in which files stand with a sentence for the agent. */
function wordsOfMessage(message = ''): string {
  const segments = splitAttachmentMarkers(message);
  const words = segments.flatMap((segment) => (segment.type === 'text' ? segment.text : [])).join(' ');
  // Only the last part of a path is kept, so /a/b/notes.md becomes notes.md. File names are used
  // only when the message has no words.
  const files = segments.flatMap((segment) => (segment.type === 'file' ? segment.path.replace(/^.*[\\/]/s, '') : []));
  return skillCallAsTyped(words.trim()) || files.join(' ');
}

function toMilliseconds(time: number): number {
  if (!Number.isFinite(time)) return 0;
  // Tells seconds from milliseconds by size: 1_700_000_000 is multiplied to 1_700_000_000_000, and
  // a value that is already that large stays as it is.
  const isSeconds = time < 10_000_000_000;
  return isSeconds ? time * 1000 : time;
}
