/** The words for what an agent does on the way to its answer. */
import type { ContentItemOf, UnifiedContentItem, UnifiedError } from '#shared-types/local-cli-chat/codecs.ts';
import { presentLocalCliError } from '#pages/local-cli-chat/index.ts';
import type { Translate } from '#pages/messages/locale.ts';

/**
 * One list serves both the Activity type and the check at run time, so a type added here reaches
 * both; the switch in targetOf then needs a case for it.
 */
const activityTypes = [
  'plan',
  'skill_call',
  'tool_call',
  'command_execution',
  'file_change',
  'task',
  'mode_change',
] as const;
export type Activity = ContentItemOf<(typeof activityTypes)[number]>;

export const isActivity = (item: UnifiedContentItem): item is Activity =>
  (activityTypes as readonly string[]).includes(item.type);

// ---- Durations ----

/** Hours, minutes and seconds, from the first of them that is not 0. */
export function durationText(milliseconds: number, section: 'commandDuration' | 'executionDuration', t: Translate) {
  // Part seconds are dropped: 3725_900 becomes 3725, which splits into 1, 2 and 5 and takes the
  // 'hours' text. All three numbers are passed whichever unit is chosen.
  const total = Math.floor(milliseconds / 1000);
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor((total % 3600) / 60), total % 60];
  const unit = hours > 0 ? 'hours' : minutes > 0 ? 'minutes' : 'seconds';
  return t(`localCliChat.${section}.${unit}`, { hours, minutes, seconds });
}

function formatCommandDuration(milliseconds: number | undefined, t: Translate): string | undefined {
  // Written as a negated range so that NaN, for which both comparisons are false, is turned away
  // along with negative and infinite values.
  if (milliseconds === undefined || !(milliseconds >= 0 && milliseconds < Infinity)) return undefined;
  if (milliseconds >= 1000) return durationText(milliseconds, 'commandDuration', t);
  return t('localCliChat.commandDuration.milliseconds', { milliseconds: Math.round(milliseconds) });
}

export function commandActionText({ status, durationMs }: ContentItemOf<'command_execution'>, t: Translate): string {
  // Only a completed command tells its duration; for another status, or without a usable duration,
  // the plain text of the status is taken.
  const duration = status === 'completed' ? formatCommandDuration(durationMs, t) : undefined;
  return duration
    ? t('localCliChat.commandAction.completedWithDuration', { duration })
    : t(`localCliChat.commandAction.${status}`);
}

// ---- One line for each activity ----

const typeKeys = {
  plan: 'plan',
  skill_call: 'skill',
  command_execution: 'command',
  file_change: 'fileChange',
  task: 'task',
  mode_change: 'modeChange',
} as const;

/**
 * A tool call is named by its category and has no entry in typeKeys, so it has to be told apart
 * before the lookup.
 */
const processTypeLabel = (item: Activity, t: Translate): string =>
  item.type === 'tool_call'
    ? t(`localCliChat.toolCategory.${item.category ?? 'other'}`)
    : t(`localCliChat.processType.${typeKeys[item.type]}`);

export function processSummaryText(item: Activity, t: Translate): string {
  const type = processTypeLabel(item, t);
  const target = item.type === 'tool_call' ? toolTargetOf(item) : targetOf(item);
  return target ? t('localCliChat.processSummary', { type, target }) : type;
}

/**
 * An empty string counts as missing here, so an empty displayName gives way to the title and then
 * to toolName.
 */
export const toolNameOf = ({ displayName, title, toolName }: ContentItemOf<'tool_call'>): string =>
  displayName || title || toolName;

/** Tools that are told by what they looked at, not by their name. */
const lookingCategories: ReadonlySet<string | undefined> = new Set(['file_read', 'search', 'web', 'image_view']);

function toolTargetOf(item: ContentItemOf<'tool_call'>): string | undefined {
  // With the summary "a.ts", a call of category 'file_read' reads "a.ts", while a 'builtin' one
  // named Fetch reads "Fetch - a.ts". Without a summary the name stands alone in either case.
  if (item.inputSummary && lookingCategories.has(item.category)) return item.inputSummary;
  return [toolNameOf(item), item.inputSummary].filter(Boolean).join(' - ');
}

/** What it was done to. */
export function targetOf(item: Activity): string | undefined {
  switch (item.type) {
    case 'plan':
      // Only the first line of a plan is used. If it is blank the result is an empty string, and
      // processSummaryText then shows the type alone.
      return item.text.split('\n', 1)[0]?.trim();
    case 'skill_call':
      return item.skillName;
    case 'tool_call':
      // For 'mcp' the name is left out here, while processSummaryText calls toolTargetOf directly
      // and so keeps it.
      return item.category === 'mcp' ? item.inputSummary : toolTargetOf(item);
    case 'command_execution':
      return item.command;
    case 'file_change':
      return item.changes.map(({ resource }) => resource.name).join(', ');
    case 'task':
      return item.title;
    case 'mode_change':
      return `${item.name}: ${item.value}`;
  }
}

// ---- Within an activity ----

export interface QuestionAnswer {
  readonly prompt: string;
  readonly answer: string;
}

/** Words between quotes, in which other words may stand in quotes. */
const quoted = String.raw`([^"]*(?:(?<=[\s("])"(?=[^\s"'.,;:)])[^"]*"[^"]*){0,200})`;
/**
 * An inner quote may open only after a space, "(" or another quote, and not before a space or
 * closing punctuation. So `"Use "fast" mode?"="yes"` gives the prompt `Use "fast" mode?` and the
 * answer `yes`. In `"a"="b", "c"="d"` the quote after b cannot open an inner one, so the first
 * pair ends there. The lookahead keeps an empty prompt from starting a pair.
 */
const questionAnswer = new RegExp(`"(?!"=)${quoted}"="${quoted}"`, 'g');

/** Claude Code tells the user's answers as `"prompt"="answer"` within a sentence. */
export function questionAnswersOf(item: UnifiedContentItem): QuestionAnswer[] {
  if (item.type !== 'tool_call' || item.toolName !== 'AskUserQuestion') return [];
  // matchAll demands the g flag and works on a copy of the expression, so the shared one carries
  // no position from call to call.
  const pairs = (item.outputSummary ?? '').matchAll(questionAnswer);
  return Array.from(pairs, ([, prompt = '', answer = '']) => ({ prompt, answer }));
}

export function errorSummaryText(error: UnifiedError, t: Translate): string {
  const { title, description } = presentLocalCliError(error, t);
  // An empty title or description is left out, so no blank line remains.
  return [title, description].filter(Boolean).join('\n');
}
