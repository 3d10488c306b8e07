export interface BoundedMapLimits<Value> {
  entries: number;
  /** Together with `sizeOf`: the largest sum of sizes. One entry above it is not kept at all. */
  bytes?: number;
  sizeOf?: (value: Value) => number;
  /** "used": a read renews an entry; "added": the oldest entry goes first whatever was read. */
  order?: 'used' | 'added';
  onDrop?: (value: Value) => void;
}

/** A map that forgets its oldest entries when it grows beyond its limits. */
export class BoundedMap<Key, Value> {
  readonly #limits: BoundedMapLimits<Value>;
  readonly #entries = new Map<Key, { value: Value; size: number }>();
  #bytes = 0;

  constructor(limits: BoundedMapLimits<Value>) {
    this.#limits = limits;
  }

  get size(): number {
    return this.#entries.size;
  }

  get bytes(): number {
    return this.#bytes;
  }

  has(key: Key): boolean {
    return this.#entries.has(key);
  }

  get(key: Key): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    if (this.#limits.order !== 'added') {
      this.#entries.delete(key);
      this.#entries.set(key, entry);
    }
    return entry.value;
  }

  set(key: Key, value: Value): void {
    this.#remove(key);
    const size = this.#limits.sizeOf?.(value) ?? 0;
    const { entries, bytes = Infinity } = this.#limits;
    if (size > bytes) return this.#limits.onDrop?.(value);
    this.#entries.set(key, { value, size });
    this.#bytes += size;
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= entries && this.#bytes <= bytes) break;
      this.delete(oldest);
    }
  }

  delete(key: Key): boolean {
    const entry = this.#remove(key);
    if (entry) this.#limits.onDrop?.(entry.value);
    return entry !== undefined;
  }

  clear(): void {
    for (const key of this.#entries.keys()) this.delete(key);
  }

  keys(): IterableIterator<Key> {
    return this.#entries.keys();
  }

  *values(): IterableIterator<Value> {
    for (const { value } of this.#entries.values()) yield value;
  }

  #remove(key: Key) {
    const entry = this.#entries.get(key);
    if (entry) {
      this.#entries.delete(key);
      this.#bytes -= entry.size;
    }
    return entry;
  }
}
