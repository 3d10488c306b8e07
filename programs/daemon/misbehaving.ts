import { spawn } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

/** What a daemon can do wrong, for tests of those who watch over it. Without any fault it behaves. */
export interface DaemonFaults {
  /** In the manifest and in the health answer. */
  version?: string;
  /** How late the port file comes; "never" leaves it out. */
  portFileAfterMs?: number | 'never';
  withoutPidFile?: boolean;
  /** Members that replace those of the health answer, or the whole text of it. */
  health?: Record<string, unknown> | string;
  /** The status of every answer. */
  status?: number;
  /** Takes requests and never answers. */
  isSilent?: boolean;
  /** Neither a signal nor a request ends it. */
  refusesToDie?: boolean;
  /** Starts a child that no signal but the last one ends. */
  hasStubbornChild?: boolean;
  exitsAfterMs?: number;
}

/** Whatever a test forgets ends by itself, later than any test. */
const LIFETIME_MS = 180_000;

/** A release folder as the host installs it, with a daemon that has these faults. */
export function writeMisbehavingRelease(folder: string, faults: DaemonFaults = {}): void {
  const { version = '1.0.0' } = faults;
  const program = `import { misbehave } from ${JSON.stringify(import.meta.url)};\nmisbehave(${JSON.stringify(faults)});\n`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'index.js'), program);
  const manifest = { version, buildId: JSON.stringify(faults), type: 'module' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest));
}

export function misbehave(faults: DaemonFaults): void {
  const { version = '1.0.0', portFileAfterMs = 0, health, status = 200 } = faults;
  const folder = join(process.env['VARLUNE_HOME'] ?? '.', 'daemon');
  setTimeout(() => process.exit(), faults.exitsAfterMs ?? LIFETIME_MS);
  if (faults.refusesToDie) for (const signal of ['SIGTERM', 'SIGINT'] as const) process.on(signal, () => {});
  if (faults.hasStubbornChild) {
    const child = `process.on('SIGTERM', () => {}); setTimeout(() => {}, ${LIFETIME_MS})`;
    spawn(process.execPath, ['-e', child], { stdio: 'ignore' });
  }

  const answer = (path: string | undefined, response: ServerResponse): void => {
    const normal = { pid: process.pid, version, wssConnected: true, uptime: process.uptime() };
    const healthText = typeof health === 'string' ? health : JSON.stringify({ ...normal, ...health });
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(path === '/health' ? healthText : '{"ok":true}', () => {
      if (path === '/shutdown' && !faults.refusesToDie) process.exit();
    });
  };
  const server = createServer((request, response) => {
    request.resume().once('end', () => {
      if (!faults.isSilent) answer(request.url, response);
    });
  });
  server.listen(0, '127.0.0.1', () => {
    mkdirSync(folder, { recursive: true });
    if (!faults.withoutPidFile) writeFileSync(join(folder, 'pid'), String(process.pid));
    if (portFileAfterMs === 'never') return;
    const { port } = server.address() as AddressInfo;
    setTimeout(() => writeFileSync(join(folder, 'port'), String(port)), portFileAfterMs);
  });
}
