/** What a turn has cost. */
import type { UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { formatChatTime } from '#pages/kit/date-format.ts';
import type { LocaleCode, Translate } from '#pages/messages/locale.ts';
import { formatCompactTokenCount } from '../composer/context-usage.ts';
import { durationText } from './activity-texts.ts';

/**
 * Missing and unreadable times both come out as undefined, so NaN cannot slip into the subtraction
 * in `turnDuration`.
 */
const timeOf = (text: string | undefined): number | undefined => {
  const time = Date.parse(text ?? '');
  return Number.isNaN(time) ? undefined : time;
};

/** In milliseconds. */
export function turnDuration(turn: UnifiedTurn, now: number): number | undefined {
  const { status, durationMs, error } = turn;
  const [start, end] = [timeOf(turn.startedAt), status === 'running' ? now : timeOf(turn.completedAt)];
  // For a turn that has ended, the stored duration wins over the two timestamps. A negative one is
  // passed over, and the timestamps decide instead.
  if (status !== 'running' && durationMs !== undefined && durationMs >= 0) return durationMs;
  // Nobody has seen the end of a turn that was cut off without a reason: what is stored of it only tells its last step.
  if (status === 'interrupted' && !error) return undefined;
  // Two clocks may disagree: a running turn that started at 10:00:05 and is measured at 10:00:03
  // gives 0, not -2000.
  return start === undefined || end === undefined ? undefined : Math.max(end - start, 0);
}

export function turnDurationText(turn: UnifiedTurn, now: number, t: Translate): string | undefined {
  const milliseconds = turnDuration(turn, now);
  return milliseconds === undefined
    ? undefined
    : t('localCliChat.turnExecutionDuration', { duration: durationText(milliseconds, 'executionDuration', t) });
}

export function turnTokenTexts({ usage }: UnifiedTurn, locale: LocaleCode, t: Translate) {
  if (usage?.totalTokens === undefined) return undefined;
  // A count that is missing from the usage is written as 0. The total has no such default: without
  // it there are no texts at all.
  const number = (value = 0): string => value.toLocaleString(locale);
  return {
    total: t('localCliChat.turnTotalTokens', { count: formatCompactTokenCount(usage.totalTokens, locale) }),
    details: t('localCliChat.turnTokenDetails', {
      input: number(usage.inputTokens),
      output: number(usage.outputTokens),
      cacheCreation: number(usage.cacheCreationInputTokens),
      cachedInput: number(usage.cachedInputTokens),
    }),
  };
}

export const turnTimeText = ({ status, completedAt, startedAt }: UnifiedTurn): string =>
  status === 'running' ? '' : formatChatTime(completedAt ?? startedAt);

/**
 * Zero will do as the time here, since it matters just whether there is a duration. For a running
 * turn with a readable start, `turnDuration` clamps the negative difference to 0, which still
 * counts as defined.
 */
export const hasMetrics = (turn: UnifiedTurn): boolean =>
  turn.usage?.totalTokens !== undefined || turnDuration(turn, 0) !== undefined || turnTimeText(turn) !== '';
