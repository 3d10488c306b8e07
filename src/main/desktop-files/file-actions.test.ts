/*
 * Tries FileActions and the file bridge against a daemon that answers whatever the test has set.
 * Bodies sent to it are collected in `asked`, paths that were opened or shown in the fake desktop,
 * and time passes when the manual clock is advanced. An attachment takes up to two requests under
 * one operation id, resolve and then download; the tests check that they fit together and that
 * ended, late or refused ones open nothing. The last test gives the same answers to three
 * operations that read them differently.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import type { DesktopFileActionRequest } from '#shared-types/desktop-results.ts';
import type { DaemonAnswer } from '../daemon/index.ts';
import { FileActions, type FileActionsOptions } from './file-actions.ts';
import { createFileBridge } from './file-bridge.ts';

const PAGE = 3;
/**
 * Takes one hexadecimal digit: uuid(1) begins with 11111111. Two digits would make the first group
 * 16 characters long, so a table that uses its index as the id can have ten rows at most.
 */
const uuid = (digit: number | string): string => `${digit}`.repeat(8) + '-1111-4111-8111-111111111111';
const context = {
  workspaceId: uuid(1),
  attachmentId: uuid(2),
  senderType: 'human',
  scope: { kind: 'channel', channelId: uuid(3) },
  fileName: 'report.pdf',
  mimeType: 'application/pdf',
  sizeBytes: 10,
} as const;
const scope = { kind: 'channel', channelId: uuid(3) } as const;
const requestId = uuid('a');
const openIt = { kind: 'default_open' } as const;
const resolve = (operationId: string, action: DesktopFileActionRequest['action'] = openIt) =>
  ({ phase: 'resolve', operationId, context, action }) as const;
/**
 * Follows a resolve with the same operation id; `requestId` is the one that needsDownload hands
 * out.
 */
const download = (operationId: string) =>
  ({ ...resolve(operationId), phase: 'download', requestId, accessToken: 'token' }) as const;

const response = (body: unknown, status = 200): DaemonAnswer => ({ kind: 'response', status, body });
const ready = (localPath = '/files/report.pdf') => response({ status: 'ready', localPath });
const needsDownload = response({ status: 'needs_download', requestId });

let clock: ManualClock;
let desktop: FakeDesktop;
let asked: object[];
let answer: (body: Record<string, unknown>) => DaemonAnswer | Promise<DaemonAnswer>;
let actions: FileActions;
const fetchDownload = vi.fn<FileActionsOptions['fetchDownload']>();

const link = {
  address: () => ({ port: 1, token: 'machine' }),
  ask: async (_address: object, _path: string, { body = {}, signal }: { body?: object; signal?: AbortSignal } = {}) => {
    asked.push(body);
    // Ends an aborted request the way askDaemon does, as unavailable, even if the test's answer
    // stays pending for good.
    const aborted = new Promise<DaemonAnswer>((end) =>
      signal?.addEventListener('abort', () => end({ kind: 'unavailable' })),
    );
    return Promise.race([answer(body as Record<string, unknown>), aborted]);
  },
};

beforeEach(() => {
  clock = new ManualClock();
  desktop = new FakeDesktop();
  asked = [];
  answer = () => ready();
  // mockReset also drops what an earlier test had the mock return. The empty object will do, since
  // the daemon's part is played here too.
  fetchDownload.mockReset().mockResolvedValue({} as never);
  actions = new FileActions({ ...link, opener: desktop.opener, fetchDownload, clock });
});

test('what the daemon answers decides what happens to an attachment', async () => {
  // The daemon's answer, the part of the result that matters, and the paths opened.
  const cases: [DaemonAnswer, object, string[]][] = [
    [ready(), { status: 'completed' }, ['/files/report.pdf']],
    [needsDownload, { status: 'needs_download', requestId }, []],
    [response({ status: 'failed', errorCode: 'io_failed' }), { status: 'silent_failure' }, []],
    [response({ status: 'failed', errorCode: 'download_rejected' }, 413), { status: 'silent_failure' }, []],
    [response({ error: { code: 'operation_capacity_exceeded' } }, 503), { status: 'silent_failure' }, []],
    [{ kind: 'unavailable' }, { status: 'silent_failure' }, []],
    [response({ status: 'failed', errorCode: 'io_failed' }, 413), { errorCode: 'protocol_error' }, []],
    [response({ status: 'ready', localPath: '/x', more: 1 }), { errorCode: 'protocol_error' }, []],
    [{ kind: 'protocol_error', status: 200 }, { errorCode: 'protocol_error' }, []],
  ];
  for (const [index, [given, result, opened]] of cases.entries()) {
    answer = () => given;
    expect(await actions.execute(resolve(uuid(index)), PAGE)).toMatchObject(result);
    // Taking the paths out leaves an empty list for the next case.
    expect(desktop.opened.splice(0)).toEqual(opened);
  }
});

test('a program that somebody sent is shown, not run', async () => {
  const openPath = vi.spyOn(desktop.opener, 'openPath');
  answer = () => ready('/files/report.pdf.EXE');
  expect(await actions.execute(resolve(uuid(1)), PAGE)).toEqual({ status: 'completed' });
  // The path is in the list of the fake desktop though openPath was not called, so it was shown in
  // its folder. The capitals in .EXE must not get round this.
  expect([desktop.opened, openPath.mock.calls]).toEqual([['/files/report.pdf.EXE'], []]);

  // openPath reports failure by resolving to a message, not by rejecting.
  openPath.mockResolvedValue('no program for it');
  answer = () => ready();
  expect(await actions.execute(resolve(uuid(2)), PAGE)).toMatchObject({ errorCode: 'open_failed' });
});

test('the second half of an action has to fit the first', async () => {
  const id = uuid(1);
  // A body with `download` belongs to the second half; any other gets a request for it.
  answer = ({ download: file }) => (file ? ready() : needsDownload);
  await actions.execute(resolve(id), PAGE);
  const other = { ...download(id), context: { ...context, sizeBytes: 11 } };
  // In turn: another size, another request id, another action, another page, and the first half
  // once more. None of them uses up the operation, or the right download below would fail.
  for (const [request, page] of [
    [other, PAGE],
    [{ ...download(id), requestId: uuid('b') }, PAGE],
    [{ ...download(id), action: { kind: 'reveal' } as const }, PAGE],
    [download(id), PAGE + 1],
    [resolve(id), PAGE],
  ] as const) {
    expect(await actions.execute(request, page)).toEqual({ status: 'launch_failed', errorCode: 'invalid_request' });
  }
  // The first takes the waiting operation at once, so the second finds nothing to continue and the
  // file is opened a single time.
  const twice = [actions.execute(download(id), PAGE), actions.execute(download(id), PAGE)];
  expect(await Promise.all(twice)).toMatchObject([{ status: 'completed' }, { errorCode: 'invalid_request' }]);
  expect(desktop.opened).toEqual(['/files/report.pdf']);
});

test('the daemon hears when nothing will come of its download', async () => {
  answer = ({ cancel }) => (cancel ? response({ status: 'cancelled' }) : needsDownload);
  const cancelled = { context, requestId, cancel: true };

  await actions.execute(resolve(uuid(1)), PAGE);
  fetchDownload.mockResolvedValue(undefined);
  expect(await actions.execute(download(uuid(1)), PAGE)).toEqual({ status: 'silent_failure' });
  // Emptying the list here keeps this cancellation from passing for the next one.
  expect(asked.splice(0)).toContainEqual(cancelled);

  await actions.execute(resolve(uuid(2)), PAGE);
  // Another page learns no more than that there is no such operation, and it stays open for its
  // own page to cancel.
  expect(await actions.operations.cancel(uuid(2), PAGE + 1)).toEqual({ status: 'not_found' });
  expect(await actions.operations.cancel(uuid(2), PAGE)).toEqual({ status: 'cancelled' });
  expect(await actions.operations.cancel(uuid(2), PAGE)).toEqual({ status: 'already_terminal' });
  expect(asked.splice(0)).toContainEqual(cancelled);

  await actions.execute(resolve(uuid(3)), PAGE);
  // Five minutes without the second half end the wait, and the daemon is told to drop its request.
  await clock.advance(5 * 60_000);
  expect(asked.splice(0)).toContainEqual(cancelled);
  // The id of an ended operation is remembered for a while and cannot be used again; after five
  // more minutes it is free.
  expect(await actions.execute(resolve(uuid(3)), PAGE)).toMatchObject({ errorCode: 'invalid_request' });
  await clock.advance(5 * 60_000);
  expect(await actions.execute(resolve(uuid(3)), PAGE)).toMatchObject({ status: 'needs_download' });
});

test('what comes too late opens nothing', async () => {
  const late = Promise.withResolvers<DaemonAnswer>();
  answer = () => late.promise;
  const results = [
    actions.execute(resolve(uuid(1)), PAGE),
    actions.openWorkspace({ operationId: uuid(2), scope }, PAGE),
    actions.execute(resolve(uuid(3)), PAGE),
  ];
  // Lets the requests get as far as the daemon, so that cancelling and time meet them while they
  // wait.
  await settled();
  await actions.operations.cancel(uuid(3), PAGE);
  // Time runs out for the two that were not cancelled. The good answer comes after that and may
  // not change any of the three results.
  await clock.advance(23_000);
  late.resolve(ready());
  expect(await Promise.all(results)).toEqual([
    { status: 'silent_failure' },
    { status: 'failed', errorCode: 'open_failed' },
    { status: 'cancelled' },
  ]);
  // Gives a late answer the chance to open something before the list is found empty.
  await settled();
  expect(desktop.opened).toEqual([]);
});

test('after a sign-out the page gets nothing until the next sign-in', async () => {
  // Never settles, so the pending action can end only because refuse aborts it.
  answer = () => new Promise(() => {});
  const pending = actions.execute(resolve(uuid(1)), PAGE);
  await actions.operations.refuse(PAGE);
  expect(await pending).toEqual({ status: 'cancelled' });

  answer = () => ready('/folder');
  const open = (id: number, page = PAGE) => actions.openWorkspace({ operationId: uuid(id), scope }, page);
  expect(await open(2)).toEqual({ status: 'failed', errorCode: 'invalid_request' });
  // The refusal holds for one page; another goes on as before.
  expect(await open(3, PAGE + 1)).toEqual({ status: 'completed' });
  actions.operations.accept();
  expect(await open(4)).toEqual({ status: 'completed' });
});

test('only answers in their exact form count for folders and recorded files', async () => {
  const { ensureWorkspace, recordAttachmentLocal } = createFileBridge(link);
  const refusal = (code: string) => ({ ok: false, error: { code } });
  const open = (id: number) => actions.openWorkspace({ operationId: uuid(id), scope }, PAGE);
  // The answer, then what ensureWorkspace, recordAttachmentLocal and openWorkspace make of it. The
  // same refusal can mean something to one and nothing to the others: source_conflict counts for
  // recording, and there with 409 but not with 400.
  const cases: [DaemonAnswer, string, string, string][] = [
    [ready(), 'ready', 'daemon_unavailable', 'completed'],
    [response({ status: 'ready' }), 'daemon_unavailable', 'daemon_unavailable', 'protocol_error'],
    [response({ status: 'failed', errorCode: 'path_unsafe' }), 'path_unsafe', 'daemon_unavailable', 'path_unsafe'],
    [response({ ok: true, data: { status: 'recorded' } }), 'daemon_unavailable', 'recorded', 'protocol_error'],
    [response({ status: 'recorded' }), 'daemon_unavailable', 'daemon_unavailable', 'protocol_error'],
    [response(refusal('invalid_scope'), 400), 'invalid_scope', 'daemon_unavailable', 'protocol_error'],
    [response(refusal('source_conflict'), 409), 'daemon_unavailable', 'source_conflict', 'protocol_error'],
    [response(refusal('source_conflict'), 400), 'daemon_unavailable', 'daemon_unavailable', 'protocol_error'],
    [response(refusal('unauthorized'), 401), 'daemon_unavailable', 'daemon_unavailable', 'unauthorized'],
    [{ kind: 'unavailable' }, 'daemon_unavailable', 'daemon_unavailable', 'daemon_unavailable'],
  ];
  for (const [index, [given, ...expected]] of cases.entries()) {
    answer = () => given;
    const results = [
      await ensureWorkspace({ scope }),
      await recordAttachmentLocal({ attachmentId: uuid(1), localPath: '/x' }),
      await open(index),
    ];
    // Brings results of different shapes to one word each, the error code if there is one and the
    // status otherwise.
    expect(results.map((result) => ('errorCode' in result ? result.errorCode : result.status))).toEqual(expected);
    // The ready answer carries a path under /files, which must not be passed on to the page.
    expect(JSON.stringify(results)).not.toContain('/files');
  }
});
