/*
 * Keeps the agent's task list in step with the calls that change it. A call is held from its start
 * until its outcome arrives, because the input is known at the start while success, and the id of
 * a new task, come only with the outcome. Successful outcomes then create, change, remove or
 * replace steps, matched by an id derived from the session and the task's native id. Ordinals come
 * from a counter handed in by the owner and decide the order in the summary.
 */
import type { ActivityPlan, PlanStep } from '#shared-types/local-cli-chat/activity.ts';
import { isObject, type JsonObject, objectIn } from '../../kit/json.ts';
import { type ActivityCounter, ActivityRecords, type ToolCall, type ToolOutcome } from './activity-records.ts';
import { DESCRIPTION, NATIVE_ID, normalizeActivityText, publicActivityId, TITLE } from './activity-values.ts';

/**
 * The ordinal serves only for sorting and is stripped before a step leaves in the summary.
 */
interface OrderedStep extends PlanStep {
  ordinal: number;
}

export const planTools: ReadonlySet<unknown> = new Set(['TaskCreate', 'TaskUpdate', 'TaskGet', 'TaskList']);

/** The list of tasks that the agent keeps. */
export class PlanSteps {
  readonly #nativeSessionId: string;
  readonly #counter: ActivityCounter;
  readonly #steps: ActivityRecords<OrderedStep>;
  /**
   * Calls that have begun but not settled, by tool use id. Only a TaskCreate carries an ordinal
   * here.
   */
  readonly #calls = new Map<string, ToolCall & { ordinal?: number }>();

  constructor(nativeSessionId: string, counter: ActivityCounter) {
    this.#nativeSessionId = nativeSessionId;
    this.#counter = counter;
    this.#steps = new ActivityRecords(counter);
  }

  /** Answers whether the tool is one of the plan's. */
  begin(call: ToolCall): boolean {
    if (!planTools.has(call.toolName)) return false;
    // A step has its place from the moment it is asked for: the results may come in another order.
    const ordinal = call.toolName === 'TaskCreate' ? this.#counter.nextOrdinal() : undefined;
    this.#calls.set(call.toolUseId, { ...call, ordinal });
    return true;
  }

  /**
   * Applies a finished call to the steps. The entry is deleted before any check, so a failed call
   * leaves nothing behind and a second outcome for the same id does nothing.
   */
  settle(toolUseId: string, { hasFailed, result, at: endedAt }: ToolOutcome): void {
    const call = this.#calls.get(toolUseId);
    this.#calls.delete(toolUseId);
    if (!call || hasFailed) return;
    const at = call.at ?? endedAt;
    const { input } = call;
    switch (call.toolName) {
      case 'TaskCreate':
        return this.#upsert(objectIn(result?.task).id, input, at, call.ordinal);
      case 'TaskUpdate':
        // Only an explicit false blocks the change; an outcome that says nothing about success
        // still applies the input.
        return result?.success === false ? undefined : this.#update(input.taskId ?? input.task_id, input, at);
      case 'TaskGet': {
        const stepId = this.#idOf(input.taskId ?? input.task_id);
        // A task object refreshes the step and null removes it. When the result has no task at
        // all, the step stays as it was.
        if (isObject(result?.task)) this.#upsert(result.task.id, result.task, at);
        else if (result?.task === null && stepId) this.#steps.remove(stepId);
        return;
      }
      default:
        return this.#replace(result?.tasks, at);
    }
  }

  /**
   * Touches only steps in progress. A later update may still move an interrupted step on, since
   * #update does not look at the old status.
   */
  interrupt(at?: string): void {
    for (const step of this.#steps.values()) {
      if (step.status === 'in_progress') {
        this.#steps.put({ ...step, status: 'interrupted', updatedAt: at ?? step.updatedAt });
      }
    }
  }

  /**
   * Interrupted steps count towards the total but not as completed: one completed, one pending and
   * one interrupted give 1 of 3.
   */
  summary(): ActivityPlan {
    const steps = this.#steps.values().sort((a, b) => a.ordinal - b.ordinal);
    return {
      steps: steps.map(({ ordinal: _, ...step }) => step),
      completedCount: steps.filter(({ status }) => status === 'completed').length,
      totalCount: steps.length,
    };
  }

  #idOf(taskId: unknown): string | undefined {
    const nativeId = normalizeActivityText(taskId, NATIVE_ID);
    return nativeId && publicActivityId(this.#nativeSessionId, 'plan', nativeId);
  }

  /**
   * Creates a step or merges into a known one; fields that were not told keep their earlier value.
   * Without an id or any title, old or new, nothing is stored. A known step keeps its ordinal, so
   * the reserved one counts only for a new step.
   */
  #upsert(taskId: unknown, fields: JsonObject, at?: string, reserved?: number): void {
    const activityId = this.#idOf(taskId);
    const previous = this.#steps.get(activityId);
    const told = fieldsOf(fields);
    const title = told.title ?? previous?.title;
    if (!activityId || !title) return;
    this.#steps.put({
      activityId,
      title,
      status: told.status ?? previous?.status ?? 'pending',
      ordinal: previous?.ordinal ?? reserved ?? this.#counter.nextOrdinal(),
      description: told.description ?? previous?.description,
      activeForm: told.activeForm ?? previous?.activeForm,
      createdAt: previous?.createdAt ?? at,
      updatedAt: at ?? previous?.updatedAt,
    });
  }

  #update(taskId: unknown, input: JsonObject, at?: string): void {
    const step = this.#steps.get(this.#idOf(taskId));
    if (!step) return;
    // This must come before the fields are read: "deleted" is not in the status map and would
    // count as no status.
    if (input.status === 'deleted') return this.#steps.remove(step.activityId);
    const { title, status, description, activeForm } = fieldsOf(input);
    if (!title && !status && !description && !activeForm) return;
    this.#steps.put({
      ...step,
      title: title ?? step.title,
      status: status ?? step.status,
      description: description ?? step.description,
      activeForm: activeForm ?? step.activeForm,
      updatedAt: at ?? step.updatedAt,
    });
  }

  /**
   * Takes the listed tasks as the whole plan, so steps absent from the list go. The list's own
   * title and status win, while description and active form are carried over from the known step.
   */
  #replace(tasks: unknown, at?: string): void {
    if (!Array.isArray(tasks)) return;
    // Counts on a local copy, so a rejected list uses up no ordinals. With the counter at 4, two
    // new tasks get 5 and 6, and the counter is set to 6 only once the list is accepted.
    let { ordinal } = this.#counter;
    const steps = tasks.filter(isObject).flatMap((task): OrderedStep[] => {
      const activityId = this.#idOf(task.id);
      const title = normalizeActivityText(task.subject, TITLE);
      const status = planStatusIn(task.status);
      if (!activityId || !title || !status) return [];
      const previous = this.#steps.get(activityId);
      return [
        {
          activityId,
          title,
          status,
          ordinal: previous?.ordinal ?? ++ordinal,
          description: previous?.description,
          activeForm: previous?.activeForm,
          createdAt: previous?.createdAt ?? at,
          updatedAt: at ?? previous?.updatedAt,
        },
      ];
    });
    // An empty list clears the plan, but a list with entries of which none can be read leaves it
    // alone.
    const isUnreadable = tasks.length > 0 && steps.length === 0;
    if (isUnreadable) return;
    this.#counter.ordinal = ordinal;
    this.#steps.replaceAll(steps);
  }
}

const fieldsOf = (fields: JsonObject) => ({
  title: normalizeActivityText(fields.subject ?? fields.title, TITLE),
  status: planStatusIn(fields.status),
  description: normalizeActivityText(fields.description, DESCRIPTION),
  activeForm: normalizeActivityText(fields.activeForm ?? fields.active_form, TITLE),
});

const statuses: ReadonlyMap<unknown, PlanStep['status']> = new Map([
  ['pending', 'pending'],
  ['in_progress', 'in_progress'],
  ['running', 'in_progress'],
  ['completed', 'completed'],
  ['interrupted', 'interrupted'],
]);

/**
 * An unlisted status gives undefined, which lets callers fall back to the earlier one.
 */
const planStatusIn = (native: unknown): PlanStep['status'] | undefined => statuses.get(native);
