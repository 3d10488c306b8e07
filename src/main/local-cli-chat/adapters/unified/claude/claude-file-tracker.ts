import { lstatSync } from 'node:fs';
import type { ContentItemOf } from '#shared-types/local-cli-chat/turns.ts';
import type { ClaudeToolResult } from '../../claude/claude-events.ts';
import { folderLooks } from '../../../../kit/folder-looks.ts';
import { type JsonObject, objectIn, textIn } from '../../../../kit/json.ts';
import { claudeToolPath, isClaudeCommandTool, isClaudeFileTool } from './claude-content.ts';
import { commonFields, type ItemResolvers, toolCallItem, toolResultText } from '../content-items.ts';
import type { ExecutionItem } from '../execution-items.ts';
import { projectFileChanges } from '../file-changes.ts';
import { absolutePath } from '../local-resources.ts';

export interface FileTrackerOptions extends Pick<ItemResolvers, 'resolveResource'> {
  workingDirectory?: string;
}

type FileItem = ReturnType<typeof projectFileChanges>[number];

/** The files that a turn writes: how each was changed, and whether a later command has removed it. */
export class ClaudeFileTracker {
  readonly #options: FileTrackerOptions;
  readonly #writing = new Map<string, { toolName: string; path: string }>();
  readonly #commands = new Set<string>();
  readonly #written = new Set<string>();

  constructor(options: FileTrackerOptions) {
    this.#options = options;
  }

  begin(block: JsonObject): void {
    const toolUseId = claudeToolUseId(block);
    const toolName = textIn(block.name);
    if (!toolUseId || !toolName) return;
    if (isClaudeCommandTool(toolName)) this.#commands.add(toolUseId);
    const path = claudeToolPath(objectIn(block.input));
    if (path && isClaudeFileTool(toolName)) this.#writing.set(toolUseId, { toolName, path });
  }

  /** A tool that has not changed its file is one like any other, and tells why. */
  asUnapplied(item: ExecutionItem): ExecutionItem {
    const call = this.#writing.get(item.itemId);
    if (!call || item.type !== 'file_change') return item;
    const { toolName, path } = call;
    const common = commonFields(item.itemId, item);
    return toolCallItem(common, { callId: item.itemId, toolName, category: 'builtin' }, { input: { path } });
  }

  /** What the tool has done to its file. */
  changeOf({ toolUseId, content, isError, operationType, diff }: ClaudeToolResult, turnId: string): FileItem[] {
    const call = this.#writing.get(toolUseId);
    this.#writing.delete(toolUseId);
    const changeType = call && claudeFileChangeType(call.toolName, content, isError, operationType);
    if (!changeType) return [];
    const items = this.#project([{ path: call.path, changeType, diff }], {
      turnId,
      itemId: toolUseId,
    });
    const [change] = items.flatMap((item) => (item.type === 'file_change' ? item.changes : []));
    const path = absolutePath(call.path, this.#options.workingDirectory);
    if (path && change?.resource.availability === 'available') this.#written.add(path);
    return items;
  }

  /** After a command, which may have removed what the turn has written. */
  deletedBy({ toolUseId, isError }: ClaudeToolResult, turnId: string): FileItem[] {
    const wasCommand = this.#commands.delete(toolUseId);
    return wasCommand && !isError ? this.deletedSince(turnId, `${toolUseId}:file-deletions`) : [];
  }

  deletedSince(turnId: string, itemId: string): FileItem[] {
    const { resolveResource } = this.#options;
    const deleted = [...this.#written].filter((path) => isMissing(path) && !resolveResource?.(path, 'file'));
    for (const path of deleted) this.#written.delete(path);
    return this.#project(
      deleted.map((path) => ({ path, changeType: 'deleted' })),
      { turnId, itemId },
    );
  }

  clear(): void {
    this.#writing.clear();
    this.#commands.clear();
    this.#written.clear();
  }

  #project(changes: readonly JsonObject[], item: { turnId: string; itemId: string }): FileItem[] {
    return projectFileChanges({ success: true, changes }, { ...this.#options, ...item, status: 'completed' });
  }
}

export const claudeToolUseId = ({ type, id }: JsonObject): string | undefined =>
  type === 'tool_use' || type === 'server_tool_use' ? textIn(id) : undefined;

type FileChangeType = Exclude<ContentItemOf<'file_change'>['changes'][number]['changeType'], 'moved' | 'deleted'>;

/** Claude Code says what a file tool has done in its result, partly in words only. */
export function claudeFileChangeType(
  toolName: string,
  content: unknown,
  isError: boolean,
  operationType?: string,
): FileChangeType | undefined {
  if (isError) return undefined;
  const isWrite = /^write$/i.test(toolName);
  if (isWrite && operationType === 'create') return 'created';
  if (isWrite && operationType === 'update') return 'overwritten';
  const text = toolResultText(content);
  if (isWrite && /file created successfully at:/i.test(text)) return 'created';
  if (/^notebookedit$/i.test(toolName) && /^(?:updated|inserted|deleted) cell\b/i.test(text)) return 'modified';
  // What follows depends on how many places were changed, and on who has had a hand in it.
  if (!/has been updated\b/i.test(text)) return undefined;
  return isWrite ? 'overwritten' : 'modified';
}

/** A file that cannot be looked at may still be there. */
function isMissing(path: string): boolean {
  try {
    return !folderLooks.isSilent(path) && !lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return false;
  }
}
