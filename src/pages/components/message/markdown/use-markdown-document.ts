import { nextTick, onScopeDispose, shallowRef, watch, type ShallowRef } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { getLocalCliChatBridge } from '#pages/platform/index.ts';
import { keepIdentities } from './block-keys.ts';
import { MarkdownDocumentCache } from './markdown-document-cache.ts';
import type { MarkdownDocument, MarkdownParseOptions } from './markdown-document.ts';
import { MarkdownWorkerScheduler } from './markdown-worker-scheduler.ts';
import { parseMarkdownWithin, plainDocument, reuseStablePrefix, unsettledLength } from './parse-markdown.ts';

const LONGEST_ON_PAGE = 32_768;
/** For a final text that has stood on the screen while it grew. */
const LONGEST_AGAIN_ON_PAGE = 4096;
/** For a stored text, which is better there at once. Beyond this, one step of the lexer can outlast the time limit. */
const LONGEST_STORED_ON_PAGE = 262_144;
/** Ordinary texts take a few milliseconds. */
const LONGEST_PAGE_PARSE = 200;

export interface MarkdownPart {
  readonly source: string;
  /** Stays the same while the text grows. */
  readonly partKey: string;
  /** An agent writes its answers in Markdown; what else it says has its own line ends. */
  readonly mode: 'assistant' | 'reasoning' | 'command_output';
  readonly streaming: boolean;
  readonly allowHorizontalRules: boolean;
}

let cache = new MarkdownDocumentCache();
onAccountEnd(() => void (cache = new MarkdownDocumentCache()));
const scheduler = new MarkdownWorkerScheduler({
  create: () => new Worker(new URL('../../../workers/localCliMarkdown.worker.ts', import.meta.url), { type: 'module' }),
  report(event, reason) {
    const { supported, api } = getLocalCliChatBridge();
    const diagnostic = { event, source: 'renderer', level: 'warn', reason, parserPath: 'markdown_worker' } as const;
    if (supported) void api.recordRendererDiagnostic(diagnostic);
  },
});

/**
 * The parsed text of a part, nothing until there is one. What is quick to parse is there at once; `onLate` tells that a
 * document has come from the worker and is on the screen.
 */
export function useMarkdownDocument(part: MarkdownPart, onLate: () => void): ShallowRef<MarkdownDocument | undefined> {
  const document = shallowRef<MarkdownDocument>();
  let latestChange = 0;
  let shownChange = 0;
  let latestPart: string | undefined;
  let latestStreamingPart: string | undefined;
  /** A text that keeps the lexer busy for too long is left to the worker, and then to the reader as it stands. */
  let way: 'page' | 'worker' | 'plain' = 'page';

  function show(change: number, next: MarkdownDocument): void {
    if (document.value && next !== document.value) keepIdentities(next, document.value);
    document.value = next;
    shownChange = change;
  }

  function isForPage(source: string, partKey: string, options: MarkdownParseOptions): boolean {
    if (way === 'worker') return false;
    const length = unsettledLength(source, options, document.value);
    if (options.streaming) return length <= LONGEST_ON_PAGE;
    return length <= LONGEST_AGAIN_ON_PAGE || partKey !== latestStreamingPart;
  }

  function update(): void {
    const { source, partKey, mode, streaming, allowHorizontalRules } = part;
    const options = { breaks: mode !== 'assistant', allowHorizontalRules, streaming };
    const change = ++latestChange;
    if (partKey !== latestPart) {
      document.value = undefined;
      way = 'page';
    }
    latestPart = partKey;
    if (streaming) latestStreamingPart = partKey;

    if (way === 'plain') return show(change, plainDocument(source));
    if (!streaming && source.length > LONGEST_STORED_ON_PAGE) way = 'worker';
    if (isForPage(source, partKey, options)) {
      const parsed = cache.parse(source, partKey, options, document.value, LONGEST_PAGE_PARSE);
      if (parsed) return show(change, parsed);
      way = 'worker';
    }
    // The last words are there at once; what they mean for the text before them can wait.
    const growing = { ...options, streaming: true };
    if (!streaming && isForPage(source, partKey, growing)) {
      const parsed = parseMarkdownWithin(LONGEST_PAGE_PARSE, source, growing, document.value);
      if (parsed) show(change, parsed);
    }
    void parseInWorker(change, source, partKey, options);
  }

  async function parseInWorker(
    change: number,
    source: string,
    partKey: string,
    options: MarkdownParseOptions,
  ): Promise<void> {
    const result = await scheduler.schedule({ partKey, source, options });
    // Text may stream faster than it is parsed: then every document is late, and still better than the one before.
    const isWanted = change === latestChange || (options.streaming && partKey === latestPart && change > shownChange);
    if (!isWanted || result.status === 'superseded' || result.status === 'rejected') return;
    const parsed =
      result.status === 'parsed'
        ? reuseStablePrefix(result.document, document.value)
        : parseWithoutWorker(source, options);
    show(change, cache.setParsed(source, partKey, options, parsed));
    await nextTick(onLate);
  }

  function parseWithoutWorker(source: string, options: MarkdownParseOptions): MarkdownDocument {
    const parsed =
      way === 'worker' ? undefined : parseMarkdownWithin(LONGEST_PAGE_PARSE, source, options, document.value);
    if (!parsed) way = 'plain';
    return parsed ?? plainDocument(source);
  }

  watch(() => [part.source, part.partKey, part.mode, part.streaming, part.allowHorizontalRules], update, {
    immediate: true,
  });
  onScopeDispose(() => {
    latestChange = Infinity;
    latestPart = undefined;
  });
  return document;
}
