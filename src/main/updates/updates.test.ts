import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { bytesReply, emptyReply, jsonReply, redirectReply, type Reply } from '#dev/kit/reply.ts';
import { startStandIn } from '#dev/kit/stand-in-server.ts';
import type { UpdateInfo, UpdateState } from '#shared-types/updates.ts';
import { checkClientVersion, releaseTarget } from './client-version.ts';
import { FeedUpdater } from './feed-updater.ts';
import { BackgroundMaintenanceQueue } from './maintenance-queue.ts';
import { UpdateManager } from './update-manager.ts';
import { UpdateCoordinator, type UpdateCoordinatorOptions } from './update-coordinator.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const newer = { hasUpdate: true, latestVersion: '2.0.0', fileSize: 10 } as UpdateInfo;
const none = { hasUpdate: false, latestVersion: '1.0.0' } as UpdateInfo;

function createCoordinator(options: Partial<UpdateCoordinatorOptions> = {}) {
  const clock = new ManualClock();
  const maintenance = new BackgroundMaintenanceQueue();
  const checkUpdate = vi.fn<UpdateCoordinatorOptions['checkUpdate']>().mockResolvedValue(none);
  const downloadUpdate = vi.fn<UpdateCoordinatorOptions['downloadUpdate']>().mockResolvedValue();
  const states: UpdateState[] = [];
  const coordinator = new UpdateCoordinator({
    isPackaged: true,
    checkUpdate,
    downloadUpdate,
    installAndRestart: async () => {},
    runWithMaintenance: (job) => maintenance.run(job),
    onStateChanged: (state) => void states.push(state),
    clock,
    ...options,
  });
  return { coordinator, maintenance, clock, checkUpdate, downloadUpdate, states };
}

test('it looks by itself after ten seconds and then on a grid of four hours, whatever the computer sleeps', async () => {
  const { coordinator, clock, checkUpdate } = createCoordinator();
  expect(await coordinator.checkNow()).toMatchObject({ checkOutcome: 'unknown' });
  coordinator.start();
  coordinator.start();
  await clock.advance(9_999);
  expect(checkUpdate).not.toHaveBeenCalled();
  await clock.advance(4 * HOUR);
  expect(checkUpdate).toHaveBeenCalledTimes(2);
  expect(coordinator.getState()).toMatchObject({ status: 'idle', checkOutcome: 'up_to_date', updateInfo: none });

  const asleep = vi.spyOn(clock, 'now').mockReturnValue(17 * HOUR);
  coordinator.handleResume();
  await settled();
  expect(checkUpdate).toHaveBeenCalledTimes(3);
  expect(coordinator.getState().nextCheckAt).toBe(new Date(20 * HOUR).toISOString());
  asleep.mockRestore();
});

test('a failed check is silent unless somebody asked for it', async () => {
  const { coordinator, clock, checkUpdate } = createCoordinator();
  checkUpdate.mockResolvedValue(undefined);
  coordinator.start();
  await clock.advance(10_000);
  expect(coordinator.getState()).toMatchObject({ status: 'idle', errorMessage: null, checkOutcome: 'unknown' });
  expect(await coordinator.checkNow()).toMatchObject({
    errorMessage: 'Update check failed',
    checkOutcome: 'check_failed',
  });
});

test('a download gets three attempts five minutes apart, and then a button', async () => {
  const { coordinator, clock, checkUpdate, downloadUpdate, states } = createCoordinator();
  checkUpdate.mockResolvedValue(newer);
  downloadUpdate.mockRejectedValue(new Error('no network'));
  coordinator.start();
  await clock.advance(10_000);
  expect(coordinator.getState()).toMatchObject({
    status: 'retry_wait',
    attempt: 1,
    nextRetryAt: new Date(10_000 + 5 * MINUTE).toISOString(),
  });
  const joined = coordinator.checkNow();
  await clock.advance(10 * MINUTE);
  expect(await joined).toMatchObject({ status: 'failed', attempt: 3, nextRetryAt: null, errorMessage: 'no network' });
  expect(await coordinator.checkNow()).toMatchObject({ status: 'failed', checkOutcome: 'update_available' });
  expect(downloadUpdate).toHaveBeenCalledTimes(3);

  downloadUpdate.mockImplementation(async (_info, onProgress) => {
    for (const percent of [0.4, 49.6, 50.1, 250]) onProgress({ percent, transferred: percent / 10, total: 10 });
  });
  states.length = 0;
  expect(await coordinator.retryDownload()).toMatchObject({ status: 'ready', progressPercent: 100, attempt: 1 });
  expect(states.map((state) => state.progressPercent)).toEqual([0, 0, 0, 50, 100, 100]);
  checkUpdate.mockClear();
  await clock.advance(8 * HOUR);
  expect(checkUpdate).not.toHaveBeenCalled();
});

test('who asks for a failed download again gets it at once, not when the next attempt is due', async () => {
  const { coordinator, clock, checkUpdate, downloadUpdate } = createCoordinator();
  checkUpdate.mockResolvedValue(newer);
  downloadUpdate.mockRejectedValueOnce(new Error('idle'));
  coordinator.start();
  await clock.advance(10_000);
  expect(coordinator.getState().status).toBe('retry_wait');
  expect(await coordinator.retryDownload()).toMatchObject({ status: 'ready', attempt: 2, nextRetryAt: null });
});

test('an exit ends what waits; when it fails, everything goes on as before', async () => {
  const { coordinator, maintenance, clock, checkUpdate, downloadUpdate } = createCoordinator();
  checkUpdate.mockReturnValueOnce(new Promise(() => {}));
  coordinator.start();
  await clock.advance(10_000);
  const waiting = maintenance.run(async () => 'late');
  expect(coordinator.getState().status).toBe('checking');
  coordinator.sealForExit();
  maintenance.seal();
  expect(await waiting).toEqual({ status: 'cancelled' });
  expect(coordinator.getState().status).toBe('idle');

  const next = createCoordinator();
  next.checkUpdate.mockResolvedValue(newer);
  next.downloadUpdate.mockRejectedValue(new Error('no network'));
  next.coordinator.start();
  await next.clock.advance(10_000);
  next.coordinator.sealForExit();
  next.maintenance.seal();
  expect(next.coordinator.getState()).toMatchObject({ status: 'failed', nextRetryAt: null });
  expect(await next.coordinator.retryDownload()).toMatchObject({ status: 'failed' });
  next.maintenance.reopen();
  next.coordinator.reopenAfterExitFailure();
  next.downloadUpdate.mockResolvedValue();
  await next.clock.advance(10_000);
  expect(next.coordinator.getState().status).toBe('ready');
  expect(downloadUpdate).not.toHaveBeenCalled();
});

test('an installation that the program had to put off can be asked for again', async () => {
  const installAndRestart = vi.fn().mockRejectedValueOnce(new Error('remote_access_save_failed'));
  const { coordinator, checkUpdate } = createCoordinator({ isPackaged: false, installAndRestart });
  checkUpdate.mockResolvedValue(newer);
  coordinator.start();
  expect(await coordinator.installReadyUpdate()).toBe(false);
  await coordinator.checkNow();
  expect(await coordinator.installReadyUpdate()).toBe(false);
  expect(coordinator.getState()).toMatchObject({ status: 'ready', errorMessage: 'remote_access_save_failed' });
  expect(await coordinator.installReadyUpdate()).toBe(true);
});

test('an installer that fails at the exit leaves the old version, running when the user wanted it to', async () => {
  const service = await startStandIn({ answer: () => jsonReply(200, newer) });
  onTestFinished(() => service.stop());
  const desktop = new FakeDesktop();
  const updater = { download: vi.fn(async () => {}), install: vi.fn().mockRejectedValue(new Error('broken')) };
  const createManager = async () => {
    const manager: UpdateManager = new UpdateManager({
      version: '1.0.0',
      onlineService: { origin: service.origin, apiBase: '', fetch, certificateAuthority: undefined },
      updater: updater as unknown as FeedUpdater,
      maintenance: new BackgroundMaintenanceQueue(),
      services: desktop,
      startCommand: ['varlune'],
      quit: () => manager.installAtExit(),
      onStateChanged() {},
    });
    manager.coordinator.start();
    expect(await manager.operations.checkForUpdate()).toMatchObject({ status: 'ready' });
    return manager;
  };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const leaving = await createManager();
  await leaving.operations.exitForMandatoryUpdate();
  expect([leaving.isRestartDue, desktop.errors]).toEqual([false, []]);
  const staying = await createManager();
  await staying.operations.installUpdate();
  expect([staying.isRestartDue, desktop.errors]).toEqual([true, ['broken']]);
  expect(updater.install.mock.calls).toEqual([[[]], [['varlune']]]);
});

test('maintenance runs one job after another', async () => {
  const maintenance = new BackgroundMaintenanceQueue();
  const log: string[] = [];
  const job = (name: string) => () =>
    Promise.resolve(log.push(`${name} begins`))
      .then(settled)
      .then(() => void log.push(`${name} ends`));
  const failing = maintenance.run(() => Promise.reject(new Error('broken')));
  const others = [maintenance.run(job('one')), maintenance.run(job('two'))];
  await expect(failing).rejects.toThrow('broken');
  expect(await Promise.all(others)).toMatchObject([{ status: 'completed' }, { status: 'completed' }]);
  expect(log).toEqual(['one begins', 'one ends', 'two begins', 'two ends']);
});

test('the service answers the version check within five redirects, in one form', async () => {
  let answer = (_step: number): Reply => jsonReply(200, newer);
  const service = await startStandIn({ answer: ({ path }) => answer(Number(path.split('/').at(-1)) || 0) });
  onTestFinished(() => service.stop());
  const check = () => checkClientVersion({ origin: service.origin, fetch }, '1.2.3');

  expect(await check()).toEqual(newer);
  const { platform, arch } = releaseTarget;
  expect(`${service.requests[0]!.query}`).toBe(
    `platform=${platform}&arch=${arch}&channel=stable&current_version=1.2.3`,
  );
  const redirects = (count: number) => (step: number) =>
    step === count ? jsonReply(200, newer) : redirectReply(`/${step + 1}`);
  for (const [count, expected] of [
    [5, newer],
    [6, undefined],
  ] as const) {
    answer = redirects(count);
    expect(await check()).toEqual(expected);
  }
  for (const reply of [emptyReply(204), jsonReply(200, { error: {} }), jsonReply(500, newer)]) {
    answer = () => reply;
    expect(await check()).toBeUndefined();
  }
});

test('only the installer that was published for the allowed version is run', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'updates-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const installer = Buffer.from(`#!/bin/sh\necho "$@" > ${folder}/installed\n`);
  const sha512 = createHash('sha512').update(installer).digest('hex');
  const manifest = { version: '2.0.0', file: 'installer.sh', size: installer.length, sha512 };
  const feed = await startStandIn({
    answer: ({ path }) => (path.endsWith('.json') ? jsonReply(200, manifest) : bytesReply(installer)),
  });
  onTestFinished(() => feed.stop());
  const updater = new FeedUpdater({ feed: `${feed.origin}/releases/`, fetch, folder: join(folder, 'updates') });
  const download = (version: string) => updater.download(version, () => {});

  await expect(download('3.0.0')).rejects.toThrow('does not match the authorized update');
  manifest.sha512 = '0'.repeat(128);
  await expect(download('2.0.0')).rejects.toThrow('digest_mismatch');
  await expect(updater.install([])).rejects.toThrow('No update has been downloaded');
  expect(existsSync(join(folder, 'installed'))).toBe(false);

  manifest.sha512 = sha512;
  await download('2.0.0');
  await updater.install(['varlune', '--profile']);
  expect(readFileSync(join(folder, 'installed'), 'utf8')).toBe('varlune --profile\n');
});
