import { ref, watch, onScopeDispose, type Ref } from 'vue';
import type { DiffLine } from '#app-shared/base/diff-lines.ts';
import { highlightClient, type HighlightToken } from '#pages/components/message/markdown/index.ts';
import { previewLanguageFor } from './file-kinds.ts';

export type LineColours = ReadonlyMap<DiffLine, readonly HighlightToken[]>;

/** The lines of a diff in the colours of their language, once they are known. */
export function useDiffColours(diff: () => { readonly lines: readonly DiffLine[]; readonly name: string }) {
  const colours: Ref<LineColours> = ref(new Map());
  let request: AbortController | undefined;

  watch(
    diff,
    async ({ lines, name }) => {
      request?.abort();
      colours.value = new Map();
      const language = previewLanguageFor(name);
      if (!language) return;
      const { signal } = (request = new AbortController());
      // The file as it is now and as it was: mixed, they are no text of that language.
      const versions = (['removed', 'added'] as const).map((other) =>
        lines.filter(({ kind, number }) => number !== undefined && kind !== other),
      );
      const found = await Promise.all(versions.map((version) => coloursOf(version, language, signal)));
      if (!signal.aborted) colours.value = new Map(found.flat());
    },
    { immediate: true },
  );
  onScopeDispose(() => request?.abort());
  return colours;
}

async function coloursOf(lines: readonly DiffLine[], language: string, signal: AbortSignal) {
  const source = lines.map(({ text }) => text.slice(1)).join('\n');
  const result = await highlightClient.highlight(source, language, signal);
  if (result.status !== 'highlighted') return [];
  return lines.map((line, index) => [line, result.lines[index] ?? []] as const);
}
