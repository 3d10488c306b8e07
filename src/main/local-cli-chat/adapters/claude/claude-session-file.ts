import { appendFile, open, readFile, rm } from 'node:fs/promises';
import { isObject, jsonIn, type JsonObject, textIn } from '../../../kit/json.ts';
import { ENTRYPOINT } from './claude-command-line.ts';
import { type ClaudeTranscriptFile, findClaudeTranscripts } from './claude-transcripts.ts';

const END_BYTES = 64 * 1024;
const LATEST_TURN_BYTES = 1024 * 1024;

/** Whether something was said in the session since, but not through this program: in a terminal, say. */
export async function isClaudeSessionContinuedElsewhere(sessionId: string, since: number): Promise<boolean> {
  const [transcript] = await findClaudeTranscripts(sessionId);
  if (!transcript || transcript.mtimeMs <= since) return false;
  return (await readEnd(transcript, END_BYTES)).some(({ entrypoint, timestamp }) => {
    const isForeign = textIn(entrypoint) !== undefined && entrypoint !== ENTRYPOINT;
    return isForeign && Date.parse(textIn(timestamp) ?? '') > since;
  });
}

/** A message of the latest turn. */
export async function findLatestClaudeMessage(sessionId: string, uuid: string): Promise<JsonObject | undefined> {
  const [transcript] = await findClaudeTranscripts(sessionId);
  const records = transcript ? await readEnd(transcript, LATEST_TURN_BYTES) : [];
  return records.find((record) => record.uuid === uuid);
}

async function readEnd({ path, size }: ClaudeTranscriptFile, bytes: number): Promise<JsonObject[]> {
  await using file = await open(path);
  const position = Math.max(0, size - bytes);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(Math.min(size, bytes)), { position });
  return recordsIn(buffer.toString('utf8', 0, bytesRead));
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

/**
 * Claude Code goes back from the last message, parent by parent: it would know nothing of what was said before one that a
 * full disk has kept from it.
 */
export async function substituteMissingClaudeRecords(sessionId: string, substitutes: JsonObject[] = []): Promise<void> {
  const [transcript] = substitutes.length > 0 ? await findClaudeTranscripts(sessionId) : [];
  // The last line may have been cut off.
  if (transcript)
    await appendFile(transcript.path, `\n${substitutes.map((each) => `${JSON.stringify(each)}\n`).join('')}`);
}

const recordsIn = (text: string): JsonObject[] => text.split('\n').map(jsonIn).filter(isObject);
