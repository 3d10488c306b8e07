import { translate } from '#pages/messages/locale.ts';

/** What kind of work a background task is. The agents name it by words of their own, such as "local_bash". */
export function taskTypeText(taskType: string): string {
  const key = `localCliChat.sessionSummary.taskTypes.${taskType}`;
  const text = translate(key);
  return text === key ? taskType : text;
}
