/** What is attached to unsent messages outlives the page with their texts: by its id when the service has it. */
import { computed, watch } from 'vue';
import { parseJson } from '#pages/kit/page-storage.ts';
import type { KeptFile } from '#pages/stores/kept-files.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import type { CompletedUpload, UploadTask } from './upload-store.ts';

/**
 * Sets these entries apart from the message texts in the same store.
 */
const FILES = 'message-files:';

export function keepUploads(
  uploadTasks: ReadonlyMap<string, readonly UploadTask[]>,
  restore: (place: string, uploads: readonly CompletedUpload[]) => unknown,
  begin: (place: string, file: File, path?: string) => unknown,
): void {
  const kept = useKeptTextStore();
  // The finished uploads are turned into text here, since the store keeps them as text. The files
  // stay as they are.
  const attached = computed(
    () =>
      new Map(
        [...uploadTasks].map(([place, tasks]) => [
          place,
          { uploads: JSON.stringify(tasks.flatMap(uploadOf)), files: tasks.flatMap(fileOf) },
        ]),
      ),
  );
  watch(attached, (now, before) => {
    // Places of both states are visited: one that has lost its last task is missing in `now`, gets
    // the empty defaults and is thereby cleared in the store.
    for (const place of new Set([...before.keys(), ...now.keys()])) {
      const { uploads = '[]', files = [] } = now.get(place) ?? {};
      kept.keep(FILES + place, uploads === '[]' ? '' : uploads);
      kept.keepFiles(FILES + place, files);
    }
  });

  function readAgain(): void {
    // A place may have only finished uploads or only files, so the keys of both are needed. The
    // copy also lets the store change while `restore` and `begin` run.
    for (const address of new Set([...kept.texts.keys(), ...kept.files.keys()])) {
      const place = address.slice(FILES.length);
      // A place that has tasks already is passed over, or its attachments would be there twice.
      if (!address.startsWith(FILES) || uploadTasks.has(place)) continue;
      restore(place, (parseJson(kept.texts.get(address)) ?? []) as CompletedUpload[]);
      for (const { file, path } of kept.files.get(address) ?? []) begin(place, file, path);
    }
  }
  watch(
    () => kept.readings,
    (count) => count > 0 && readAgain(),
    { immediate: true, flush: 'sync' },
  );
}

/**
 * A task counts here or in `fileOf`, not in both: once it is done its id is enough, and until then
 * the file itself is kept to begin again.
 */
const uploadOf = ({ status, attachmentId: id, filename, mimeType, sizeBytes }: UploadTask): CompletedUpload[] =>
  status === 'done' && id ? [{ id, filename, mimeType, sizeBytes }] : [];

const fileOf = ({ status, file }: UploadTask): KeptFile[] => (status !== 'done' && file ? [{ file }] : []);
