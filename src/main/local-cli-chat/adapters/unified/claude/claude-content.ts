/** The content blocks of Claude Code's messages, streamed, finished or stored. */
import type { UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { isText, type JsonObject, objectIn, textIn } from '../../../../kit/json.ts';
import { publicSkillLabel } from '../../claude/claude-skill-identity.ts';
import {
  assistantParts,
  type CommonFields,
  commonFields,
  type ItemConversionContext,
  nativeTaskStatus,
  publicText,
  reasoningSummaries,
  toolCallItem,
  toolCategory,
  toolResultText,
  unsupportedItem,
} from '../content-items.ts';
import { projectFileChanges } from '../file-changes.ts';
import { resourceAt } from '../local-resources.ts';
import { publishableItem } from '../publishable-item.ts';
import { projectGeneratedMedia } from '../tool-media.ts';

/** The item of a block, with the pictures and files that it has made behind it. */
export function convertClaudeBlockWithProjections(
  value: unknown,
  itemId: string,
  context: ItemConversionContext,
): UnifiedContentItem[] {
  const converted = convertClaudeContentBlock(objectIn(value), itemId, context);
  const projected = projectFileChanges(value, { ...context, itemId });
  const tellsItself = ['file_change', 'command_execution', 'task'].includes(converted.type);
  const added = tellsItself ? projected.filter(({ type }) => type === 'generated_media') : projected;
  return [converted, ...added].map(publishableItem);
}

function convertClaudeContentBlock(
  block: JsonObject,
  itemId: string,
  context: ItemConversionContext,
): UnifiedContentItem {
  const common = commonFields(itemId, context);
  const actor = common.actor ?? 'main_agent';
  switch (block.type) {
    case 'text': {
      const stage = context.assistantStage ?? 'unspecified';
      return { ...common, actor, type: 'assistant_message', parts: assistantParts(block.text), stage };
    }
    case 'thinking':
    case 'reasoning':
      return { ...common, actor, type: 'reasoning', summaries: reasoningSummaries(block.summary) };
    case 'tool_use':
    case 'server_tool_use':
      return convertClaudeToolUse(block, { ...common, actor: 'tool' }, context);
    case 'image':
      return convertImage(block, common, context);
    default:
      return unsupportedItem(common, isText(block.type) ? block.type || 'unknown' : 'claude:invalid_block');
  }
}

function convertImage(block: JsonObject, common: CommonFields, context: ItemConversionContext): UnifiedContentItem {
  const drawn = projectGeneratedMedia(block, common.itemId, context);
  if (drawn) return drawn;
  const path = textIn(objectIn(block.source).path);
  if (!path) return unsupportedItem(common, 'image');
  return { ...common, type: 'generated_media', resources: [resourceAt(path, 'image', context.resolveResource)] };
}

// ---- Tools ----

/** The agent's own errors and hints stand between marks that are meant for its model. */
const MODEL_MARKS = /^<(tool_use_error|system-reminder)>([^]*)<\/\1>$/;

export const claudeToolOutput = (content: unknown): string | undefined =>
  publicText(toolResultText(content).replace(MODEL_MARKS, '$2'));

export const isClaudeCommandTool = (name: string): boolean => /^(?:bash|powershell|shell|command)$/i.test(name);

export const isClaudeFileTool = (name: string): boolean => /^(?:write|edit|multiedit|notebookedit)$/i.test(name);

/** The file that a file tool works on. */
export const claudeToolPath = (input: JsonObject): string | undefined =>
  textIn(input.file_path) ?? textIn(input.path) ?? textIn(input.notebook_path);

function convertClaudeToolUse(
  block: JsonObject,
  common: CommonFields,
  context: ItemConversionContext,
): UnifiedContentItem {
  const callId = textIn(block.id) ?? common.itemId;
  const ownName = textIn(block.name);
  const name = ownName ?? 'tool';
  const input = objectIn(block.input);
  const call = { ...common, itemId: callId };

  if (/^skill$/i.test(name)) {
    const skillName = publicSkillLabel(textIn(input.skill) ?? '', context.resolveClaudeSkillDisplayName);
    return { ...call, type: 'skill_call', callId, skillName, inputSummary: publicText(textIn(input.args)) };
  }
  if (isClaudeCommandTool(name)) {
    const workingDirectory = textIn(input.cwd);
    return { ...common, type: 'command_execution', callId, command: textIn(input.command), workingDirectory };
  }
  const path = isClaudeFileTool(name) && claudeToolPath(input);
  const resource = path && context.resolveResource?.(path, 'file');
  if (resource) {
    const changeType = /^write$/i.test(name) ? 'created' : 'modified';
    return { ...call, type: 'file_change', changes: [{ changeType, resource }] };
  }
  if (/^(?:agent|task)$/i.test(name)) {
    return {
      ...call,
      type: 'task',
      title: textIn(input.description) ?? textIn(input.subagent_type) ?? name,
      description: textIn(input.prompt),
      taskStatus: nativeTaskStatus(context.status, block),
    };
  }
  const category = block.type === 'server_tool_use' ? 'mcp' : toolCategory(ownName);
  const displayName = category === 'mcp' ? context.resolveMcpToolDisplayName?.(name) : undefined;
  return toolCallItem(call, { callId, toolName: name, category, displayName }, block);
}
