import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';

export interface ClaudeTranscriptFile {
  path: string;
  size: number;
  mtimeMs: number;
}

/**
 * The files of a session, the newest first: a project may have been copied with its sessions. They are looked for in
 * every project, as a session stays where it began, and only Claude Code knows how it shortens the name of a folder.
 */
export async function findClaudeTranscripts(
  sessionId: string,
  projects = join(homedir(), '.claude/projects'),
): Promise<ClaudeTranscriptFile[]> {
  if (!/^[\da-f-]{36}$/i.test(sessionId)) return [];
  const folders = await readdir(projects).catch(() => []);
  const found = await Promise.all(
    folders.map(async (folder) => {
      const path = join(projects, folder, `${sessionId}.jsonl`);
      const { size, mtimeMs } = await stat(path).catch(() => ({ size: 0, mtimeMs: undefined }));
      return mtimeMs === undefined ? [] : [{ path, size, mtimeMs }];
    }),
  );
  return found.flat().sort((a, b) => b.mtimeMs - a.mtimeMs);
}
