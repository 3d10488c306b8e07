import { open, readFile, rm } from 'node:fs/promises';
import { isObject, jsonIn, type JsonObject, textIn } from '../../../kit/json.ts';
import { ENTRYPOINT } from './claude-command-line.ts';
import { findClaudeTranscripts } from './claude-transcripts.ts';

const END_BYTES = 64 * 1024;

/** Whether something was said in the session since, but not through this program: in a terminal, say. */
export async function isClaudeSessionContinuedElsewhere(sessionId: string, since: number): Promise<boolean> {
  const [transcript] = await findClaudeTranscripts(sessionId);
  if (!transcript || transcript.mtimeMs <= since) return false;
  await using file = await open(transcript.path);
  const position = Math.max(0, transcript.size - END_BYTES);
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
export async function removeClaudeSessionWithoutMessages(sessionId: string): Promise<void> {
  for (const { path, size } of await findClaudeTranscripts(sessionId)) {
    if (size > END_BYTES) continue;
    const hasMessages = recordsIn(await readFile(path, 'utf8')).some(({ uuid }) => uuid !== undefined);
    if (!hasMessages) await rm(path);
  }
}

const recordsIn = (text: string): JsonObject[] => text.split('\n').map(jsonIn).filter(isObject);
