/** Prompts that the agent lets itself be sent at set times, and their runs. */
import { parseClaudeUsage } from '../adapters/claude/claude-events.ts';
import type { ClaudeEventOf, ClaudeNativeEvent } from '../adapters/claude/index.ts';
import { isObject, isText, type JsonObject } from '../../kit/json.ts';
import { countIn } from '../adapters/native-values.ts';
import type { ActivityCounter, ActivityRecord, ActivityRecords, ToolCall, ToolOutcome } from './activity-records.ts';
import {
  activityMessageText,
  DESCRIPTION,
  millisecondsBetween,
  NATIVE_ID,
  nativeTimestamp,
  nativeTokenUsage,
  normalizeActivityText,
  publicActivityId,
  SHORT,
  TITLE,
} from './activity-values.ts';

type RunStatus = Exclude<ActivityRecord['lastRunStatus'], 'running' | undefined>;

export const scheduleTools: ReadonlySet<unknown> = new Set(['CronCreate', 'CronDelete', 'CronList']);

export class ScheduledTasks {
  readonly #nativeSessionId: string;
  readonly #counter: ActivityCounter;
  readonly #records: ActivityRecords<ActivityRecord>;
  readonly #calls = new Map<string, ToolCall>();
  /** Which tasks the live process keeps, so that it can cancel them. */
  readonly #kept = new Set<string>();
  #runningIds: readonly string[] = [];
  /** A prompt that Claude Code has sent itself, when several tasks may have been due. */
  #unknownPromptId: string | undefined;
  readonly #queuedCommands = new Set<string>();

  constructor(nativeSessionId: string, counter: ActivityCounter, records: ActivityRecords<ActivityRecord>) {
    this.#nativeSessionId = nativeSessionId;
    this.#counter = counter;
    this.#records = records;
  }

  // ---- The list of tasks ----

  /** Answers whether the tool is one of the schedule's. */
  begin(call: ToolCall): boolean {
    if (!scheduleTools.has(call.toolName)) return false;
    this.#calls.set(call.toolUseId, call);
    return true;
  }

  settle(toolUseId: string, { hasFailed, result = {}, at }: ToolOutcome, isLive: boolean): void {
    const call = this.#calls.get(toolUseId);
    this.#calls.delete(toolUseId);
    if (!call || hasFailed) return;
    const { toolName, input } = call;
    if (toolName === 'CronCreate') {
      const { humanSchedule, recurring = input.recurring, durable = input.durable } = result;
      this.#upsert(result.id, { ...input, humanSchedule, recurring, durable }, call.at ?? at, isLive);
    } else if (toolName === 'CronDelete') {
      const activityId = this.#idOf(result.id ?? input.id);
      if (activityId) this.#remove(activityId);
    } else if (Array.isArray(result.jobs)) {
      const jobs = result.jobs.filter(isObject);
      for (const job of jobs) {
        // Of a task that runs once and of one that is kept on the disk the list says neither.
        const { recurring = false, durable = true } = job;
        this.#upsert(job.id, { ...job, recurring, durable }, at, isLive);
      }
      const listed = new Set(jobs.map(({ id }) => this.#idOf(id)));
      for (const { activityId } of this.#scheduled()) if (!listed.has(activityId)) this.#remove(activityId);
    }
  }

  /** The live process has taken over the tasks of an earlier one. Answers whether more can be stopped now. */
  activate(): boolean {
    const scheduled = this.#scheduled();
    for (const task of scheduled) {
      this.#kept.add(task.activityId);
      this.#records.put({ ...task, stoppable: true });
    }
    return scheduled.some(({ stoppable }) => !stoppable);
  }

  isKept(activityId: string): boolean {
    return this.#kept.has(activityId);
  }

  /** The process is gone. Answers whether it kept any task. */
  release(): boolean {
    const kept = this.#kept.size > 0;
    this.#kept.clear();
    return kept;
  }

  #idOf(jobId: unknown): string | undefined {
    const nativeId = normalizeActivityText(jobId, NATIVE_ID);
    return nativeId && publicActivityId(this.#nativeSessionId, 'scheduled_task', nativeId);
  }

  #scheduled(): ActivityRecord[] {
    return this.#records.values().filter(({ status, nativeCronId }) => status === 'scheduled' && nativeCronId);
  }

  #remove(activityId: string): void {
    this.#records.remove(activityId);
    this.#kept.delete(activityId);
    this.#runningIds = this.#runningIds.filter((id) => id !== activityId);
  }

  #upsert(jobId: unknown, job: JsonObject, at: string | undefined, isLive: boolean): void {
    const activityId = this.#idOf(jobId);
    const prompt = normalizeActivityText(job.prompt, DESCRIPTION);
    const schedule = normalizeActivityText(job.cron ?? job.schedule, SHORT);
    if (!activityId || !prompt || !schedule) return;
    if (isLive) this.#kept.add(activityId);
    const previous = this.#records.get(activityId);
    this.#records.put({
      activityId,
      kind: 'background_task',
      title: normalizeActivityText(prompt, TITLE) ?? prompt,
      description: prompt,
      status: 'scheduled',
      mode: 'background',
      taskType: 'Cron',
      schedule,
      humanSchedule: normalizeActivityText(job.humanSchedule ?? job.human_schedule, TITLE),
      recurring: job.recurring !== false,
      durable: job.durable === true,
      stoppable: this.#kept.has(activityId),
      ordinal: previous?.ordinal ?? this.#counter.nextOrdinal(),
      nativeCronId: normalizeActivityText(jobId, NATIVE_ID),
      startedAt: previous?.startedAt ?? at,
      runCount: previous?.runCount,
      lastRunStatus: previous?.lastRunStatus,
      lastRunStartedAt: previous?.lastRunStartedAt,
      lastRunAt: previous?.lastRunAt,
      durationMs: previous?.durationMs,
      usage: previous?.usage,
      resultSummary: previous?.resultSummary,
    });
  }

  // ---- Runs ----

  isTrigger(event: ClaudeNativeEvent, raw: JsonObject): boolean {
    if (event.type === 'user' && isMarkedAsTrigger(event)) return true;
    if (event.type === 'command_lifecycle') return this.#isOwnPrompt(event) && this.#scheduled().length > 0;
    return this.#triggered(event, raw).length > 0;
  }

  /** Begins the run of the tasks whose time has come. */
  trigger(event: ClaudeNativeEvent, raw: JsonObject, isLive: boolean): void {
    const tasks = this.#triggered(event, raw);
    if (event.type === 'command_lifecycle' && this.isTrigger(event, raw)) {
      this.#unknownPromptId = tasks.length > 0 ? undefined : event.commandUuid;
    }
    if (tasks.length === 0) return;
    this.#runningIds = tasks.map(({ activityId }) => activityId);
    for (const task of tasks) {
      if (isLive) this.#kept.add(task.activityId);
      this.#records.put({
        ...task,
        stoppable: isLive || task.stoppable,
        runCount: (task.runCount ?? 0) + 1,
        lastRunStatus: 'running',
        lastRunStartedAt: timeOfRun(raw, isLive) ?? task.lastRunStartedAt,
      });
    }
  }

  /** The prompt whose turn has just ended, when its task is unknown. Answered once. */
  takeUnknownPrompt(): string | undefined {
    const promptId = this.#unknownPromptId;
    this.#unknownPromptId = undefined;
    return promptId;
  }

  /** A run that was told apart from those of other tasks only after its end. */
  noteRun(prompt: unknown, result: ClaudeEventOf<'result'>): void {
    for (const task of this.#promptedBy(prompt)) {
      const resultSummary = activityMessageText(result.event.result) ?? task.resultSummary;
      this.#end({ ...task, runCount: (task.runCount ?? 0) + 1, resultSummary }, result, true);
    }
  }

  /** Claude Code queues every message, but not the prompts that it sends itself. */
  noteQueuedCommand({ commandUuid, state }: ClaudeEventOf<'command_lifecycle'>): void {
    if (state === 'queued') this.#queuedCommands.add(commandUuid);
    else this.#queuedCommands.delete(commandUuid);
  }

  #triggered(event: ClaudeNativeEvent, raw: JsonObject): ActivityRecord[] {
    if (event.type === 'command_lifecycle') {
      const scheduled = this.#isOwnPrompt(event) ? this.#scheduled() : [];
      return scheduled.length === 1 ? scheduled : [];
    }
    const isPrompt = event.type === 'user' && (isMarkedAsTrigger(event) || isPromptedBySchedule(event, raw));
    return isPrompt ? this.#promptedBy(event.message.content) : [];
  }

  #isOwnPrompt({ state, commandUuid }: ClaudeEventOf<'command_lifecycle'>): boolean {
    return state === 'started' && !this.#queuedCommands.has(commandUuid);
  }

  /** Nothing when it may be one of several. The prompts of tasks that are due together come as one. */
  #promptedBy(content: unknown): ActivityRecord[] {
    const prompt = activityMessageText(content);
    const scheduled = this.#scheduled();
    const over = this.#records
      .values()
      .filter(({ nativeCronId, status, recurring }) => nativeCronId && status !== 'scheduled' && recurring === false);
    // One that is over may have been scheduled anew in the same words.
    for (const tasks of [scheduled, over]) {
      const alike = tasks.filter(({ description }) => description === prompt);
      if (alike.length > 0) return alike.length === 1 ? alike : [];
    }
    const tasks = [...scheduled, ...over];
    const due: ActivityRecord[] = [];
    let text = activityMessageText(content, Infinity);
    while (text) {
      const next = tasks.find((task) => !due.includes(task) && `${text} `.startsWith(`${task.description} `));
      if (!next) return [];
      due.push(next);
      text = text.slice(`${next.description} `.length);
    }
    return due;
  }

  /** Something else has begun: what follows no longer belongs to the run. */
  leaveRun(): void {
    this.#runningIds = [];
  }

  observeAnswer(answer: ClaudeEventOf<'assistant'>, at: string | undefined): void {
    for (const task of this.#running()) this.#noteAnswer(task, answer, at);
  }

  #running(): ActivityRecord[] {
    return this.#runningIds.flatMap((id) => this.#records.get(id) ?? []);
  }

  #noteAnswer(task: ActivityRecord, { message }: ClaudeEventOf<'assistant'>, at: string | undefined): void {
    const resultSummary = activityMessageText(message.content) ?? task.resultSummary;
    const usage = parseClaudeUsage(message.usage);
    if (message.stop_reason !== 'end_turn') this.#records.put({ ...task, resultSummary });
    else {
      this.#records.put({
        ...ended(task, 'completed', at, millisecondsBetween(task.lastRunStartedAt, at)),
        resultSummary,
        ...(Object.keys(usage).length > 0 && { usage }),
      });
    }
  }

  observeResult(result: ClaudeEventOf<'result'>, isLive: boolean): void {
    const tasks = this.#running();
    this.#runningIds = [];
    for (const task of tasks) this.#end(task, result, isLive);
  }

  #end(
    task: ActivityRecord,
    { cancelled, success, usage: ownUsage, event }: ClaudeEventOf<'result'>,
    isLive: boolean,
  ): void {
    const at = timeOfRun(event, isLive);
    const durationMs = countIn(event.duration_ms ?? event.durationMs) ?? millisecondsBetween(task.lastRunStartedAt, at);
    const usage = nativeTokenUsage(ownUsage) ?? ownUsage;
    this.#records.put({
      ...ended(task, cancelled ? 'cancelled' : success ? 'completed' : 'failed', at, durationMs),
      ...(usage && Object.keys(usage).length > 0 && { usage }),
    });
  }
}

/** Claude Code does not say when these runs begin and end, but then it is now. */
const timeOfRun = (raw: JsonObject, isLive: boolean): string | undefined =>
  nativeTimestamp(raw) ?? (isLive ? new Date().toISOString() : undefined);

const isMarkedAsTrigger = ({ origin }: ClaudeEventOf<'user'>): boolean =>
  origin?.kind === 'task-notification' && origin.subkind === 'scheduled-trigger';

const isPromptedBySchedule = ({ isMeta }: ClaudeEventOf<'user'>, { promptSource }: JsonObject): boolean =>
  isMeta && isText(promptSource) && ['sdk', 'schedule_wakeup', 'loop_wakeup'].includes(promptSource);

/** A task that runs only once has ended with its run. */
const ended = (
  task: ActivityRecord,
  status: RunStatus,
  at: string | undefined,
  durationMs: number | undefined,
): ActivityRecord => ({
  ...task,
  ...(task.recurring === false && { status, stoppable: false, completedAt: at ?? task.completedAt }),
  lastRunStatus: status,
  lastRunAt: at ?? task.lastRunAt,
  durationMs: durationMs ?? task.durationMs,
});
