/** The order of the session lists, and the cursors that continue them. */
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { isText, objectIn, jsonIn } from '../../kit/json.ts';

/** Where something stands in a list: the newest first, and of the same time the greater text. */
export interface Place {
  updatedAtMs: number;
  tieBreaker: string;
}

/**
 * The `compare` of a collator is bound to it, so it can be used on its own.
 */
const { compare } = new Intl.Collator();
export const compareByLocale = compare;

/**
 * A negative result puts `a` first: 200 comes before 100. Equal times give 0, and the texts then
 * decide, with the arguments swapped to put the greater one first.
 */
export const comparePlaces = (a: Place, b: Place): number =>
  b.updatedAtMs - a.updatedAtMs || compare(b.tieBreaker, a.tieBreaker);

export const placeOfSession = (entry: { session: SessionRef; updatedAtMs: number }): Place => ({
  updatedAtMs: entry.updatedAtMs,
  tieBreaker: `${entry.session.nativeSessionId}\0${entry.session.vendorType}`,
});

/**
 * Times are compared here first so that the tie-breaking texts are built only for entries of the
 * same time. The given array is left as it was.
 */
export const inIndexOrder = <Entry extends { session: SessionRef; updatedAtMs: number }>(entries: Entry[]): Entry[] =>
  entries.toSorted((a, b) => b.updatedAtMs - a.updatedAtMs || comparePlaces(placeOfSession(a), placeOfSession(b)));

/** What a cursor continues. It is good for nothing else. */
export interface Listing {
  revision: string;
  kind: 'groups' | 'sessions';
  scope: string;
}

export interface PageRequest {
  pageSize: number;
  cursor?: string;
}

export interface Page<Item> {
  items: Item[];
  hasMore: boolean;
  nextCursor?: string;
}

/** The items after the cursor; nothing when the cursor belongs to another listing. */
export function pageOf<Item>(
  items: readonly Item[],
  { pageSize, cursor }: PageRequest,
  listing: Listing,
  placeOf: (item: Item) => Place,
): Page<Item> | undefined {
  const last = cursor === undefined ? undefined : decodeCursor(cursor, listing);
  // Undefined means that the cursor cannot be used, unlike a page without items, which means that
  // nothing follows.
  if (cursor !== undefined && !last) return undefined;
  // The search goes by place, not by index, so the item the cursor was made from need not be in
  // the list any more. `items` must already be in the order of `comparePlaces`.
  const first = last ? items.findIndex((item) => comparePlaces(last, placeOf(item)) < 0) : 0;
  const rest = first < 0 ? [] : items.slice(first);
  const page = rest.slice(0, pageSize);
  const end = page.at(-1);
  // With five items and a page size of 2, the pages hold 2, 2 and 1, and the third has no cursor.
  if (rest.length <= pageSize || !end) return { items: page, hasMore: false };
  return { items: page, hasMore: true, nextCursor: encodeCursor(listing, placeOf(end)) };
}

function encodeCursor({ revision, kind, scope }: Listing, { updatedAtMs, tieBreaker }: Place): string {
  const cursor = { version: 1, revision, kind, scope, updatedAtMs, tieBreaker };
  return Buffer.from(JSON.stringify(cursor)).toString('base64url');
}

function decodeCursor(text: string, listing: Listing): Place | undefined {
  const cursor = objectIn(jsonIn(Buffer.from(text, 'base64url').toString()));
  const { updatedAtMs, tieBreaker } = cursor;
  // A cursor made under one revision is refused as soon as the listing has another.
  const continues =
    cursor.version === 1 &&
    cursor.revision === listing.revision &&
    cursor.kind === listing.kind &&
    cursor.scope === listing.scope;
  return continues && typeof updatedAtMs === 'number' && isText(tieBreaker) ? { updatedAtMs, tieBreaker } : undefined;
}
