import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { boundedWait, delay } from '#app-shared/base/clock.ts';
import { connectToDisplay } from './chromium/x11.ts';

export interface VirtualDisplay {
  /** For the variable DISPLAY. */
  readonly name: string;
  stop(): Promise<void>;
}

const START_TIMEOUT_MS = 10_000;

/** A screen in memory with a window manager, for tests in real windows. Needs the packages "xvfb" and "openbox". */
export async function startVirtualDisplay(): Promise<VirtualDisplay> {
  const programs: ChildProcess[] = [];
  const stop = async (): Promise<void> => {
    for (const program of programs.splice(0).reverse()) {
      if (program.pid === undefined || program.exitCode !== null || program.signalCode !== null) continue;
      program.kill();
      await once(program, 'exit');
    }
  };
  try {
    // The server takes a free number and tells it when it is ready. It must not start anew whenever its last client goes.
    const server = spawn('Xvfb', ['-displayfd', '3', '-noreset', '-nolisten', 'tcp', '-screen', '0', '1600x1000x24'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    programs.push(server);
    const started = once(createInterface(server.stdio[3] as Readable), 'line');
    const [number] = (await boundedWait(Promise.race([started, once(server, 'exit')]), START_TIMEOUT_MS)) as [unknown];
    if (typeof number !== 'string') throw new Error('Xvfb did not start');
    const name = `:${number}`;

    const manager = spawn('openbox', ['--sm-disable'], { stdio: 'ignore', env: { ...process.env, DISPLAY: name } });
    programs.push(manager);
    await boundedWait(Promise.race([managerOf(name), once(manager, 'error')]), START_TIMEOUT_MS);
    return { name, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

async function managerOf(display: string): Promise<void> {
  for (;;) {
    const connection = await connectToDisplay(display);
    if (connection) return connection.close();
    await delay(20);
  }
}
