/** The file that Claude Code writes a session to. Its own reader also ends a line where a text holds U+2028. */
import { createReadStream } from 'node:fs';
import { open, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { isObject, jsonIn, type JsonObject } from '../../../kit/json.ts';
import { readAllLines } from '../../../kit/lines.ts';
import { findClaudeTranscripts } from '../../adapters/claude/claude-transcripts.ts';

/** Without the lines that are damaged; nothing when the session has no file yet. */
export async function readClaudeTranscript(sessionId: string): Promise<JsonObject[] | undefined> {
  const path = await findTranscript(sessionId);
  return path ? readRecords(path) : undefined;
}

export async function readSubagentTranscript(sessionId: string, agentId: string): Promise<JsonObject[]> {
  const path = await findTranscript(sessionId);
  return path ? readRecords(join(dirname(path), sessionId, 'subagents', `agent-${agentId}.jsonl`)) : [];
}

/** Records that Claude Code itself does not find: a full disk has cut off the line before, and they stand in the same. */
export const hiddenRecords = new WeakSet<JsonObject>();

async function readRecords(path: string): Promise<JsonObject[]> {
  const records: JsonObject[] = [];
  const stream = createReadStream(path, { highWaterMark: 1024 * 1024 });
  const onLine = (line: string): void => {
    const whole = jsonIn(line);
    const record = whole ?? jsonIn(line.slice(line.lastIndexOf('{"parentUuid":')));
    if (!isObject(record)) return;
    records.push(record);
    if (!whole) hiddenRecords.add(record);
  };
  await readAllLines(stream, onLine, Infinity);
  return records;
}

/** Of copies the newest counts. */
export const findTranscript = async (sessionId: string): Promise<string | undefined> =>
  (await findTranscripts(sessionId))[0];

export async function findTranscripts(sessionId: string): Promise<string[]> {
  const files = await findClaudeTranscripts(sessionId, projectsFolder());
  return files.filter(({ size }) => size > 0).map(({ path }) => path);
}

const projectsFolder = (): string => join(process.env.CLAUDE_CONFIG_DIR ?? join(homedir(), '.claude'), 'projects');

export interface SessionFile {
  sessionId: string;
  path: string;
  /** Another one after each change. */
  state: string;
  /** Epoch milliseconds, rounded as Claude Code does. */
  modified: number;
  /** The same of its oldest copy. */
  oldest: number;
}

/** One for each session: of copies the newest counts. Fails when the folder of all projects cannot be read. */
export async function findSessionFiles(): Promise<SessionFile[]> {
  const projects = projectsFolder();
  const filesIn = async (folder: string) => {
    const names = await readdir(join(projects, folder)).catch(() => []);
    const files = names.map(async (name) => {
      const [, sessionId] = /^([\da-f-]{36})\.jsonl$/i.exec(name) ?? [];
      const path = join(projects, folder, name);
      const found = sessionId && (await stat(path).catch(() => undefined));
      if (!found) return [];
      return [{ sessionId, path, state: `${found.mtimeMs} ${found.size}`, modified: found.mtime.getTime() }];
    });
    return (await Promise.all(files)).flat();
  };
  const files = (await Promise.all((await readdir(projects)).map(filesIn))).flat();
  const sessions = new Map<string, SessionFile>();
  for (const file of files.toSorted((a, b) => a.modified - b.modified)) {
    sessions.set(file.sessionId, { ...file, oldest: sessions.get(file.sessionId)?.oldest ?? file.modified });
  }
  return [...sessions.values()];
}

export async function isReadable(path: string): Promise<boolean> {
  try {
    await (await open(path)).close();
    return true;
  } catch {
    return false;
  }
}

const BEGINNING_BYTES = 16 * 1024;

/** Looks at the beginning of the file only: a long message is not found. */
export async function readFirstPrompt(sessionId: string, workingDirectory: string): Promise<JsonObject | undefined> {
  const project = workingDirectory.replace(/[^a-z\d]/gi, '-');
  await using file = await open(join(projectsFolder(), project, `${sessionId}.jsonl`));
  const { buffer, bytesRead } = await file.read(Buffer.alloc(BEGINNING_BYTES));
  const records = buffer.toString('utf8', 0, bytesRead).split('\n').map(jsonIn).filter(isObject);
  return records.find(({ type, isMeta }) => type === 'user' && isMeta !== true);
}
