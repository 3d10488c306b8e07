/*
 * Worker that parses the markdown sent to it and posts back the document under the requestId of
 * the request. Parsing is synchronous, so one message is finished before the next is begun.
 */
import { parseMarkdownDocument } from '#pages/components/message/markdown/parse-markdown.ts';
import { parseRequestCodec, type MarkdownParseReply } from '#pages/components/message/markdown/parse-messages.ts';

addEventListener('message', ({ data }: MessageEvent<unknown>) => {
  const reply = replyTo(data);
  if (reply) postMessage(reply);
});

function replyTo(message: unknown): MarkdownParseReply | undefined {
  const request = parseRequestCodec.safeParse(message);
  if (!request.success) {
    const requestId = requestIdOf(message);
    // A request that does not fit the codec is still answered if its id can be read, so that its
    // sender need not wait. Without an id no reply could be matched to it.
    return requestId === undefined ? undefined : { requestId, status: 'error' };
  }
  const { requestId, source, options } = request.data;
  // Stands after the options so that it overrides a value of theirs.
  return { requestId, status: 'parsed', document: parseMarkdownDocument(source, { ...options, streaming: false }) };
}

function requestIdOf(message: unknown): string | undefined {
  if (typeof message !== 'object' || message === null || Array.isArray(message)) return undefined;
  return 'requestId' in message && typeof message.requestId === 'string' ? message.requestId : undefined;
}
