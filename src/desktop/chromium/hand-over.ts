import { readlink } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';

/**
 * Tells the browser that runs on the profile what a second start of the program with these flags would tell it, but
 * without that start, which takes a quarter of a second. False where the browser cannot be reached like this. A busy one
 * answers late, and must not be asked twice.
 */
export async function handOver(profileDirectory: string, flags: readonly string[]): Promise<boolean> {
  try {
    const socket = connect(await readlink(join(profileDirectory, 'SingletonSocket')));
    socket.end(['START', profileDirectory, 'chromium', ...flags].join('\0'));
    return (await text(socket)) === 'ACK';
  } catch {
    return false;
  }
}
