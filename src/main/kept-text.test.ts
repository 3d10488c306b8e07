import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Sender } from '#desktop/index.ts';
import { createKeptText } from './kept-text.ts';

test('typed text outlives a damaged file, and leaves nothing once it is sent', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'kept-text-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const { read, write } = createKeptText(folder);
  const page = {} as Sender;
  const text = JSON.stringify({ 'chat:new': 'a long thought' });
  await write({ accountId: 'ada', text }, page);
  const [file] = await readdir(folder);
  for (const damaged of ['', text.slice(0, 9)]) {
    await writeFile(join(folder, file!), damaged);
    expect(await read('ada', page)).toBe(text);
  }
  await write({ accountId: 'ada', text: '' }, page);
  expect(await readdir(folder)).toEqual([]);
  expect(await read('ada', page)).toBeNull();
});
