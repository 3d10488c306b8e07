// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest';
import { nextTick } from 'vue';
import { startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { getPlatformAdapter, setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { attachmentApi, type UploadedAttachment } from './attachment-api.ts';
import { useUploadStore } from './upload-store.ts';

/**
 * sizeBytes is 3 because the file below holds the three bytes of 'abc'.
 */
const stored: UploadedAttachment = { id: 'a1', filename: 'a.pdf', mimeType: 'application/pdf', sizeBytes: 3 };
const file = new File(['abc'], 'a.pdf', { type: 'application/pdf' });
const spy = () => vi.spyOn(attachmentApi, 'uploadWithProgress');
let upload: ReturnType<typeof spy>;
/**
 * The three adapter members that the store calls. A test can queue one different answer with
 * mockResolvedValueOnce; after that call the default path or file comes back.
 */
const desktop = {
  getFileLocalPath: vi.fn(async (_file: File) => '/home/ann/a.pdf'),
  readFileFromPath: vi.fn(async (_path: string): Promise<File | null> => file),
  recordAttachmentLocal: vi.fn(async () => ({ status: 'recorded' })),
};

beforeEach(() => {
  startTestPage();
  upload = spy();
  // The spread keeps the other members of the adapter already installed, so startTestPage has to
  // run first.
  setPlatformAdapter({ ...getPlatformAdapter(), ...desktop } as PlatformAdapter);
});

it('uploads, tells how far it is, and where the file lies on this computer', async () => {
  const uploads = useUploadStore();
  // Holding the answer open keeps the task in 'uploading' until the test resolves it.
  const answer = Promise.withResolvers<UploadedAttachment>();
  upload.mockImplementation((_, onProgress) => {
    // The store's upload runs synchronously as far as its first await, so the 40 is already on the
    // task when startUpload returns.
    onProgress?.(40);
    return answer.promise;
  });
  uploads.startUpload('here', file);
  expect(uploads.getChannelUploads('here')).toMatchObject([{ status: 'uploading', progress: 40 }]);
  expect(uploads.getUploadingCount('here')).toBe(1);
  answer.resolve(stored);
  // The store records the path only after it has marked the task done, so waiting for this call
  // also makes the next assertion reliable.
  await vi.waitFor(() => expect(desktop.recordAttachmentLocal).toHaveBeenCalledWith('a1', '/home/ann/a.pdf'));
  expect(uploads.getChannelUploads('here')).toMatchObject([{ status: 'done', progress: 100, attachmentId: 'a1' }]);
  await endAccount();
  expect(uploads.getChannelUploads('here')).toEqual([]);
});

it('reads a file again for a new try, and cannot do so for what was pasted', async () => {
  const uploads = useUploadStore();
  upload.mockRejectedValueOnce(new Error('Attachment upload failed (500)')).mockResolvedValueOnce(stored);
  const localId = uploads.startUpload('here', file);
  // The retry has to wait for this failure, because retryUpload refuses a task whose status is not
  // 'error'.
  await vi.waitFor(() => expect(uploads.getChannelUploads('here')[0]!.error).toBe('Attachment upload failed (500)'));
  expect(await uploads.retryUpload('here', localId)).toBe(true);
  expect(uploads.getChannelUploads('here')[0]!.status).toBe('done');

  // Has to be queued before startUpload, which asks for the path at once. An empty answer with no
  // fallback path leaves nothing to read again, so the retry gives false.
  desktop.getFileLocalPath.mockResolvedValueOnce('');
  upload.mockRejectedValueOnce(new Error('Attachment upload network error'));
  const pasted = uploads.startUpload('there', file);
  await vi.waitFor(() => expect(uploads.getChannelUploads('there')[0]!.status).toBe('error'));
  expect(await uploads.retryUpload('there', pasted)).toBe(false);
});

it('drops a failed file after five minutes', async () => {
  // The clock is replaced before the store is created; otherwise the store's setInterval would run
  // on real time.
  vi.useFakeTimers();
  const uploads = useUploadStore();
  upload.mockRejectedValue(new Error('no'));
  uploads.startUpload('here', file);
  // The sweep at four minutes sees an age of 240,000 ms, below the limit of 300,000, and keeps the
  // task. At five minutes the age equals the limit, which is no longer below it, so the task goes.
  await vi.advanceTimersByTimeAsync(4 * 60_000);
  expect(uploads.getChannelUploads('here')).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(uploads.getChannelUploads('here')).toHaveLength(0);
});

it('takes back the files of a kept message, all or none', () => {
  const uploads = useUploadStore();
  expect(uploads.restoreCompletedUploads('here', [stored])).toBe(true);
  // The second 'b' is found first at index 0, not at its own index 1, so the whole list is
  // refused.
  expect(
    uploads.restoreCompletedUploads('here', [
      { ...stored, id: 'b' },
      { ...stored, id: 'b' },
    ]),
  ).toBe(false);
  expect(uploads.restoreCompletedUploads('here', [{ ...stored, sizeBytes: NaN }])).toBe(false);
  // Both refused lists left the first restore in place.
  expect(uploads.getChannelUploads('here')).toMatchObject([{ attachmentId: 'a1', status: 'done' }]);
  // An empty list is valid and clears the place.
  expect(uploads.restoreCompletedUploads('here', [])).toBe(true);
  expect(uploads.getChannelUploads('here')).toEqual([]);
});

it('what is attached outlives the page, unless it was sent or removed', async () => {
  const [uploads, kept] = [useUploadStore(), useKeptTextStore()];
  kept.texts.set('message-files:here', JSON.stringify([stored]));
  // The next line asserts without awaiting, so a change of readings has to bring the files back
  // synchronously.
  kept.readings += 1;
  expect(uploads.getChannelUploads('here')).toMatchObject([{ status: 'done', attachmentId: 'a1', filename: 'a.pdf' }]);
  uploads.restoreCompletedUploads('there', [{ ...stored, id: 'a2' }]);
  // Kept texts are compared only after a tick has passed for the store's changes to reach them.
  await nextTick();
  uploads.clearChannelTasks('here');
  await nextTick();
  expect([...kept.texts]).toEqual([['message-files:there', JSON.stringify([{ ...stored, id: 'a2' }])]]);
});

it('what the service has not got yet is uploaded again by the next page', async () => {
  const [uploads, kept] = [useUploadStore(), useKeptTextStore()];
  // The answers are used up in order: the first upload 'here' fails, the one 'there' fails, and
  // the retry 'there' succeeds.
  upload.mockRejectedValueOnce(new Error('no')).mockRejectedValueOnce(new Error('no')).mockResolvedValueOnce(stored);
  uploads.startUpload('here', file);
  await vi.waitFor(() => expect(kept.files.get('message-files:here')).toEqual([{ file }]));

  // The desktop finds no path for the file this time, so the retry can succeed only through the
  // path kept beside it.
  desktop.getFileLocalPath.mockResolvedValueOnce('');
  kept.files.set('message-files:there', [{ file, path: '/home/ann/a.pdf' }]);
  kept.readings += 1;
  await vi.waitFor(() => expect(uploads.getChannelUploads('there')[0]!.status).toBe('error'));
  expect(await uploads.retryUpload('there', uploads.getChannelUploads('there')[0]!.localId)).toBe(true);
  await vi.waitFor(() => expect(kept.files.has('message-files:there')).toBe(false));
});
