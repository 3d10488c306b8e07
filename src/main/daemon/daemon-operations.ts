/*
 * Turns what the pages ask about the daemon into calls on one DaemonManager and its files. Start,
 * stop, restart and status are passed on almost as they are, while sign-in and sign-out also write
 * or remove files in a fixed order. The machine id needs the most care, because the daemon and
 * this program may both write its file: it is read, waited for, written here as a last resort and
 * then read again.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import type { MethodsOf } from '#shared-types/catalogue.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { DaemonSourceVersion } from '#shared-types/desktop-records.ts';
import { errorCode, errorMessage } from '../kit/errors.ts';
import { readText } from './daemon-files.ts';
import type { DaemonManager } from './daemon-manager.ts';
import { readManifest } from './install-release.ts';

type DaemonOperation =
  | 'startupBootstrap'
  | 'daemonStatus'
  | 'getDaemonSourceVersion'
  | 'daemonRestart'
  | 'daemonStop'
  | 'logoutTeardownDaemon'
  | 'daemonLogUrl'
  | 'daemonToggleAutoRestart'
  | 'writeMachineToken'
  | 'getMachineId';

const MACHINE_ID_WAIT_MS = 5000;
const MACHINE_ID_POLL_MS = 200;

export interface DaemonOperationsOptions {
  daemon: DaemonManager;
  productFolder: string;
  /** This computer has been enrolled for the account that is signed in. */
  onEnrolled(): void;
  clock?: Clock;
}

/** What the pages may ask of the daemon's supervision. */
export function createDaemonOperations({
  daemon,
  productFolder,
  onEnrolled,
  clock = systemClock,
}: DaemonOperationsOptions): Pick<MethodsOf<DesktopChannels>, DaemonOperation> {
  const { files } = daemon;
  // One key serves all callers, since there is one file to wait for and to fall back on.
  const machineIds = new SingleFlight<'id', string>();
  return {
    startupBootstrap: () =>
      daemon.start().then(
        () => ({ success: true }),
        (error: unknown) => {
          console.error('[daemon] 启动失败:', errorMessage(error));
          return { success: false };
        },
      ),
    daemonStatus: async () => daemon.currentStatus,
    getDaemonSourceVersion: async () => sourceVersion(files.source),
    daemonRestart: () => daemon.restart(),
    daemonStop: () => daemon.stop(),
    async logoutTeardownDaemon() {
      // The token goes first and outside the try, so a daemon that will not stop does not keep it
      // here. In that case the cursor and the crash history stay.
      files.remove('machine-token');
      try {
        await daemon.stop();
        files.remove('delivery-cursor.json', 'crash-history.json');
        console.log('[daemon] 登出 teardown：daemon 已停止，本地 machine-token/cursor 已清理');
      } catch (error) {
        console.warn('[daemon] 登出 teardown：停止 daemon 失败', errorMessage(error));
      }
    },
    async daemonLogUrl() {
      const { port } = daemon.currentStatus;
      return port ? `http://localhost:${port}` : null;
    },
    daemonToggleAutoRestart: async (isEnabled) => daemon.setAutoRestart(isEnabled),
    async writeMachineToken(token) {
      await files.writeMachineToken(token);
      console.log('[daemon] machine-token 已写入本地文件');
      // A rejection here or in the write above goes to the caller, and onEnrolled is not reached.
      await daemon.reloadMachineToken();
      onEnrolled();
    },
    getMachineId: () => machineIds.run('id', () => findMachineId(join(productFolder, 'machine-id'), daemon, clock)),
  };
}

function sourceVersion(source: string): DaemonSourceVersion {
  const path = join(source, 'package.json');
  if (!existsSync(path)) return { installed: false, path };
  const manifest = readManifest(source);
  if (!manifest) console.warn('[daemon] 读取 source/package.json 失败:', path);
  // A manifest that cannot be read still counts as installed. A version that is missing or a
  // number is left out, because spreading false adds no field.
  return { installed: true, path, ...(typeof manifest?.version === 'string' && { version: manifest.version }) };
}

/** The daemon makes the id at its first start. Whoever writes the file first decides. */
async function findMachineId(path: string, daemon: DaemonManager, clock: Clock): Promise<string> {
  if (readText(path)) return readText(path);
  // Not awaited: the file is what counts, and a failed start ends in the fallback below.
  daemon.start().catch(() => {});
  const end = clock.now() + MACHINE_ID_WAIT_MS;
  // At 200 ms a pause, 5000 ms allow about 25 looks. Either an id or the time ends the loop, so
  // the read after it tells which.
  while (!readText(path) && clock.now() < end) await delay(MACHINE_ID_POLL_MS, clock);
  if (readText(path)) return readText(path);

  console.warn('[daemon] machine-id 等待 daemon 生成超时，使用兜底值（daemon 将沿用此值）');
  await mkdir(join(path, '..'), { recursive: true });
  // An empty file is what a power cut leaves.
  await writeFile(path, randomUUID(), { flag: existsSync(path) ? 'w' : 'wx' }).catch((error: unknown) => {
    // With 'wx' the write fails if somebody has made the file since existsSync looked; that id
    // then stands.
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  // Read back, not taken from the UUID above, which was not written if another writer came first.
  return readText(path);
}
