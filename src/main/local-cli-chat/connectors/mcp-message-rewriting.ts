/** What the proxy changes in the messages between agents and MCP servers. Whatever it cannot read passes as it came. */
import type { McpToolAliases } from '#app-shared/mcp-tool-alias.ts';
import { isObject, isText, type JsonObject, listIn, objectIn } from '../../kit/json.ts';
import { type JsonPlace, membersIn, withValues } from '../../kit/json-members.ts';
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
  readonly #pace = createPace();

  constructor(request: TrackedRequest, aliases: McpToolAliases, materialize: Materialize) {
    this.#request = request;
    this.#aliases = aliases;
    this.#materialize = materialize;
  }

  /** Reads no more than it may change: beside that a server may have sent millions of values. */
  async rewriteJson(text: string): Promise<string> {
    try {
      const { id, error, result } = await this.#placesIn(text, 0, ['id', 'error', 'result']);
      if (!id || valueAt(text, id) !== this.#request.id || error || !result) return text;
      const { isError, tools, content } = await this.#placesIn(text, result.start, ['isError', 'tools', 'content']);
      if (this.#request.method === 'tools/list') return tools ? await this.#renamed(text, tools) : text;
      const hasFailed = isError && valueAt(text, isError) === true;
      return content && !hasFailed ? await this.#withoutImages(text, content) : text;
    } catch {
      return text;
    }
  }

  /** One event of an event stream, with the blank line that ends it. */
  async rewriteEvent(event: string): Promise<string> {
    const lineEnd = event.endsWith('\r\n\r\n') ? '\r\n' : '\n';
    // A pattern would look at every letter of a long line.
    const lines = event.split('\n').map((line) => (line.endsWith('\r') ? line.slice(0, -1) : line));
    const isData = (line: string): boolean => line.startsWith('data:');
    const first = lines.findIndex(isData);
    if (first === -1) return event;
    const data = lines.filter(isData).map((line) => line.replace(/^data: ?/, ''));
    const text = data.join('\n');
    const rewritten = await this.rewriteJson(text);
    if (rewritten === text) return event;
    lines[first] = `data: ${rewritten.replaceAll('\n', ' ')}`;
    const kept = lines.filter((line, place) => line !== '' && (place === first || !isData(line)));
    return kept.join(lineEnd) + lineEnd + lineEnd;
  }

  /** Where the members with these names are in the object that begins here. */
  async #placesIn<Name extends string>(text: string, start: number, names: readonly Name[]) {
    const places: Partial<Record<Name, JsonPlace>> = {};
    for (const member of membersIn(text, start)) {
      const name = names.find((one) => one === member.name);
      if (name) places[name] = member;
      await this.#pace();
    }
    return places;
  }

  async #renamed(text: string, tools: JsonPlace): Promise<string> {
    const names: JsonPlace[] = [];
    for (const tool of membersIn(text, tools.start)) {
      const { name } = await this.#placesIn(text, tool.start, ['name']);
      if (name) names.push(name);
      await this.#pace();
    }
    const aliases: string[] = [];
    for (let start = 0; start < names.length; start += TOOLS_AT_ONCE) {
      const part = names.slice(start, start + TOOLS_AT_ONCE).map((place) => ({ name: valueAt(text, place) }));
      const renamed = listIn(this.#aliases.forAgent({ tools: part }).tools);
      aliases.push(...renamed.map((tool) => JSON.stringify(objectIn(tool).name)));
      await this.#pace();
    }
    return withValues(
      text,
      names.map((place, index) => [place, aliases[index]!]),
    );
  }

  async #withoutImages(text: string, content: JsonPlace): Promise<string> {
    const notes: [JsonPlace, string][] = [];
    let place = 0;
    for (const entry of membersIn(text, content.start)) {
      const json = text.slice(entry.start, entry.end);
      const image: unknown = json.includes('"image"') ? JSON.parse(json) : undefined;
      await this.#pace();
      const note = this.#savedImage(image, place++);
      if (note) notes.push([entry, JSON.stringify(note)]);
    }
    return withValues(text, notes);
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

const valueAt = (text: string, { start, end }: JsonPlace): unknown => JSON.parse(text.slice(start, end));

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
      searched.push(rest.slice(start, index + boundary.length));
      yield searched.splice(0).join('');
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
