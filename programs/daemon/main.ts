import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Attachments } from './attachments.ts';
import { Log } from './log.ts';
import { createDaemonServer } from './server.ts';
import { Service } from './service.ts';
import { SupportBundles } from './support-bundles.ts';

const home = process.env['VARLUNE_HOME'] || join(homedir(), '.varlune');
const folder = join(home, 'daemon');
const workspaces = join(home, 'workspaces');
const pidFile = join(folder, 'pid');
const portFile = join(folder, 'port');

/** Running answers get this long when the daemon ends. */
const GOODBYE_MS = 1000;

const read = (path: string): string => {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch {
    return '';
  }
};
const manifest = JSON.parse(read(join(import.meta.dirname, 'package.json')) || '{}') as { version?: string };
const version = manifest.version ?? '';
/** The host writes the token whenever the machine is enrolled anew, so it is never kept here. */
const readToken = (): string => read(join(folder, 'machine-token'));

const log = new Log();
const service = new Service({
  url: process.env['VARLUNE_CLOUD_URL'] ?? '',
  readToken: () => readToken() || (process.env['VARLUNE_MACHINE_TOKEN'] ?? ''),
});
const server = createDaemonServer({
  attachments: new Attachments({ sources: join(folder, 'attachments'), workspaces }),
  supportBundles: new SupportBundles({
    inputs: join(home, 'diagnostics', 'support-input'),
    service,
    isEnrolled: () => readToken() !== '',
    readLog: () => log.text,
    version,
  }),
  log,
  workspaces,
  readToken,
  health: () => ({ pid: process.pid, version, wssConnected: service.isConnected, uptime: process.uptime() }),
  reloadToken() {
    log.add('There is a new machine token.');
    service.connect();
  },
  shutDown,
});

mkdirSync(folder, { recursive: true, mode: 0o700 });
ensureMachineId();
server.listen(0, '127.0.0.1', () => {
  const { port } = server.address() as AddressInfo;
  writeFileSync(pidFile, String(process.pid));
  writeFileSync(portFile, String(port));
  log.add(`Daemon ${version} listens on port ${port}.`);
  service.connect();
});
for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, shutDown);
// The host is gone, however it ended.
process.once('disconnect', shutDown);

/** Another daemon may have taken the place of this one; then the files are its own. */
function shutDown(): void {
  if (read(pidFile) === String(process.pid)) {
    rmSync(portFile, { force: true });
    rmSync(pidFile, { force: true });
  }
  server.close(() => process.exit());
  setTimeout(() => process.exit(), GOODBYE_MS);
}

/** The first writer decides: the host writes the same file when the daemon is late. */
function ensureMachineId(): void {
  try {
    writeFileSync(join(home, 'machine-id'), randomUUID(), { flag: 'wx' });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
}
