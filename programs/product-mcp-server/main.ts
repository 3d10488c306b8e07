import { stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';

const REGISTER_PRODUCT: Tool = {
  name: 'register_product',
  description: 'Shows the user a final file that lies outside the current working directory.',
  inputSchema: {
    type: 'object',
    properties: { path: { type: 'string', description: 'Absolute path of the file' } },
    required: ['path'],
    additionalProperties: false,
  },
  annotations: { readOnlyHint: true, openWorldHint: false },
};

const server = new Server({ name: 'varlune_products', version: '1.0.0' }, { capabilities: { tools: {} } });
server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: [REGISTER_PRODUCT] }));
server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
  if (params.name !== REGISTER_PRODUCT.name) return refusal(`There is no tool "${params.name}".`);
  return registerProduct(params.arguments?.['path']);
});
process.stdin.once('end', () => process.exit());
await server.connect(new StdioServerTransport());

/** The host finds the file by this marker in the result. */
async function registerProduct(path: unknown): Promise<CallToolResult> {
  if (typeof path !== 'string' || !isAbsolute(path)) return refusal('The path must be absolute.');
  const found = await stat(path).catch(() => undefined);
  if (!found) return refusal(`There is no file ${path}.`);
  if (!found.isFile()) return refusal(`${path} is not a file.`);
  const marker = { varluneProduct: { version: 1, path: resolve(path) } };
  return { content: [{ type: 'text', text: JSON.stringify(marker) }], structuredContent: marker };
}

const refusal = (text: string): CallToolResult => ({ isError: true, content: [{ type: 'text', text }] });
