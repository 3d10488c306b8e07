import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import type { SaveDialogOptions } from '#desktop/services/index.ts';
import { jsonReply } from '#dev/kit/reply.ts';
import { startStandIn } from '#dev/kit/stand-in-server.ts';
import { fetchAttachmentDownload } from './attachment-download.ts';
import { createImageOperations } from './images.ts';
import { createLocalFileOperations } from './local-files.ts';

let folder: string;
let desktop: FakeDesktop;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'desktop-files-'));
  desktop = new FakeDesktop();
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // What beforeEach returns is run by vitest after the test, so the folder goes even when an
  // expectation fails.
  return () => rmSync(folder, { recursive: true, force: true });
});

const inFolder = (...names: string[]) => join(folder, ...names);

test('local files are read whole, those of an agent only from its own folder', async () => {
  const operations = createLocalFileOperations({ opener: desktop.opener, productFolder: folder });
  writeFileSync(inFolder('Plan.PDF'), 'plan');
  writeFileSync(inFolder('odd..txt'), 'text');
  expect(await operations.readFileFromPath(inFolder('Plan.PDF'))).toEqual({
    buffer: Buffer.from('plan'),
    filename: 'Plan.PDF',
    mimeType: 'application/pdf',
    size: 4,
    lastModified: expect.any(Number) as number,
  });
  // Nobody will ever write to the pipe.
  if (process.platform !== 'win32') execFileSync('mkfifo', [inFolder('pipe')]);
  // Each name fails for its own reason: two dots in a row, no such file, a folder, and a pipe.
  // Reading the pipe would hang the test, so it has to be recognised before it is read; on Windows
  // it is simply missing.
  for (const name of ['odd..txt', 'missing', '.', 'pipe']) {
    expect(await operations.readFileFromPath(inFolder(name))).toBeNull();
  }

  const agentId = '11111111-1111-4111-8111-111111111111';
  mkdirSync(inFolder('agents', agentId, 'notes'), { recursive: true });
  // Exactly 1 MiB, the largest size that is still read; the next file is one byte longer and gives
  // no content.
  writeFileSync(inFolder('agents', agentId, 'notes/a.md'), 'a'.repeat(1024 * 1024));
  writeFileSync(inFolder('agents', agentId, 'large'), 'a'.repeat(1024 * 1024 + 1));
  symlinkSync(inFolder('Plan.PDF'), inFolder('agents', agentId, 'link'));
  // Three of these lead to Plan.PDF, which exists and can be read, so a refusal comes from the
  // rule and not from a missing file. In 'notes/../../../Plan.PDF' the three steps up go from
  // notes to the agent's folder, to agents and to the product folder.
  for (const [relativePath, length] of [
    ['notes/a.md', 1024 * 1024],
    ['large', undefined],
    ['notes/../../../Plan.PDF', undefined],
    ['link', undefined],
    ['notes', undefined],
    [inFolder('Plan.PDF'), undefined],
  ] as const) {
    const { content } = await operations.readAgentMemoryFile({ agentId, relativePath });
    // The path is compared along with the length so that a failure names its case.
    expect([relativePath, content?.length]).toEqual([relativePath, length]);
  }
});

test('only whole paths are opened, and a large log makes room', async () => {
  const operations = createLocalFileOperations({ opener: desktop.opener, productFolder: folder });
  expect(await operations.openLocalPath('relative')).toBe(false);
  // The test does not create /file: opening leaves that question to the opener, while revealing
  // answers false for a file that is gone.
  expect(await operations.openLocalPath('/file')).toBe(true);
  expect(await operations.revealLocalPath(folder)).toBe(true);
  expect(await operations.revealLocalPath(inFolder('gone'))).toBe(false);
  expect(desktop.opened).toEqual(['/file', folder]);

  mkdirSync(inFolder('logs'));
  writeFileSync(inFolder('logs/token-debug.log'), 'x'.repeat(10 * 1024 * 1024 + 1));
  // Both calls start before either has ended. One byte over 10 MiB makes the log move aside once;
  // a second move would leave 'two' alone in the new log.
  await Promise.all([operations.appendDebugLog('one'), operations.appendDebugLog('two')]);
  expect(readFileSync(inFolder('logs/token-debug.log'), 'utf8')).toBe('one\ntwo\n');
  expect(readdirSync(inFolder('logs'))).toHaveLength(2);
});

test('a picture is saved under the name that the user has agreed to', async () => {
  const asked: SaveDialogOptions[] = [];
  // One answer for each dialog, in order. The empty one stays empty and becomes undefined below,
  // as when the user cancels.
  const answers = ['a', 'b', ''].map((name) => name && inFolder(name));
  desktop.dialogs.save = async (options) => {
    asked.push(options);
    return answers.shift() || undefined;
  };
  // A picture is whatever begins with the byte 1, so the bytes need not be a real PNG.
  const window = { isImage: async (bytes: Uint8Array) => bytes[0] === 1, copyImage: vi.fn(async () => {}) };
  const images = createImageOperations({ dialogs: desktop.dialogs, mainWindow: () => window });
  const bytes = Uint8Array.of(1, 2);

  writeFileSync(inFolder('a.png'), 'older');
  expect(await images.savePng({ bytes, suggestedFileName: '  ..a: b  c ' })).toEqual({ status: 'completed' });
  // The user types 'a', which becomes a.png. That file exists and the dialog had not asked about
  // it, so a second dialog offers the full name. The answer 'b' is free as b.png and is written,
  // and the older a.png keeps its text.
  expect(asked.map(({ defaultName }) => defaultName)).toEqual(['a- b c.png', 'a.png']);
  expect([readFileSync(inFolder('a.png'), 'utf8'), existsSync(inFolder('b.png'))]).toEqual(['older', true]);

  const foreign = Uint8Array.of(9);
  expect(await images.savePng({ bytes: foreign, suggestedFileName: '' })).toMatchObject({ errorCode: 'invalid_image' });
  expect(await images.copyPng(foreign)).toMatchObject({ errorCode: 'invalid_image' });
  window.copyImage.mockRejectedValue(new Error('no clipboard'));
  expect(await images.copyImage(bytes)).toMatchObject({ errorCode: 'clipboard_failed' });

  // These bytes were turned away as a PNG above, yet saveImageAs takes them. The odd case of the
  // type still leads to .jpg, and 200 characters are cut to 120 before the extension.
  const jpeg = { bytes: foreign, mimeType: 'image/JPEG', suggestedFileName: 'x'.repeat(200) };
  expect(await images.saveImageAs(jpeg)).toEqual({ status: 'cancelled' });
  expect(asked.at(-1)!.defaultName).toBe(`${'x'.repeat(120)}.jpg`);
  mkdirSync(inFolder('album.jpg'));
  const before = readdirSync(folder);
  // Two ways to fail at writing: a folder that is missing, and a folder that already bears the
  // name.
  answers.push('/missing/folder/x.jpg', inFolder('album.jpg'));
  expect(await images.saveImageAs(jpeg)).toMatchObject({ errorCode: 'write_failed' });
  expect(await images.saveImageAs(jpeg)).toMatchObject({ errorCode: 'write_failed' });
  // A failed save may not leave a half-written file behind.
  expect(readdirSync(folder)).toEqual(before);
  // Each sign takes 3 bytes in UTF-8, so the name has 80 × 3 + 4 = 244. Where a name may have 255
  // bytes, 11 remain, too few for a temporary name that adds a UUID to it.
  answers.push(inFolder(`${'图'.repeat(80)}.jpg`));
  expect(await images.saveImageAs(jpeg)).toEqual({ status: 'completed' });
});

test('the service says where an attachment lies, in one form and for a while', async () => {
  // At the edge of what is accepted: the largest size, an empty content type and a checksum in
  // capitals.
  const sound = {
    downloadUrl: 'https://files.example/a?b#c',
    fileName: 'report.pdf',
    contentType: '',
    sizeBytes: 50 * 1024 * 1024,
    checksum: 'AB'.repeat(32),
    expiresAt: new Date(Date.now() + 60_000).toISOString(),
  };
  let reply = jsonReply(200, sound);
  // The function reads `reply` at each request, so assigning a new one is enough to change the
  // answer.
  const service = await startStandIn({ answer: () => reply });
  onTestFinished(() => service.stop());
  const ask = (id = '11111111-1111-4111-8111-111111111111') =>
    fetchAttachmentDownload({ apiBase: `${service.origin}/api/app`, fetch }, id, 'token', new AbortController().signal);

  const { downloadUrl: url, ...rest } = sound;
  expect(await ask()).toEqual({ ...rest, url, checksum: 'ab'.repeat(32) });
  expect(service.requests[0]).toMatchObject({
    path: '/api/app/attachment/11111111-1111-4111-8111-111111111111/download',
    headers: { authorization: 'Bearer token' },
  });
  expect(await ask('11111111-1111-7111-8111-111111111111')).toBeUndefined();
  // One change at a time to a sound answer: a byte too many, a user name in the address, a scheme
  // other than the web's, a time that has passed, an unknown field.
  for (const change of [
    { sizeBytes: sound.sizeBytes + 1 },
    { downloadUrl: 'https://user@files.example/' },
    { downloadUrl: 'ftp://files.example/' },
    { expiresAt: new Date(Date.now() - 1).toISOString() },
    { more: 1 },
  ]) {
    reply = jsonReply(200, { ...sound, ...change });
    expect(await ask()).toBeUndefined();
  }
  // The body is sound, so it is the redirect itself that must be refused.
  reply = jsonReply(302, sound, { location: `${service.origin}/elsewhere` });
  expect(await ask()).toBeUndefined();
});
