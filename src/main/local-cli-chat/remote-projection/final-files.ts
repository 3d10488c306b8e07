/** The files that a finished turn leaves to the user. */
import { createHmac, randomBytes } from 'node:crypto';
import { countUnifiedDiffLines } from '#app-shared/base/diff-lines.ts';
import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import type { ProductResource } from '#shared-types/local-cli-chat/local-resources.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { ContentItemOf, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';

/**
 * The line counts are those of the turn, not of the whole file, and stay 0 for a created one.
 */
export interface FinalFile {
  readonly fileId: string;
  readonly changeType: 'created' | 'modified' | 'overwritten';
  readonly resource: ResourceDescriptor;
  readonly added: number;
  readonly removed: number;
}

/** Ids stay the same while the program runs, and tell nothing of the file. */
const idKey = randomBytes(32);

/**
 * Replays the completed file changes in order into a map with one entry per file, then adds
 * registered products and settles the line counts. The map keeps the order in which files were
 * first entered.
 */
export function buildFinalFileSummary(
  turn: UnifiedTurn,
  accountId: string,
  { vendorType, nativeSessionId }: SessionRef,
  findProducts: () => readonly ProductResource[],
): FinalFile[] {
  // Without all items or a final reply the list could not be complete, so it stays empty and
  // findProducts is not called.
  if (turn.status === 'running' || turn.itemsView !== 'full' || !hasFinalReply(turn)) return [];
  const left = new Map<string, Omit<FinalFile, 'fileId'>>();
  for (const item of turn.items) {
    for (const change of item.type === 'file_change' && item.status === 'completed' ? item.changes : []) {
      const { changeType, resource, previousResource, diff } = change;
      const key = fileKey(resource);
      if (changeType === 'deleted') left.delete(key);
      else if (changeType === 'created') left.set(key, { changeType, resource, ...noLines });
      else if (changeType !== 'moved') {
        // Edits of one file add up: +3 -1 followed by +2 -2 gives +5 -3.
        const { added, removed } = left.get(key) ?? noLines;
        const edit = countUnifiedDiffLines(diff);
        left.set(key, { changeType, resource, added: added + edit.added, removed: removed + edit.removed });
      } else if (previousResource) left.delete(fileKey(previousResource));
    }
  }
  for (const { source, sourceTurnId, resource } of findProducts()) {
    const isOfTurn = source === 'explicit_registration' && sourceTurnId === turn.turnId;
    const key = fileKey(resource);
    // A file that the changes already brought in keeps its entry and its counts; a product only
    // fills a gap.
    if (isOfTurn && resource.availability === 'available' && !left.has(key)) {
      left.set(key, { changeType: 'created', resource, ...noLines });
    }
  }
  // Without statistics this is an empty map, and the sums from the diffs are used.
  const counts = new Map(turn.fileDiffStats?.map((stat) => [pathKey(stat.path), stat]));
  return [...left].map(([key, file]) => {
    const { changeType, resource } = file;
    const counted = resource.displayPath === undefined ? undefined : counts.get(pathKey(resource.displayPath));
    const { added, removed } = changeType === 'created' ? noLines : (counted ?? file);
    // As JSON the parts stay apart: "a", "bc" and "ab", "c" give different ids, which plain
    // joining would not.
    const owner = JSON.stringify([accountId, vendorType, nativeSessionId, turn.turnId, key]);
    const fileId = createHmac('sha256', idKey).update(owner).digest('base64url');
    return { fileId, changeType, resource, added, removed };
  });
}

const noLines = { added: 0, removed: 0 };

const pathKey = (path: string): string => pathRules(pathStyleOf(path)).key(path);

/**
 * The prefixes keep a resource id from meeting a path that reads the same.
 */
const fileKey = ({ displayPath, resourceId }: ResourceDescriptor): string =>
  displayPath === undefined ? `resource:${resourceId}` : `path:${pathKey(displayPath)}`;

/** Whether the agent has told the user how it ended. */
export function hasFinalReply({ items, status }: UnifiedTurn): boolean {
  // What a subagent says is no reply to the user.
  const replies = items.filter((item) => item.type === 'assistant_message' && item.actor !== 'subagent');
  return replies.some((item) => {
    const reply = item as ContentItemOf<'assistant_message'>;
    // A progress message counts only once the turn has completed; after another ending it takes a
    // message of a different stage.
    return saysSomething(reply) && (reply.stage !== 'progress' || status === 'completed');
  });
}

/**
 * Matches a line of three or more equal marks, such as "---" or "* * *", but neither "**" nor
 * "-*-".
 */
const thematicBreak = /^ {0,3}([*_-])[ \t]*(?:\1[ \t]*){2,}$/;

/**
 * A part that is not text counts as it is. Text needs a line that is neither blank nor a rule:
 * "---" alone says nothing, "---\nDone" does.
 */
function saysSomething({ parts }: ContentItemOf<'assistant_message'>): boolean {
  return parts.some(
    (part) =>
      part.type !== 'text' || part.text.split(/\r?\n/).some((line) => line.trim() !== '' && !thematicBreak.test(line)),
  );
}
