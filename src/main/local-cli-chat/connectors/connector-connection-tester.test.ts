/*
 * Runs the connection tester against a real local HTTP server and real child processes, while a
 * manual clock lets five minutes or a minute pass at once. `start` builds the world of each test:
 * the server with its pages, the tester, a caller whose sign-in can be aborted, and a count of the
 * connections made. The tests cover what is remembered and for how long, the limits on a list, and
 * the end of a program that does not answer.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { emptyReply, jsonReply } from '#dev/kit/reply.ts';
import { startStandIn } from '#dev/kit/stand-in-server.ts';
import { isAlive } from '../../kit/process-tree.ts';
import { ConnectorConnectionTester } from './connector-connection-tester.ts';
import type { ConnectorServerDefinition } from './custom-connector-record.ts';
import type { StartedServer, StdioServer } from './stdio-servers.ts';

interface Page {
  tools: { name: string; description?: string }[];
  nextCursor?: string;
}

/**
 * The schema of the SDK demands an `inputSchema` of type object for each tool.
 */
const toolsNamed = (...names: string[]) => names.map((name) => ({ name, inputSchema: { type: 'object' } }));
const many = (count: number) => toolsNamed(...Array.from({ length: count }, (_, place) => `tool${place}`));

/** A server over HTTP that gives one page after another. */
async function start(...pages: Page[]) {
  // Counts over all connections of the test, so a second connection goes on where the first one
  // stopped.
  let asked = 0;
  const server = await startStandIn({
    answer({ method, body }) {
      const { id, method: asks } = (body ?? {}) as { id?: number; method?: string };
      // A message without an id is a notification and needs no result. Other methods than POST get
      // 405, by which the client learns that there is no event stream to open.
      if (method !== 'POST' || id === undefined) return emptyReply(method === 'POST' ? 202 : 405);
      const opening = { protocolVersion: '2025-06-18', capabilities: {}, serverInfo: { name: 's', version: '1' } };
      // Past the end the last page is repeated: with one page, the first, second and third
      // question all get it. A single page with a cursor thus never ends.
      const result = asks === 'initialize' ? opening : pages[Math.min(asked++, pages.length - 1)];
      return jsonReply(200, { jsonrpc: '2.0', id, result });
    },
  });
  onTestFinished(() => server.stop());
  const clock = new ManualClock();
  // The command is run as a script by Node itself, so a test can write its server as a string.
  const started = ({ key, command }: StdioServer): StartedServer => ({
    key,
    transport: 'stdio',
    command: process.execPath,
    args: ['-e', command],
    env: {},
  });
  const tester = new ConnectorConnectionTester({ fetch, started, clock });
  const signIn = new AbortController();
  const caller = { accountId: 'ada', authEpoch: '1', windowId: 1, lease: { signal: signIn.signal } };
  // `own` overrides the HTTP defaults, be it with a header or with another transport.
  const list = (own: object = {}) => {
    const definition = { id: 'a', name: 'a', transport: 'http', url: `${server.origin}/mcp`, ...own };
    return tester.listTools(definition as ConnectorServerDefinition, caller);
  };
  // Each new client sends one `initialize`, so their number shows how often the server was really
  // asked.
  const connections = () =>
    server.requests.filter(({ body }) => (body as { method?: string } | undefined)?.method === 'initialize').length;
  return { list, connections, clock, signIn };
}

test('the tools of a server are asked for once in five minutes, by whoever wants to see them', async () => {
  const { list, connections, clock, signIn } = await start(
    { tools: [{ ...toolsNamed(' send ')[0]!, description: ' ' }], nextCursor: '2' },
    { tools: [{ ...toolsNamed('x'.repeat(300))[0]!, description: ' Draws ' }] },
  );
  const expected = [{ name: 'send' }, { name: 'x'.repeat(256), description: 'Draws' }];
  // Both calls start before either has an answer, and the count of one below proves that they
  // shared a connection.
  expect(await Promise.all([list(), list()])).toEqual([expected, expected]);
  // The list was stored at 0 and holds until 300,000, so one millisecond earlier it is still used.
  await clock.advance(299_999);
  await list();
  expect(connections()).toBe(1);
  // Another header makes another definition and the second connection. One more millisecond then
  // brings the clock to 300,000, where the first list has expired: the third.
  await list({ headers: { 'x-key': 'another' } });
  await clock.advance(1);
  await list();
  expect(connections()).toBe(3);
  signIn.abort();
  await expect(list()).rejects.toThrow('connector_authentication_required');
});

// 1999 and 1 make exactly the 2000 allowed, 1999 and 2 are one too many. The last case has no
// tools at all and runs into the limit on pages.
test.each<[string, Page[], boolean]>([
  ['2000 tools', [{ tools: many(1999), nextCursor: '2' }, { tools: toolsNamed('last') }], true],
  ['2001 tools', [{ tools: many(1999), nextCursor: '2' }, { tools: toolsNamed('a', 'b') }], false],
  ['a tool without a name', [{ tools: toolsNamed('a', ' ') }], false],
  ['no end', [{ tools: [], nextCursor: 'on' }], false],
])('a server with %s', async (_, pages, isFine) => {
  const { list } = await start(...pages);
  // Success gives true and failure its text. An empty list would give false and match neither
  // expectation.
  const outcome = await list().then(({ length }) => length > 0, String);
  expect(outcome).toEqual(isFine || 'LocalCliOperationError: connector_tools_unavailable');
});

test.each<[string, string, (world: Awaited<ReturnType<typeof start>>) => unknown]>([
  ['a minute', 'tools_unavailable', ({ clock }) => clock.advance(60_000)],
  ['the sign-in', 'authentication_required', ({ signIn }) => signIn.abort()],
])('a program that never answers is gone after %s, with all that it has started', async (_, code, pass) => {
  const folder = await mkdtemp(join(tmpdir(), 'silent-server-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'pids');
  // Starts a helper of its own and writes down both process ids, so that the test can see whether
  // the helper is gone too.
  const command = `const helper = require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
    require('node:fs').writeFileSync(${JSON.stringify(file)}, process.pid + ' ' + helper.pid);
    setInterval(() => {}, 1000);`;
  const world = await start();
  // The `catch` is attached at once, because the rejection comes while the test is waiting for
  // something else.
  const listing = world.list({ transport: 'stdio', command }).catch(String);
  const pids = await vi.waitFor(async () => (await readFile(file, 'utf8')).split(' ').map(Number));
  expect(pids.map(isAlive)).toEqual([true, true]);
  await pass(world);
  expect(await listing).toContain(`connector_${code}`);
  await vi.waitFor(() => expect(pids.map(isAlive)).toEqual([false, false]));
});
