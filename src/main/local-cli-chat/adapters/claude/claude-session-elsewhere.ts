import { open, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isObject, jsonIn, textIn } from '../../../kit/json.ts';
import { ENTRYPOINT } from './claude-command-line.ts';

const END_BYTES = 64 * 1024;

/** Whether something was said in the session since, but not through this program: in a terminal, say. */
export async function isClaudeSessionContinuedElsewhere(
  sessionId: string,
  workingDirectory: string,
  since: number,
): Promise<boolean> {
  const project = (await realpath(workingDirectory)).replace(/[^a-z\d]/gi, '-');
  await using file = await open(join(homedir(), '.claude/projects', project, `${sessionId}.jsonl`));
  const { size, mtimeMs } = await file.stat();
  if (mtimeMs <= since) return false;
  const position = Math.max(0, size - END_BYTES);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(END_BYTES), { position });
  const records = buffer.toString('utf8', 0, bytesRead).split('\n').map(jsonIn).filter(isObject);
  return records.some(({ entrypoint, timestamp }) => {
    const isForeign = textIn(entrypoint) !== undefined && entrypoint !== ENTRYPOINT;
    return isForeign && Date.parse(textIn(timestamp) ?? '') > since;
  });
}
