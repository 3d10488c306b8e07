/*
 * Builds snapshots of the session index by reading all readers at once, dropping repeated sessions
 * and sorting the rest. `reload` asks the runner for a build, and a finished build replaces the
 * latest snapshot, which `current` then hands out. `renew` changes only the revision of that
 * snapshot. Each reader and each completed build is reported to the optional timing callback.
 */
import { randomUUID } from 'node:crypto';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import type { SourceHealth } from '#shared-types/local-cli-chat/listings.ts';
import { sessionHostKey } from '#shared-types/local-cli-chat/session.ts';
import { errorMessage } from '../../kit/errors.ts';
import {
  type IndexSourceResult,
  type SessionIndexEntry,
  type SessionIndexReader,
  summarizeSourceHealth,
} from './session-entry.ts';
import { inIndexOrder } from './session-paging.ts';
import { type OnHistoryTiming, startTiming } from './timing.ts';

/** What the agents have stored. Never changed after it is made. */
export interface SessionIndexSnapshot {
  readonly revision: string;
  readonly entries: readonly SessionIndexEntry[];
  readonly sourceHealth: SourceHealth;
}

export interface SessionSnapshotsOptions {
  readers: readonly SessionIndexReader[];
  onTiming?: OnHistoryTiming;
  revisionFactory?: () => string;
}

/** Keeps the latest snapshot, and makes another one when it is asked to. */
export class SessionSnapshots {
  readonly #options: SessionSnapshotsOptions;
  readonly #builds = new CoalescingRunner(() => this.#build());
  #building: Promise<SessionIndexSnapshot> | undefined;
  #latest: SessionIndexSnapshot | undefined;

  constructor(options: SessionSnapshotsOptions) {
    this.#options = options;
  }

  /** The latest snapshot, the first one if there is none yet. */
  async current(): Promise<SessionIndexSnapshot> {
    // While a reload runs, callers still get the previous snapshot at once. Only without one do
    // they join the running build or start it. If the first build fails, both fields are empty
    // again and the next call tries anew.
    return this.#latest ?? this.#building ?? this.reload();
  }

  /** A snapshot that was begun after the call. */
  reload(): Promise<SessionIndexSnapshot> {
    const build = this.#builds.request();
    this.#building = build;
    const end = (): void => {
      // A later `reload` may have put its own promise here; an earlier build that ends must not
      // clear that one.
      if (this.#building === build) this.#building = undefined;
    };
    // `end` handles the failure too, so this side promise does not become an unhandled rejection.
    // The caller sees the failure through `build`.
    build.then(end, end);
    return build;
  }

  /** The same entries under another revision, because what is shown over them has changed. */
  renew(): string | undefined {
    // A new object is made, so whoever holds the old snapshot keeps its old revision. Without a
    // snapshot the result is undefined.
    if (this.#latest) this.#latest = { ...this.#latest, revision: this.#newRevision() };
    return this.#latest?.revision;
  }

  #newRevision(): string {
    return (this.#options.revisionFactory ?? randomUUID)();
  }

  async #build(): Promise<SessionIndexSnapshot> {
    const { readers, onTiming } = this.#options;
    const elapsed = startTiming();
    // A reader that throws fails the whole build, and the latest snapshot stays. One that reports
    // itself unavailable adds no entries but still counts in the source health.
    const results = await Promise.all(readers.map((reader) => this.#read(reader)));
    const found = results.flatMap((result) => (result.status === 'available' ? result.entries : []));
    const entries = inIndexOrder(withoutRepetitions(found));
    const common = { operation: 'index_total', status: 'success' } as const;
    onTiming?.({ ...common, durationMs: elapsed(), entryCount: entries.length });
    this.#latest = { revision: this.#newRevision(), entries, sourceHealth: summarizeSourceHealth(results) };
    return this.#latest;
  }

  async #read(reader: SessionIndexReader): Promise<IndexSourceResult> {
    const { onTiming } = this.#options;
    const elapsed = startTiming();
    const common = { operation: 'index_source', source: reader.constructor.name } as const;
    try {
      const result = await reader.readIndex();
      const { vendorType } = result;
      const outcome =
        result.status === 'available'
          ? { status: 'success' as const, entryCount: result.entries.length }
          : { status: 'failed' as const, error: result.reason.code };
      onTiming?.({ ...common, durationMs: elapsed(), vendorType, ...outcome });
      return result;
    } catch (failure) {
      onTiming?.({ ...common, durationMs: elapsed(), status: 'failed', error: errorMessage(failure) });
      throw failure;
    }
  }
}

function withoutRepetitions(entries: SessionIndexEntry[]): SessionIndexEntry[] {
  const latest = new Map<string, SessionIndexEntry>();
  for (const entry of entries) {
    const key = sessionHostKey(entry.session);
    const known = latest.get(key);
    // The newest entry of a session wins, and of equal times the one found first. The order of the
    // map does not matter, as the result is sorted afterwards.
    if (!known || known.updatedAtMs < entry.updatedAtMs) latest.set(key, entry);
  }
  return [...latest.values()];
}
