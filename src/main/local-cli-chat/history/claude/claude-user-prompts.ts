/** What a stored user record of Claude Code is: a message, a command, or something that only looks like one. */
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { TurnOrigin } from '#shared-types/local-cli-chat/turns.ts';
import { normalizeClaudeOrigin } from '../../adapters/claude/claude-events.ts';
import { isObject, isText, type JsonObject, listIn, objectIn } from '../../../kit/json.ts';
import { parseAttachmentReference, splitAttachmentReferences } from '../../adapters/unified/attachment-texts.ts';
import { claudeTurnOrigin } from '../../adapters/unified/claude/claude-inputs.ts';
import {
  parseLocalCommandOutput,
  parseLocalSlashCommand,
} from '../../adapters/unified/claude/claude-local-commands.ts';
import { isManagedSkillId, rewriteSkillCommand } from '../../adapters/claude/claude-skill-identity.ts';
import type { ItemResolvers } from '../../adapters/unified/content-items.ts';
import { extractInlineMedia } from '../../adapters/unified/inline-media.ts';
import { unavailableResource } from '../../adapters/unified/local-resources.ts';
import type { LoadSkillDisplayName } from './claude-index.ts';
import { isMainChain, isToolResultMessage, isWakeUpPrompt } from './claude-transcript.ts';

export type SkillNames = ReadonlyMap<string, string>;

export const messageOf = (record: JsonObject): JsonObject => (isObject(record.message) ? record.message : record);

const blocksOf = (content: unknown): JsonObject[] => listIn(content).filter(isObject);

const textsOf = (content: unknown): string[] =>
  isText(content)
    ? [content]
    : blocksOf(content).flatMap(({ type, text }) => (type === 'text' && isText(text) ? text : []));

/** The text that makes up the whole message. */
export function onlyTextOf(record: JsonObject): string | undefined {
  const { content } = messageOf(record);
  const [block, ...others] = listIn(content).map(objectIn);
  if (block?.type === 'text' && others.length === 0 && isText(block.text)) return block.text;
  return isText(content) ? content : undefined;
}

export function historyTurnOrigin<Fallback>(record: JsonObject, fallback: Fallback): TurnOrigin | Fallback {
  const origin = claudeTurnOrigin(normalizeClaudeOrigin(record.origin));
  return origin === 'unknown_native' ? fallback : origin;
}

// ---- Kinds of prompts ----

export const continuationSummaryPrefix =
  'This session is being continued from a previous conversation that ran out of context. The summary below covers the earlier portion of the conversation.';

/**
 * "hidden_trigger": nobody typed it, but the agent answers it. "ignored_control": it belongs to Claude Code itself.
 */
export type ClaudePromptKind = 'visible_prompt' | 'hidden_trigger' | 'ignored_control';

export function classifyClaudeUserPrompt(record: JsonObject): ClaudePromptKind {
  const { content } = messageOf(record);
  if (isTaskNotificationPrompt(content)) return 'hidden_trigger';
  if (historyTurnOrigin(record, 'human') !== 'human' || isWakeUpPrompt(record)) return 'hidden_trigger';
  const isSummary = isText(content) && content.startsWith(continuationSummaryPrefix);
  if (record.isMeta === true || record.isCompactSummary === true || isSummary) return 'ignored_control';
  const texts = textsOf(content);
  if (texts.length === 0)
    return blocksOf(content).some(({ type }) => type === 'image') ? 'visible_prompt' : 'ignored_control';
  const isControl = texts.some(isSkillText) || texts.every(isCommandEcho);
  return isControl && !isTyped(record) ? 'ignored_control' : 'visible_prompt';
}

const isSkillText = (text: string): boolean => /^\s*Base directory for this skill:/.test(text);

/** Claude Code notes where a message came from, which it does not for its own. */
export const isTyped = ({ promptSource }: JsonObject): boolean => isText(promptSource);

const isCommandEcho = (text: string): boolean =>
  /^\s*<local-command-caveat>[^]*<\/local-command-caveat>\s*$/.test(text) ||
  parseLocalCommandOutput(text) !== undefined;

export function isTaskNotificationPrompt(content: unknown): boolean {
  const blocks = listIn(content).map(objectIn);
  const texts = isText(content) ? [content] : blocks.map(({ type, text }) => (type === 'text' ? text : undefined));
  return texts.length > 0 && texts.every((text) => isText(text) && isTaskNotificationText(text));
}

const tellingElements = ['status', 'summary', 'result', 'event'];
const notificationElements = ['task-id', 'tool-use-id', 'output-file', 'note', 'usage', ...tellingElements];

function isTaskNotificationText(text: string): boolean {
  const inside = /^\s*<task-notification>([^]*)<\/task-notification>\s*$/.exec(text)?.[1];
  const elements = inside === undefined ? undefined : elementsIn(inside, '');
  const names = elements?.map(([name]) => name) ?? [];
  const isRepeated = (name: string, index: number) => name !== 'task-id' && names.indexOf(name) !== index;
  return (
    names.includes('task-id') &&
    names.some((name) => tellingElements.includes(name)) &&
    names.every((name, index) => notificationElements.includes(name) && !isRepeated(name, index)) &&
    elements!.every(([, value]) => value !== '')
  );
}

/** The elements that the text consists of, with their trimmed values; nothing when there is more than elements. */
function elementsIn(text: string, prefix: string): [name: string, value: string][] | undefined {
  const elements: [string, string][] = [];
  const element = new RegExp(`\\s*<(${prefix}[a-z][a-z\\d-]*)>([^]*?)</\\1>\\s*`, 'y');
  while (element.lastIndex < text.length) {
    const [, name, value] = element.exec(text) ?? [];
    if (!name || value === undefined) return undefined;
    elements.push([name, value.trim()]);
  }
  return elements;
}

// ---- Commands ----

/** The slash command that the record is, as the user typed it. */
export function claudeCommandText(record: JsonObject, skillNames?: SkillNames): string | undefined {
  const text = onlyTextOf(record);
  const command = text && parseCommandTags(text, skillNames);
  const typed = splitAttachmentReferences(command ?? text ?? '').text;
  return command ? typed : parseLocalSlashCommand(typed);
}

/** Claude Code stores a command in parts, and one for the shell, which is typed with "!" in a terminal, as one. */
export function parseCommandTags(text: string, skillNames?: SkillNames): string | undefined {
  const shellCommand = /^<bash-input>([^]*)<\/bash-input>$/.exec(text)?.[1];
  if (shellCommand) return `!${shellCommand}`;
  const elements = elementsIn(text, 'command-');
  const parts = new Map(elements);
  const isComplete = [...parts.keys()].every((name) => /^command-(?:name|message|args)$/.test(name));
  const name = parts.get('command-name');
  if (!elements || parts.size < elements.length || !isComplete || !name || !/^\/\S*$/.test(name)) return undefined;
  const args = parts.get('command-args');
  return rewriteSkillCommand(args ? `${name} ${args}` : name, skillNames);
}

const CANCELS_SCHEDULE =
  /^Cancel the scheduled task by calling CronDelete with job ID "[\w-]+"\. Do not perform any other action\.$/;

/** By which the host has had a scheduled task cancelled. */
export const isCronCancelPrompt = (record: JsonObject): boolean =>
  CANCELS_SCHEDULE.test(textsOf(messageOf(record).content).join(' ').trim());

// ---- What the user sees of his message ----

/** Claude Code keeps it in the place of a picture that it cannot read. */
const isRefusedPicture = (text: string): boolean => /^\[Image could not be processed: [^]*\]$/.test(text);

/** Claude Code keeps what was attached to a command with that which the command tells the agent, and stands last there. */
export const attachedToCommand = ({ isMeta, message }: JsonObject): JsonObject[] =>
  isMeta === true
    ? blocksOf(objectIn(message).content)
        .slice(0, -1)
        .filter(({ type, text }) => type === 'image' || (isText(text) && parseAttachmentReference(text)))
    : [];

/** The files, other than pictures, that the user has handed over with his message. */
export function attachedFilesIn(record: JsonObject): string[] {
  if (record.type !== 'user' || !isMainChain(record)) return [];
  const isMessage = classifyClaudeUserPrompt(record) === 'visible_prompt';
  const texts = textsOf(isMessage ? messageOf(record).content : attachedToCommand(record));
  return texts.flatMap((text) => splitAttachmentReferences(parseCommandTags(text) ?? text).paths);
}

const textParts = (text: string): MessagePart[] => (text ? [{ type: 'text', text }] : []);

export function claudeUserParts(
  record: JsonObject,
  itemId: string,
  { resolveResource, resolveInlineMedia }: ItemResolvers,
  skillNames?: SkillNames,
): MessagePart[] {
  const { content } = messageOf(record);
  const blocks = isText(content) ? [{ type: 'text', text: content }] : listIn(content).map(objectIn);
  const isAlone = blocks.filter(({ type }) => type === 'text').length === 1;
  return blocks.flatMap((block, position): MessagePart[] => {
    const name = `input-image-${position + 1}`;
    if (block.type === 'text' && isText(block.text)) {
      if (isRefusedPicture(block.text)) return [{ type: 'resource', resource: unavailableResource(name, 'file') }];
      const typed = parseCommandTags(block.text, skillNames) ?? rewriteSkillCommand(block.text, skillNames);
      const { text, paths } = splitAttachmentReferences(typed);
      const found = paths.map((path) => resolveResource?.(path, 'file'));
      // A message may begin with "@/" and still be one.
      const isSentence = isAlone && !text && paths.length === 1 && !found[0] && /\s/.test(typed.trim());
      if (paths.length === 0 || isSentence) return textParts(typed);
      const resources = found.map((file, index) => file ?? unavailableResource(paths[index]!, 'file'));
      return [...textParts(text), ...resources.map((resource) => ({ type: 'resource' as const, resource }))];
    }
    if (block.type !== 'image') return [];
    const { path } = objectIn(block.source);
    if (isText(path)) {
      return [{ type: 'resource', resource: resolveResource?.(path, 'image') ?? unavailableResource(path, 'image') }];
    }
    const [image] = resolveInlineMedia ? extractInlineMedia(block) : [];
    const resource = image && resolveInlineMedia?.({ ...image, name, identity: `${itemId}:${position}` });
    return resource ? [{ type: 'resource', resource }] : [];
  });
}

// ---- Skills ----

/** The public names of the managed skills that a session uses. */
export async function collectManagedSkillNames(
  messages: readonly unknown[],
  load: LoadSkillDisplayName | undefined,
): Promise<Map<string, string>> {
  const ids = new Set(load ? messages.filter(isObject).flatMap(skillNamesIn).filter(isManagedSkillId) : []);
  const names = await Promise.all([...ids].map(async (id) => [id, await load?.(id).catch(() => undefined)] as const));
  return new Map(names.flatMap(([id, name]) => (name ? [[id, name]] : [])));
}

function skillNamesIn(record: JsonObject): string[] {
  const { content } = messageOf(record);
  if (record.type === 'user' && !isToolResultMessage(record)) {
    return textsOf(content).flatMap((text) => /<command-name>\s*\/(\S+?)\s*<\/command-name>/.exec(text)?.[1] ?? []);
  }
  if (record.type !== 'assistant') return [];
  return blocksOf(content).flatMap(({ type, name, input }) => {
    const { skill } = objectIn(input);
    return type === 'tool_use' && isText(name) && /^skill$/i.test(name) && isText(skill) ? skill : [];
  });
}
