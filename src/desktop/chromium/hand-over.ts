import { once } from 'node:events';
import { readlink } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { boundedWait } from '#app-shared/base/clock.ts';

const ANSWER_TIMEOUT_MS = 5000;

/**
 * Tells the browser that runs on the profile what a second start of the program with these flags would tell it, but
 * without that start, which takes a quarter of a second. False where the browser cannot be reached like this.
 */
export async function handOver(profileDirectory: string, flags: readonly string[]): Promise<boolean> {
  try {
    const socket = connect(await readlink(join(profileDirectory, 'SingletonSocket')));
    socket.end(['START', profileDirectory, 'chromium', ...flags].join('\0'));
    const [answer] = (await boundedWait(once(socket, 'data'), ANSWER_TIMEOUT_MS)) as [Buffer];
    return answer.toString() === 'ACK';
  } catch {
    return false;
  }
}
