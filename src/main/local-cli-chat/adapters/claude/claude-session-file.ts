/** The file that Claude Code writes a session to, where it lies as long as the session works in its first folder. */
import { open, readFile, realpath, rm, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isObject, jsonIn, type JsonObject, textIn } from '../../../kit/json.ts';
import { ENTRYPOINT } from './claude-command-line.ts';

export interface ClaudeSessionPlace {
  sessionId: string;
  workingDirectory: string;
}

const END_BYTES = 64 * 1024;

/** Whether something was said in the session since, but not through this program: in a terminal, say. */
export async function isClaudeSessionContinuedElsewhere(place: ClaudeSessionPlace, since: number): Promise<boolean> {
  await using file = await open(await pathOf(place));
  const { size, mtimeMs } = await file.stat();
  if (mtimeMs <= since) return false;
  const position = Math.max(0, size - END_BYTES);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(END_BYTES), { position });
  return recordsIn(buffer.toString('utf8', 0, bytesRead)).some(({ entrypoint, timestamp }) => {
    const isForeign = textIn(entrypoint) !== undefined && entrypoint !== ENTRYPOINT;
    return isForeign && Date.parse(textIn(timestamp) ?? '') > since;
  });
}

/**
 * Claude Code neither resumes a session that has a file without a message nor begins it anew. An agent that dies right
 * after its first message has come leaves one, and so does a full disk.
 */
export async function removeClaudeSessionWithoutMessages(place: ClaudeSessionPlace): Promise<void> {
  const path = await pathOf(place);
  if ((await stat(path)).size > END_BYTES) return;
  const hasMessages = recordsIn(await readFile(path, 'utf8')).some(({ uuid }) => uuid !== undefined);
  if (!hasMessages) await rm(path);
}

async function pathOf({ sessionId, workingDirectory }: ClaudeSessionPlace): Promise<string> {
  const project = (await realpath(workingDirectory)).replace(/[^a-z\d]/gi, '-');
  return join(homedir(), '.claude/projects', project, `${sessionId}.jsonl`);
}

const recordsIn = (text: string): JsonObject[] => text.split('\n').map(jsonIn).filter(isObject);
