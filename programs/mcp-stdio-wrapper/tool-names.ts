/** The lines between an agent and its server. All but those that name tools pass byte for byte. */
import { createHash } from 'node:crypto';
import { Transform } from 'node:stream';
import { McpToolAliases } from '#app-shared/mcp-tool-alias.ts';

const LINE_FEED = 0x0a;
/** More than any picture has. A server that goes on would fill the computer's memory. */
const LONGEST_LINE = 64 * 1024 * 1024;

interface Message {
  id?: unknown;
  method?: unknown;
  result?: Record<string, unknown>;
}

export function createToolRenaming(serverKey: string): { toServer: Transform; toAgent: Transform } {
  const aliases = new McpToolAliases(serverKey, (name) => createHash('sha256').update(name).digest('base64url'));
  const awaitedLists = new Set<unknown>();
  return {
    toServer: rewrittenLines((read) => {
      const message = read();
      if (message.method === 'tools/list') awaitedLists.add(message.id);
      return message.method === 'tools/call' ? aliases.forServer(message) : undefined;
    }),
    toAgent: rewrittenLines((read) => {
      if (awaitedLists.size === 0) return undefined;
      const message = read();
      // The server counts its own requests, so one of them may have the same id.
      if (message.method !== undefined || !awaitedLists.delete(message.id) || !message.result) return undefined;
      return JSON.stringify({ ...message, result: aliases.forAgent(message.result) });
    }),
  };
}

/** A line stays as it is when `rewrite` answers nothing or fails. */
function rewrittenLines(rewrite: (read: () => Message) => string | undefined): Transform {
  const parts: Buffer[] = [];
  let length = 0;
  const takeLine = (): Buffer | string => {
    const line = Buffer.concat(parts.splice(0));
    length = 0;
    try {
      return rewrite(() => JSON.parse(line.toString()) as Message)?.concat('\n') ?? line;
    } catch {
      return line;
    }
  };
  return new Transform({
    transform(chunk: Buffer, _, done) {
      let start = 0;
      for (let end = chunk.indexOf(LINE_FEED); end !== -1; end = chunk.indexOf(LINE_FEED, start)) {
        parts.push(chunk.subarray(start, end + 1));
        this.push(takeLine());
        start = end + 1;
      }
      parts.push(chunk.subarray(start));
      length += chunk.length - start;
      done(length > LONGEST_LINE ? new Error('a message without an end') : null);
    },
    flush: (done) => done(null, takeLine()),
  });
}
