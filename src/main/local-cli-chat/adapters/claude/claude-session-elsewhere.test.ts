import { mkdir, mkdtemp, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { isClaudeSessionContinuedElsewhere } from './claude-session-elsewhere.ts';

test('only what was said since, and through another program, continues a session elsewhere', async () => {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'home-')));
  vi.stubEnv('HOME', home).stubEnv('USERPROFILE', home);
  const project = home.replace(/[^a-z\d]/gi, '-');
  const transcript = join(home, '.claude/projects', project, 'a.jsonl');
  await mkdir(dirname(transcript), { recursive: true });
  const record = (entrypoint: string, second: number) =>
    JSON.stringify({ type: 'user', entrypoint, timestamp: new Date(second * 1000).toISOString() });
  const isContinued = async (...records: string[]) => {
    await writeFile(transcript, ['x'.repeat(100_000), ...records, '{"type":"mode"}', ''].join('\n'));
    return isClaudeSessionContinuedElsewhere('a', home, 10_000);
  };
  expect(await isContinued(record('cli', 5), record('sdk-ts', 15))).toBe(false);
  expect(await isContinued(record('sdk-ts', 5), record('cli', 15))).toBe(true);
});
