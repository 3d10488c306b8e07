/** How much text of a session may leave the host: every single text is held to one budget. */
import { cutBytes } from '#app-shared/base/text.ts';
import { isObject } from '../claude/json.ts';
import { inlineMediaDataField, isBase64ImageSource } from './inline-media.ts';

export const publicTextByteBudget = 1024 * 1024;

export const truncateToByteBudget = (text: string, budget = publicTextByteBudget): string => cutBytes(text, budget);

export function appendWithinByteBudget(
  current: string,
  increment: string,
): { value: string; acceptedDelta: string; capReached: boolean } {
  // A unit takes at most three bytes. So a text of usual length is never measured, however often it grows.
  const surelyFits = (current.length + increment.length) * 3 <= publicTextByteBudget;
  const acceptedDelta = surelyFits ? increment : cutBytes(increment, publicTextByteBudget - Buffer.byteLength(current));
  return { value: current + acceptedDelta, acceptedDelta, capReached: acceptedDelta.length < increment.length };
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
