/** The host's workspace as it was at `snapshot.revision`, kept current by the stream of its events. */
import { shallowRef } from 'vue';
import type {
  RuntimeSnapshot,
  SessionRef,
  UnifiedEvent,
  WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/codecs.ts';
import { sameSession } from './keys.ts';
import type { DeltaProjectionMetrics } from './records.ts';
import { withoutQueued, withRuntime, withText, type TextIncrement } from './snapshot-changes.ts';

const INCREMENTS_PER_FLUSH = 128;
const CODE_UNITS_PER_FLUSH = 262_144;
/** While no snapshot can be had, text behind a gap is given up: the next snapshot has it. */
const WAITING_MAXIMUM = 10_000;

export interface MirrorObserver {
  /** `missed`: more may have happened than the two records show. */
  runtimeReplaced(change: RuntimeChange): void;
  /** Only a snapshot can close the gap. */
  fellBehind(): void;
  /** Text waits for the next frame. */
  textArrived(): void;
}

export interface RuntimeChange {
  readonly session: SessionRef;
  readonly previous: RuntimeSnapshot | undefined;
  readonly next: RuntimeSnapshot | undefined;
  readonly missed: boolean;
}

const noCounts = { groupCount: 0, commitCount: 0, peakPendingEventCount: 0, peakPendingTextCodeUnits: 0 };

/** Snapshots and events may come late, twice or in any order: each revision counts once, and in its order. */
export function createMirror(observer: MirrorObserver) {
  const snapshot = shallowRef<WorkspaceSnapshot | null>(null);
  /** Events above the snapshot's revision, in order: text until the next frame, anything else only behind a gap. */
  let waiting: UnifiedEvent[] = [];
  let waitingCodeUnits = 0;
  let counts = noCounts;
  let inStep = false;
  let countsAnew = true;

  const isBehind = (): boolean => !inStep || waiting.length > 0;

  /** Nobody listens any more, or again: what happens in between is unknown until a snapshot arrives. */
  function pause(): void {
    inStep = false;
  }

  /** The host may have begun a new count of revisions; the next snapshot holds whatever its number. */
  function expectNewCount(): void {
    countsAnew = true;
    waiting = [];
  }

  function receive(event: UnifiedEvent): void {
    const revision = snapshot.value?.revision ?? -1;
    if (event.revision <= revision) return pass(event);
    const isNext = event.revision === (waiting.at(-1)?.revision ?? revision) + 1;
    const place = isNext ? waiting.length : waiting.findLastIndex((other) => other.revision < event.revision) + 1;
    if (waiting[place]?.revision === event.revision) return;
    waiting.splice(place, 0, event);
    if (waiting.length > WAITING_MAXIMUM) waiting = waiting.filter(({ type }) => type !== 'item.delta');
    if (event.type === 'item.delta') waitingCodeUnits += event.delta.text.length;
    if (waiting.length > counts.peakPendingEventCount || waitingCodeUnits > counts.peakPendingTextCodeUnits)
      notePeaks();
    const isFull = waiting.length >= INCREMENTS_PER_FLUSH || waitingCodeUnits >= CODE_UNITS_PER_FLUSH;
    if (isNext && event.type === 'item.delta' && !isFull) observer.textArrived();
    else catchUp();
  }

  /** `isCurrent`: asked for since the stream began. Answers whether the host went on while nobody listened. */
  function install(next: WorkspaceSnapshot, isCurrent: boolean): boolean {
    const previous = snapshot.value;
    const isNewer = countsAnew || !previous || next.revision > previous.revision;
    const hasMissed = isNewer && !inStep;
    inStep ||= isCurrent;
    if (isNewer) {
      countsAnew = false;
      const passed = waiting.filter(({ revision }) => revision <= next.revision);
      waiting = waiting.slice(passed.length);
      snapshot.value = next;
      passed.forEach(pass);
      tellOfRuntimes(previous, next);
    }
    catchUp();
    return hasMissed;
  }

  function tellOfRuntimes(previous: WorkspaceSnapshot | null, next: WorkspaceSnapshot): void {
    for (const runtime of next.runtimes) {
      const { session } = runtime;
      observer.runtimeReplaced({ session, previous: runtimeOf(previous, session), next: runtime, missed: true });
    }
    for (const runtime of previous?.runtimes ?? []) {
      const { session } = runtime;
      if (runtimeOf(next, session)) continue;
      observer.runtimeReplaced({ session, previous: runtime, next: undefined, missed: true });
    }
  }

  /** The snapshot is past this event, but may no longer hold what it tells. */
  function pass(event: UnifiedEvent): void {
    if (event.type !== 'runtime.snapshot.changed') return;
    const { session } = event;
    const next = runtimeOf(snapshot.value, session);
    observer.runtimeReplaced({ session, previous: event.snapshot, next, missed: true });
  }

  /** Applies all that is next in order. */
  function catchUp(): void {
    waitingCodeUnits = 0;
    let done = 0;
    for (const run of inStep ? runsAfter(snapshot.value?.revision ?? -1, waiting) : []) {
      if (!apply(run)) break;
      done += run.length;
    }
    waiting.splice(0, done);
    if (isBehind()) observer.fellBehind();
  }

  /** Fails when text belongs to an item that only a snapshot can bring. */
  function apply(run: readonly UnifiedEvent[]): boolean {
    const previous = snapshot.value!;
    const [event] = run as [UnifiedEvent];
    const { revision } = run.at(-1)!;
    if (event.type === 'item.delta') {
      const next = withText(previous, run as readonly TextIncrement[]);
      counts = { ...counts, groupCount: counts.groupCount + 1, commitCount: counts.commitCount + (next ? 1 : 0) };
      if (next) snapshot.value = { ...next, revision };
      return next !== undefined;
    }
    if (event.type !== 'runtime.snapshot.changed') {
      const next = event.type === 'input.settled' ? withoutQueued(previous, event) : previous;
      snapshot.value = { ...next, revision };
      return true;
    }
    const { session, snapshot: runtime } = event;
    snapshot.value = { ...withRuntime(previous, runtime), revision };
    observer.runtimeReplaced({ session, previous: runtimeOf(previous, session), next: runtime, missed: false });
    return true;
  }

  function notePeaks(): void {
    counts = {
      ...counts,
      peakPendingEventCount: Math.max(counts.peakPendingEventCount, waiting.length),
      peakPendingTextCodeUnits: Math.max(counts.peakPendingTextCodeUnits, waitingCodeUnits),
    };
  }

  const deltaProjectionMetrics = (): DeltaProjectionMetrics => ({
    ...counts,
    pendingEventCount: waiting.length,
    pendingTextCodeUnits: waitingCodeUnits,
    idle: !isBehind(),
  });

  function resetDeltaProjectionMetrics(): void {
    counts = noCounts;
    notePeaks();
  }

  return {
    deltaProjectionMetrics,
    resetDeltaProjectionMetrics,
    snapshot,
    pause,
    expectNewCount,
    receive,
    install,
    catchUp,
    isBehind,
  };
}

export const runtimeOf = (
  snapshot: WorkspaceSnapshot | null,
  session: SessionRef | undefined,
): RuntimeSnapshot | undefined =>
  session && snapshot?.runtimes.find((runtime) => sameSession(runtime.session, session));

/** The events that follow a revision without a gap, all increments of one item in one run. */
function* runsAfter(revision: number, events: readonly UnifiedEvent[]): Generator<readonly UnifiedEvent[]> {
  let run: UnifiedEvent[] = [];
  for (const event of events) {
    if (event.revision !== ++revision) break;
    if (run.length > 0 && !areOfOneItem(run[0]!, event)) {
      yield run;
      run = [];
    }
    run.push(event);
  }
  if (run.length > 0) yield run;
}

const areOfOneItem = (a: UnifiedEvent, b: UnifiedEvent): boolean =>
  a.type === 'item.delta' &&
  b.type === 'item.delta' &&
  a.itemId === b.itemId &&
  a.turnId === b.turnId &&
  a.delta.kind === b.delta.kind &&
  a.runtimeInstanceId === b.runtimeInstanceId;
