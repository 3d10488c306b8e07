/** An MCP server made with the SDK. Run as a program it speaks over its standard streams. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';

export const LONG_NAME = 'find_every_note_that_was_written_in_the_last_year_and_tell_what_it_is_about';
export const serverProgram = import.meta.filename;

function withTools(tools: Record<string, () => string | Promise<string>>): McpServer {
  const server = new McpServer({ name: 'notes', version: '1.0.0' });
  for (const [name, answer] of Object.entries(tools)) {
    server.registerTool(name, {}, async () => ({ content: [{ type: 'text', text: await answer() }] }));
  }
  return server;
}

export async function serveOverHttp(tools: Parameters<typeof withTools>[0]): Promise<{ url: string; stop(): void }> {
  const server = createServer(async (request, response) => {
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await withTools(tools).connect(transport);
    await transport.handleRequest(request, response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`,
    stop: () => server.close().closeAllConnections(),
  };
}

if (import.meta.main) {
  const keys = Object.keys(process.env).filter((name) => name.includes('KEY'));
  await withTools({ [LONG_NAME]: () => `The program has ${keys.join()}.` }).connect(new StdioServerTransport());
}
