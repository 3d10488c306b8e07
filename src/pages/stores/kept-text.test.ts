// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, startTestPage } from '#pages/auth/testing.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { type FilesByAddress, readFiles, writeFiles } from './kept-files.ts';
import { useKeptTextStore } from './kept-text.ts';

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
  expect(writeFiles).not.toHaveBeenCalled();
  reading.resolve(new Map([['chat:new', [before!]]]));
  await vi.waitFor(() => expect(writeFiles).toHaveBeenCalled());
  expect(vi.mocked(writeFiles).mock.lastCall![1].get('chat:new')).toEqual([before, now]);
});

it('what a full disk has not taken is written again', async () => {
  const { service } = startTestPage();
  service['POST /api/auth/token'] = () => grantFor('ann');
  const write = vi.fn(async () => {});
  Object.assign(pageBridge().varlune!, { keptText: { read: async () => null, write } });
  const kept = useKeptTextStore();
  await useAuthStore().loginWithOtp('ann@example.com', '123456');
  await vi.waitFor(() => expect(kept.readings).toBe(1));

  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  write.mockClear().mockRejectedValueOnce(new Error('ENOSPC'));
  kept.keep('chat:new', 'Hello');
  await vi.advanceTimersByTimeAsync(60_000);
  const attempt = [{ accountId: 'ann', text: '{"chat:new":"Hello"}' }];
  expect(write.mock.calls).toEqual([attempt, attempt]);
});
