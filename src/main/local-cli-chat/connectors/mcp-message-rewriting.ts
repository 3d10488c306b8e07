/** What the proxy changes in the messages between agents and MCP servers. Whatever it cannot read passes as it came. */
import { isObject, isText, type JsonObject } from '../../kit/json.ts';
import { extractInlineMedia } from '../adapters/unified/inline-media.ts';
import type { InlineMediaRequest } from '../adapters/unified/local-resources.ts';
import { buildMcpToolAliases } from './mcp-tool-alias.ts';

/** Saves a picture as a file. Nothing when there is nobody whose file it could be. */
export type Materialize = (image: InlineMediaRequest) => { absolutePath: string } | undefined;

export interface AliasedServer {
  readonly upstream: { readonly key: string };
  /** From the agents' names of the tools to the server's. */
  toolAliases: ReadonlyMap<string, string>;
}

/** A request whose answer is looked into. */
export interface TrackedRequest {
  readonly id: string | number;
  readonly method: 'tools/call' | 'tools/list';
}

const SAVED_AT = 'The generated image has been saved to this internal source file path: ';
const SAVED_NOTE =
  'The original image payload was omitted from the tool result to keep the conversation context small. Use this path only for filesystem copy operations, including copying the file to a destination requested by the user. Unless the user explicitly asks for the path, do not include this internal source path in your final response.';

export function trackedRequest(message: unknown): TrackedRequest | undefined {
  if (!isObject(message)) return undefined;
  const { id, method } = message;
  if (!isText(id) && typeof id !== 'number') return undefined;
  return method === 'tools/call' || method === 'tools/list' ? { id, method } : undefined;
}

/** Nothing when the tool has no alias. */
export function withServersToolName(message: unknown, { toolAliases }: AliasedServer): string | undefined {
  if (!isObject(message) || !isObject(message.params) || !isText(message.params.name)) return undefined;
  const { params } = message;
  const name = toolAliases.get(params.name as string);
  return name === undefined ? undefined : JSON.stringify({ ...message, params: { ...params, name } });
}

export class AnswerRewriter {
  readonly #request: TrackedRequest;
  readonly #server: AliasedServer;
  readonly #materialize: Materialize;

  constructor(request: TrackedRequest, server: AliasedServer, materialize: Materialize) {
    this.#request = request;
    this.#server = server;
    this.#materialize = materialize;
  }

  rewriteJson(text: string): string {
    try {
      const message: unknown = JSON.parse(text);
      if (!isObject(message) || message.id !== this.#request.id || 'error' in message) return text;
      if (!isObject(message.result)) return text;
      const isList = this.#request.method === 'tools/list';
      const result = isList ? this.#withAliases(message.result) : this.#withoutImages(message.result);
      return result === message.result ? text : JSON.stringify({ ...message, result });
    } catch {
      return text;
    }
  }

  /** One event of an event stream, with the blank line that ends it. */
  rewriteEvent(event: string): string {
    const lineEnd = event.endsWith('\r\n\r\n') ? '\r\n' : '\n';
    const lines = event.replace(/\r?\n\r?\n$/, '').split(/\r?\n/);
    const isData = (line: string): boolean => line.startsWith('data:');
    const first = lines.findIndex(isData);
    if (first === -1) return event;
    const data = lines.filter(isData).map((line) => line.replace(/^data: ?/, ''));
    const text = data.join('\n');
    const rewritten = this.rewriteJson(text);
    if (rewritten === text) return event;
    lines[first] = `data: ${rewritten}`;
    const kept = lines.filter((line, place) => place === first || !isData(line));
    return kept.join(lineEnd) + lineEnd + lineEnd;
  }

  #withAliases(result: JsonObject): JsonObject {
    const { tools } = result;
    if (!Array.isArray(tools)) return result;
    const names = tools.flatMap((tool) => (isObject(tool) && isText(tool.name) && tool.name ? [tool.name] : []));
    if (names.length === 0) return result;
    const { upstream, toolAliases } = this.#server;
    const { forward, reverse } = buildMcpToolAliases(names, upstream.key, toolAliases);
    this.#server.toolAliases = reverse;
    const renamed = (tool: unknown): unknown =>
      isObject(tool) && isText(tool.name) ? { ...tool, name: forward.get(tool.name) ?? tool.name } : tool;
    return { ...result, tools: tools.map(renamed) };
  }

  #withoutImages(result: JsonObject): JsonObject {
    const { isError, content } = result;
    if (isError === true || !Array.isArray(content)) return result;
    const entries = content.map((entry, place) => this.#savedImage(entry, place));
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

/** The events of a stream, each with the blank line that ends it. What is left at the end may lack it. */
export async function* eventsIn(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of chunks) {
    const boundary = /\r?\n\r?\n/g;
    // The beginning has been searched before.
    boundary.lastIndex = Math.max(0, rest.length - 3);
    rest += decoder.decode(chunk, { stream: true });
    let start = 0;
    while (boundary.test(rest)) {
      yield rest.slice(start, boundary.lastIndex);
      start = boundary.lastIndex;
    }
    rest = rest.slice(start);
  }
  rest += decoder.decode();
  if (rest) yield rest;
}
