/*
 * Folds the events of one Claude Code session into a summary of its plan, subagents, background
 * tasks, skills and MCP servers. `observe` and `replay` both go through `#fold`, which begins work
 * at a tool call, settles it at the result and updates it from task events and notifications. The
 * records stand in `#work` under public ids, and two maps lead there from the native ids of tool
 * uses and tasks. One counter is shared by the parts, so comparing its revision tells whether
 * anything has changed. Native ids for stopping are given out only while an activity can be
 * stopped, and `clearLiveMappings` withdraws them.
 */
import type { ActivityEntry, BackgroundTask, SessionActivitySummary } from '#shared-types/local-cli-chat/activity.ts';
import { type ClaudeToolResult, claudeToolResultStatus } from '../adapters/claude/claude-events.ts';
import type { ClaudeEventOf, ClaudeNativeEvent } from '../adapters/claude/index.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, textIn } from '../../kit/json.ts';
import { publicSkillLabel, type ResolveSkillDisplayName } from '../adapters/claude/claude-skill-identity.ts';
import { countIn, present } from '../adapters/native-values.ts';
import {
  ActivityCounter,
  type ActivityRecord,
  ActivityRecords,
  compareActivities,
  hasEnded,
  publicEntry,
  startOf,
  type ToolCall,
} from './activity-records.ts';
import {
  activityMessageText,
  backgroundTaskIdIn,
  DESCRIPTION,
  millisecondsBetween,
  NATIVE_ID,
  nativeTimestamp,
  normalizeActivityText,
  parseTaskNotification,
  publicActivityId,
  runsInBackground,
  SHORT,
  TITLE,
} from './activity-values.ts';
import { CapabilityInvocations } from './capability-invocations.ts';
import { PlanSteps } from './plan-steps.ts';
import { ScheduledTasks } from './scheduled-tasks.ts';
import { taskOf } from './task-events.ts';

export interface ClaudeSessionActivityProjectorOptions {
  resolveClaudeSkillDisplayName?: ResolveSkillDisplayName;
  resolveMcpToolDisplayName?: (toolName: string) => string | undefined;
  /**
   * Goes into the public activity ids, so reading the same session again yields the same ids.
   */
  nativeSessionId: string;
  /** Whether the events come from a running process, which can stop what it has begun. */
  live?: boolean;
}

/** What a Claude Code session has under way besides talking: its plan, subagents, background work, tools. */
export class ClaudeSessionActivityProjector {
  readonly #options: ClaudeSessionActivityProjectorOptions;
  /**
   * Has to stand before the fields that receive it, since field initializers run in the order of
   * their declaration.
   */
  readonly #counter = new ActivityCounter();
  readonly #work = new ActivityRecords<ActivityRecord>(this.#counter);
  readonly #plan: PlanSteps;
  readonly #schedules: ScheduledTasks;
  readonly #skills = new CapabilityInvocations(this.#counter);
  readonly #mcpServers = new CapabilityInvocations(this.#counter);
  /**
   * `clearLiveMappings` keeps this map while it empties `#idOfNativeTask`, so a tool use still
   * leads to its activity afterwards.
   */
  readonly #idOfToolUse = new Map<string, string>();
  readonly #idOfNativeTask = new Map<string, string>();
  /** What the live process has told about itself, and the tasks that it lists as running. */
  readonly #observedLive = new Set<string>();
  /**
   * `undefined` until the process sends its first list, and then `#isActive` goes by the status
   * alone. An empty set, by contrast, says that nothing runs.
   */
  #listedTasks: ReadonlySet<string> | undefined;

  constructor(options: ClaudeSessionActivityProjectorOptions) {
    this.#options = options;
    this.#plan = new PlanSteps(options.nativeSessionId, this.#counter);
    // Schedules are given `#work` too, so their records appear among the background tasks and are
    // sorted together with them.
    this.#schedules = new ScheduledTasks(options.nativeSessionId, this.#counter, this.#work);
  }

  // ---- Events ----

  /** Answers whether anything has changed. */
  observe(event: ClaudeNativeEvent, raw: JsonObject): boolean {
    return this.#changes(() => this.#fold(event, raw, this.#options.live === true));
  }

  /** As `observe`, for what an earlier process has done. */
  replay(event: ClaudeNativeEvent, raw: JsonObject): boolean {
    return this.#changes(() => this.#fold(event, raw, false));
  }

  isScheduledTrigger(event: ClaudeNativeEvent, raw: JsonObject): boolean {
    return this.#schedules.isTrigger(event, raw);
  }

  /** The prompt whose turn has just ended, when it may be that of several scheduled tasks. Answered once. */
  takeUnknownPrompt(): string | undefined {
    return this.#schedules.takeUnknownPrompt();
  }

  noteScheduledRun(prompt: unknown, result: ClaudeEventOf<'result'>): boolean {
    return this.#changes(() => this.#schedules.noteRun(prompt, result));
  }

  /**
   * Relies on each part raising the revision when it alters something. A change that does not
   * raise it would go unreported, and a raise without a change would be reported as one.
   */
  #changes(act: () => void): boolean {
    const before = this.#counter.revision;
    act();
    return this.#counter.revision !== before;
  }

  #fold(event: ClaudeNativeEvent, raw: JsonObject, isLive: boolean): void {
    switch (event.type) {
      case 'user':
        // Has to be asked first: any other user message leaves the scheduled run, and the answers
        // that follow would no longer belong to it.
        if (this.#schedules.isTrigger(event, raw)) return this.#schedules.trigger(event, raw, isLive);
        this.#schedules.leaveRun();
        if (event.origin?.kind === 'task-notification') this.#endNotified(event.message.content, raw);
        return;
      case 'command_lifecycle':
        this.#schedules.trigger(event, raw, isLive);
        return this.#schedules.noteQueuedCommand(event);
      case 'assistant': {
        const at = nativeTimestamp(raw) ?? nativeTimestamp(event.event);
        this.#schedules.observeAnswer(event, at);
        for (const block of listIn(event.message.content)) this.#beginToolUse(objectIn(block), at, raw, isLive);
        return;
      }
      case 'tool_result':
        for (const result of event.results) this.#settleToolUse(result, raw, isLive);
        return;
      case 'system':
        // The list tells what a process runs at this moment, so one from an earlier process must
        // not decide what is active now.
        if (event.subtype === 'background_tasks_changed') return isLive ? this.#listTasks(raw.tasks) : undefined;
        return event.subtype ? this.#observeTask(raw, isLive) : undefined;
      case 'known':
        return event.nativeType === 'tool_progress' ? this.#observeTask(raw, isLive) : undefined;
      case 'result': {
        const hasFailed = event.cancelled || !event.success;
        // The end of a turn closes the calls whose own result has not come. Those settled before
        // keep their status, because `settleAll` visits only running ones.
        this.#skills.settleAll(hasFailed);
        this.#mcpServers.settleAll(hasFailed);
        return this.#schedules.observeResult(event, isLive);
      }
    }
  }

  // ---- Calls of tools ----

  #beginToolUse(block: JsonObject, at: string | undefined, raw: JsonObject, isLive: boolean): void {
    const toolUseId = normalizeActivityText(block.id, NATIVE_ID);
    const toolName = normalizeActivityText(block.name, TITLE);
    if (block.type !== 'tool_use' || !toolUseId || !toolName) return;
    const input = objectIn(block.input);
    const call: ToolCall = { toolUseId, toolName, input, at };
    // Plan and schedules answer whether the call is theirs. One that they take goes no further, so
    // it does not turn up as background work as well.
    if (this.#plan.begin(call) || this.#schedules.begin(call)) return;
    // `Agent` always starts a subagent, whereas `Task` counts as one only if it names a subagent
    // type.
    const isSubagent =
      toolName === 'Agent' ||
      (toolName === 'Task' && normalizeActivityText(input.subagent_type ?? input.subagentType, SHORT));
    if (isSubagent) return this.#beginSubagent(call, raw, isLive);
    if (toolName === 'Skill') {
      const name = normalizeActivityText(input.skill ?? input.name, TITLE) ?? '';
      const label = publicSkillLabel(name, this.#options.resolveClaudeSkillDisplayName);
      // The label is both key and name, so skills that are shown alike are counted together.
      return this.#skills.begin(toolUseId, label, label, at);
    }
    if (toolName.startsWith('mcp__')) {
      // The lazy group stops at the first `__` that has another character after it:
      // `mcp__files__read` gives `files`. The server is the key, so its tools share one count even
      // though the resolver is asked by tool name.
      const server = /^mcp__(.+?)__./.exec(toolName)?.[1];
      const name = this.#options.resolveMcpToolDisplayName?.(toolName) ?? server;
      return this.#mcpServers.begin(toolUseId, server, name, at);
    }
    // Other tools that are waited for leave no record here.
    if (runsInBackground(input)) this.#beginBackgroundTask(call, isLive);
  }

  #beginSubagent({ toolUseId, input, at }: ToolCall, raw: JsonObject, isLive: boolean): void {
    const subagentType = normalizeActivityText(input.subagent_type ?? input.subagentType, SHORT);
    const description = normalizeActivityText(input.description, DESCRIPTION);
    // An input with the description `An errand` and no name is titled `An errand`, and its prompt
    // becomes the description. Without any of the three the title is `Subagent`.
    const title = normalizeActivityText(input.name, TITLE) ?? normalizeActivityText(description, TITLE) ?? subagentType;
    const prompt = normalizeActivityText(input.prompt, DESCRIPTION);
    // A task id from an earlier process cannot be used to stop anything, so it is not put on the
    // record.
    const nativeTaskId = isLive ? normalizeActivityText(input.task_id ?? input.taskId, NATIVE_ID) : undefined;
    this.#begin('subagent', toolUseId, at, isLive, (previous) => ({
      title: title ?? 'Subagent',
      mode: input.run_in_background === true ? 'background' : 'foreground',
      description: prompt ?? previous?.description ?? description,
      subagentType,
      model: normalizeActivityText(input.model, SHORT),
      nativeTaskId,
      nativeAgentId: agentIdIn(raw) ?? previous?.nativeAgentId,
    }));
  }

  #beginBackgroundTask({ toolUseId, toolName, input, at }: ToolCall, isLive: boolean): void {
    this.#begin('background_task', toolUseId, at, isLive, () => ({
      title: normalizeActivityText(input.description ?? input.title, TITLE) ?? toolName,
      mode: 'background',
      toolName: normalizeActivityText(toolName, SHORT),
      description: normalizeActivityText(input.description, DESCRIPTION),
      // As the agent calls it while it runs; a stored conversation does not tell.
      taskType: toolName === 'Bash' ? 'local_bash' : normalizeActivityText(input.task_type ?? input.taskType, SHORT),
      nativeTaskId: isLive
        ? (backgroundTaskIdIn(input) ?? normalizeActivityText(input.task_id ?? input.taskId, NATIVE_ID))
        : undefined,
    }));
  }

  /**
   * Creates the record of a call or renews the one it has. The id follows from session, kind and
   * tool use, so a call that is read twice, or whose task was told of before, meets its own record
   * and keeps its ordinal and start.
   */
  #begin(
    kind: ActivityRecord['kind'],
    toolUseId: string,
    at: string | undefined,
    isLive: boolean,
    describe: (previous?: ActivityRecord) => Pick<ActivityRecord, 'title'> & Partial<ActivityRecord>,
  ): void {
    const activityId = publicActivityId(this.#options.nativeSessionId, kind, toolUseId);
    const previous = this.#work.get(activityId);
    // A live call for an interrupted activity means that it runs again. Any other known status is
    // kept: a call that is read once more after its end leaves `completed` as it is.
    const isReopened = isLive && previous?.status === 'interrupted';
    const status = isReopened ? 'running' : (previous?.status ?? 'running');
    const described = describe(previous);
    const { nativeTaskId } = described;
    this.#work.put({
      activityId,
      kind,
      status,
      stoppable: nativeTaskId !== undefined && status === 'running',
      ordinal: previous?.ordinal ?? this.#counter.nextOrdinal(),
      startedAt: previous?.startedAt ?? startOf(status, at),
      ...described,
    });
    // Without this entry the result of the call would not find the activity and it would stay
    // open.
    this.#idOfToolUse.set(toolUseId, activityId);
    if (isLive) this.#observedLive.add(activityId);
    if (nativeTaskId) this.#idOfNativeTask.set(nativeTaskId, activityId);
  }

  #settleToolUse(told: ClaudeToolResult, raw: JsonObject, isLive: boolean): void {
    const { toolUseId, isError: hasFailed } = told;
    const native = raw.tool_use_result ?? raw.toolUseResult;
    // An answer that is plain text leaves this undefined; for a failed call the content of the
    // message then stands in.
    const result = isObject(native) ? native : undefined;
    const at = nativeTimestamp(raw);
    this.#plan.settle(toolUseId, { hasFailed, result, at });
    this.#schedules.settle(toolUseId, { hasFailed, result, at }, isLive);
    // Must come before the lookup that follows, because it creates both the record and the map
    // entry by which the result finds it.
    if (!isLive && result?.taskType === 'local_workflow') this.#beginStoredWorkflow(toolUseId, result, raw);
    const activity = this.#work.get(this.#idOfToolUse.get(toolUseId));
    if (activity) {
      const status = claudeToolResultStatus(told);
      // Nothing else is stored of why a subagent has failed.
      const reason = status === 'failed' ? { content: told.content } : undefined;
      this.#settleActivity(activity, status, result ?? reason, raw, isLive);
    }
    // Nothing else is stored of the end of a command that the agent has stopped.
    const stopped = isLive ? undefined : this.#work.get(this.#idOfNativeTask.get(textIn(result?.task_id) ?? ''));
    // An end that is already known wins, so a stop that is told late does not turn a completed
    // task into a cancelled one.
    if (stopped && !hasEnded(stopped)) this.#work.put({ ...stopped, status: 'cancelled', completedAt: at });
    this.#skills.settle(toolUseId, hasFailed);
    this.#mcpServers.settle(toolUseId, hasFailed);
  }

  /** Claude Code tells that a workflow has started, but does not store it. */
  #beginStoredWorkflow(toolUseId: string, { taskId, taskType, summary }: JsonObject, { timestamp }: JsonObject): void {
    // Shaped like the event of a live process, so that `#observeTask` builds the same record from
    // it.
    const started = { subtype: 'task_started', task_id: taskId, tool_use_id: toolUseId, task_type: taskType };
    this.#observeTask({ ...started, description: summary, timestamp }, false);
    // `#observeTask` enters only the native task. The id here equals the one it derives, since a
    // `local_workflow` is a background task and the tool use id is given.
    this.#idOfToolUse.set(toolUseId, publicActivityId(this.#options.nativeSessionId, 'background_task', toolUseId));
  }

  /**
   * Either ends the activity with `status` or, if the result only reports a launch, leaves it
   * running in the background. In the second case `status` is not used, as a successful launch is
   * not a successful end.
   */
  #settleActivity(
    activity: ActivityRecord,
    status: ActivityRecord['status'],
    result: JsonObject = {},
    raw: JsonObject,
    isLive: boolean,
  ): void {
    const nativeAgentId = agentIdIn(raw) ?? agentIdIn(result);
    const known = { ...activity, ...(nativeAgentId && { nativeAgentId, childTranscriptAvailable: true }) };
    // Mostly Claude Code has told the end before, but not whose transcript it is.
    if (hasEnded(activity)) return this.#work.put(known);
    const backgroundId = backgroundTaskIdIn(result);
    // A background id is enough, whatever the status says. `{ status: 'async_launched' }` without
    // one also keeps the activity open.
    const goesOn = backgroundId || result.status === 'async_launched' || result.status === 'remote_launched';
    if (!goesOn) {
      const completedAt = nativeTimestamp(raw) ?? activity.completedAt;
      // The outcome is spread after the known fields so that news from the result replaces them;
      // where the result is silent, `outcomeIn` hands back the old values.
      this.#work.put({ ...known, ...outcomeIn(result, activity), status, stoppable: false, completedAt });
      return;
    }
    const nativeTaskId = isLive ? (backgroundId ?? activity.nativeTaskId) : activity.nativeTaskId;
    this.#work.put({
      ...known,
      status: 'running',
      stoppable: isLive && nativeTaskId !== undefined,
      // Unless told otherwise, Claude Code does not wait for its subagents.
      mode: 'background',
      nativeTaskId,
    });
    // For a stored session the id is left off the record but still entered in the map. The result
    // of a later `TaskStop` names the task by it and has to find this activity.
    const taskId = nativeTaskId ?? backgroundId;
    if (taskId) this.#idOfNativeTask.set(taskId, activity.activityId);
  }

  // ---- What Claude Code tells about its tasks ----

  #observeTask(raw: JsonObject, isLive: boolean): void {
    const nativeTaskId = normalizeActivityText(raw.task_id ?? raw.taskId, NATIVE_ID);
    if (!nativeTaskId) return;
    const toolUseId = normalizeActivityText(raw.tool_use_id ?? raw.toolUseId, NATIVE_ID);
    const taskType = raw.task_type ?? raw.taskType;
    const isOfSubagent = (raw.owned_by_subagent ?? raw.ownedBySubagent) === true;
    // A subagent also owns the commands that it runs. One that it starts itself is told before its call.
    const isSubagent = taskType === 'local_agent' || (isOfSubagent && taskType !== 'local_bash');
    const ownKind = isSubagent ? 'subagent' : 'background_task';
    // A new id is made only after three lookups have failed, or one task would be listed twice. It
    // is built from the tool use id where there is one, so a call that is read later arrives at
    // the same record.
    const activityId =
      this.#idOfToolUse.get(toolUseId ?? '') ??
      this.#idOfNativeTask.get(nativeTaskId) ??
      // One that was cut off with an earlier process is told of by its agent alone.
      this.#work.values().find(({ nativeAgentId }) => nativeAgentId === nativeTaskId)?.activityId ??
      publicActivityId(this.#options.nativeSessionId, ownKind, toolUseId ?? nativeTaskId);
    this.#idOfNativeTask.set(nativeTaskId, activityId);
    if (isLive) this.#observedLive.add(activityId);

    const previous = this.#work.get(activityId);
    const ordinal = previous?.ordinal ?? this.#counter.nextOrdinal();
    this.#work.put({
      activityId,
      ordinal,
      nativeTaskId: isLive ? nativeTaskId : undefined,
      ...taskOf(raw, previous, ownKind, isLive),
    });
  }

  #listTasks(tasks: unknown): void {
    if (!Array.isArray(tasks)) return;
    const ids = tasks
      .map(objectIn)
      .flatMap((task) => normalizeActivityText(task.task_id ?? task.taskId, NATIVE_ID) ?? []);
    const before = this.#listedTasks;
    this.#listedTasks = new Set(ids);
    // Equal size and no unfamiliar id mean the same set: after `a, b` the list `b, a` changes
    // nothing, while `a, c` does. The first list counts as a change even when it is empty.
    if (before?.size !== this.#listedTasks.size || ids.some((id) => !before?.has(id))) this.#counter.revision++;
  }

  #endNotified(content: unknown, raw: JsonObject): void {
    const notification = isText(content) ? parseTaskNotification(content) : undefined;
    if (!notification) return;
    const { status, taskIds, toolUseId, resultSummary, durationMs, totalTokens } = notification;
    const work = this.#work.values();
    // A set, because the tool use id and a task id may lead to the same record. Ids that lead
    // nowhere add `undefined`, which is taken out so that the size counts activities alone.
    const targets = new Set([
      this.#work.get(this.#idOfToolUse.get(toolUseId ?? '')),
      ...taskIds.map((taskId) => work.find(({ nativeAgentId }) => nativeAgentId === taskId)),
    ]);
    targets.delete(undefined);
    // Duration and tokens are told once for the whole notification and cannot be divided among
    // several activities. One that had ended before still counts here, although the loop passes
    // over it.
    const isOnlyOne = targets.size === 1;
    const at = nativeTimestamp(raw);
    for (const activity of targets) {
      if (!activity || hasEnded(activity)) continue;
      this.#work.put({
        ...activity,
        status,
        stoppable: false,
        completedAt: at ?? activity.completedAt,
        resultSummary: resultSummary ?? activity.resultSummary,
        ...(isOnlyOne && {
          durationMs: durationMs ?? activity.durationMs ?? millisecondsBetween(activity.startedAt, at),
        }),
        ...(isOnlyOne && totalTokens !== undefined && { usage: { ...activity.usage, totalTokens } }),
      });
    }
  }

  // ---- What is shown ----

  getSummary(): SessionActivitySummary {
    // Sorted once before it is split by kind, as filtering keeps the order.
    const work = this.#work.values().sort(compareActivities);
    const entries = (kind: ActivityEntry['kind']) => work.filter((record) => record.kind === kind).map(publicEntry);
    return {
      revision: String(this.#counter.revision),
      plan: this.#plan.summary(),
      subagents: entries('subagent'),
      backgroundTasks: entries('background_task'),
      skillInvocations: this.#skills.summary(),
      mcpInvocations: this.#mcpServers.summary(),
    };
  }

  getLegacyBackgroundTasks(): BackgroundTask[] {
    // Holds background tasks and the subagents that run in the background. A cron id alone
    // excludes a record, so a schedule stays out after its last run as well.
    return this.#work
      .values()
      .filter(
        ({ kind, mode, status, nativeCronId }) =>
          !nativeCronId && status !== 'scheduled' && (kind === 'background_task' || mode === 'background'),
      )
      .sort(compareActivities)
      .map((record) => {
        const { activityId, status, taskType, description, resultSummary, subagentType, toolName, usage } = record;
        return present<BackgroundTask>({
          taskId: activityId,
          status: status === 'interrupted' || status === 'scheduled' ? 'cancelled' : status,
          active: this.#isActive(record),
          taskType,
          description,
          summary: resultSummary,
          subagentType,
          toolName,
          usage: usage && { ...usage },
        });
      });
  }

  /**
   * The list of the process has the last word on a running record. With `task-1` listed, a record
   * of `task-1` is active and one of `task-2` is not; a record without a native id counts as
   * active while anything is listed.
   */
  #isActive({ activityId, status, nativeTaskId }: ActivityRecord): boolean {
    if (status !== 'running' || !this.#observedLive.has(activityId)) return false;
    const listed = this.#listedTasks;
    return !listed || (nativeTaskId ? listed.has(nativeTaskId) : listed.size > 0);
  }

  // ---- The live process ----

  getNativeTaskId(activityId: string): string | undefined {
    return this.isRunningAndStoppable(activityId) ? this.#work.get(activityId)?.nativeTaskId : undefined;
  }

  isRunningAndStoppable(activityId: string): boolean {
    // An unknown id yields an empty object, so the fields are undefined and the answer is false.
    const { status, stoppable, nativeTaskId } = this.#work.get(activityId) ?? {};
    return status === 'running' && stoppable === true && nativeTaskId !== undefined;
  }

  getNativeCronId(activityId: string): string | undefined {
    return this.isScheduledAndStoppable(activityId) ? this.#work.get(activityId)?.nativeCronId : undefined;
  }

  isScheduledAndStoppable(activityId: string): boolean {
    const { status, stoppable, nativeCronId } = this.#work.get(activityId) ?? {};
    const isScheduled = status === 'scheduled' && stoppable === true && nativeCronId !== undefined;
    // The record alone does not suffice: `#schedules` must also still keep the task.
    return isScheduled && this.#schedules.isKept(activityId);
  }

  getNativeAgentId(activityId: string): string | undefined {
    return this.#work.get(activityId)?.nativeAgentId;
  }

  getNativeToolUseId(activityId: string): string | undefined {
    // The map leads only from tool use to activity, so the way back is a search through its
    // entries.
    return [...this.#idOfToolUse].find(([, id]) => id === activityId)?.[0];
  }

  /** The activity that a task of Claude Code is shown as. */
  activityIdOfTask(nativeTaskId: string): string {
    const { nativeSessionId } = this.#options;
    // For a task not heard of yet, this is the id that `#observeTask` gives to a background task
    // told of without a tool use, so the two agree later.
    return this.#idOfNativeTask.get(nativeTaskId) ?? publicActivityId(nativeSessionId, 'background_task', nativeTaskId);
  }

  /** The process has started and goes on with the schedule of the session that it resumes. */
  activateRestoredSchedules(): boolean {
    // For a session that is read back, the check on `live` comes first and the schedules are not
    // touched.
    return this.#options.live === true && this.#asOneChange(() => this.#schedules.activate());
  }

  /** Forgets what only the live process could stop. */
  clearLiveMappings(): boolean {
    return this.#asOneChange(() => {
      // The native id is asked for as well, because a task that has ended is no longer stoppable
      // but may still carry one.
      const reachable = this.#work.values().filter(({ stoppable, nativeTaskId }) => stoppable || nativeTaskId);
      for (const record of reachable) this.#work.put({ ...record, stoppable: false, nativeTaskId: undefined });
      const keptTasks = this.#schedules.release();
      const hadObserved = this.#observedLive.size > 0;
      this.#observedLive.clear();
      this.#idOfNativeTask.clear();
      // Not `undefined`, which would mean that no list has come yet and would leave `#isActive` to
      // the status alone.
      this.#listedTasks = new Set();
      return reachable.length > 0 || keptTasks || hadObserved;
    });
  }

  /** Ends what is still open, with a time when it is known. */
  interruptUnresolvedActivities(at?: string): boolean {
    return this.#changes(() => {
      this.#plan.interrupt(at);
      for (const record of this.#work.values()) {
        // Ended records keep their end, and scheduled ones are not running and keep their status.
        if (record.status !== 'running') continue;
        this.#work.put({ ...record, status: 'interrupted', stoppable: false, completedAt: at ?? record.completedAt });
      }
      // Comes after the loop and adds at most one to the revision it finds, so the raises of the
      // loop stay visible to `#changes`.
      this.clearLiveMappings();
    });
  }

  /**
   * Counts everything that `act` does as a single change: from revision 7, five updates lead to 8.
   * When `act` answers false the revision goes back to 7, so its answer must be right or a change
   * would go unnoticed.
   */
  #asOneChange(act: () => boolean): boolean {
    const before = this.#counter.revision;
    const hasChanged = act();
    this.#counter.revision = before + (hasChanged ? 1 : 0);
    return hasChanged;
  }
}

const agentIdIn = (native: JsonObject): string | undefined =>
  normalizeActivityText(native.agent_id ?? native.agentId, NATIVE_ID);

/** What the result of a subagent tells of it: a stored session has no other news of one that was waited for. */
function outcomeIn({ content, totalDurationMs, totalTokens }: JsonObject, known: ActivityRecord) {
  const tokens = countIn(totalTokens);
  // The tokens are compared with `undefined` and not tested for truth, so a count of 0 would
  // replace the old one.
  return {
    resultSummary: activityMessageText(content) ?? known.resultSummary,
    durationMs: countIn(totalDurationMs) ?? known.durationMs,
    usage: tokens === undefined ? known.usage : { ...known.usage, totalTokens: tokens },
  };
}
