import { isDeepStrictEqual } from 'node:util';
import type { ActivityEntry } from '#shared-types/local-cli-chat/activity.ts';
import type { JsonObject } from '../../kit/json.ts';
import { present } from '../adapters/native-values.ts';

/** A subagent, a background task or a scheduled task, with what only the host knows of it. */
export interface ActivityRecord extends ActivityEntry {
  /** The order in which things became known. */
  ordinal: number;
  /** By which the live process stops it. */
  nativeTaskId?: string;
  /** By which a subagent's own messages are found. */
  nativeAgentId?: string;
  nativeCronId?: string;
}

export const hasEnded = ({ status }: ActivityRecord): boolean => status !== 'running' && status !== 'scheduled';

/** When an activity has begun: while it runs, it must have begun by now. */
export const startOf = (status: ActivityRecord['status'], at: string | undefined): string | undefined =>
  at ?? (status === 'running' ? new Date().toISOString() : undefined);

export const publicEntry = ({
  ordinal: _ordinal,
  nativeTaskId: _taskId,
  nativeAgentId: _agentId,
  nativeCronId: _cronId,
  ...entry
}: ActivityRecord): ActivityEntry => ({ ...entry, ...(entry.usage && { usage: { ...entry.usage } }) });

/** What runs comes first, subagents ahead of tasks; then what has ended last. */
export function compareActivities(a: ActivityRecord, b: ActivityRecord): number {
  const areRunning = a.status === 'running' && b.status === 'running';
  if (a.status !== b.status && (a.status === 'running' || b.status === 'running')) {
    return a.status === 'running' ? -1 : 1;
  }
  if (areRunning && a.kind !== b.kind) return a.kind === 'subagent' ? -1 : 1;
  const [timeOfA, timeOfB] = [a, b].map(({ status, startedAt, completedAt }) =>
    Date.parse((status === 'running' ? startedAt : completedAt) ?? ''),
  ) as [number, number];
  // A missing time leaves the order to the ordinals.
  const oldestFirst = timeOfA - timeOfB || 0;
  return (areRunning && a.kind === 'subagent' ? oldestFirst : -oldestFirst) || a.ordinal - b.ordinal;
}

/** Counts how often the activities of a session have changed, and numbers them as they become known. */
export class ActivityCounter {
  revision = 0;
  ordinal = 0;

  nextOrdinal(): number {
    return ++this.ordinal;
  }
}

export class ActivityRecords<Entry extends { activityId: string }> {
  readonly #counter: ActivityCounter;
  readonly #entries = new Map<string, Entry>();

  constructor(counter: ActivityCounter) {
    this.#counter = counter;
  }

  get(activityId: string | undefined): Entry | undefined {
    return activityId === undefined ? undefined : this.#entries.get(activityId);
  }

  values(): Entry[] {
    return [...this.#entries.values()];
  }

  put(entry: Entry): void {
    const next = present(entry);
    if (isDeepStrictEqual(this.#entries.get(next.activityId), next)) return;
    this.#entries.set(next.activityId, next);
    this.#counter.revision++;
  }

  remove(activityId: string): void {
    if (this.#entries.delete(activityId)) this.#counter.revision++;
  }

  replaceAll(entries: readonly Entry[]): void {
    const next = entries.map(present);
    if (isDeepStrictEqual(this.values(), next)) return;
    this.#entries.clear();
    for (const entry of next) this.#entries.set(entry.activityId, entry);
    this.#counter.revision++;
  }
}

/** A call of a tool whose result tells what has become of it. */
export interface ToolCall {
  toolUseId: string;
  toolName: string;
  input: JsonObject;
  at?: string;
}

export interface ToolOutcome {
  hasFailed: boolean;
  /** What the tool reported to Claude Code itself, if it is a record. */
  result?: JsonObject;
  at?: string;
}
