/*
 * Turns the raw session records of a source into entries for the session index. Each record is
 * checked and given a title on its own, one after another; archive marks are added only once the
 * whole list is built, by a single lookup over its ids. An error that escapes any of these steps
 * ends in a failure result instead of a rejected promise.
 */
import type { PathStyle } from '#app-shared/base/paths.ts';
import { isText, type JsonObject, objectIn } from '../../../kit/json.ts';
import { managedSkillCommandId, rewriteSkillCommand } from '../../adapters/claude/claude-skill-identity.ts';
import { finiteIn, normalizeSessionTitle } from '../../adapters/native-values.ts';
import { createPace } from '../pacing.ts';
import {
  indexSourceFailure,
  type IndexSourceResult,
  type SessionIndexEntry,
  type SessionIndexReader,
} from '../session-entry.ts';
import { normalizeWorkingDirectory } from '../working-directories.ts';
import type { ClaudeArchiveMetadataStore } from './claude-archive-metadata.ts';

/** The display name of a managed skill, from its manifest. */
export type LoadSkillDisplayName = (managedSkillId: string) => Promise<string | undefined>;

export interface ClaudeSessionIndexOptions {
  sessions: { listSessions(): Promise<readonly unknown[]> };
  /**
   * Without it every session counts as not archived.
   */
  archiveMetadata?: ClaudeArchiveMetadataStore;
  resolveClaudeSkillDisplayName?: LoadSkillDisplayName;
  pathStyle?: PathStyle;
}

/** Lists the sessions that Claude Code has stored, whoever started them. */
export class ClaudeSessionIndexReader implements SessionIndexReader {
  readonly #options: ClaudeSessionIndexOptions;

  constructor(options: ClaudeSessionIndexOptions) {
    this.#options = options;
  }

  async readIndex(): Promise<IndexSourceResult> {
    const { sessions, archiveMetadata } = this.#options;
    const pace = createPace();
    try {
      const entries: SessionIndexEntry[] = [];
      for (const listed of await sessions.listSessions()) {
        const entry = await this.#entryOf(objectIn(listed));
        if (entry) entries.push(entry);
        await pace();
      }
      // Collected after the loop, so the store is asked once and only about sessions that made it
      // into the list.
      const ids = new Set(entries.map(({ session }) => session.nativeSessionId));
      const archived = await archiveMetadata?.readArchivedSessionIds(ids);
      for (const entry of entries) entry.archived = archived?.has(entry.session.nativeSessionId) ?? false;
      return { vendorType: 'claude_code', status: 'available', entries };
    } catch (failure) {
      // This also covers the archive lookup: when that rejects, the entries gathered so far are
      // given up.
      return indexSourceFailure('claude_code', failure);
    }
  }

  async #entryOf(listed: JsonObject): Promise<SessionIndexEntry | undefined> {
    const nativeSessionId = trimmedTextIn(listed.sessionId);
    const updatedAtMs = finiteIn(listed.lastModified);
    // A record without a usable id or time is skipped, and the rest of the list goes on.
    if (!nativeSessionId || updatedAtMs === undefined) return undefined;
    const workingDirectory = trimmedTextIn(listed.cwd);
    const historicalBranch = trimmedTextIn(listed.gitBranch);
    const title = await claudeSessionTitle(listed, this.#options.resolveClaudeSkillDisplayName);
    // With no title the id stands in, marked 'temporary', as is a title equal to the id. A title
    // taken from a prompt counts as 'native', yet leaves `hasRawCustomTitle` false.
    return {
      session: { vendorType: 'claude_code', nativeSessionId },
      title: title || normalizeSessionTitle(nativeSessionId),
      titleSource: title && title !== nativeSessionId ? 'native' : 'temporary',
      hasRawCustomTitle: normalizeSessionTitle(trimmedTextIn(listed.customTitle)) !== '',
      workingDirectory,
      normalizedWorkingDirectory: normalizeWorkingDirectory(workingDirectory, this.#options.pathStyle),
      updatedAtMs,
      archived: false,
      locator: { kind: 'claude_sdk' },
      ...(historicalBranch && { historicalBranch }),
    };
  }
}

const trimmedTextIn = (value: unknown): string => (isText(value) ? value.trim() : '');

/** What the session is called, else what it is about; empty when nothing is known. */
async function claudeSessionTitle(
  { customTitle, summary, firstPrompt }: JsonObject,
  loadSkillName: LoadSkillDisplayName | undefined,
): Promise<string> {
  // A custom title wins and skips the steps below, so paths and skill commands in it stay as
  // written.
  const chosen = normalizeSessionTitle(trimmedTextIn(customTitle));
  if (chosen) return chosen;
  // Without a summary Claude Code gives the latest message for one.
  for (const text of [firstPrompt, summary].map(withoutFolders)) {
    const skillId = managedSkillCommandId(text);
    // A name that fails to load must not fail the listing: the command is then rewritten with an
    // empty map.
    const skillName = skillId && (await loadSkillName?.(skillId).catch(() => undefined));
    const title = normalizeSessionTitle(
      rewriteSkillCommand(text, new Map(skillId && skillName ? [[skillId, skillName]] : [])),
    );
    // "@/src/app/a.ts fix it" has become "a.ts fix it" by now, while "@/src/" leaves nothing and
    // the summary gets its turn.
    if (title) return title;
  }
  // Empty tells `#entryOf` to fall back on the id.
  return '';
}

/** A message may begin with files, or be nothing else. */
const withoutFolders = (text: unknown): string =>
  trimmedTextIn(text)
    .replace(/(^|\s)@"(?:[a-z]:)?[\\/](?:[^"\\/]*[\\/])*([^"]*)"?/gi, '$1$2')
    .replace(/(^|\s)@(?:[a-z]:)?[\\/](?:[^\s\\/]*[\\/])*/gi, '$1');
