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
  const states = [identityOf(workingDirectory), serversOfUser(home), ...files.map(stateOf)];
  return JSON.stringify(await Promise.all(states));
}

const foldersFrom = (folder: string): string[] => {
  const above = dirname(folder);
  return above === folder ? [folder] : [folder, ...foldersFrom(above)];
};

const identityOf = async (folder: string): Promise<unknown> => {
  const { dev, ino } = await stat(folder);
  return [dev, ino];
};

const stateOf = (file: string): Promise<unknown> =>
  stat(file).then(
    ({ ino, mtimeMs, size }) => [ino, mtimeMs, size],
    () => undefined,
  );

/** They stand in a file that Claude Code writes all the time. */
const serversOfUser = async (home: string): Promise<unknown> =>
  objectIn(jsonIn(await readFile(join(home, '.claude.json'), 'utf8').catch(() => ''))).mcpServers;
