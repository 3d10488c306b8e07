// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, startTestPage } from '#pages/auth/testing.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { type FilesByAddress, readFiles, writeFiles } from './kept-files.ts';
import { useKeptTextStore } from './kept-text.ts';

// Both functions are mocked, so each test decides what the files of the last page are and when
// they arrive.
vi.mock('./kept-files.ts', () => ({ readFiles: vi.fn(), writeFiles: vi.fn(async () => {}) }));

it('what was attached before the files of the last page were read is kept with them', async () => {
  const { service } = startTestPage();
  service['POST /api/auth/token'] = () => grantFor('ann');
  vi.stubGlobal('indexedDB', {});
  Object.assign(pageBridge().varlune!, { keptText: { read: async () => null, write: async () => {} } });
  const reading = Promise.withResolvers<FilesByAddress>();
  vi.mocked(readFiles).mockReturnValue(reading.promise);
  const [before, now] = ['before.txt', 'now.txt'].map((name) => ({ file: new File([''], name) }));

  const kept = useKeptTextStore();
  await useAuthStore().loginWithOtp('ann@example.com', '123456');
  kept.keepFiles('chat:new', [now!]);
  // Written now, the record would hold now.txt alone and replace the one that still lists
  // before.txt.
  expect(writeFiles).not.toHaveBeenCalled();
  reading.resolve(new Map([['chat:new', [before!]]]));
  await vi.waitFor(() => expect(writeFiles).toHaveBeenCalled());
  expect(vi.mocked(writeFiles).mock.lastCall![1].get('chat:new')).toEqual([before, now]);
});

type Write = (input: { accountId: string; text: string }) => Promise<void>;

/** The page of a new start: `write` is what the host does with a text, the other two are what it finds. */
async function startPage(write: Write, onDisk: string | null = null, files = new Map<string, FilesByAddress>()) {
  // Texts of messages lie under the account's own id. For any other id, such as the one that the
  // texts of files are written under, the host finds nothing.
  const read = async (accountId: string) => (accountId === 'ann' ? onDisk : null);
  const { service } = startTestPage();
  service['POST /api/auth/token'] = () => grantFor('ann');
  Object.assign(pageBridge().varlune!, { keptText: { read, write } });
  vi.stubGlobal('indexedDB', {});
  vi.mocked(readFiles).mockImplementation(async (account) => files.get(account));
  // The map plays the browser's store. Handed to the next startPage, it is what a new start finds
  // there.
  vi.mocked(writeFiles).mockImplementation(async (account, kept) => void files.set(account, kept));
  const kept = useKeptTextStore();
  await useAuthStore().loginWithOtp('ann@example.com', '123456');
  await vi.waitFor(() => expect(kept.readings).toBe(1));
  return kept;
}

it('what a host that stands still was told is there after a kill, unless it has heard of more since', async () => {
  let onDisk = '';
  let isStill = false;
  const write: Write = async ({ text }) => {
    // A write that never settles: the host has neither taken the text nor refused it.
    if (isStill) await new Promise(() => {});
    onDisk = text;
  };
  const files = new Map<string, FilesByAddress>();
  const held = (): string => JSON.stringify([...files.values()].flatMap((one) => [...one.keys()]));
  const kept = await startPage(write, null, files);
  kept.keep('chat:new', 'Hello');
  await vi.waitFor(() => expect(onDisk).toContain('Hello'));
  isStill = true;
  kept.keep('chat:new', '');
  kept.keep('chat:one', 'Unheard');
  // What the host has not confirmed lies in the browser's file store meanwhile, under the address
  // 'unheard'.
  await vi.waitFor(() => expect(held()).toBe('["unheard"]'));
  // The state at the kill, copied because the next page empties the entry in files.
  const left = new Map(files);

  isStill = false;
  const next = await startPage(write, onDisk, files);
  // The disk still says 'Hello' for chat:new, but its removal was kept along with the new text, so
  // it does not return.
  expect([...next.texts]).toEqual([['chat:one', 'Unheard']]);
  await vi.waitFor(() => expect(held()).toBe('[]'));
  // What was removed from there stays on the disk.
  expect(JSON.stringify(localStorage)).not.toContain('Unheard');
  next.keep('chat:one', 'Heard');
  await vi.waitFor(() => expect(onDisk).toContain('Heard'));
  // Started with the old copy and a disk that has been told 'Heard' since, the page goes by the
  // disk.
  expect([...(await startPage(write, onDisk, left)).texts]).toEqual([['chat:one', 'Heard']]);
});

it('what is kept again before the texts of the last page were read stands there once', async () => {
  const reading = Promise.withResolvers<string>();
  const { service } = startTestPage();
  service['POST /api/auth/token'] = () => grantFor('ann');
  Object.assign(pageBridge().varlune!, { keptText: { read: () => reading.promise, write: async () => {} } });
  const kept = useKeptTextStore();
  await useAuthStore().loginWithOtp('ann@example.com', '123456');
  kept.keep('chat-waiting:1', 'queued');
  kept.keep('chat:new', 'now');
  reading.resolve(JSON.stringify({ 'chat-waiting:1': 'queued', 'chat:new': 'before' }));
  await vi.waitFor(() => expect(kept.readings).toBe(1));
  // An equal text is not doubled. Differing ones are joined, the earlier first, with an empty line
  // between them.
  expect([...kept.texts.values()]).toEqual(['queued', 'before\n\nnow']);
});

it('what returns right after it has gone from elsewhere is written at once: the program may be ending', async () => {
  const written: string[] = [];
  const kept = await startPage(async ({ text }) => void written.push(text));
  kept.keep('chat:waiting', 'Later');
  await vi.waitFor(() => expect(written.at(-1)).toContain('Later'));
  vi.useFakeTimers();
  kept.keep('chat:waiting', '');
  // A text can move between addresses: taken from one, it is put in another a moment later. With
  // the removal already on the disk, a delayed second write would leave the text nowhere if the
  // program ended in between.
  await vi.advanceTimersByTimeAsync(1);
  expect(written.at(-1)).not.toContain('Later');
  kept.keep('chat:one', 'Later');
  await vi.advanceTimersByTimeAsync(1);
  expect(written.at(-1)).toContain('Later');
});

it('what a full disk has not taken is written again', async () => {
  const write = vi.fn(async () => {});
  const kept = await startPage(write);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Clearing first drops the writes of the start. Then the first write fails and the next
  // succeeds, so the minute must show two equal attempts and no third.
  write.mockClear().mockRejectedValueOnce(new Error('ENOSPC'));
  kept.keep('chat:new', 'Hello');
  await vi.advanceTimersByTimeAsync(60_000);
  const attempt = [{ accountId: 'ann', text: expect.stringContaining('"chat:new":"Hello"') }];
  expect(write.mock.calls).toEqual([attempt, attempt]);
});

it('a word in a message does not write the long text of a file anew, which stood beside it once', async () => {
  const onDisk = new Map<string, string>();
  const write = vi.fn<Write>(async ({ accountId, text }) => void onDisk.set(accountId, text));
  const kept = await startPage(write, JSON.stringify({ 'chat:new': 'Hello', 'file:/long.md': 'Long' }));
  // The common record is split at the start. The file's text is written under its own id first;
  // were the messages' record replaced before that, a kill in between would lose it.
  expect([...onDisk.values()]).toEqual(['{"file:/long.md":"Long","":"1"}', '{"chat:new":"Hello","":"1"}']);
  write.mockClear();
  kept.keep('chat:new', 'Hello Ann');
  await vi.waitFor(() => expect(write).toHaveBeenCalled());
  // One write, for the messages alone; the number under the empty key goes from 1 to 2.
  expect(write.mock.calls).toEqual([[{ accountId: 'ann', text: '{"chat:new":"Hello Ann","":"2"}' }]]);
});
