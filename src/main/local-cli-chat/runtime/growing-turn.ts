import { isDeepStrictEqual } from 'node:util';
import { defineCodec, LIST_MAXIMUM, mended } from '#shared-types/codec.ts';
import { type UnifiedContentItem, type UnifiedTurn, unifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { type ExecutionItem, isExecutionItem } from '../adapters/unified/execution-items.ts';

const turnCodec = defineCodec(unifiedTurn);

/** More than the pages take, so that room is made now and then only. Longer lists cost many times more to copy. */
const MOST_ITEMS = 1.5 * LIST_MAXIMUM;

export type Members<T> = { [Key in keyof T]?: T[Key] | undefined };

/** Takes over what differs; a member without a value is removed. Answers whether anything changed. */
export function setMembers<T extends object>(target: T, members: Members<T>): boolean {
  const differing = (Object.keys(members) as (keyof T)[]).filter(
    (key) => !isDeepStrictEqual(target[key], members[key]),
  );
  for (const key of differing) {
    if (members[key] === undefined) delete target[key];
    else target[key] = members[key] as T[typeof key];
  }
  return differing.length > 0;
}

/** A turn to which items are added one by one. Each is found at once, however many there are. */
export class GrowingTurn {
  /** As it is now: to be read. */
  readonly turn: UnifiedTurn;
  readonly #places = new Map<string, number>();
  readonly #running = new Set<string>();
  #published: UnifiedTurn | undefined;

  constructor(turn: UnifiedTurn) {
    this.turn = { ...turn, items: [...turn.items] };
    this.#index();
  }

  get isRunning(): boolean {
    return this.turn.status === 'running';
  }

  /** Tools at work. */
  get runningExecutionItems(): ExecutionItem[] {
    return [...this.#running].flatMap((itemId) => {
      const item = this.find(itemId);
      return item && isExecutionItem(item) ? [item] : [];
    });
  }

  find(itemId: string): UnifiedContentItem | undefined {
    const place = this.#places.get(itemId);
    return place === undefined ? undefined : this.turn.items[place];
  }

  /** Behind the others, or in the place of the item that it replaces. */
  put(item: UnifiedContentItem, replaced = this.find(item.itemId)): void {
    if (!replaced && this.turn.items.length >= MOST_ITEMS) this.#makeRoom();
    const { items } = this.turn;
    const place = replaced ? this.#places.get(replaced.itemId)! : items.length;
    if (!this.#published) items[place] = item;
    else this.turn.items = replaced ? items.with(place, item) : items.concat([item]);
    this.#published = undefined;
    if (replaced) this.#places.delete(replaced.itemId);
    this.#note(item, place);
  }

  set(members: Members<Omit<UnifiedTurn, 'items'>>): boolean {
    const changed = setMembers<Omit<UnifiedTurn, 'items'>>(this.turn, members);
    if (changed) this.#detach();
    return changed;
  }

  remove(isUnwanted: (item: UnifiedContentItem, place: number) => boolean): void {
    this.#detach();
    this.turn.items = this.turn.items.filter((item, place) => !isUnwanted(item, place));
    this.#index();
  }

  /** As the pages accept it. What was answered never changes. Items were checked when they came. */
  publish(): UnifiedTurn {
    if (this.#published) return this.#published;
    const { items, ...turn } = this.turn;
    const checked = mended(turnCodec, { ...turn, items: [] }) ?? this.turn;
    this.#published = { ...checked, items: items.length > LIST_MAXIMUM ? items.slice(-LIST_MAXIMUM) : items };
    return this.#published;
  }

  /** The oldest are shown no more. By the user's message the agent's own copy of it is known. */
  #makeRoom(): void {
    const shown = this.turn.items.length - LIST_MAXIMUM;
    this.remove(({ type }, place) => place < shown && type !== 'user_message');
  }

  #detach(): void {
    if (this.#published) this.turn.items = [...this.turn.items];
    this.#published = undefined;
  }

  #index(): void {
    this.#places.clear();
    this.#running.clear();
    for (const [place, item] of this.turn.items.entries()) this.#note(item, place);
  }

  #note(item: UnifiedContentItem, place: number): void {
    this.#places.set(item.itemId, place);
    if (item.status === 'running' && isExecutionItem(item)) this.#running.add(item.itemId);
    else this.#running.delete(item.itemId);
  }
}
