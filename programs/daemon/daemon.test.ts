/*
 * Starts main.ts as a child process with a temporary home folder, plays the online service with a
 * local HTTP and WebSocket server, and talks to the daemon as its host would. The tests share that
 * one process, its token file and the list of uploads, so their order matters. The conversation,
 * attachment and bundle tests need the first token. A later test replaces it and ends the daemon,
 * and the last test starts another program in the same home.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { gunzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { safeFileName } from './attachments.ts';
import { writeMisbehavingRelease } from './misbehaving.ts';

const TOKEN = 'machine-token-1';
const home = mkdtempSync(join(tmpdir(), 'daemon-'));
const file = (...names: string[]) => join(home, ...names);
const uploads: { headers: IncomingMessage['headers']; body: Buffer }[] = [];

/** The online service: files to download, and a place for support bundles. */
const service = createServer((request, response) => {
  // The body is read to its end before the answer goes out, so an upload is already in the list
  // when the daemon learns that it succeeded.
  void buffer(request).then((body) => {
    if (request.method === 'POST') uploads.push({ headers: request.headers, body });
    response.end(request.method === 'POST' ? '{"bundleId":"B-1"}' : 'content');
  });
});
const links = new WebSocketServer({ server: service, path: '/api/app/machine-link' });
let daemon: ChildProcess;

// The service must listen first, because its port is chosen by the system and serviceUrl() reads
// it for the environment of the daemon. The token file must exist before the spawn, or the first
// connect() finds no token and opens no link.
beforeAll(async () => {
  service.listen(0, '127.0.0.1');
  await once(service, 'listening');
  mkdirSync(file('daemon'));
  writeFileSync(file('daemon/machine-token'), `${TOKEN}\n`);
  const main = fileURLToPath(new URL('main.ts', import.meta.url));
  daemon = spawn(process.execPath, [main], {
    env: { ...process.env, VARLUNE_HOME: home, VARLUNE_CLOUD_URL: serviceUrl() },
    stdio: 'inherit',
  });
  await portIsKnown();
});

// The process gets SIGKILL because nothing it might still do at its end matters here. close() only
// stops new connections, so those kept alive are ended separately.
afterAll(() => {
  daemon.kill('SIGKILL');
  service.close();
  service.closeAllConnections();
  rmSync(home, { recursive: true, force: true });
});

/**
 * A missing file makes readFileSync throw and an empty one fails the expectation. Both lead to
 * another try, so a file that was created but not yet filled is not taken for a port.
 */
const portIsKnown = () => vi.waitFor(() => expect(readFileSync(file('daemon/port'), 'utf8')).not.toBe(''));
const serviceUrl = () => `http://127.0.0.1:${(service.address() as AddressInfo).port}`;

/**
 * A body makes it a POST, even an empty object. The port is read anew for each request, so the
 * same function reaches whichever program wrote the port file last. The default header carries the
 * first token, which stops working once the token file changes.
 */
async function ask(
  path: string,
  body?: object,
  headers: Record<string, string> = { authorization: `Bearer ${TOKEN}` },
) {
  const port = readFileSync(file('daemon/port'), 'utf8');
  const response = await fetch(`http://127.0.0.1:${port}${path}`, {
    method: body ? 'POST' : 'GET',
    headers,
    body: body && JSON.stringify(body),
  });
  return [response.status, await response.json()] as const;
}

test('it says who it is, and only the host may ask for more', async () => {
  // The version is empty because main.ts falls back to that when the manifest beside it is absent
  // or names none.
  const health = { pid: daemon.pid, version: '', wssConnected: true, uptime: expect.any(Number) as number };
  // No authorization is sent, as this route is open. The answer may come before the link to the
  // service is open, hence the repeated tries.
  await vi.waitFor(async () => expect(await ask('/health', undefined, {})).toEqual([200, health]));
  expect(readFileSync(file('daemon/pid'), 'utf8')).toBe(String(daemon.pid));
  // The wait begins before the links are cut, so the new connection cannot slip by. The daemon
  // comes back after its shortest pause, one second.
  const linkedAgain = once(links, 'connection');
  for (const link of links.clients) link.terminate();
  await linkedAgain;
  await vi.waitFor(async () => expect(await ask('/health')).toMatchObject([200, { wssConnected: true }]));
  const [link] = links.clients;
  // The token is the same, so connect() returns early and the open link stays. A daemon that
  // replaced it would let every local caller break the connection.
  await ask('/reload-token', {}, {});
  await vi.waitFor(async () => expect(await ask('/health')).toMatchObject([200, { wssConnected: true }]));
  expect([...links.clients]).toEqual([link]);
  expect(readFileSync(file('machine-id'), 'utf8')).toMatch(/^[\da-f-]{36}$/);

  const scope = { kind: 'channel', channelId: randomUUID() };
  expect((await ask('/desktop/workspaces/ensure', { scope }, { authorization: 'Bearer other' }))[0]).toBe(401);
  // A request that names a web page as its origin is refused before routes and tokens are looked
  // at, even for the open health route.
  expect((await ask('/health', undefined, { origin: 'https://page.example' }))[0]).toBe(403);
});

test('a conversation gets its folder, unless a link would lead it elsewhere', async () => {
  const scope = { kind: 'thread', channelId: randomUUID(), threadRootMessageId: randomUUID() };
  const localPath = file('workspaces/threads', scope.channelId, scope.threadRootMessageId);
  expect(await ask('/desktop/workspaces/ensure', { scope })).toEqual([200, { status: 'ready', localPath }]);
  expect(existsSync(localPath)).toBe(true);

  const linked = { ...scope, threadRootMessageId: randomUUID() };
  // The link sits exactly where the folder would be made and leads to a folder that exists, so
  // only its being a link can cause the refusal.
  symlinkSync(tmpdir(), file('workspaces/threads', scope.channelId, linked.threadRootMessageId));
  expect(await ask('/desktop/workspaces/ensure', { scope: linked })).toEqual([
    200,
    { status: 'failed', errorCode: 'path_unsafe' },
  ]);
  // A scope of a kind the codec does not know is a malformed request and gets 400, whereas the
  // unsafe path above is a result and comes with 200.
  expect(await ask('/desktop/workspaces/ensure', { scope: { ...scope, kind: 'dm' } })).toEqual([
    400,
    { ok: false, error: { code: 'invalid_scope' } },
  ]);
});

/**
 * The slash in the file name must not become a folder; the download test expects "a_report.txt".
 * The size, 7, is the length of "content".
 */
const contextOf = (attachmentId: string) => ({
  workspaceId: randomUUID(),
  attachmentId,
  senderType: 'human',
  scope: { kind: 'channel', channelId: randomUUID() },
  fileName: 'a/report.txt',
  mimeType: 'text/plain',
  sizeBytes: 7,
});

test('an uploaded file is found where it lies', async () => {
  const [attachmentId, localPath, other] = [randomUUID(), file('mine.txt'), file('other.txt')];
  writeFileSync(localPath, 'content');
  writeFileSync(other, 'content');
  const record = (path: string) => ask('/attachments/record-local', { attachmentId, localPath: path });
  const refused = (status: number, code: string) => [status, { ok: false, error: { code } }];

  // A relative path is refused, since it says nothing definite about where the file lies.
  expect(await record('mine.txt')).toEqual(refused(400, 'path_unsafe'));
  expect(await record(localPath)).toEqual([200, { ok: true, data: { status: 'recorded' } }]);
  expect(await record(localPath)).toEqual([200, { ok: true, data: { status: 'unchanged' } }]);
  // While the first file is still there, another path for the same attachment is a conflict, even
  // with equal content.
  expect(await record(other)).toEqual(refused(409, 'source_conflict'));
  const find = () => ask('/desktop/attachments/resolve', { context: contextOf(attachmentId) });
  expect(await find()).toEqual([200, { status: 'ready', localPath }]);

  // Once the recorded file is gone its record no longer blocks, so the other path is accepted and
  // found from then on.
  rmSync(localPath);
  expect(await record(other)).toEqual([200, { ok: true, data: { status: 'recorded' } }]);
  expect(await find()).toEqual([200, { status: 'ready', localPath: other }]);
});

test('any other file is downloaded on request, once and whole, and belongs to the user from then on', async () => {
  const context = contextOf(randomUUID());
  const resolve = async (more: object = {}) => (await ask('/desktop/attachments/resolve', { context, ...more }))[1];
  // Asking without a request id for a file that is not there yields an offer, whose id the later
  // calls must name.
  const offer = async () => ((await resolve()) as { requestId: string }).requestId;
  const download = {
    url: serviceUrl(),
    fileName: 'report.txt',
    contentType: 'text/plain',
    sizeBytes: 7,
    checksum: createHash('sha256').update('content').digest('hex'),
    expiresAt: new Date(Date.now() + 60_000).toISOString(),
  };
  const failure = (errorCode: string) => ({ status: 'failed', errorCode });

  // Cancelling uses up the offer: the same id with a download afterwards is invalid.
  const cancelled = await offer();
  expect(await resolve({ requestId: cancelled, cancel: true })).toEqual({ status: 'cancelled' });
  expect(await resolve({ requestId: cancelled, download })).toEqual(failure('invalid_request'));

  // The digest has the right form, so it passes the codec and fails only when compared with the
  // downloaded content.
  const falsified = { ...download, checksum: '0'.repeat(64) };
  expect(await resolve({ requestId: await offer(), download: falsified })).toEqual(failure('integrity_failed'));
  const unreachable = { ...download, url: 'http://127.0.0.1:1/' };
  expect(await resolve({ requestId: await offer(), download: unreachable })).toEqual(failure('download_failed'));
  const late = { ...download, expiresAt: '2020-01-01T00:00:00Z' };
  expect(await resolve({ requestId: await offer(), download: late })).toEqual(failure('download_rejected'));

  const folder = file('workspaces/channels', context.scope.channelId, 'attachments', context.attachmentId);
  const ready = { status: 'ready', localPath: join(folder, 'a_report.txt') };
  // Both offers are made while the file is missing. The second is used only after the first has
  // stored the file and the user has changed it, and it must return that file without overwriting
  // it.
  const [first, second] = [await offer(), await offer()];
  expect(await resolve({ requestId: first, download })).toEqual(ready);
  expect(readFileSync(ready.localPath, 'utf8')).toBe('content');
  writeFileSync(ready.localPath, 'content and notes');
  expect(await resolve()).toEqual(ready);
  expect(await resolve({ requestId: second, download })).toEqual(ready);
  expect(readFileSync(ready.localPath, 'utf8')).toBe('content and notes');
});

test('a support bundle holds the logs without their secrets and tells how far it is', async () => {
  const requestId = randomUUID();
  mkdirSync(file('diagnostics/support-input', requestId, 'local-cli'), { recursive: true });
  writeFileSync(file('diagnostics/support-input', requestId, 'local-cli/host.log'), 'started with api_key=abc123');
  const request = { requestId, desktopAppVersion: '1.0.0', locale: 'en' };
  expect(await ask('/diagnostics/support-bundle', request)).toEqual([200, { accepted: true, requestId }]);

  const progress = (cursor: number) => ask(`/diagnostics/support-bundle/${requestId}/progress?cursor=${cursor}`);
  await vi.waitFor(async () => expect(await progress(0)).toMatchObject([200, { requestId, status: 'completed' }]));
  // The events are packing, uploading and completed, at positions 0, 1 and 2. Cursor 2 therefore
  // returns just the last, and the next cursor is 3.
  const [, last] = await progress(2);
  expect(last).toMatchObject({ events: [{ requestId, status: 'completed', bundleId: 'B-1' }], nextCursor: 3 });

  const { headers, body } = uploads[0]!;
  expect(headers.authorization).toBe(`Bearer ${TOKEN}`);
  const { logs } = JSON.parse(gunzipSync(body).toString()) as { logs: Record<string, string> };
  // The key is a relative path built with the separator of the platform, hence join().
  expect(logs[join('local-cli', 'host.log')]).toBe('started with api_key=[REDACTED]');
  expect(existsSync(file('diagnostics/support-input', requestId))).toBe(false);
});

test('a new machine token counts at once, only the host ends the daemon, and that leaves no files behind', async () => {
  const scope = { kind: 'channel', channelId: randomUUID() };
  // With an empty token file no header can make a caller the host, so the answer is 401.
  writeFileSync(file('daemon/machine-token'), '');
  expect((await ask('/desktop/workspaces/ensure', { scope }, { authorization: 'Bearer ' }))[0]).toBe(401);
  writeFileSync(file('daemon/machine-token'), 'machine-token-2');
  expect((await ask('/reload-token', {}, {}))[0]).toBe(200);
  // ask() still sends the first token here, which is refused without a restart because the server
  // reads the file for each request.
  expect((await ask('/diagnostics/support-bundle', {}))[0]).toBe(401);
  expect((await ask('/shutdown', {}, {}))[0]).toBe(401);
  // The wait for the exit starts before the request, or a quick end could be missed.
  const ended = once(daemon, 'exit');
  await ask('/shutdown', {}, { authorization: 'Bearer machine-token-2' });
  await ended;
  expect(existsSync(file('daemon/pid')) || existsSync(file('daemon/port'))).toBe(false);
});

// The last row shows that the stem is shortened and the extension kept: 300 letters of two bytes
// each become 100, which is 200 bytes in UTF-8.
test.each([
  ['../../etc/passwd', '.._.._etc_passwd'],
  ['con.txt', '_con.txt'],
  ['. .', 'attachment'],
  [`${'ä'.repeat(300)}.pdf`, `${'ä'.repeat(100)}.pdf`],
])('the file name %s is stored as %s', (name, expected) => {
  expect(safeFileName(name)).toBe(expected);
});

// This relies on the test before it having removed the port file; otherwise portIsKnown() would
// return at once with the port of the ended daemon.
test('a misbehaving release starts like a real one', async () => {
  const release = file('release');
  writeMisbehavingRelease(release, { health: { pid: -1 }, portFileAfterMs: 50 });
  const program = spawn(process.execPath, [join(release, 'index.js')], { env: { ...process.env, VARLUNE_HOME: home } });
  await portIsKnown();
  expect(await ask('/health')).toMatchObject([200, { pid: -1, version: '1.0.0' }]);
  const ended = once(program, 'exit');
  await ask('/shutdown', {});
  await ended;
});
