import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { afterAll, beforeAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'products-'));
const report = join(folder, 'report.pdf');
const client = new Client({ name: 'test', version: '1.0.0' });

beforeAll(async () => {
  writeFileSync(report, '');
  const main = fileURLToPath(new URL('main.mjs', import.meta.url));
  await client.connect(new StdioClientTransport({ command: process.execPath, args: [main] }));
});

afterAll(async () => {
  await client.close();
  rmSync(folder, { recursive: true });
});

const register = (path?: string) => client.callTool({ name: 'register_product', arguments: { path } });

test('a file is registered by the marker that the host looks for', async () => {
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual(['register_product']);
  const marker = { varluneProduct: { version: 1, path: report } };
  expect(await register(`${folder}/./report.pdf`)).toEqual({
    content: [{ type: 'text', text: JSON.stringify(marker) }],
    structuredContent: marker,
  });
});

test.each([
  ['a relative path', 'report.pdf'],
  ['a folder', folder],
  ['a missing file', join(folder, 'missing.pdf')],
  ['nothing', undefined],
])('%s is refused', async (_name, path) => {
  expect(await register(path)).toMatchObject({ isError: true });
});
