import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { jsonReply, redirectReply, type Reply } from '#dev/kit/reply.ts';
import { type ReceivedRequest, startStandIn } from '#dev/kit/stand-in-server.ts';
import type { DiagnosticRecord } from '../diagnostics/index.ts';
import { McpArtifactProxy, type McpProxyStage } from './mcp-artifact-proxy.ts';
import { eventsIn } from './mcp-message-rewriting.ts';
import { ServerStarts } from './server-starts.ts';
import { type StdioServer, wrapped } from './stdio-servers.ts';
import { createUpstreamFetch } from './upstream-fetch.ts';

const LONG = 'a tool with a name that is much longer than the sixty-four characters of an agent';
const IMAGE = { type: 'image', data: Buffer.from('picture').toString('base64'), mimeType: 'image/png' };

interface Message {
  id?: number;
  method: string;
  params?: { name?: string };
}
type Answer = (request: ReceivedRequest, response: ServerResponse) => Reply | void;

async function start(answer: Answer = ({ body }) => jsonReply(200, resultOf(body as Message))) {
  const server = await startStandIn({ answer });
  const reports: DiagnosticRecord[] = [];
  const clock = new ManualClock();
  const told: unknown[] = [];
  const starts = new ServerStarts({
    clock,
    surface: { serve() {} },
    mainWindow: { push: (_, servers) => told.push(servers) > 0 },
    displayNameOf: (key) => key.toUpperCase(),
  });
  const proxy = new McpArtifactProxy({
    clock,
    fetchImplementation: createUpstreamFetch(undefined),
    materialize: ({ data, name }) =>
      String(Buffer.from(data)) === 'picture' ? { absolutePath: `/images/${name}` } : undefined,
    onDiagnostic: (report) => void reports.push(report),
    starts,
  });
  await proxy.start();
  onTestFinished(async () => {
    await proxy.close();
    await server.stop();
  });
  const upstream = { key: 'notes', url: `${server.origin}/mcp?key=hidden`, headers: { 'x-key': 'secret' } };
  const stage = () => proxy.stage([upstream]);
  return { proxy, server, upstream, stage, reports, clock, starts, told };
}

/** What an MCP server answers that has the tool with the long name, and one that draws. */
function resultOf({ id, method, params }: Message): object {
  const content = params?.name === 'draw' ? [{ type: 'text', text: 'look' }, IMAGE, { ...IMAGE, data: '!' }] : [];
  const result = method === 'tools/list' ? { tools: [{ name: LONG }, { name: 'draw' }, 7] } : { content };
  return { jsonrpc: '2.0', id, result };
}

const ask = (stage: McpProxyStage, message?: object | string, own: Own = {}): Promise<Response> => {
  const { url, headers } = stage.definitions[0]!;
  const body = typeof message === 'string' ? message : JSON.stringify(message);
  const sent = { 'content-type': 'application/json', ...headers, ...own.headers };
  return fetch(url, { method: message ? 'POST' : 'GET', body, ...own, headers: sent });
};
type Own = Omit<RequestInit, 'headers'> & { headers?: Record<string, string> };

test('an agent calls a tool by a name that it can use, and gets pictures as files', async () => {
  const { stage, server } = await start();
  const route = stage();
  const listed = (await (await ask(route, { id: 1, method: 'tools/list' })).json()) as {
    result: { tools: { name: string }[] };
  };
  const [long, draw, odd] = listed.result.tools;
  expect([long!.name.length, draw, odd]).toEqual([52, { name: 'draw' }, 7]);

  await ask(route, { id: 2, method: 'tools/call', params: { name: long!.name, arguments: { a: 1 } } });
  expect(server.requests.at(-1)!.body).toEqual({
    id: 2,
    method: 'tools/call',
    params: { name: LONG, arguments: { a: 1 } },
  });
  const drawn = await ask(route, { id: 3, method: 'tools/call', params: { name: 'draw' } });
  expect(await drawn.json()).toMatchObject({
    result: {
      content: [
        { text: 'look' },
        { type: 'text', text: expect.stringMatching(/source file path: \/images\/generated-image-2\nThe original/) },
        { ...IMAGE, data: '!' },
      ],
    },
  });
});

test.each(['\n', '\r\n'])('a stream of events passes as it is but for the answer (line end %j)', async (end) => {
  const answer = JSON.stringify(resultOf({ id: 1, method: 'tools/call', params: { name: 'draw' } }));
  const half = answer.indexOf(',') + 1;
  const progress = [': ping', 'data: {"method":"notifications/progress"}'].join(end) + end + end;
  const result = ['event: message', `data: ${answer.slice(0, half)}`, 'id: 7', `data:${answer.slice(half)}`];
  const { stage } = await start((_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const bytes = Buffer.from(progress + result.join(end) + end + end + 'data: rest ä');
    for (let at = 0; at < bytes.length; at += 5) response.write(bytes.subarray(at, at + 5));
    response.end();
  });
  const text = await (await ask(stage(), { id: 1, method: 'tools/call', params: { name: 'draw' } })).text();
  expect(text.startsWith(progress)).toBe(true);
  const [event = '', rest] = text.slice(progress.length).split(end + end);
  expect([event.split(end)[0], event.split(end)[2], rest]).toEqual(['event: message', 'id: 7', 'data: rest ä']);
  expect(event).toMatch(/data: \{"jsonrpc".*generated-image-2/);
});

test.each<[string, string, object | string]>([
  ['a batch', '[{"id":1,"method":"tools/list"}]', [{ id: 1, result: { tools: [{ name: LONG }] } }]],
  ['an error', '{"id":1,"method":"tools/list"}', { id: 1, error: {}, result: { tools: [{ name: LONG }] } }],
  ['an answer to somebody else', '{"id":1,"method":"tools/list"}', { id: 2, result: { tools: [{ name: LONG }] } }],
  ['a failed tool', '{"id":1,"method":"tools/call"}', { id: 1, result: { isError: true, content: [IMAGE] } }],
  ['no JSON', '{"id":1,"method":"tools/call"}', 'busy'],
])('%s passes unchanged', async (_, question, answer) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer, null, 1);
  const { stage } = await start(() => ({ ...jsonReply(200, null), body: text }));
  expect(await (await ask(stage(), question)).text()).toBe(text);
});

test('a silent stream shows signs of life, but never in the middle of an event', async () => {
  const opened = Promise.withResolvers<ServerResponse>();
  const { stage, clock } = await start((_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: one\n\ndata: t');
    opened.resolve(response);
  });
  const reader = (await ask(stage())).body!.pipeThrough(new TextDecoderStream()).getReader();
  const next = async () => (await reader.read()).value;
  expect(await next()).toBe('data: one\n\n');
  for (let sign = 0; sign < 2; sign++) {
    await clock.advance(30_000);
    expect(await next()).toBe(': still there\n\n');
  }
  (await opened.promise).end('wo\n\n');
  expect([await next(), await next()]).toEqual(['data: two\n\n', undefined]);
});

test('events are found wherever the pieces of a stream end', async () => {
  const events = ['data: 字\n\n', ': a\r\ndata: b\r\n\r\n', '\n\n', 'data: c\n\r\n', 'data: cut off\n'];
  const bytes = Buffer.from(events.join(''));
  for (const size of [1, 2, 3, 5, 100]) {
    const pieces = Array.from(bytes, (_, place) => bytes.subarray(place * size, (place + 1) * size));
    expect(await Readable.from(eventsIn(Readable.from(pieces))).toArray()).toEqual(events);
  }
});

test('an event without an end ends the stream, before the memory', async () => {
  const pieces = Array.from({ length: 80 }, () => Buffer.alloc(1024 * 1024, 'a'));
  await expect(Readable.from(eventsIn(Readable.from(pieces))).toArray()).rejects.toThrow('mcp_message_too_large');
});

test('only who was given a way may use it, and the server’s keys stay behind it', async () => {
  const { stage, server, reports } = await start();
  const route = stage();
  const { url } = route.definitions[0]!;
  const statusOf = async (answer: Promise<Response>): Promise<number> => (await answer).status;
  expect(await statusOf(ask(route, undefined, { headers: { Authorization: 'Bearer other' } }))).toBe(404);
  expect(await statusOf(fetch(`${url}x`))).toBe(404);
  const refused = await ask(route, {}, { method: 'PUT' });
  expect([refused.status, refused.headers.get('allow')]).toEqual([405, 'GET, POST, DELETE']);
  expect(server.requests).toEqual([]);

  await ask(route, { id: 1, method: 'ping' }, { headers: { 'mcp-session-id': 'of-the-agent' } });
  const { headers, query } = server.requests[0]!;
  expect([headers['x-key'], headers.authorization, query.get('key')]).toEqual(['secret', undefined, 'hidden']);
  expect(reports.map(({ event }) => event)).toContain('mcp_artifact_proxy.request.forwarded');
  expect(JSON.stringify(reports)).not.toMatch(/secret|hidden|of-the-agent/);
});

test('a server may send on to another path of its own, but not to somebody else with its key', async () => {
  const stranger = await startStandIn({ answer: () => jsonReply(200, {}) });
  onTestFinished(() => stranger.stop());
  const { stage, server } = await start(({ path, body }) => {
    if (path === '/mcp') return { ...redirectReply('/mcp/'), status: 307 };
    const isLeaving = (body as Message).method === 'leave';
    return isLeaving ? { ...redirectReply(`${stranger.origin}/mcp`), status: 307 } : jsonReply(200, {});
  });
  const route = stage();
  expect((await ask(route, { id: 1, method: 'ping' })).status).toBe(200);
  expect(server.requests.at(-1)).toMatchObject({
    path: '/mcp/',
    body: { method: 'ping' },
    headers: { 'x-key': 'secret' },
  });
  expect((await ask(route, { id: 1, method: 'leave' }, { redirect: 'manual' })).status).toBe(307);
  expect(stranger.requests).toEqual([]);
});

test('the newest committed way stays, whatever older ones do afterwards', async () => {
  const { stage, proxy } = await start();
  const [first, second, third] = [stage(), stage(), stage()] as const;
  const open = () =>
    Promise.all([first, second, third].map(async (route) => (await ask(route, { method: 'ping' })).ok));
  first.commit();
  expect(await open()).toEqual([true, true, true]);
  third.commit();
  expect(await open()).toEqual([false, true, true]);
  second.commit();
  third.rollback();
  expect(await open()).toEqual([false, false, true]);
  proxy.stage([]).commit();
  expect(await open()).toEqual([false, false, false]);
});

test('a server that is lost, and the end of the proxy, end what an agent waits for', async () => {
  const { stage, server, proxy } = await start((_, response) => response.writeHead(200).flushHeaders());
  const route = stage();
  const stream = await ask(route);
  const end = stream.text().catch(() => 'torn');
  await proxy.close();
  expect(await end).toBe('torn');
  expect(stage).toThrow('mcp_artifact_proxy_unavailable');

  await proxy.start();
  server.setOnline(false);
  await vi.waitFor(async () => expect((await ask(stage(), { method: 'ping' })).status).toBe(502));
});

test('a server that has answered counts as started, also when it leaves its stream open', async () => {
  const { stage, clock, told } = await start((_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {"id":1,"result":{}}\n\n');
  });
  const answer = await ask(stage(), { id: 1, method: 'initialize' });
  await answer.body!.getReader().read();
  await clock.advance(3000);
  expect(told).toEqual([]);
});

test('servers that do not answer at their start are named, and the agent goes on without them', async () => {
  const { proxy, stage, clock, starts, told } = await start(() => {});
  const begin = vi.spyOn(starts, 'begin');
  const answer = ask(stage(), { id: 1, method: 'initialize' });
  const script = join(import.meta.dirname, '../../../../programs/mcp-stdio-wrapper/main.ts');
  const exitOf = async (server: StdioServer): Promise<number> => {
    const { command, args, env } = wrapped(server, { script, startsAddress: proxy.startsAddress });
    const program = spawn(command, args, { env });
    onTestFinished(() => void program.kill('SIGKILL'));
    return (await once(program, 'exit'))[0] as number;
  };
  expect(await exitOf({ key: 'missing', command: 'no-such-command' })).toBe(127);
  const ended = exitOf({ key: 'silent', command: process.execPath, args: ['-e', 'process.stdin.resume()'] });
  await vi.waitFor(() => expect(begin).toHaveBeenCalledTimes(2));
  await clock.advance(3000);
  expect(told.at(-1)).toEqual([
    { key: 'notes', name: 'NOTES' },
    { key: 'silent', name: 'SILENT' },
  ]);
  starts.keepOnly(['silent']);
  expect((await answer).status).toBe(502);
  starts.keepOnly([]);
  expect(await ended).toBe(1);
  await vi.waitFor(() => expect(told.at(-1)).toEqual([]));
});
