import { createHash } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';

const SQLITE_BUSY = 5;
const LONGEST_SOCKET_PATH = 100;

/**
 * The running program holds a lock and listens on a local socket, where later starts report. The lock is that of an
 * empty database: the operating system frees it however the program ends, which no file of our own would be.
 */
export class LockedSingleInstance {
  readonly #folder: string;
  readonly #address: string;
  #answerSecondStart = async (): Promise<void> => {};
  #lock: DatabaseSync | undefined;
  #server: Server | undefined;

  constructor(folder: string) {
    this.#folder = folder;
    this.#address = addressOf(folder);
  }

  /** Whether this is the only running program on its data folder. If not, the running one was told of this start. */
  async acquire(): Promise<boolean> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    if (!this.#takeLock()) {
      await greet(this.#address);
      // One that was about to end has kept this start waiting until then.
      if (!this.#takeLock()) return false;
    }
    await rm(this.#address, { force: true }).catch(() => {});
    await this.#listen();
    return true;
  }

  /** The other start waits for the answer, or for the end of this program. */
  onSecondStart(answer: () => Promise<void>): void {
    this.#answerSecondStart = answer;
  }

  close(): void {
    this.#server?.close();
    this.#lock?.close();
    this.#server = this.#lock = undefined;
  }

  /** Only another program's lock is a refusal: a folder that allows no locks must not keep the program from starting. */
  #takeLock(): boolean {
    try {
      this.#lock ??= new DatabaseSync(join(this.#folder, 'instance.lock'));
      this.#lock.exec('BEGIN EXCLUSIVE');
      return true;
    } catch (error) {
      return (error as { errcode?: number }).errcode !== SQLITE_BUSY;
    }
  }

  /** Without the socket the program runs all the same; later starts then end without showing its window. */
  #listen(): Promise<void> {
    return new Promise((resolve) => {
      this.#server = createServer((socket) => {
        socket.on('error', () => {});
        socket.unref();
        void this.#answerSecondStart().finally(() => socket.end());
      });
      this.#server.unref();
      this.#server.on('error', () => resolve());
      this.#server.listen(this.#address, resolve);
    });
  }
}

function addressOf(folder: string): string {
  const nameOf = (path: string): string => createHash('sha256').update(path).digest('hex').slice(0, 32);
  if (process.platform === 'win32') return `\\\\.\\pipe\\${nameOf(folder.toLowerCase())}`;
  const own = join(folder, 'instance.sock');
  return Buffer.byteLength(own) <= LONGEST_SOCKET_PATH ? own : `/tmp/${nameOf(folder)}.sock`;
}

function greet(address: string): Promise<void> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.on('error', () => {});
    socket.on('close', () => resolve());
    socket.resume();
  });
}
