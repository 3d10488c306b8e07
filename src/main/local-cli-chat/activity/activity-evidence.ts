import { classifyClaudeEvent } from '../adapters/claude/claude-events.ts';
import { isObject, type JsonObject, listIn, objectIn } from '../../kit/json.ts';
import { runsInBackground } from './activity-values.ts';
import { planTools } from './plan-steps.ts';
import { scheduleTools } from './scheduled-tasks.ts';

/** The messages that tell of activities: of a long conversation they are few, and the others change nothing there. */
export function findActivityEvidence(messages: readonly unknown[]): JsonObject[] {
  const calls = new Set<unknown>();
  /** From then on each prompt may begin a run, and each answer may end it. */
  let hasSchedule = false;
  return messages.filter(isObject).filter((message) => {
    const event = classifyClaudeEvent(message);
    switch (event.type) {
      case 'assistant': {
        const found = listIn(event.message.content).map(objectIn).filter(isCallOfActivity);
        for (const { id } of found) calls.add(id);
        hasSchedule ||= found.some(({ name }) => scheduleTools.has(name));
        return hasSchedule || found.length > 0;
      }
      case 'tool_result':
        return event.results.some(({ toolUseId }) => calls.has(toolUseId));
      case 'user':
        return hasSchedule || event.origin !== undefined;
      case 'system':
      case 'known':
        return (message.task_id ?? message.taskId) !== undefined;
      default:
        return true;
    }
  });
}

const namedTools: ReadonlySet<unknown> = new Set(['Agent', 'Task', 'TaskStop', 'Skill', 'Workflow']);

const isCallOfActivity = ({ type, name, input }: JsonObject): boolean =>
  type === 'tool_use' &&
  (planTools.has(name) ||
    scheduleTools.has(name) ||
    namedTools.has(name) ||
    String(name).startsWith('mcp__') ||
    runsInBackground(objectIn(input)));
