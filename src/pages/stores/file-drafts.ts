import { defineStore } from 'pinia';
import { computed, shallowReactive, watch } from 'vue';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { parseJson } from '#pages/kit/page-storage.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { useKeptTextStore } from './kept-text.ts';

export interface FileDraft {
  readonly text: string;
  /** What the file held when the user began. */
  readonly base: string;
}

const PREFIX = 'file:';

/** Where the text of a file is kept. */
export const draftPathOf = ({ localPath, displayPath, resourceId }: ResourceDescriptor): string =>
  localPath ?? displayPath ?? resourceId;

/** What the user has written into files and not saved, by path. It waits for him, wherever he goes meanwhile. */
export const useFileDrafts = defineStore('fileDrafts', () => {
  const kept = useKeptTextStore();
  const drafts = shallowReactive(new Map<string, FileDraft>());
  onAccountEnd(() => drafts.clear());

  watch(
    () => kept.readings,
    () => {
      for (const [address, text] of kept.texts) {
        if (address.startsWith(PREFIX)) drafts.set(address.slice(PREFIX.length), parseJson(text) as FileDraft);
      }
    },
    { immediate: true },
  );

  function write(path: string, draft: FileDraft | undefined): void {
    if (draft) drafts.set(path, draft);
    else drafts.delete(path);
    kept.keep(PREFIX + path, draft && draft.text !== draft.base ? JSON.stringify(draft) : '');
  }

  /** A file that was renamed meanwhile is known by what it holds, once nothing is left at its old place. */
  async function follow(path: string, content: string): Promise<void> {
    if (drafts.has(path)) return;
    for (const [former, draft] of drafts) {
      if (draft.base !== content || draft.text === content) continue;
      // The host reads no such path ("[...slug].ts"), whether the file is there or not.
      if (former.includes('..')) continue;
      if ((await getPlatformAdapter().readFileFromPath(former)) !== null || drafts.get(former) !== draft) continue;
      write(former, undefined);
      return write(path, draft);
    }
  }

  return {
    get: (path: string): FileDraft | undefined => drafts.get(path),
    write,
    follow,
    unsaved: computed(() => [...drafts].flatMap(([path, { text, base }]) => (text === base ? [] : path))),
  };
});
