import type { SessionKey } from '../keys.ts';

const SESSIONS = 12;
const BYTES = 32 * 1024 * 1024;

/** Which histories were used last and how much memory they take. It holds numbers only, never a history. */
export class HistoryMemoryCache {
  readonly #entries = new Map<SessionKey, number>();
  readonly #maxSessions: number;
  readonly #maxBytes: number;
  #bytes = 0;

  constructor(maxSessions = SESSIONS, maxBytes = BYTES) {
    this.#maxSessions = maxSessions;
    this.#maxBytes = maxBytes;
  }

  /** The value that was just loaded is the one used last. */
  record(key: SessionKey, value: unknown): void {
    this.remove(key);
    this.#add(key, estimateRetainedBytes(value));
  }

  /** More of a value that is kept. */
  extend(key: SessionKey, more: unknown): void {
    const bytes = this.#entries.get(key) ?? 0;
    this.remove(key);
    this.#add(key, bytes + estimateRetainedBytes(more));
  }

  touch(key: SessionKey): void {
    const bytes = this.#entries.get(key);
    if (bytes === undefined) return;
    this.remove(key);
    this.#add(key, bytes);
  }

  remove(key: SessionKey): void {
    this.#bytes -= this.#entries.get(key) ?? 0;
    this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
    this.#bytes = 0;
  }

  /** Names what may go until the limits are kept, the least recently used first. */
  prune(mustStay: (key: SessionKey) => boolean): SessionKey[] {
    const evicted: SessionKey[] = [];
    for (const key of this.#entries.keys()) {
      if (this.#entries.size <= this.#maxSessions && this.#bytes <= this.#maxBytes) break;
      if (mustStay(key)) continue;
      this.remove(key);
      evicted.push(key);
    }
    return evicted;
  }

  #add(key: SessionKey, bytes: number): void {
    this.#entries.set(key, bytes);
    this.#bytes += bytes;
  }
}

/** Of any plain value. What is shared or goes round in a circle counts once; without recursion, however deep it is. */
export function estimateRetainedBytes(value: unknown): number {
  const waiting = [value];
  const seen = new Set<object>();
  let bytes = 0;
  while (waiting.length > 0) {
    const next = waiting.pop();
    if (typeof next === 'string') bytes += 2 * next.length;
    else if (typeof next === 'number') bytes += 8;
    else if (typeof next === 'boolean') bytes += 4;
    if (typeof next !== 'object' || next === null || seen.has(next)) continue;
    seen.add(next);
    if (Array.isArray(next)) {
      bytes += 24 + 8 * next.length;
      for (const entry of next) waiting.push(entry);
      continue;
    }
    bytes += 32;
    // A list of the members of each object would cost more than all the rest.
    for (const name in next) {
      bytes += 8 + 2 * name.length;
      waiting.push(next[name as keyof typeof next]);
    }
  }
  return bytes;
}
