import type { ContentItemOf } from '#shared-types/local-cli-chat/turns.ts';
import { type JsonObject, textIn } from '../../../../kit/json.ts';
import { claudeErrorText, claudeNativeErrorEvidence, claudeTurnError, hasEvidence } from './claude-errors.ts';
import { isGatewayQuotaMessage, isSubscriptionLimitMessage } from '../errors.ts';
import { retryNotice } from '../content-items.ts';
import { countIn, ordinalIn } from '../../native-values.ts';

/** They say nothing that belongs into the conversation, or the activities tell it. */
export const ignoredClaudeSystemSubtypes: ReadonlySet<unknown> = new Set([
  'init',
  'status',
  'commands_changed',
  'thinking_tokens',
  'session_state_changed',
  'worker_shutting_down',
  'hook_started',
  'hook_progress',
  'hook_response',
  'plugin_install',
  'auth_status',
  'notification',
  'files_persisted',
  'tool_use_summary',
  'memory_recall',
  'rate_limit_event',
  'elicitation_complete',
  'permission_denied',
  'prompt_suggestion',
  'mirror_error',
  'conversation_reset',
  'background_tasks_changed',
  'task_started',
  'task_progress',
  'task_updated',
  'task_notification',
]);

/** Why Claude Code does not go on: a hook of the user has stopped it. No model will say so. */
export const hookVerdict = ({ subtype, content, prevent_continuation: ends }: JsonObject): string | undefined =>
  subtype === 'informational' && ends === true ? textIn(content) : undefined;

/** Nothing for failures that waiting does not mend. */
export function claudeRetryNotice(turnId: string, event: JsonObject): ContentItemOf<'notice'> | undefined {
  const text = claudeErrorText(event.error) ?? '';
  if (isSubscriptionLimitMessage(text) || isGatewayQuotaMessage(text)) return undefined;
  const evidence = claudeNativeErrorEvidence(event, false);
  const delay = countIn(event.retry_delay_ms);
  return retryNotice(turnId, {
    attempt: ordinalIn(event.attempt),
    maxAttempts: ordinalIn(event.max_retries),
    reason: hasEvidence(evidence) ? claudeTurnError(text || (evidence.code ?? ''), evidence).code : undefined,
    retryAfterSeconds: delay === undefined ? undefined : delay / 1000,
  });
}
