import { access, open } from 'node:fs/promises';
import { join } from 'node:path';

const FIRST_LOOK_BYTES = 1024 * 1024;
const ROLLOUT = /^(.*)[\\/](?:archived_sessions|sessions(?:[\\/]\d+){3})[\\/](rollout-(\d+)-(\d+)-(\d+)T.*)$/;

/** Codex moves the log of a chat that is archived or restored, and the index learns of it only later. */
export async function findRollout(path: string): Promise<string> {
  const [, home = '', name = '', ...date] = ROLLOUT.exec(path) ?? [];
  const places = name ? [join(home, 'archived_sessions', name), join(home, 'sessions', ...date, name)] : [];
  for (const place of [path, ...places]) {
    const isThere = await access(place).then(
      () => true,
      () => false,
    );
    if (isThere) return place;
  }
  return path;
}

/** Where in the log of its thread the turn begins, if it does: of a long log only the end has to be read. */
export async function findStartOfTurn(path: string, turnId: string): Promise<number | undefined> {
  await using file = await open(path);
  const { size } = await file.stat();
  for (let length = Math.min(FIRST_LOOK_BYTES, size); ; length = Math.min(length * 4, size)) {
    const { buffer } = await file.read(Buffer.alloc(length), 0, length, size - length);
    const found = buffer.indexOf(`"type":"task_started","turn_id":${JSON.stringify(turnId)}`);
    if (found >= 0) return size - length + buffer.lastIndexOf('\n', found) + 1;
    if (length === size) return undefined;
  }
}
