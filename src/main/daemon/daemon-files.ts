import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { writeFileAtomically } from '../kit/atomic-write.ts';

type DaemonFile = 'pid' | 'port' | 'machine-token' | 'delivery-cursor.json' | 'crash-history.json';

/** The daemon's folder in the product folder. The daemon writes where it is to be found, the host its token. */
export class DaemonFiles {
  readonly folder: string;
  /** The installed release. */
  readonly source: string;

  constructor(productFolder: string) {
    this.folder = join(productFolder, 'daemon');
    this.source = join(this.folder, 'source');
  }

  get entry(): string {
    return join(this.source, 'index.js');
  }

  /** 0 when the file is missing or holds no number; so with the port. */
  get pid(): number {
    return this.#readNumber('pid');
  }

  get port(): number {
    return this.#readNumber('port');
  }

  /** What a power cut has left names a process that has gone, and whose id another one may have by now. */
  get isPidOutdated(): boolean {
    return statSync(join(this.folder, 'pid')).mtimeMs < Date.now() - uptime() * 1000;
  }

  get machineToken(): string {
    return readText(join(this.folder, 'machine-token'));
  }

  /** Everybody who may read the file may speak for this computer. */
  writeMachineToken(token: string): Promise<void> {
    return writeFileAtomically(join(this.folder, 'machine-token'), token, { mode: 0o600 });
  }

  /** Says where a daemon is that left no files of its own, or wrong ones. */
  write(pid: number, port: number): void {
    writeFileSync(join(this.folder, 'pid'), String(pid));
    writeFileSync(join(this.folder, 'port'), String(port));
  }

  remove(...names: DaemonFile[]): void {
    for (const name of names) rmSync(join(this.folder, name), { force: true });
  }

  #readNumber(name: DaemonFile): number {
    const number = Number.parseInt(readText(join(this.folder, name)), 10);
    return number > 0 ? number : 0;
  }
}

/** Without the white space around it; empty when there is no such file. */
export function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch {
    return '';
  }
}
