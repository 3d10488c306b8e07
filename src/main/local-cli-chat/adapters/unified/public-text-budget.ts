/** How much text of a session may leave the host: every single text is held to one budget. */
import { cutBytes } from '#app-shared/base/text.ts';
import { isObject } from '../../../kit/json.ts';
import { inlineMediaDataField, isBase64ImageSource } from './inline-media.ts';

export const publicTextByteBudget = 1024 * 1024;

export const truncateToByteBudget = (text: string, budget = publicTextByteBudget): string => cutBytes(text, budget);

/** The long text that grew last. An answer that streams is measured once, not with every word. */
let latest = { text: '', bytes: 0 };

export function appendWithinByteBudget(
  current: string,
  increment: string,
): { value: string; acceptedDelta: string; capReached: boolean } {
  const mostBytesOfUnit = 3;
  if ((current.length + increment.length) * mostBytesOfUnit <= publicTextByteBudget) {
    return { value: current + increment, acceptedDelta: increment, capReached: false };
  }
  const bytes = current === latest.text ? latest.bytes : Buffer.byteLength(current);
  const acceptedDelta = cutBytes(increment, publicTextByteBudget - bytes);
  const value = current + acceptedDelta;
  latest = { text: value, bytes: bytes + Buffer.byteLength(acceptedDelta) };
  return { value, acceptedDelta, capReached: acceptedDelta.length < increment.length };
}

/** A copy in which every text is held to the budget. Images stay whole: cut, they would show nothing. */
export const limitPublicText = <T>(value: T): T => limited(value) as T;

function limited(value: unknown): unknown {
  if (typeof value === 'string') return truncateToByteBudget(value);
  if (Array.isArray(value)) return value.map((element) => limited(element));
  if (!isObject(value)) return value;
  const imageField = isBase64ImageSource(value) ? 'data' : inlineMediaDataField(value);
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, key === imageField ? member : limited(member)]),
  );
}
