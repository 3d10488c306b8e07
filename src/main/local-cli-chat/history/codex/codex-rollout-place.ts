import { open } from 'node:fs/promises';

const FIRST_LOOK_BYTES = 1024 * 1024;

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
