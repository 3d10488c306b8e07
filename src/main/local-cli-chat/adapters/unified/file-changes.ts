/** The files that a tool says it has changed. */
import type { FileChange, ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { ContentItemOf, ItemStatus } from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, textIn } from '../../../kit/json.ts';
import {
  absolutePath,
  displayPath,
  parentDirectory,
  pathIdentityKey,
  type ResolveResource,
  resourceAt,
} from './local-resources.ts';

export interface FileChangeContext {
  turnId: string;
  /** Of the native item or tool use that the result belongs to. */
  itemId: string;
  /**
   * Decides which function has anything to say: projectFileChanges wants "completed",
   * refusedFileChanges "cancelled". Any other status gives nothing from either.
   */
  status: ItemStatus;
  /**
   * Without it, changes with relative paths are dropped, as nobody could tell which file they
   * mean.
   */
  workingDirectory?: string;
  /**
   * Without it each file is described as missing, and no created files are shown.
   */
  resolveResource?: ResolveResource;
}

/** Nothing, the changes, or the changes and the files they created. */
export function projectFileChanges(
  result: unknown,
  context: FileChangeContext,
): (ContentItemOf<'file_change'> | ContentItemOf<'generated_media'>)[] {
  // A completed call may still carry a failure in its result, so both are checked before any
  // change is believed.
  if (context.status !== 'completed' || !isObject(result) || !reportsSuccess(result)) return [];
  const found = changesIn(result, context);
  if (found.length === 0) return [];
  const { turnId, itemId } = context;
  // The ids below are the native id with a suffix: the two items stay apart, and the same result
  // read again gives the same ids.
  const common = { turnId, status: 'completed' } as const;
  const changes = found.map(({ change }) => change);
  const created = createdResources(found, context.resolveResource);
  return [
    { ...common, itemId: `${itemId}:file-changes`, type: 'file_change', changes },
    ...(created.length > 0
      ? [{ ...common, itemId: `${itemId}:created-projection`, type: 'generated_media' as const, resources: created }]
      : []),
  ];
}

/** What the user has denied. */
export function refusedFileChanges(
  result: JsonObject,
  context: FileChangeContext,
): ContentItemOf<'file_change'> | undefined {
  const { turnId, itemId, status } = context;
  // Does not ask reportsSuccess: a denied result is expected to look like a failure, and its
  // changes are wanted as what was proposed.
  const changes = status === 'cancelled' ? changesIn(result, context).map(({ change }) => change) : [];
  return changes.length > 0 ? { turnId, itemId, status, type: 'file_change', changes } : undefined;
}

/**
 * Absent members count as success, so an empty result passes. An error of null is no error, but an
 * empty text is one. An exitCode that is not a number is ignored.
 */
function reportsSuccess({ success, error, exitCode, status }: JsonObject): boolean {
  const hasFailed = isText(status) && ['failed', 'declined', 'cancelled', 'error'].includes(status.toLowerCase());
  return success !== false && error == null && (typeof exitCode !== 'number' || exitCode === 0) && !hasFailed;
}

/**
 * The absolute path is kept beside the change because createdResources needs it to find the
 * folder.
 */
interface FoundChange {
  path: string;
  change: FileChange;
}

/** One for each file: a later change takes the place of the earlier one. */
function changesIn(result: JsonObject, { workingDirectory, resolveResource }: FileChangeContext): FoundChange[] {
  const resource = (path: string): ResourceDescriptor => ({
    ...resourceAt(path, 'file', resolveResource),
    displayPath: displayPath(path, workingDirectory),
  });
  // Replacing an entry keeps its first place in the order. A file created and then modified by one
  // result is a single "modified" at the place of the creation, and so is not among the created
  // files.
  const found = new Map<string, FoundChange>();
  // The lists may lie in the result itself or one level down. Their order here decides which
  // change counts as the later one.
  const entries = [result, objectIn(result.result), objectIn(result.output)].flatMap(({ changes, fileChanges }) => [
    ...listIn(changes),
    ...listIn(fileChanges),
  ]);
  for (const entry of entries.filter(isObject)) {
    const { changeType, from, to, diff } = readChange(entry);
    const path = to && absolutePath(to, workingDirectory);
    // An unknown word for the change or a path that cannot be made absolute skips this entry
    // alone; the others stay.
    if (!changeType || !path) continue;
    // If the old place cannot be resolved, just previousResource is left out and the change is
    // still told.
    const previous = from && absolutePath(from, workingDirectory);
    // The key is the destination, so a move to b.ts and a later edit of b.ts become one change.
    found.set(pathIdentityKey(path), {
      path,
      change: {
        changeType,
        resource: resource(path),
        ...(previous && { previousResource: resource(previous) }),
        ...(diff && { diff }),
      },
    });
  }
  return [...found.values()];
}

/**
 * Brings the different shapes of an entry to one. The kind may be a word or an object with a type,
 * and `to` is where the file is afterwards. Either changeType or `to` may come out undefined;
 * changesIn drops such entries.
 */
function readChange(entry: JsonObject) {
  const kind = entry.changeType ?? entry.kind ?? entry.type;
  const path = textIn(entry.path) ?? textIn(entry.filePath);
  const diff = textIn(entry.diff) ?? textIn(entry.patch);
  // Codex tells a move as an update that knows where the file went.
  const movedTo = textIn(objectIn(kind).move_path);
  // Here path is the old place: { path: "a.ts", kind: { type: "update", move_path: "b.ts" } }
  // gives moved, from a.ts to b.ts. In the other shapes path is already the new place.
  if (movedTo) return { changeType: 'moved' as const, from: path, to: movedTo, diff };
  const from = textIn(entry.previousPath) ?? textIn(entry.from);
  return { changeType: normalizeFileChangeType(isObject(kind) ? kind.type : kind), from, to: path, diff };
}

const wordsOfChange: readonly (readonly [FileChange['changeType'], readonly string[]])[] = [
  ['created', ['add', 'added', 'create', 'created']],
  ['modified', ['update', 'updated', 'modify', 'modified']],
  ['overwritten', ['overwrite', 'overwritten']],
  ['moved', ['move', 'moved', 'rename', 'renamed']],
  ['deleted', ['delete', 'deleted', 'remove', 'removed']],
];

/**
 * Compares whole words in lower case: "Added" gives created, an unlisted word gives undefined
 * instead of a guess.
 */
const normalizeFileChangeType = (word: unknown): FileChange['changeType'] | undefined =>
  isText(word) ? wordsOfChange.find(([, words]) => words.includes(word.toLowerCase()))?.[0] : undefined;

/** A handful of new files is shown one by one, more of them as the folders they lie in. */
function createdResources(found: FoundChange[], resolveResource: ResolveResource | undefined): ResourceDescriptor[] {
  // Files that cannot be opened do not count towards the limit: five available ones are listed
  // singly, with six the folders take over. The folders come from all created files, each folder
  // once, so six files in two folders give two entries. A folder that does not resolve is left
  // out.
  const created = found.filter(({ change }) => change.changeType === 'created');
  const available = created.map(({ change }) => change.resource).filter(isAvailable);
  if (available.length <= 5) return available;
  const folders = new Set(created.map(({ path }) => parentDirectory(path)));
  return [...folders].map((folder) => resolveResource?.(folder, 'directory')).filter(isAvailable);
}

/**
 * Takes undefined as well, since a resolver may find nothing.
 */
const isAvailable = (resource: ResourceDescriptor | undefined): resource is ResourceDescriptor =>
  resource?.availability === 'available';
