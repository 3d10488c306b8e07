/** What an agent does several times in a row reads as one line. */
import type { ContentItemOf, FileChange, UnifiedContentItem } from '#shared-types/local-cli-chat/codecs.ts';
import type { Translate } from '#pages/messages/locale.ts';
import { toolNameOf } from './activity-texts.ts';

const toolKinds = {
  builtin: 'tool',
  other: 'tool',
  search: 'search',
  file_read: 'fileRead',
  web: 'web',
  image_view: 'imageView',
  mcp: 'mcp',
  hook: 'hook',
} as const satisfies Record<NonNullable<ContentItemOf<'tool_call'>['category']>, string>;

const changeKinds = {
  created: 'fileCreated',
  modified: 'fileModified',
  overwritten: 'fileModified',
  deleted: 'fileDeleted',
  moved: 'fileChanged',
} as const satisfies Record<FileChange['changeType'], string>;

const plainKinds = {
  command_execution: 'command',
  plan: 'plan',
  task: 'task',
  mode_change: 'modeChange',
  context_compaction: 'contextCompaction',
} as const;

export type OperationSummaryKind =
  | (typeof toolKinds)[keyof typeof toolKinds]
  | (typeof changeKinds)[keyof typeof changeKinds]
  | (typeof plainKinds)[keyof typeof plainKinds]
  | 'skill';

/** Of what the agent wanted to do and has not done. */
export type Undone = 'waiting' | 'denied';

interface OperationSummary {
  summaryKind: OperationSummaryKind;
  count: number;
  /** Only while it is one. */
  displayName?: string;
  undone?: Undone;
}

export interface OperationGroup extends OperationSummary {
  readonly kind: 'operations';
  readonly key: string;
  readonly items: UnifiedContentItem[];
}

export type TurnOperationGroup =
  OperationGroup | { readonly kind: 'item'; readonly key: string; readonly item: UnifiedContentItem };

/** `isCutOff`: what a turn was doing when it was stopped, or when its agent ended, was not denied. */
export function groupTurnOperations(items: readonly UnifiedContentItem[], isCutOff = false): TurnOperationGroup[] {
  const groups: TurnOperationGroup[] = [];
  const waiting = itemAwaitingPermission(items);
  for (const item of items) {
    if (item.type === 'interaction_request' && isToldOtherwise(item, items, isCutOff || waiting !== undefined))
      continue;
    // A subagent is never denied, but may be stopped.
    const isDenied = item.status === 'cancelled' && !isCutOff && item.type !== 'task';
    const undone = item === waiting ? 'waiting' : isDenied ? 'denied' : undefined;
    const summary = operationSummaryOf(item);
    const last = groups.at(-1);
    if (!summary) groups.push({ kind: 'item', key: `item:${item.itemId}`, item });
    else if (last?.kind === 'operations' && last.summaryKind === summary.summaryKind && last.undone === undone) {
      last.items.push(item);
      last.count += summary.count;
      delete last.displayName;
    } else {
      const key = `operations:${item.itemId}`;
      groups.push({ kind: 'operations', key, ...summary, ...(undone && { undone }), items: [item] });
    }
  }
  return groups;
}

/** Claude Code asks its questions with a tool, whose line has the answers too. */
function isToldOtherwise(
  { status, request }: ContentItemOf<'interaction_request'>,
  items: readonly UnifiedContentItem[],
  isSettled: boolean,
): boolean {
  if (request.kind !== 'question') return isSettled || status !== 'running';
  return items.some((item) => item.type === 'tool_call' && item.toolName === 'AskUserQuestion');
}

/**
 * The agent asks for one thing at a time, right after it has named it. What a subagent asks for has no item here, and
 * which one of several asks is not known: in the background they go on when their item is over.
 */
function itemAwaitingPermission(items: readonly UnifiedContentItem[]): UnifiedContentItem | undefined {
  const asked = items.findIndex(
    (item) => item.type === 'interaction_request' && item.status === 'running' && item.request.kind === 'permission',
  );
  const question = items[asked];
  if (question?.type !== 'interaction_request' || question.request.kind !== 'permission') return undefined;
  const { request } = question;
  const isMeant = (item: UnifiedContentItem): boolean => {
    const isCommand = item.type === 'command_execution';
    if (request.subject !== 'command_execution') return !isCommand || request.subject !== 'file_change';
    return isCommand && (!request.command || item.command === request.command);
  };
  const before = items.slice(0, asked);
  const running = before.filter((item) => item.status === 'running' && !!operationSummaryOf(item));
  const meant = running.findLast(isMeant);
  if (meant && meant.type !== 'task') return meant;
  const subagents = before.filter(({ type }) => type === 'task');
  return subagents.length === 1 ? running.find((item) => item === subagents[0]) : undefined;
}

function operationSummaryOf(item: UnifiedContentItem): OperationSummary | undefined {
  switch (item.type) {
    case 'tool_call': {
      // What the user has answered is not folded away.
      if (item.toolName === 'AskUserQuestion') return undefined;
      const summaryKind = toolKinds[item.category ?? 'other'];
      return { summaryKind, count: 1, ...(summaryKind === 'mcp' && { displayName: toolNameOf(item) }) };
    }
    case 'skill_call':
      return { summaryKind: 'skill', count: 1, ...(item.skillName && { displayName: item.skillName }) };
    case 'file_change': {
      const kinds = new Set(item.changes.map(({ changeType }) => changeKinds[changeType]));
      const [summaryKind = 'fileChanged'] = kinds.size === 1 ? kinds : [];
      return { summaryKind, count: item.changes.length };
    }
    case 'command_execution':
    case 'plan':
    case 'task':
    case 'mode_change':
    case 'context_compaction':
      return { summaryKind: plainKinds[item.type], count: 1 };
    default:
      return undefined;
  }
}

export function operationGroupSummaryText(
  { summaryKind, count, displayName, undone }: OperationSummary,
  t: Translate,
): string {
  if (undone) return t(`localCliChat.undoneOperation.${undone}`);
  const number = count === 1 ? 'One' : 'Many';
  const named = count === 1 && displayName ? 'Named' : '';
  return t(`localCliChat.operationGroupSummary.${summaryKind}${number}${named}`, { count, name: displayName });
}
