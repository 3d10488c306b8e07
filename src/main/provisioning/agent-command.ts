import { randomUUID } from 'node:crypto';
import { readFile, readlink, realpath, rename, symlink } from 'node:fs/promises';
import { dirname, relative } from 'node:path';
import { writeFileAtomically } from '../kit/atomic-write.ts';

/** Leads from a place that outlives every version to the installed agent, for the user's own terminal. */
export async function placeAgentCommand(command: string, program: string, platform = process.platform): Promise<void> {
  if (command === program) return;
  const target = relative(await realpath(dirname(command)), await realpath(program));
  if (platform === 'win32') {
    // Relative to itself: no letter of the user's name can be misread.
    const script = `@"%~dp0${target}" %*\r\n`;
    const isThere = (await readFile(command, 'utf8').catch(() => '')) === script;
    return isThere ? undefined : writeFileAtomically(command, script);
  }
  if ((await readlink(command).catch(() => '')) === target) return;
  const arriving = `${command}.${randomUUID()}.tmp`;
  await symlink(target, arriving);
  await rename(arriving, command);
}
