/** The one reading of a turn that all views share: what of it is shown, and as what. */
import { countUnifiedDiffLines } from '#app-shared/base/diff-lines.ts';
import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import type {
  ContentItemOf,
  FileChange,
  MessagePart,
  ProductResource,
  ResourceDescriptor,
  UnifiedContentItem,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';

export type ActorScope = 'main' | 'subagent';
type AssistantMessage = ContentItemOf<'assistant_message'>;
type GeneratedMedia = ContentItemOf<'generated_media'>;

export interface TurnItemPartition {
  readonly userItems: readonly ContentItemOf<'user_message'>[];
  readonly activityItems: readonly UnifiedContentItem[];
  /** The answer. */
  readonly finalItems: readonly AssistantMessage[];
  readonly resourceItems: readonly GeneratedMedia[];
  readonly hasAssistantContent: boolean;
}

export const textsOf = (parts: readonly MessagePart[]): string[] =>
  parts.flatMap((part) => (part.type === 'text' ? [part.text] : []));

// ---- Which items are seen ----

export const visibleTurnItems = (turn: UnifiedTurn): UnifiedContentItem[] =>
  turn.items.filter((item) => isVisible(item, turn));

function isVisible(item: UnifiedContentItem, turn: UnifiedTurn): boolean {
  switch (item.type) {
    case 'unsupported':
      return false;
    case 'error':
      return !turn.error;
    case 'notice':
      return isRetryNotice(item) && item.status === 'running' && turn.status === 'running';
    case 'reasoning':
      return item.summaries.length > 0;
    case 'assistant_message':
      return saysSomething(item);
    default:
      return true;
  }
}

export const isRetryNotice = ({ code, message }: ContentItemOf<'notice'>): boolean =>
  code === 'upstream_service_retrying' || message === 'upstream_service_retrying';

const horizontalRule = /^ {0,3}(?:(?:\*[ \t]*){3,}|(?:-[ \t]*){3,}|(?:_[ \t]*){3,})\r?$/;

/** Some models put nothing but lines between their steps. */
function saysSomething({ parts }: AssistantMessage): boolean {
  if (parts.some(({ type }) => type !== 'text')) return true;
  return textsOf(parts).some((text) => !isOfRulesOnly(text));
}

/** Looks no further than the first words: texts grow long while they stream. */
function isOfRulesOnly(text: string): boolean {
  for (const [line] of text.matchAll(/.+/g)) {
    if (line.trim() !== '' && !horizontalRule.test(line)) return false;
  }
  return true;
}

// ---- What is the answer ----

/** After these, words of progress count as the answer. */
const work: ReadonlySet<UnifiedContentItem['type']> = new Set([
  'tool_call',
  'skill_call',
  'command_execution',
  'file_change',
  'task',
]);

const isOfScope = ({ actor }: UnifiedContentItem, scope: ActorScope): boolean =>
  actor !== (scope === 'main' ? 'subagent' : 'main_agent');

function selectFinalAssistantItems(
  { itemsView, status }: UnifiedTurn,
  visible: readonly UnifiedContentItem[],
  scope: ActorScope,
): readonly AssistantMessage[] {
  if (itemsView !== 'full') return [];
  const messagesIn = (items: readonly UnifiedContentItem[]): AssistantMessage[] =>
    items.filter((item) => item.type === 'assistant_message').filter((item) => isOfScope(item, scope));
  const said = messagesIn(visible);
  const final = said.filter(({ stage }) => stage === 'final');
  if (final.length > 0) return final;
  const unspecified = said.filter(({ stage }) => stage === 'unspecified');
  if (unspecified.length > 0 || status === 'running') return unspecified;
  const afterWork = messagesIn(visible.slice(visible.findLastIndex(({ type }) => work.has(type)) + 1));
  // An answer that was broken off stays one.
  return afterWork.length > 0 || status !== 'completed' ? afterWork : said.slice(-1);
}

export function partitionTurnItems(turn: UnifiedTurn, scope: ActorScope = 'main'): TurnItemPartition {
  const visible = visibleTurnItems(turn);
  const answer = new Set<UnifiedContentItem>(selectFinalAssistantItems(turn, visible, scope));
  const isOfUser = !turn.origin || turn.origin === 'human' || turn.origin === 'local_command';
  const finalItems = visible.filter((item): item is AssistantMessage => answer.has(item));
  const resourceItems = visible.filter((item) => item.type === 'generated_media');
  const activityItems = visible.filter(
    (item) => item.type !== 'user_message' && item.type !== 'generated_media' && !answer.has(item),
  );
  return {
    userItems: isOfUser ? visible.filter((item) => item.type === 'user_message') : [],
    activityItems,
    finalItems,
    resourceItems,
    hasAssistantContent: activityItems.length + finalItems.length + resourceItems.length > 0,
  };
}

/** What "Copy final response" copies. */
export function finalResponseText(turn: UnifiedTurn): string | undefined {
  if (turn.status === 'running') return undefined;
  const answer = selectFinalAssistantItems(turn, visibleTurnItems(turn), 'main');
  return (
    answer
      .flatMap(({ parts }) => textsOf(parts))
      .join('\n\n')
      .trim() || undefined
  );
}

// ---- What the agent is doing ----

const activityKinds = {
  reasoning: 'thinking',
  command_execution: 'command',
  skill_call: 'tool',
  tool_call: 'tool',
  assistant_message: 'response',
  file_change: 'file',
} as const satisfies Partial<Record<UnifiedContentItem['type'], string>>;
export type RunningActivityKind = (typeof activityKinds)[keyof typeof activityKinds];

export function runningActivityKind({ items }: UnifiedTurn): RunningActivityKind {
  const current = items.findLast(({ type, status }) => status === 'running' && type in activityKinds);
  return current ? activityKinds[current.type as keyof typeof activityKinds] : 'thinking';
}

// ---- Files ----

export interface TurnFileChange {
  readonly change: FileChange;
  readonly added: number;
  readonly removed: number;
}

const rules = { windows: pathRules('windows'), posix: pathRules('posix') };

/** Paths are shown from the working directory on where they lie in it, and counted from the root. */
function pathComparisonKey(path: string, workingDirectory = ''): string {
  const own = rules[pathStyleOf(path)];
  const base = rules[pathStyleOf(workingDirectory)];
  return own.isAbsolute(path) || !workingDirectory ? own.key(path) : base.key(base.join(workingDirectory, path));
}

const fileKey = ({ displayPath, resourceId }: ResourceDescriptor, workingDirectory?: string): string =>
  displayPath ? `path:${pathComparisonKey(displayPath, workingDirectory)}` : `resource:${resourceId}`;

/** What the turn has left of all it did to files. */
export function turnFileChanges(
  turn: UnifiedTurn,
  products: readonly ProductResource[] = [],
  workingDirectory?: string,
): TurnFileChange[] {
  const changes = new Map<string, NetChange>();
  for (const item of turn.items) {
    // An edit that was denied or has failed still names its file.
    if (item.type !== 'file_change' || item.status !== 'completed') continue;
    for (const change of item.changes) {
      const key = fileKey(change.resource, workingDirectory);
      if (change.changeType === 'moved') {
        if (change.previousResource) changes.delete(fileKey(change.previousResource, workingDirectory));
      } else if (change.changeType === 'deleted') changes.delete(key);
      else changes.set(key, withEarlier(change, changes.get(key)));
    }
  }
  for (const { source, sourceTurnId, resource } of products) {
    const isOfTurn = source === 'explicit_registration' && sourceTurnId === turn.turnId;
    const key = fileKey(resource, workingDirectory);
    if (isOfTurn && resource.availability === 'available' && !changes.has(key)) {
      changes.set(key, withEarlier({ changeType: 'created', resource }));
    }
  }
  const counted = new Map(
    turn.fileDiffStats?.map((stat) => [`path:${pathComparisonKey(stat.path, workingDirectory)}`, stat]),
  );
  return [...changes].map(([key, own]) => {
    const isPlainlyNew = own.change.changeType === 'created';
    const { added, removed } = isPlainlyNew ? { added: 0, removed: 0 } : (counted.get(key) ?? own);
    return { change: own.change, added, removed };
  });
}

interface NetChange extends TurnFileChange {
  /** The turn has made the file, with so many lines: whatever it does to them, all that are left are new. */
  readonly isNew?: boolean;
}

/** Each edit tells only its own lines, so those of one file add up. */
function withEarlier(change: FileChange, earlier?: NetChange): NetChange {
  if (change.changeType === 'created') {
    const { diff } = change;
    return { change, added: diff ? newLinesIn(diff) : 0, removed: 0, isNew: diff !== undefined };
  }
  const { added, removed } = countUnifiedDiffLines(change.diff);
  if (earlier?.isNew) return { ...earlier, change, added: earlier.added + added - removed };
  return { change, added: added + (earlier?.added ?? 0), removed: removed + (earlier?.removed ?? 0) };
}

/** Claude Code only tells how many lines a new file has. Codex tells the lines themselves, without marks. */
function newLinesIn(diff: string): number {
  const [, count] = /^@@ -0,0 \+1,(\d+) @@$/.exec(diff) ?? [];
  return Number(count ?? diff.replace(/\n$/, '').split('\n').length);
}

/** Without the files that the list of changed files tells already. */
export function turnGeneratedMedia(turn: UnifiedTurn): GeneratedMedia[] {
  const changed = new Set(
    turn.items.flatMap((item) =>
      item.type === 'file_change' ? item.changes.map(({ resource }) => resource.resourceId) : [],
    ),
  );
  const isTold = ({ itemId, resources }: GeneratedMedia): boolean =>
    itemId.endsWith(':created-projection') ||
    resources.some(({ kind, resourceId }) => kind === 'file' && changed.has(resourceId));
  return turn.items.filter((item) => item.type === 'generated_media').filter((item) => !isTold(item));
}

/** Windows paths as people write them. */
export const stripLongPathPrefix = (path: string | undefined): string | undefined =>
  path?.replace(/^\\\\\?\\UNC\\/i, '\\\\').replace(/^\\\\\?\\/, '') || undefined;
