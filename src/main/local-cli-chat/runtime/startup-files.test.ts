import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { stateOfStartupFiles } from './startup-files.ts';

async function setUp() {
  const home = await mkdtemp(join(tmpdir(), 'startup-'));
  onTestFinished(() => rm(home, { recursive: true }));
  const put = async (path: string, text: string): Promise<void> => {
    await mkdir(dirname(join(home, path)), { recursive: true });
    await writeFile(join(home, path), text);
  };
  await put('work/app/CLAUDE.md', 'Be brief.');
  await put('.claude.json', '{"mcpServers":{"mine":{}},"numStartups":1}');
  return { home, put, state: () => stateOfStartupFiles(join(home, 'work/app'), home) };
}

test.each([
  ['its instructions', 'work/app/CLAUDE.md', 'Be very brief.', true],
  ['those of a folder above', 'work/CLAUDE.md', 'Be polite.', true],
  ["the user's settings", '.claude/settings.json', '{}', true],
  ["the user's servers", '.claude.json', '{"mcpServers":{}}', true],
  ['what Claude Code counts', '.claude.json', '{"mcpServers":{"mine":{}},"numStartups":2}', false],
  ['any other file', 'work/app/main.ts', '', false],
])('an agent would start otherwise after a change of %s', async (_, file, text, isOther) => {
  const { put, state } = await setUp();
  const before = await state();
  expect(await state()).toBe(before);
  await put(file, text);
  expect((await state()) !== before).toBe(isOther);
});

test('a folder that has taken the place of another is another one', async () => {
  const { home, state } = await setUp();
  const before = await state();
  await rename(join(home, 'work/app'), join(home, 'work/old'));
  await expect(state()).rejects.toThrow('ENOENT');
  await mkdir(join(home, 'work/app'));
  expect(await state()).not.toBe(before);
});
