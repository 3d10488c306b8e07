import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { DaemonFiles } from './daemon-files.ts';
import type { DaemonManager } from './daemon-manager.ts';
import { createDaemonOperations } from './daemon-operations.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'daemon-operations-'));
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  return () => rmSync(folder, { recursive: true, force: true });
});

function createOperations(daemon: Partial<DaemonManager>) {
  const files = new DaemonFiles(folder);
  const clock = new ManualClock();
  const onEnrolled = vi.fn();
  const options = { daemon: { files, ...daemon } as DaemonManager, productFolder: folder, onEnrolled, clock };
  return { files, clock, onEnrolled, operations: createDaemonOperations(options) };
}

test('everybody gets the same machine id, whoever makes it', async () => {
  const file = join(folder, 'machine-id');
  const start = vi.fn().mockRejectedValue(new Error('no daemon'));
  const { clock, operations } = createOperations({ start });
  const askTwice = () => Promise.all([operations.getMachineId(), operations.getMachineId()]);

  const made = askTwice();
  await clock.advance(1000);
  writeFileSync(file, 'own\n');
  await clock.advance(1000);
  expect(await made).toEqual(['own', 'own']);

  writeFileSync(file, '');
  const missing = askTwice();
  await clock.advance(5000);
  const [id] = await missing;
  expect(id).toMatch(/^[\da-f-]{36}$/);
  expect([await missing, readFileSync(file, 'utf8'), await operations.getMachineId()]).toEqual([[id, id], id, id]);
});

test('the machine token is for this user alone, and goes with the sign-out', async () => {
  const reloadMachineToken = vi.fn(async () => {});
  const stop = vi.fn().mockRejectedValueOnce(new Error('pid=7'));
  const { files, onEnrolled, operations } = createOperations({ reloadMachineToken, stop });
  await operations.writeMachineToken('secret');
  expect([files.machineToken, onEnrolled.mock.calls.length]).toEqual(['secret', 1]);
  if (process.platform !== 'win32') expect(statSync(join(files.folder, 'machine-token')).mode & 0o777).toBe(0o600);

  files.write(7, 8);
  await operations.logoutTeardownDaemon();
  expect([files.machineToken, files.pid]).toEqual(['', 7]);
  expect(console.warn).toHaveBeenCalledWith('[daemon] 登出 teardown：停止 daemon 失败', 'pid=7');
  expect(existsSync(files.folder)).toBe(true);
});
