/*
 * Cuts a byte stream into server-sent events and yields their data as strings, holding back
 * unfinished lines and events until the rest arrives.
 */
import { BridgeFailure } from './failures.ts';

const ANSWER_MAXIMUM_BYTES = 64 * 1024 * 1024;

/** The data of each event of a stream, as it arrives. */
export async function* readEvents(
  body: AsyncIterable<Uint8Array>,
  maximumBytes = ANSWER_MAXIMUM_BYTES,
): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let size = 0;
  let rest = '';
  let data: string[] = [];
  for await (const chunk of body) {
    size += chunk.length;
    if (size > maximumBytes)
      throw new BridgeFailure('bridge_response_too_large', 'The answer of the provider is too large.');
    const lines = decoder.decode(chunk, { stream: true }).split('\n');
    // A chunk may end inside a line: 'da' and then 'ta: x' must be joined before the line is
    // looked at.
    lines[0] = rest + lines[0];
    rest = lines.pop() ?? '';
    for (const line of lines) {
      const text = line.endsWith('\r') ? line.slice(0, -1) : line;
      if (text.startsWith('data:')) data.push(text.slice(5).trimStart());
      else if (text === '' && data.length > 0) {
        yield data.join('\n');
        data = [];
      }
    }
  }
  // A stream may end without the closing blank line; its last event still counts.
  if (rest.startsWith('data:')) data.push(rest.slice(5).trimStart());
  if (data.length > 0) yield data.join('\n');
}
