import { type Clock, delay } from '#app-shared/base/clock.ts';
import { listIn, objectIn, textIn } from '../../kit/json.ts';
import type { ClaudeNativeEvent } from '../adapters/claude/index.ts';

/** Claude Code takes about a tenth of it. */
const LONGEST_WAIT_MS = 1000;
const POLL_MS = 10;

/**
 * Claude Code tells its model when a task in the background has ended: amid a turn, or else in one that it begins by
 * itself a moment later. A message that came between would be taken for the beginning of that turn.
 */
export class ClaudeOwnTurns {
  readonly #clock: Clock;
  readonly #tasks = new Set<string | undefined>();
  /** So many tasks have ended without the model knowing. */
  #untold = 0;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  follow(event: ClaudeNativeEvent): void {
    if (event.type === 'system') this.#followTasks(event.subtype, event.event);
    const tells = (event.type === 'user' || event.type === 'result') && event.origin?.kind === 'task-notification';
    if (tells) this.#untold = Math.max(this.#untold - 1, 0);
  }

  /** Settles when none is to come, or a turn runs. */
  async begun(turnRuns: () => boolean): Promise<void> {
    const end = this.#clock.now() + LONGEST_WAIT_MS;
    while (this.#untold > 0 && !turnRuns()) {
      if (this.#clock.now() >= end) this.#untold = 0;
      else await delay(POLL_MS, this.#clock);
    }
  }

  #followTasks(subtype: string | undefined, line: object): void {
    const { tasks, task_id: id, status } = objectIn(line);
    if (subtype === 'background_tasks_changed')
      for (const task of listIn(tasks)) this.#tasks.add(textIn(objectIn(task).task_id));
    // Of one that the user has stopped the model hears with the next message.
    if (subtype === 'task_notification' && this.#tasks.delete(textIn(id)) && status !== 'stopped') this.#untold++;
  }
}
