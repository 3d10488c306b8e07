import { mkdtemp, rm, symlink, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readLocalImage } from '../resources/local-image.ts';
import { createPageOriginMatcher } from './sender-validation.ts';

test.each([
  ['http://localhost:5173/', 'http://localhost:5173/chat?a#b', true],
  ['http://localhost:5173/', 'http://localhost:5174/', false],
  ['http://localhost:5173/', 'https://localhost:5173/', false],
  ['https://varlune.invalid/', 'https://varlune.invalid@evil.example/', false],
  ['file:///opt/app/index.html', 'file:///opt/app/index.html?a#b', true],
  ['file:///opt/app/index.html', 'file:///opt/app/other.html', false],
  ['file:///opt/app/index.html', 'file://server/opt/app/index.html', false],
  ['data:text/html,x', 'data:text/html,x', false],
  ['', '', false],
])('the pages at %j are those at %j: %j', (page, candidate, isTrusted) => {
  expect(createPageOriginMatcher(page)(candidate)).toBe(isTrusted);
});

const LARGEST = 20 * 1024 * 1024;
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'local-image-'));
  await writeFile(join(folder, 'photo.JPG'), 'jpeg');
  await writeFile(join(folder, 'notes.txt'), 'text');
  await symlink(join(folder, 'photo.JPG'), join(folder, 'link.png'));
  for (const [name, size] of Object.entries({ 'largest.png': LARGEST, 'larger.png': LARGEST + 1 })) {
    await writeFile(join(folder, name), '');
    await truncate(join(folder, name), size);
  }
});
afterAll(() => rm(folder, { recursive: true }));

test.each<[string, string | undefined, string]>([
  ['photo.JPG', undefined, 'image/jpeg'],
  ['photo.JPG', 'text/plain', 'not_image'],
  ['notes.txt', undefined, 'not_image'],
  ['notes.txt', ' Image/PNG ', 'image/png'],
  ['link.png', undefined, 'not_image'],
  ['.', undefined, 'not_image'],
  ['largest.png', undefined, 'image/png'],
  ['larger.png', undefined, 'too_large'],
  ['missing.png', undefined, 'missing'],
])('the picture %s, said to be %s, is answered as %s', async (name, type, expected) => {
  const answer = await readLocalImage(join(folder, name), type);
  expect(answer.status === 'available' ? answer.mimeType : answer.reason).toBe(expected);
});
