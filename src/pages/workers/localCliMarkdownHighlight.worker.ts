/*
 * Worker that highlights code and replies with lines of tokens, or with an error, under the same
 * requestId. A message that does not fit the codec gets no reply.
 */
import {
  highlightRequestCodec,
  rebuildsSource,
  type HighlightReply,
  type HighlightRequest,
} from '#pages/components/message/markdown/highlight-messages.ts';
import { highlightCode } from './highlight-code.ts';

addEventListener('message', ({ data }: MessageEvent<unknown>) => {
  const request = highlightRequestCodec.safeParse(data);
  if (request.success) postMessage(replyTo(request.data));
});

function replyTo({ requestId, language, source }: HighlightRequest): HighlightReply {
  try {
    const lines = highlightCode(source, language);
    // Lines that fail this check are not sent: they end in the same error as a grammar that
    // throws.
    if (rebuildsSource(lines, source)) return { requestId, status: 'highlighted', lines };
  } catch {
    // The block then says that there is no highlighting.
  }
  return { requestId, status: 'error' };
}
