import { stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { createInterface } from 'node:readline';

/*
 * Every first message waits until this program has started. So it does without the library of the protocol, which takes
 * longer to load than all the rest, and without types, for which the runtime would have to load its compiler first.
 */

const REGISTER_PRODUCT = {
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

const ANSWERS = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'varlune_products', version: '1.0.0' },
  }),
  ping: () => ({}),
  'tools/list': () => ({ tools: [REGISTER_PRODUCT] }),
  'tools/call': ({ name, arguments: input }) =>
    name === REGISTER_PRODUCT.name ? registerProduct(input?.path) : refusal(`There is no tool "${name}".`),
};

createInterface(process.stdin)
  .on('line', (line) => void answer(JSON.parse(line)))
  .on('close', () => process.exit());

async function answer({ id, method, params = {} }) {
  // A notification, or the answer to a question that this server never asks.
  if (id === undefined || method === undefined) return;
  const known = ANSWERS[method];
  const outcome = known
    ? { result: await known(params) }
    : { error: { code: -32601, message: `There is no method "${method}".` } };
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...outcome })}\n`);
}

/** The host finds the file by this marker in the result. */
async function registerProduct(path) {
  if (typeof path !== 'string' || !isAbsolute(path)) return refusal('The path must be absolute.');
  const found = await stat(path).catch(() => undefined);
  if (!found) return refusal(`There is no file ${path}.`);
  if (!found.isFile()) return refusal(`${path} is not a file.`);
  const marker = { varluneProduct: { version: 1, path: resolve(path) } };
  return { content: [{ type: 'text', text: JSON.stringify(marker) }], structuredContent: marker };
}

const refusal = (text) => ({ isError: true, content: [{ type: 'text', text }] });
