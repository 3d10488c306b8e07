/*
 * Drives SupportBundles through create, with a mocked daemon, a manual clock and a temporary
 * folder. The tests look at three things: the answer to the page, whether the log folder stays on
 * disk, and the progress events collected in a shared list. Since polling waits on the manual
 * clock, it moves on only when a test advances the time.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import type { SupportBundleProgressEvent } from '#shared-types/desktop-records.ts';
import type { AskDaemon, DaemonAnswer } from '../daemon/index.ts';
import { SupportBundles } from './support-bundles.ts';

const requestId = '11111111-1111-4111-8111-111111111111';
const response = (body: object, status = 200): DaemonAnswer => ({ kind: 'response', status, body });
const accepted = response({ accepted: true, requestId });
/**
 * The answer for whatever the host cannot make sense of, as opposed to a refusal in proper form,
 * which is passed on.
 */
const disabled = { accepted: false, errorCode: 'DiagnosticsDisabled' };

let folder: string;
let clock: ManualClock;
let events: SupportBundleProgressEvent[];
const ask = vi.fn<AskDaemon>();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'support-'));
  clock = new ManualClock();
  events = [];
  // The mock is shared by the tests, so its answers and recorded calls must be dropped before each
  // one.
  ask.mockReset();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => rmSync(folder, { recursive: true, force: true });
});

/**
 * Has to match the path that create builds, or the checks for the folder would prove nothing.
 */
const input = () => join(folder, 'diagnostics/support-input', requestId);

function create(id = requestId, reachDaemon = async () => ({ port: 1 })) {
  const bundles = new SupportBundles({
    productFolder: folder,
    version: '1.0.0',
    locale: 'en',
    diagnostics: {
      async snapshotSupportLogs(directory) {
        mkdirSync(directory, { recursive: true });
        writeFileSync(join(directory, 'chat.log'), '');
        return ['chat.log'];
      },
    },
    ask,
    reachDaemon,
    address: () => ({ port: 1 }),
    onProgress: (event) => void events.push(event),
    clock,
  });
  return bundles.create(id);
}

test('the page learns whether the daemon takes it, and refused logs do not stay', async () => {
  const refusal = { requestId, accepted: false, errorCode: 'Busy', messageKey: 'x' };
  // The order matters: the accepted case leaves its folder behind, so the refusal after it shows
  // that an existing folder goes away.
  const cases: [DaemonAnswer, object][] = [
    [accepted, { accepted: true, requestId }],
    [response(refusal), refusal],
    [response({ ...refusal, errorCode: 'Other' }), disabled],
    [response({ accepted: true, requestId: 'other' }), disabled],
    [response({ accepted: true, requestId }, 500), disabled],
    [{ kind: 'protocol_error', status: 200 }, disabled],
    [{ kind: 'unavailable' }, disabled],
  ];
  for (const [answer, result] of cases) {
    ask.mockResolvedValue(answer);
    expect(await create()).toMatchObject(result);
    expect(existsSync(input())).toBe('accepted' in result && result.accepted);
  }
  expect(await create('no id')).toMatchObject({ requestId: 'no id', errorCode: 'ValidationError' });
  // Here the logs are already written when reaching the daemon fails, which takes the path through
  // the catch block.
  expect(await create(requestId, () => Promise.reject(new Error('no daemon')))).toMatchObject(disabled);
});

test('a daemon that is late with its answer is followed all the same, but not for ever', async () => {
  ask.mockImplementation(async () => {
    // Moves the clock by the whole limit while the request is under way, so the missing answer
    // counts as late, not as an absent daemon.
    await clock.advance(5000);
    return { kind: 'unavailable' };
  });
  expect(await create()).toEqual({ accepted: true, requestId });
  ask.mockResolvedValue({ kind: 'unavailable' });
  // Eleven minutes go past the limit of ten. Exactly one event may come out of it, the failure
  // that the host itself reports.
  await clock.advance(11 * 60_000);
  expect(events).toMatchObject([{ status: 'failed', errorCode: 'UploadFailed', progressPercent: 100 }]);
});

test('the progress of this bundle reaches the page in order until it ends', async () => {
  const event = (status: string, id = requestId) => ({ requestId: id, status });
  // The first answer is for the request, the others for one poll each. They cover a body that is
  // itself the event, one without an id, a list with a foreign event, a cursor that runs
  // backwards, and an event after the end.
  const answers: DaemonAnswer[] = [
    accepted,
    response({ ...event('packing'), progressPercent: 40 }),
    response({ status: 'no id' }),
    response({ ...event('packing'), events: [event('uploading'), event('x', 'other')], nextCursor: 7 }),
    response({ ...event('packing'), events: [], nextCursor: 3 }),
    response({ ...event('completed'), events: [event('completed'), event('later')] }),
  ];
  ask.mockImplementation(async () => answers.shift()!);
  await create();
  await clock.advance(10_000);
  expect(events.map(({ status }) => status)).toEqual(['packing', 'uploading', 'completed']);
  const cursors = ask.mock.calls.slice(1).map(([, path]) => Number(path.split('cursor=')[1]));
  // The single event moves 0 to 1, the malformed answer keeps 1, the third poll names 7, and the 3
  // after it is ignored. No sixth poll follows the completed event.
  expect(cursors).toEqual([0, 1, 1, 7, 7]);
});
