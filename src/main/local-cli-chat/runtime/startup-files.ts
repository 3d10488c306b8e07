import { statSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { jsonIn, objectIn } from '../../kit/json.ts';

/** What Claude Code reads when it starts, and not again before the first message. */
const READ_ONCE = [
  'CLAUDE.md',
  'CLAUDE.local.md',
  '.mcp.json',
  '.claude/CLAUDE.md',
  '.claude/settings.json',
  '.claude/settings.local.json',
  '.claude/agents',
  '.claude/commands',
  '.claude/rules',
  '.claude/skills',
  '.git/HEAD',
];

/** Another text as soon as one of these has changed, in the folder or above it, or the folder has given way to another. */
export async function stateOfStartupFiles(workingDirectory: string, home: string): Promise<string> {
  const folders = [...foldersFrom(workingDirectory), home];
  const files = folders.flatMap((folder) => READ_ONCE.map((name) => join(folder, name)));
  const states = await Promise.all([identityOf(workingDirectory), serversOfUser(home)]);
  return JSON.stringify([...states, ...files.map(stateOf)]);
}

const foldersFrom = (folder: string): string[] => {
  const above = dirname(folder);
  return above === folder ? [folder] : [folder, ...foldersFrom(above)];
};

const identityOf = async (folder: string): Promise<unknown> => {
  const { dev, ino } = await stat(folder);
  return [dev, ino];
};

/** A hundred files, most of them missing: asked for one by one in the background they take a hundred times as long. */
function stateOf(file: string): unknown {
  try {
    const found = statSync(file, { throwIfNoEntry: false });
    return found && [found.ino, found.mtimeMs, found.size];
  } catch {
    return undefined;
  }
}

/** They stand in a file that Claude Code writes all the time. */
const serversOfUser = async (home: string): Promise<unknown> =>
  objectIn(jsonIn(await readFile(join(home, '.claude.json'), 'utf8').catch(() => ''))).mcpServers;
