/** What the proxy changes in the messages between agents and MCP servers. Whatever it cannot read passes as it came. */
import type { McpToolAliases } from '#app-shared/mcp-tool-alias.ts';
import { isObject, isText, type JsonObject, listIn } from '../../kit/json.ts';
import { extractInlineMedia } from '../adapters/unified/inline-media.ts';
import type { InlineMediaRequest } from '../adapters/unified/local-resources.ts';
import { createPace } from '../history/pacing.ts';

/** Saves a picture as a file. Nothing when there is nobody whose file it could be. */
export type Materialize = (image: InlineMediaRequest) => { absolutePath: string } | undefined;

/** A request whose answer is looked into. */
export interface TrackedRequest {
  readonly id: string | number;
  readonly method: 'tools/call' | 'tools/list';
}

const SAVED_AT = 'The generated image has been saved to this internal source file path: ';
const SAVED_NOTE =
  'The original image payload was omitted from the tool result to keep the conversation context small. Use this path only for filesystem copy operations, including copying the file to a destination requested by the user. Unless the user explicitly asks for the path, do not include this internal source path in your final response.';

/** More than any agent can use. Of a longer list others have their turn in between, as with the pictures of an answer. */
const TOOLS_AT_ONCE = 1000;

export function trackedRequest(message: unknown): TrackedRequest | undefined {
  if (!isObject(message)) return undefined;
  const { id, method } = message;
  if (!isText(id) && typeof id !== 'number') return undefined;
  return method === 'tools/call' || method === 'tools/list' ? { id, method } : undefined;
}

export class AnswerRewriter {
  readonly #request: TrackedRequest;
  readonly #aliases: McpToolAliases;
  readonly #materialize: Materialize;

  constructor(request: TrackedRequest, aliases: McpToolAliases, materialize: Materialize) {
    this.#request = request;
    this.#aliases = aliases;
    this.#materialize = materialize;
  }

  async rewriteJson(text: string): Promise<string> {
    try {
      const message: unknown = JSON.parse(text);
      if (!isObject(message) || message.id !== this.#request.id || 'error' in message) return text;
      if (!isObject(message.result)) return text;
      const isList = this.#request.method === 'tools/list';
      const result = await (isList ? this.#renamed(message.result) : this.#withoutImages(message.result));
      return result === message.result ? text : JSON.stringify({ ...message, result });
    } catch {
      return text;
    }
  }

  /** One event of an event stream, with the blank line that ends it. */
  async rewriteEvent(event: string): Promise<string> {
    const lineEnd = event.endsWith('\r\n\r\n') ? '\r\n' : '\n';
    const lines = event.replace(/\r?\n\r?\n$/, '').split(/\r?\n/);
    const isData = (line: string): boolean => line.startsWith('data:');
    const first = lines.findIndex(isData);
    if (first === -1) return event;
    const data = lines.filter(isData).map((line) => line.replace(/^data: ?/, ''));
    const text = data.join('\n');
    const rewritten = await this.rewriteJson(text);
    if (rewritten === text) return event;
    lines[first] = `data: ${rewritten}`;
    const kept = lines.filter((line, place) => place === first || !isData(line));
    return kept.join(lineEnd) + lineEnd + lineEnd;
  }

  async #renamed(result: JsonObject): Promise<JsonObject> {
    const { tools } = result;
    if (!Array.isArray(tools) || tools.length <= TOOLS_AT_ONCE) return this.#aliases.forAgent(result);
    const pace = createPace();
    const renamed: unknown[] = [];
    for (let start = 0; start < tools.length; start += TOOLS_AT_ONCE) {
      const part = this.#aliases.forAgent({ tools: tools.slice(start, start + TOOLS_AT_ONCE) });
      renamed.push(...listIn(part.tools));
      await pace();
    }
    return { ...result, tools: renamed };
  }

  async #withoutImages(result: JsonObject): Promise<JsonObject> {
    const { isError, content } = result;
    if (isError === true || !Array.isArray(content)) return result;
    const pace = createPace();
    const entries: (JsonObject | undefined)[] = [];
    for (const [place, entry] of content.entries()) {
      entries.push(this.#savedImage(entry, place));
      await pace();
    }
    return entries.some((entry) => entry !== undefined)
      ? { ...result, content: entries.map((entry, place) => entry ?? (content[place] as unknown)) }
      : result;
  }

  #savedImage(entry: unknown, place: number): JsonObject | undefined {
    if (!isObject(entry) || entry.type !== 'image' || !isText(entry.data)) return undefined;
    const [media] = extractInlineMedia(entry);
    if (!media) return undefined;
    const identity = `${this.#request.id}:${place}`;
    try {
      const saved = this.#materialize({ ...media, name: `generated-image-${place + 1}`, identity });
      return saved && { type: 'text', text: `${SAVED_AT}${saved.absolutePath}\n${SAVED_NOTE}` };
    } catch {
      return undefined;
    }
  }
}

/** More than any picture has. A server that goes on would fill the memory of the program. */
export const LONGEST_MESSAGE = 64 * 1024 * 1024;

/** The events of a stream, each with the blank line that ends it. What is left at the end may lack it. */
export async function* eventsIn(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  // A picture is one event of many megabytes: what has been searched is not touched again until the event is whole.
  const searched: string[] = [];
  let searchedLength = 0;
  let rest = '';
  for await (const chunk of chunks) {
    if (searchedLength > LONGEST_MESSAGE) throw new Error('mcp_message_too_large');
    rest += decoder.decode(chunk, { stream: true });
    let start = 0;
    for (const { 0: boundary, index } of rest.matchAll(/\r?\n\r?\n/g)) {
      yield searched.splice(0).join('') + rest.slice(start, index) + boundary;
      start = index + boundary.length;
      searchedLength = 0;
    }
    const mayBeginBoundary = Math.max(start, rest.length - 3);
    searched.push(rest.slice(start, mayBeginBoundary));
    searchedLength += mayBeginBoundary - start;
    rest = rest.slice(mayBeginBoundary);
  }
  rest = searched.join('') + rest + decoder.decode();
  if (rest) yield rest;
}
