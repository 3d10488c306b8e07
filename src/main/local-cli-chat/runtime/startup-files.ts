import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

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

/** Another text as soon as one of these files has changed, for the folder and those above it, or the folder is another one. */
export async function stateOfStartupFiles(workingDirectory: string, home: string): Promise<string> {
  const files = [...foldersFrom(workingDirectory), home].flatMap((folder) =>
    READ_ONCE.map((name) => join(folder, name)),
  );
  const changes = files.map((file) =>
    stat(file).then(
      ({ ino, mtimeMs, size }) => `${ino} ${mtimeMs} ${size}`,
      () => '',
    ),
  );
  const identity = stat(workingDirectory).then(
    ({ dev, ino }) => `${dev} ${ino}`,
    () => '',
  );
  return (await Promise.all([identity, ...changes])).join();
}

function foldersFrom(folder: string): string[] {
  const above = dirname(folder);
  return above === folder ? [folder] : [folder, ...foldersFrom(above)];
}
