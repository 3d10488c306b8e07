import { spawn, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { impatientClock } from '#dev/agents/impatient-clock.ts';
import { type DaemonFaults, writeMisbehavingRelease } from '../../../programs/daemon/misbehaving.ts';
import { isAlive } from '../kit/process-tree.ts';
import { DaemonManager, type DaemonManagerOptions } from './daemon-manager.ts';
import { findScriptProcesses } from './daemon-processes.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'daemon-manager-'));
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  return () => rmSync(folder, { recursive: true, force: true });
});

/** A daemon has all the time that a busy machine takes to start it, and crashes that take long count as one series. */
const patientClock = (clock = systemClock): Clock => ({ ...clock, now: () => 0 });

/** What another run of the program on the same profile does is what another manager does. */
function manage(options: Partial<DaemonManagerOptions> = {}) {
  const manager = new DaemonManager({
    productFolder: join(folder, 'product'),
    releaseFolder: join(folder, 'release'),
    serviceOrigin: 'https://service.invalid',
    runtime: () => process.execPath,
    certificateFile: () => '',
    onChange() {},
    stopLimits: { graceMs: 300, killMs: 60_000 },
    clock: patientClock(),
    ...options,
  });
  onTestFinished(() => manager.stop());
  return manager;
}

const release = (faults?: DaemonFaults): void => writeMisbehavingRelease(join(folder, 'release'), faults);
const daemons = (): Promise<number[]> =>
  findScriptProcesses([process.execPath], join(folder, 'product/daemon/source/index.js'));

test('a daemon that runs is taken over by the next start, unless it is of another version', async () => {
  release();
  const first = manage();
  await first.start();
  const { pid } = first.currentStatus;
  expect(first.currentStatus).toMatchObject({ running: true, healthy: true, version: '1.0.0', wssConnected: true });
  // The program dies here: nobody watches the daemon any more.
  first.setAutoRestart(false);

  const second = manage();
  await second.start();
  expect(second.currentStatus).toMatchObject({ healthy: true, pid });

  // Neither file leads to it any more.
  second.files.write(1, 1);
  const third = manage();
  await third.start();
  expect([third.currentStatus.pid, third.files.pid]).toEqual([pid, pid]);

  release({ version: '2.0.0' });
  const fourth = manage();
  expect(await fourth.ensureInstalled()).toEqual({ version: '2.0.0' });
  await fourth.start();
  expect(fourth.currentStatus).toMatchObject({ healthy: true, version: '2.0.0' });
  expect(await daemons()).toEqual([fourth.currentStatus.pid]);

  await fourth.stop();
  expect(fourth.currentStatus).toEqual({ running: false, healthy: false, autoRestartEnabled: true });
  expect([await daemons(), readdirSync(fourth.files.folder)]).toEqual([[], ['source']]);
});

test('files that lead to somebody else by now harm nobody', async () => {
  const requests: string[] = [];
  let answeredPid: number | undefined;
  const stranger = createServer(({ method, url, headers }, response) => {
    requests.push([method, url, headers.authorization].join(' '));
    response.end(JSON.stringify({ pid: answeredPid, version: '1.0.0' }));
  });
  await new Promise<void>((resolve) => void stranger.listen(0, '127.0.0.1', resolve));
  const manager = manage();
  // An editor that has the script open, say.
  const bystander = spawn('tail', ['-f', '/dev/null', manager.files.entry], { stdio: 'ignore' });
  answeredPid = bystander.pid;
  onTestFinished(() => {
    bystander.kill();
    stranger.close();
  });
  release({ portFileAfterMs: 400 });
  mkdirSync(manager.files.source, { recursive: true });
  await manager.files.writeMachineToken('secret');
  manager.files.write(process.pid, (stranger.address() as AddressInfo).port);

  await manager.start();
  expect(manager.currentStatus).toMatchObject({ healthy: true, version: '1.0.0' });
  expect(manager.currentStatus.pid).not.toBe(process.pid);
  await manager.stop();
  expect(isAlive(bystander.pid!)).toBe(true);

  // He has learned the id of a daemon that has ended without clearing up, and taken its port.
  const { pid } = spawnSync(process.execPath, ['--version']);
  manager.files.write((answeredPid = pid), (stranger.address() as AddressInfo).port);
  await manager.start();
  expect(manager.currentStatus.healthy).toBe(true);
  expect(manager.currentStatus.pid).not.toBe(pid);
  expect(new Set(requests)).toEqual(new Set(['GET /health ']));
});

test('a daemon that crashes again and again is left alone after five restarts, but not for ever', async () => {
  const clock = patientClock(impatientClock(250, 1000, 2000, 4000, 8000, 16_000, 10_000));
  release({ exitsAfterMs: 10, portFileAfterMs: 'never' });
  const manager = manage({ clock });
  const restarts = (): number => vi.mocked(console.warn).mock.calls.filter(([line]) => /自动重启/.test(line)).length;
  await manager.start();
  await vi.waitFor(() => expect(console.error).toHaveBeenCalledWith('[daemon] 60s 内崩溃 5 次，停止自动重启'));
  expect([restarts(), manager.currentStatus.running]).toEqual([5, false]);

  release();
  const other = manage();
  await other.start();
  await vi.waitFor(() => expect(manager.currentStatus.pid).toBe(other.currentStatus.pid));
});

test('what was told to stop does not come back, and nothing of it is left', async () => {
  release({ exitsAfterMs: 300 });
  const manager = manage();
  await manager.start();
  await vi.waitFor(() => expect(manager.currentStatus.running).toBe(false));
  await manager.stop();
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(await daemons()).toEqual([]);

  release({ refusesToDie: true, hasStubbornChild: true });
  await manager.start();
  const { pid } = manager.currentStatus;
  await manager.stop();
  expect(() => process.kill(-pid!, 0)).toThrow('ESRCH');
});

test('a daemon of an earlier run is stopped also where no list of processes names it', async () => {
  release();
  const first = manage();
  first.setAutoRestart(false);
  await first.start();
  await manage({ runtime: () => join(folder, 'another-runtime') }).stop();
  await vi.waitFor(async () => expect(await daemons()).toEqual([]));
});

test('a page that asks for the daemon while the program ends gets none', async () => {
  release();
  const manager = manage();
  await manager.start();
  await Promise.all([manager.close(), manager.start(), manager.restart()]);
  expect(await daemons()).toEqual([]);
});

test('a runtime that does not start keeps nobody from ending', async () => {
  release();
  const manager = manage({ runtime: () => join(folder, 'missing') });
  await manager.start();
  await manager.stop();
  expect(manager.currentStatus.running).toBe(false);
});

test('a release is installed whole, and once', async () => {
  release({ version: '3.0.0' });
  const manager = manage();
  const { source } = manager.files;
  mkdirSync(source, { recursive: true });
  writeFileSync(join(source, 'index.js'), 'half of it');
  await manager.ensureInstalled();
  await manager.start();
  expect(manager.currentStatus.version).toBe('3.0.0');

  writeFileSync(join(source, 'added'), '');
  await manager.ensureInstalled();
  expect(readdirSync(source)).toContain('added');

  rmSync(join(folder, 'release/package.json'));
  await expect(manager.ensureInstalled()).rejects.toThrow('找不到 daemon release package.json');
});
