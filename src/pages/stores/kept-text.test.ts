// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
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
