import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * Puts a program in the folder that can be started in place of Claude Code, and answers its path. It plays `atStart`
 * before it reads anything; the commands stand in "fake-claude.ts".
 */
export async function installFakeClaude(folder: string, atStart = ''): Promise<string> {
  const program = join(folder, 'claude');
  const quoted = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`;
  const command = [process.execPath, fileURLToPath(new URL('fake-claude.ts', import.meta.url))].map(quoted).join(' ');
  await mkdir(folder, { recursive: true });
  await writeFile(program, `#!/bin/sh\nFAKE_CLAUDE=${quoted(atStart)} exec ${command} "$@"\n`);
  await chmod(program, 0o755);
  return program;
}
