/*
 * Tracks the files attached to unsent messages, as lists of reactive tasks in one map keyed by the
 * place of writing. startUpload lists a task and leaves upload running in the background; upload
 * writes progress and outcome into that same task, so callers watch the task and not a promise.
 * retryUpload reads the file from disk again and goes through upload once more. Tasks are removed
 * through keepOnly, which also releases their previews, whether the user, the sweep, a sent
 * message or the end of the account asks for it. keepUploads receives the map and the two
 * functions that fill it.
 */
import { defineStore } from 'pinia';
import { reactive } from 'vue';
import { wordsOf } from '#pages/auth/index.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { getOptionalPlatformAdapter } from '#pages/platform/index.ts';
import type { ChannelMessage } from '../records.ts';
import { attachmentApi } from './attachment-api.ts';
import { keepUploads } from './kept-uploads.ts';

/** A file that is attached to a message which has not been sent yet. */
export interface UploadTask {
  /**
   * Names the task on this page from the start, whereas attachmentId exists only once the service
   * has answered.
   */
  readonly localId: string;
  readonly channelId: string;
  filename: string;
  mimeType: string;
  sizeBytes: number;
  /**
   * Goes from 'uploading' to 'done' or 'error', and from 'error' back to 'uploading' on a retry.
   * Restored tasks begin as 'done'.
   */
  status: 'uploading' | 'done' | 'error';
  /** In percent. */
  progress: number;
  /**
   * An object URL, made for images only. The task owns it, and keepOnly revokes it when the task
   * is dropped.
   */
  readonly previewUrl?: string;
  /**
   * In milliseconds. A retry does not renew it, so the age of a failure counts from the first
   * start.
   */
  readonly startTime: number;
  /** What was chosen; none for one that the service had before. */
  readonly file?: File;
  /** Empty for pasted data. */
  readonly filePath?: Promise<string>;
  attachmentId?: string;
  error?: string;
}

export interface CompletedUpload {
  readonly id: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
}

const sweepInterval = 60_000;
/**
 * Checked only by the sweep, so a failure may stay up to a minute longer: one started 30 seconds
 * after a sweep is 4:30 old at the fifth sweep after it and goes at the next, aged 5:30.
 */
const failureKeptFor = 5 * 60_000;
/**
 * A File has an empty type when the browser cannot tell it, and restoreCompletedUploads refuses an
 * empty mimeType.
 */
const unknownType = 'application/octet-stream';

/** By the place in which the message is written: a channel's id, or what a thread's draft is kept under. */
export const useUploadStore = defineStore('upload', () => {
  // The functions below replace a place's list instead of changing it, and delete the key with the
  // last task.
  const uploadTasks = reactive(new Map<string, UploadTask[]>());
  const getChannelUploads = (channelId: string): readonly UploadTask[] => uploadTasks.get(channelId) ?? [];

  // The path given here counts only when the desktop finds none for the file or the lookup fails.
  function startUpload(channelId: string, file: File, path = ''): string {
    // Made reactive here because upload writes through this very reference; writes to the plain
    // object would not reach whoever watches the list.
    const task = reactive<UploadTask>({
      localId: `upload-${Date.now()}-${Math.random().toString(36).slice(2)}`,
      channelId,
      filename: file.name,
      mimeType: file.type || unknownType,
      sizeBytes: file.size,
      status: 'uploading',
      progress: 0,
      previewUrl: file.type.startsWith('image/') ? URL.createObjectURL(file) : undefined,
      startTime: Date.now(),
      file,
      filePath: getOptionalPlatformAdapter()
        ?.getFileLocalPath(file)
        .then((found) => found || path)
        .catch(() => path),
    });
    uploadTasks.set(channelId, [...getChannelUploads(channelId), task]);
    // Not awaited: a failed request ends up in the task's status and error, so the caller gets the
    // localId at once.
    void upload(task, file);
    return task.localId;
  }

  async function upload(task: UploadTask, file: File): Promise<void> {
    // Clears what an earlier try left behind, since a retry uses the same task.
    Object.assign(task, { status: 'uploading', progress: 0, error: undefined });
    try {
      const answer = await attachmentApi.uploadWithProgress(file, (percent) => (task.progress = percent));
      const { id, filename, mimeType, sizeBytes } = answer;
      // The service's name, type and size replace those read from the local file.
      Object.assign(task, { status: 'done', progress: 100, attachmentId: id, filename, mimeType, sizeBytes });
      // Awaited after the task is done, so a slow lookup does not hold up the message. A failure
      // to record the path is ignored, because the upload itself has succeeded.
      const path = await task.filePath;
      if (path)
        getOptionalPlatformAdapter()
          ?.recordAttachmentLocal(id, path)
          .catch(() => {});
    } catch (error) {
      task.status = 'error';
      task.error = wordsOf(error) || translate('attachment.uploadFailed');
    }
  }

  /** False when the file has to be chosen anew. */
  async function retryUpload(channelId: string, localId: string): Promise<boolean> {
    const task = getChannelUploads(channelId).find((each) => each.localId === localId);
    // Covers an unknown localId as well, since the status of undefined is not 'error' either.
    if (task?.status !== 'error') return false;
    const path = await task.filePath;
    if (!path) {
      task.error = translate('attachment.chooseAgain');
      return false;
    }
    // No adapter and a file that cannot be read both end as nothing here; the task stays failed
    // with a new reason.
    const file = await getOptionalPlatformAdapter()?.readFileFromPath(path);
    if (!file) {
      task.error = translate('attachment.unreadable');
      return false;
    }
    await upload(task, file);
    // True says that a new try has run, not that it succeeded: upload catches its own failure, so
    // the outcome is in the task's status.
    return true;
  }

  // Gives back how many tasks were dropped. When none is, the list is left untouched and its
  // watchers are not woken.
  function keepOnly(channelId: string, isKept: (task: UploadTask) => boolean): number {
    const tasks = getChannelUploads(channelId);
    const kept = tasks.filter(isKept);
    if (kept.length === tasks.length) return 0;
    // The browser holds on to the file behind an object URL until the URL is revoked or the page
    // goes.
    for (const task of tasks) if (!isKept(task) && task.previewUrl) URL.revokeObjectURL(task.previewUrl);
    if (kept.length > 0) uploadTasks.set(channelId, kept);
    else uploadTasks.delete(channelId);
    return tasks.length - kept.length;
  }

  const clearChannelTasks = (channelId: string): void => void keepOnly(channelId, () => false);

  /** The message would go out without them, so the user is told. */
  function cleanupOldTasks(): void {
    // Only failures age; a long upload or a finished file stays however old it is.
    const isKept = ({ status, startTime }: UploadTask): boolean =>
      status !== 'error' || Date.now() - startTime < failureKeptFor;
    // Every place is swept before the counts are looked at, so several dropped files give one
    // warning.
    const dropped = Array.from(uploadTasks.keys(), (channelId) => keepOnly(channelId, isKept));
    if (dropped.some((count) => count > 0)) uiToast.warn(translate('attachment.uploadFailed'));
  }
  setInterval(cleanupOldTasks, sweepInterval);

  /** The service has them with a message. */
  function dropSent({ attachments }: Pick<ChannelMessage, 'attachments'>): void {
    const sent = attachments?.map((file) => (typeof file === 'string' ? file : file.attachmentId)) ?? [];
    if (sent.length === 0) return;
    // The message does not say where it was written, so all places are searched. A task without an
    // attachmentId counts as empty text and stays, unless that is among the sent ids.
    for (const place of uploadTasks.keys()) keepOnly(place, ({ attachmentId = '' }) => !sent.includes(attachmentId));
  }

  /** Those of a message that was kept. False, and nothing changes, when one of them is unusable. */
  function restoreCompletedUploads(channelId: string, attachments: readonly CompletedUpload[]): boolean {
    // Checks at run time what the type only promises. A repeated id fails because findIndex gives
    // the first position: for ids a, b, a the third yields 0, not 2. An empty list passes.
    const isUsable = attachments.every(
      ({ id, filename, mimeType, sizeBytes }, index) =>
        [id, filename, mimeType].every((text) => typeof text === 'string' && text !== '') &&
        Number.isFinite(sizeBytes) &&
        sizeBytes >= 0 &&
        attachments.findIndex((other) => other.id === id) === index,
    );
    if (!isUsable) return false;
    // Comes after the check, so a refused list leaves the present tasks alone.
    clearChannelTasks(channelId);
    // These have no file, path or preview. The index in localId follows the order of the list.
    const tasks = attachments.map(({ id, filename, mimeType, sizeBytes }, index) =>
      reactive<UploadTask>({
        localId: `restored-${id}-${index}`,
        channelId,
        filename,
        mimeType,
        sizeBytes,
        status: 'done',
        progress: 100,
        attachmentId: id,
        startTime: Date.now(),
      }),
    );
    if (tasks.length > 0) uploadTasks.set(channelId, tasks);
    return true;
  }
  keepUploads(uploadTasks, restoreCompletedUploads, startUpload);

  onAccountEnd(() => {
    // Dropping tasks one place at a time also revokes their previews; a Map allows keys to be
    // deleted while they are walked.
    for (const channelId of uploadTasks.keys()) clearChannelTasks(channelId);
  });

  return {
    uploadTasks,
    getChannelUploads,
    getUploadingCount: (channelId: string) =>
      getChannelUploads(channelId).filter(({ status }) => status === 'uploading').length,
    startUpload,
    retryUpload,
    removeTask: (channelId: string, localId: string) => void keepOnly(channelId, (task) => task.localId !== localId),
    cleanupOldTasks,
    clearChannelTasks,
    dropSent,
    restoreCompletedUploads,
  };
});
