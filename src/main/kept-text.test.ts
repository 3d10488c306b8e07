import { cpSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Sender } from '#desktop/index.ts';
import { createKeptText } from './kept-text.ts';

const page = {} as Sender;

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'kept-text-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('typed text is safe from the moment it arrives, outlives a damaged file, and leaves nothing once it is sent', async () => {
  const folder = temporaryFolder();
  const kept = createKeptText(folder);
  const write = async (text: string) => kept.write({ accountId: 'ada', text }, page);
  /** What the next program finds when this one is killed now, and one of the files is damaged. */
  const readAfterKill = async (damaged?: string, content = '') => {
    const copy = temporaryFolder();
    cpSync(folder, copy, { recursive: true });
    if (damaged) writeFileSync(join(copy, damaged), content);
    return createKeptText(copy).read('ada', page);
  };

  const texts = ['a thought', 'a long thought'].map((words) => JSON.stringify({ 'chat:new': words }));
  const [first, second] = texts.map((text) => [write(text), readAfterKill()] as const);
  expect(await Promise.all([first![1], second![1]])).toEqual(texts);
  await Promise.all([first![0], second![0]]);
  const files = readdirSync(folder);
  expect(files).toHaveLength(2);
  for (const file of files) {
    for (const damaged of ['', texts[1]!.slice(0, 9)]) expect(await readAfterKill(file, damaged)).toBe(texts[1]);
  }

  const emptying = write('');
  expect(await readAfterKill()).toBe('{}');
  await emptying;
  expect(readdirSync(folder)).toEqual([]);
  expect(await readAfterKill()).toBeNull();
});
