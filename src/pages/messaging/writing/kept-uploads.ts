/** What is attached to unsent messages outlives the page with their texts. The service has the files. */
import { computed, watch } from 'vue';
import { parseJson } from '#pages/kit/page-storage.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import type { CompletedUpload, UploadTask } from './upload-store.ts';

const FILES = 'message-files:';

export function keepUploads(
  uploadTasks: ReadonlyMap<string, readonly UploadTask[]>,
  restore: (place: string, uploads: readonly CompletedUpload[]) => unknown,
): void {
  const kept = useKeptTextStore();
  const completed = computed(
    () => new Map([...uploadTasks].map(([place, tasks]) => [place, JSON.stringify(tasks.flatMap(uploadOf))])),
  );
  watch(completed, (now, before) => {
    for (const place of new Set([...before.keys(), ...now.keys()])) {
      const uploads = now.get(place) ?? '[]';
      kept.keep(FILES + place, uploads === '[]' ? '' : uploads);
    }
  });

  function readAgain(): void {
    for (const [address, text] of kept.texts) {
      if (!address.startsWith(FILES)) continue;
      const place = address.slice(FILES.length);
      if (!uploadTasks.has(place)) restore(place, (parseJson(text) ?? []) as CompletedUpload[]);
    }
  }
  watch(
    () => kept.readings,
    (count) => count > 0 && readAgain(),
    { immediate: true, flush: 'sync' },
  );
}

const uploadOf = ({ status, attachmentId: id, filename, mimeType, sizeBytes }: UploadTask): CompletedUpload[] =>
  status === 'done' && id ? [{ id, filename, mimeType, sizeBytes }] : [];
