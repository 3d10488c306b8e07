import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  findLatestClaudeMessage,
  isClaudeSessionContinuedElsewhere,
  removeClaudeSessionWithoutMessages,
} from './claude-session-file.ts';

const ID = '00000000-0000-4000-8000-000000000001';
let transcript: string;

beforeEach(async () => {
  const home = await mkdtemp(join(tmpdir(), 'home-'));
  vi.stubEnv('HOME', home).stubEnv('USERPROFILE', home);
  transcript = join(home, '.claude/projects', '-a-long-path-1x2y3z', `${ID}.jsonl`);
  await mkdir(dirname(transcript), { recursive: true });
});

const message = (entrypoint: string, second = 0) =>
  JSON.stringify({ type: 'user', uuid: 'u', entrypoint, timestamp: new Date(second * 1000).toISOString() });
const notice = '{"type":"queue-operation"}';

test('only what was said since, and through another program, continues a session elsewhere', async () => {
  const isContinued = async (...records: string[]) => {
    await writeFile(transcript, ['x'.repeat(100_000), ...records, notice, ''].join('\n'));
    return isClaudeSessionContinuedElsewhere(ID, 10_000);
  };
  expect(await isContinued(message('cli', 5), message('sdk-ts', 15))).toBe(false);
  expect(await isContinued(message('sdk-ts', 5), message('cli', 15))).toBe(true);
  expect(await findLatestClaudeMessage(ID, 'u')).toMatchObject({ entrypoint: 'sdk-ts' });
});

test('only a session without a message loses its file', async () => {
  const isKept = async (text: string) => {
    await writeFile(transcript, text);
    await removeClaudeSessionWithoutMessages(ID);
    return existsSync(transcript);
  };
  const begun = message('sdk-ts').slice(0, 20);
  expect([await isKept(''), await isKept(`${notice}\n${begun}`)]).toEqual([false, false]);
  expect([await isKept(`${notice}\n${message('sdk-ts')}\n`), await isKept(begun.repeat(10_000))]).toEqual([true, true]);
});
