/*
 * Reads the ids that link a message to its trigger and its answer out of the message's metadata,
 * which may carry them in several places and spellings. `traceIdsForReceivedMessage` builds on
 * `readTraceIds` and adds the message's own id.
 */
import { parseJson } from '#pages/kit/page-storage.ts';
import type { ChannelMessage } from './records.ts';

/** By these the service joins what it and the pages have measured of one message and its answer. */
export interface TraceIds {
  readonly traceId?: string;
  readonly triggerMessageId?: string;
  readonly replyMessageId?: string;
}
export type ReceivedTraceIds = TraceIds & { readonly messageId: string; readonly replyMessageId: string };

export function readTraceIds(metadata: string | undefined): TraceIds {
  const whole = fieldsOf(parseJson(metadata));
  const [trace, own] = [fieldsOf(whole.trace), fieldsOf(whole.varluneTrace)];
  // The first text that is not blank wins, looked for in `trace`, then `own`, then at the top
  // level. With a blank `trace_id` in `trace` and `traceId` "t1" at the top, the result is "t1".
  const idFrom = (snake: string, camel: string): string | undefined =>
    [trace[snake], trace[camel], own[camel], whole[camel]].find(
      (value): value is string => typeof value === 'string' && value.trim() !== '',
    );
  return {
    traceId: idFrom('trace_id', 'traceId'),
    triggerMessageId: idFrom('trigger_message_id', 'triggerMessageId'),
    replyMessageId: idFrom('reply_message_id', 'replyMessageId'),
  };
}

/** Nothing for a message that answers none. */
export function traceIdsForReceivedMessage({
  id: messageId,
  senderType,
  metadata,
}: ChannelMessage): ReceivedTraceIds | undefined {
  const { replyMessageId, ...ids } = readTraceIds(metadata);
  if (senderType !== 'agent' && !replyMessageId) return undefined;
  // An agent's message that names no reply id is itself the reply, so its own id stands in.
  return { messageId, ...ids, replyMessageId: replyMessageId ?? messageId };
}

/**
 * Anything but a plain object becomes an empty one, so looking up a field gives `undefined` and
 * does not throw.
 */
const fieldsOf = (value: unknown): Readonly<Record<string, unknown>> =>
  value !== null && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
