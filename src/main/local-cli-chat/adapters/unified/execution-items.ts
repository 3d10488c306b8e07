/** Items whose outcome is known only when the agent reports a result, or when it no longer can. */
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { ContentItemOf, ItemStatus, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';

const executionTypes = ['tool_call', 'skill_call', 'command_execution', 'file_change', 'task'] as const;
export type ExecutionItem = ContentItemOf<(typeof executionTypes)[number]>;

export const isExecutionItem = (item: UnifiedContentItem): item is ExecutionItem =>
  (executionTypes as readonly string[]).includes(item.type);

export const markExecutionItemRunning = <Item extends ExecutionItem>(item: Item): Item => ({
  ...item,
  status: 'running',
  ...(item.type === 'task' && { taskStatus: 'in_progress' }),
});

/** The agent ended a turn and left something open. */
export const nativeProtocolError = (): UnifiedError => ({
  category: 'protocol',
  code: 'native_protocol_error',
  message: 'native_protocol_error',
  retryable: false,
});

/** `source` is "tool" when the tool reported its result, "protocol" when that result never came. */
export function settleExecutionItem(
  item: ExecutionItem,
  status: Exclude<ItemStatus, 'running'>,
  source: 'tool' | 'protocol',
  outputSummary?: string,
): ExecutionItem {
  if (item.type === 'file_change') return { ...item, status };
  if (item.type === 'task') return { ...item, status, taskStatus: status === 'cancelled' ? item.taskStatus : status };
  const settled = { ...item, status };
  delete settled.error;
  const message = {
    tool_call: outputSummary || 'Native tool failed',
    skill_call: 'Skill invocation failed',
    command_execution: 'Native command failed',
  }[item.type];
  if (status === 'failed') settled.error = source === 'protocol' ? nativeProtocolError() : toolFailure(message);
  if (settled.type === 'tool_call' && outputSummary) settled.outputSummary = outputSummary;
  return settled;
}

const toolFailure = (message: string): UnifiedError => ({
  category: 'tool',
  code: 'native_tool_failed',
  message,
  retryable: false,
});
