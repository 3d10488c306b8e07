/** The items of a Codex thread, as its notifications and its stored threads hold them. */
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { ContentItemOf, ItemStatus, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, textIn } from '../../../../kit/json.ts';
import { splitAttachmentMarkers } from '../attachment-texts.ts';
import {
  assistantParts,
  type CommonFields,
  commonFields,
  type ItemConversionContext,
  nativeTaskStatus,
  reasoningSummaries,
  toolCallItem,
  toolCategory,
  toolError,
  toolResultText,
  unsupportedItem,
} from '../content-items.ts';
import { projectFileChanges, refusedFileChanges } from '../file-changes.ts';
import { resourceAt } from '../local-resources.ts';
import { commandInShell, countIn, finiteIn } from '../../native-values.ts';
import { publishableItem } from '../publishable-item.ts';
import { projectGeneratedMedia, projectToolResultMedia } from '../tool-media.ts';

/** The item, with the pictures and files that it has made behind it. */
export function convertCodexThreadItemWithProjections(
  value: unknown,
  context: ItemConversionContext,
): UnifiedContentItem[] {
  const item = objectIn(value);
  const id = textIn(item.id);
  const type = textIn(item.type);
  if (!id || !type) {
    // An item without an id or a type is still returned, as one unsupported item, so that
    // something stands for it in the conversation. One with a type but no id goes by
    // 'invalid-item', since the items need an id to be told apart.
    return [publishableItem(unsupportedItem(commonFields(id ?? 'invalid-item', context), 'codex:invalid_item'))];
  }
  const common = commonFields(id, context);
  const place = { ...context, itemId: id, workingDirectory: textIn(item.cwd) };
  const projected: UnifiedContentItem[] = projectFileChanges(item, place);
  // Here the file change is the item itself, not something behind it. The first projected change
  // is taken out and put back under the native id, while the others follow with the ids they got
  // from the projection. If nothing could be projected, the item may still be a refused change,
  // and failing that it becomes an unsupported item.
  if (type === 'fileChange') {
    const change = projected.shift() ?? refusedFileChanges(item, place);
    projected.unshift(change ? { ...change, itemId: id } : unsupportedItem(common, type));
    return projected.map(publishableItem);
  }
  // A type that the table doesn't know ends as an unsupported item instead of an exception, so one
  // new kind of item doesn't stop the conversion of a thread.
  const converted = converters.get(type)?.(item, common, context) ?? unsupportedItem(common, type);
  // Pictures are looked for in the results of these two types alone. The check on the converted
  // type also narrows it to a tool call. What comes back replaces the call in the list, and file
  // changes stay behind it.
  const hasResult = converted.type === 'tool_call' && (type === 'mcpToolCall' || type === 'dynamicToolCall');
  const own = hasResult ? projectToolResultMedia(converted, item.result ?? item.output, context) : [converted];
  return [...own, ...projected].map(publishableItem);
}

/** An item that says how it ended is believed. Any other shares the fate of its turn. */
export function codexItemStatus({ status }: JsonObject, otherwise: ItemStatus): ItemStatus {
  if (status === 'completed' || status === 'failed') return status;
  // A refused approval and a broken-off command both count as cancelled, not failed. 'inProgress',
  // an unknown word or no status at all gives `otherwise`: with 'completed' passed in, an item
  // still marked 'inProgress' becomes 'completed'.
  return status === 'declined' || status === 'cancelled' || status === 'interrupted' ? 'cancelled' : otherwise;
}

/**
 * A converter need not call `publishableItem` itself, because its caller passes each result
 * through it.
 */
type Converter = (item: JsonObject, common: CommonFields, context: ItemConversionContext) => UnifiedContentItem;

/**
 * Fills in the main agent where the context names no actor. An actor that is already there, for
 * example a subagent, must win, or its words would be shown as the main agent's.
 */
const byMainAgent = (common: CommonFields) => ({ ...common, actor: common.actor ?? 'main_agent' }) as const;

/**
 * The title is the first of these fields that holds text, so an activity that has just an
 * `agentPath` is named by that path, and a 'sleep' without any of them is titled 'sleep'.
 * `taskStatus` is worked out apart from the item's own status, from that status and the native
 * fields.
 */
const toTask: Converter = (item, common) => ({
  ...common,
  actor: common.actor ?? 'tool',
  type: 'task',
  title:
    textIn(item.title) ??
    textIn(item.description) ??
    textIn(item.tool) ??
    textIn(item.agentPath) ??
    textIn(item.type) ??
    'task',
  description: textIn(item.message),
  taskStatus: nativeTaskStatus(common.status, item),
});

/** The errand of a subagent, and what those have answered that it is about. */
const toAgentCall: Converter = (item, common, context) => {
  // Agents that have no message yet drop out here. The spreads below rely on their order: the
  // prompt replaces the title that `toTask` chose, and the joined answers replace its description,
  // which stays as it was while nobody has answered.
  const answers = Object.values(objectIn(item.agentsStates)).flatMap((state) => textIn(objectIn(state).message) ?? []);
  return {
    ...(toTask(item, common, context) as ContentItemOf<'task'>),
    ...(isText(item.prompt) && item.prompt !== '' && { title: item.prompt }),
    ...(answers.length > 0 && { description: answers.join('\n\n') }),
  };
};

const toReviewMode =
  (value: string): Converter =>
  (_item, common) => ({ ...common, actor: 'runtime', type: 'mode_change', name: 'review', value });

/**
 * The arrow functions named here as values, such as `toTask` and `toReviewMode`, must be defined
 * above this table, because it is built when the module loads. `toQuestion` and the image
 * converters are function declarations and may stand below, as may `planSteps` and `stageOfPhase`,
 * which are read when an item is converted.
 */
const converters: ReadonlyMap<string, Converter> = new Map<string, Converter>([
  [
    'userMessage',
    (item, common, context) => ({ ...common, type: 'user_message', parts: userParts(item.content, context) }),
  ],
  [
    'agentMessage',
    (item, common) => ({
      ...byMainAgent(common),
      type: 'assistant_message',
      parts: assistantParts(item.text),
      stage: stageOfPhase.get(item.phase) ?? 'unspecified',
      citations: citations(item.memoryCitation),
    }),
  ],
  [
    'reasoning',
    (item, common) => ({ ...byMainAgent(common), type: 'reasoning', summaries: reasoningSummaries(item.summary) }),
  ],
  [
    'plan',
    (item, common) => ({
      ...byMainAgent(common),
      type: 'plan',
      text: textIn(item.text) ?? '',
      ...(Array.isArray(item.steps) && { steps: planSteps(item.steps) }),
    }),
  ],
  [
    'commandExecution',
    (item, common) => ({
      ...common,
      actor: 'tool',
      type: 'command_execution',
      callId: common.itemId,
      command: commandInShell(textIn(item.command)),
      workingDirectory: textIn(item.cwd),
      exitCode: finiteIn(item.exitCode),
      durationMs: countIn(item.durationMs),
      error: toolError(item.error),
    }),
  ],
  [
    'mcpToolCall',
    (item, common, { resolveMcpToolDisplayName }) => {
      // Server and tool form one name, such as 's/shot', and the display name is looked up by that
      // joined form. A missing half leaves its side of the slash empty.
      const toolName = `${textIn(item.server) ?? ''}/${textIn(item.tool) ?? ''}`;
      const displayName = resolveMcpToolDisplayName?.(toolName);
      return toolCallItem(common, { callId: common.itemId, toolName, category: 'mcp', displayName }, item);
    },
  ],
  [
    'dynamicToolCall',
    (item, common) => {
      const tool = textIn(item.tool);
      return toolCallItem(
        common,
        { callId: common.itemId, toolName: tool ?? 'tool', category: toolCategory(tool) },
        item,
      );
    },
  ],
  ['requestUserInput', toQuestion],
  ['collabAgentToolCall', toAgentCall],
  ['subAgentActivity', toTask],
  ['sleep', toTask],
  [
    'webSearch',
    (item, common) => toolCallItem(common, { callId: common.itemId, toolName: 'web_search', category: 'web' }, item),
  ],
  ['imageView', toImageView],
  ['imageGeneration', toGeneratedImage],
  ['enteredReviewMode', toReviewMode('entered')],
  ['exitedReviewMode', toReviewMode('exited')],
  ['contextCompaction', (_item, common) => ({ ...common, actor: 'runtime', type: 'context_compaction' })],
  [
    'hookPrompt',
    (item, common) =>
      toolCallItem(
        { ...common, actor: 'hook' },
        { callId: common.itemId, toolName: textIn(item.name) ?? 'hook', category: 'hook' },
        { input: toolResultText(item.fragments), ...item },
      ),
  ],
]);

type PlanStep = NonNullable<ContentItemOf<'plan'>['steps']>[number];

/** The log of a thread writes the statuses in its own way. */
const planStatus: ReadonlyMap<unknown, PlanStep['status']> = new Map([
  ['inProgress', 'in_progress'],
  ['in_progress', 'in_progress'],
  ['completed', 'completed'],
]);

/**
 * Entries without a step text are left out, and a status that the table lacks counts as pending.
 * So { step: 'First step', status: 'inProgress' } gives { text: 'First step', status:
 * 'in_progress' }.
 */
export const planSteps = (plan: unknown): PlanStep[] =>
  listIn(plan).flatMap((entry) => {
    const { step, status } = objectIn(entry);
    return isText(step) && step ? [{ text: step, status: planStatus.get(status) ?? 'pending' }] : [];
  });

/**
 * A phase that is missing here is shown as 'unspecified' by the converter of agent messages.
 */
const stageOfPhase: ReadonlyMap<unknown, ContentItemOf<'assistant_message'>['stage']> = new Map([
  ['commentary', 'progress'],
  ['final_answer', 'final'],
]);

/** Live it is a request. Later only the log of the thread knows of it. */
function toQuestion(item: JsonObject, common: CommonFields): ContentItemOf<'interaction_request'> {
  // The ids come from the position, counted from 1, so the order of the questions must be kept.
  const questions = listIn(item.questions).map((native, index) => {
    const { header, question } = objectIn(native);
    return {
      questionId: `question-${index + 1}`,
      header: textIn(header),
      prompt: textIn(question) ?? '',
      secret: false,
    };
  });
  // The request as a whole is headed by its first question, or by an empty prompt if there is
  // none.
  const prompt = questions[0]?.prompt ?? '';
  const request = { interactionId: common.itemId, kind: 'question', prompt, questions } as const;
  return { ...common, type: 'interaction_request', request };
}

/**
 * Without a path the call is still shown, but with neither a summary nor a resource.
 */
function toImageView(item: JsonObject, common: CommonFields, { resolveResource }: ItemConversionContext) {
  const path = textIn(item.path);
  return {
    ...common,
    actor: 'tool',
    type: 'tool_call',
    callId: common.itemId,
    toolName: 'image_view',
    category: 'image_view',
    ...(path && { inputSummary: path, resources: [resourceAt(path, 'image', resolveResource)] }),
  } as const;
}

function toGeneratedImage(item: JsonObject, common: CommonFields, context: ItemConversionContext): UnifiedContentItem {
  const image = { type: 'image', data: item.result, mimeType: 'image/png' };
  // The picture inside the item comes first. If it can't be projected, the file that Codex saved
  // is tried, and that needs a resolver which knows the path. Otherwise the item is reported as
  // unsupported, under the same suffixed id.
  const drawn = projectGeneratedMedia(image, common.itemId, context);
  if (drawn) return drawn;
  const path = textIn(item.path) ?? textIn(item.savedPath);
  const saved = path && context.resolveResource?.(path, 'image');
  const own = { ...common, itemId: `${common.itemId}:generated-media` };
  return saved
    ? { ...own, actor: 'tool', type: 'generated_media', resources: [saved] }
    : unsupportedItem(own, 'imageGeneration');
}

// ---- What the user wrote ----

function userParts(value: unknown, { resolveResource }: ItemConversionContext): MessagePart[] {
  const content = listIn(value).map(objectIn);
  // The names are gathered from the whole message before any text is converted, since a skill
  // entry may come after the text that calls it. The entries themselves add no part of their own.
  const skills = content.flatMap(({ type, name }) => (type === 'skill' && isText(name) ? [name] : []));
  const file = (path: string, kind: 'file' | 'image'): MessagePart => ({
    type: 'resource',
    resource: resourceAt(path, kind, resolveResource),
  });
  return content.flatMap(({ type, text, path, name }): MessagePart[] => {
    if (type === 'text' && isText(text)) {
      // Each stretch of text between attachments is checked by itself. With the skill 'deploy',
      // '$deploy now' becomes '/deploy now', but '$deployment' stays, as the name must end there
      // or be followed by a space.
      return splitAttachmentMarkers(text).map((segment) =>
        segment.type === 'file' ? file(segment.path, 'file') : { type: 'text', text: asTyped(segment.text, skills) },
      );
    }
    if (type === 'localImage' && isText(path)) return [file(path, 'image')];
    return type === 'mention' && isText(name) ? [{ type: 'text', text: `mention: ${name}` }] : [];
  });
}

/** Codex calls skills with "$", the user with "/". */
const asTyped = (text: string, skills: string[]): string =>
  skills.some((name) => text === `$${name}` || text.startsWith(`$${name} `)) ? `/${text.slice(1)}` : text;

type Citation = NonNullable<ContentItemOf<'assistant_message'>['citations']>[number];

function citations(value: unknown): Citation[] | undefined {
  // A lone citation is treated as a list of one. A missing one becomes a list holding undefined,
  // which the checks below drop, so the result is undefined and not an empty list.
  const entries: unknown[] = Array.isArray(value) ? value : [value];
  const found = entries.flatMap((entry): Citation[] => {
    if (isText(entry)) return [{ kind: 'memory', text: entry }];
    if (!isObject(entry)) return [];
    const { type, label, uri, url, text } = entry;
    // Kinds that the shared type has no name for are kept as 'other', so their label and address
    // aren't lost.
    const kind = type === 'url' || type === 'file' || type === 'memory' ? type : 'other';
    return [{ kind, label: textIn(label), uri: textIn(uri) ?? textIn(url), text: textIn(text) }];
  });
  return found.length > 0 ? found : undefined;
}
