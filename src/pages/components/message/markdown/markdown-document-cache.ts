/*
 * Keeps the documents of finished texts in a map bounded by entries and estimated bytes. `parse`
 * looks there first and runs the parser on a miss, and `setParsed` stores the result or a document
 * the caller already has. Both treat a streaming text as passing: it is neither looked up nor
 * stored. Hashes find an entry, but the full texts and options decide whether it counts.
 */
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { estimateRetainedBytes } from '#pages/local-cli-chat/timeline/history-memory-cache.ts';
import { fnv1aHash, type MarkdownDocument, type MarkdownParseOptions } from './markdown-document.ts';
import { parseMarkdownWithin } from './parse-markdown.ts';

const ENTRIES = 256;
const BYTES = 12 * 1024 * 1024;

interface Entry {
  readonly partKey: string;
  readonly source: string;
  readonly options: MarkdownParseOptions;
  readonly document: MarkdownDocument;
  readonly bytes: number;
}

/** The documents of finished texts, so that a conversation that is opened again is not parsed again. */
export class MarkdownDocumentCache {
  readonly #entries = new BoundedMap<string, Entry>({ entries: ENTRIES, bytes: BYTES, sizeOf: ({ bytes }) => bytes });

  /** Gives up after `timeLimit` milliseconds, without an answer. */
  parse(
    source: string,
    partKey: string,
    options: MarkdownParseOptions,
    previous?: MarkdownDocument,
    timeLimit = Infinity,
  ): MarkdownDocument | undefined {
    const known = options.streaming ? undefined : this.#find(source, partKey, options);
    if (known) return known;
    const document = parseMarkdownWithin(timeLimit, source, options, previous);
    // When time runs out there is no document, and nothing is stored, so a later call starts over.
    return document && this.setParsed(source, partKey, options, document);
  }

  setParsed(
    source: string,
    partKey: string,
    options: MarkdownParseOptions,
    document: MarkdownDocument,
  ): MarkdownDocument {
    if (options.streaming) return document;
    const key = documentCacheKey(source, partKey, options);
    const bytes = estimateRetainedBytes(document);
    // Deleted before the size is checked: otherwise a document too large to keep would leave an
    // older one under its key.
    this.#entries.delete(key);
    if (bytes <= BYTES) this.#entries.set(key, { partKey, source, options, document, bytes });
    return document;
  }

  #find(source: string, partKey: string, options: MarkdownParseOptions): MarkdownDocument | undefined {
    const entry = this.#entries.get(documentCacheKey(source, partKey, options));
    // The key holds hashes and lengths, which two texts may share, so a hit counts when the texts
    // and both options are equal too.
    const isSame =
      entry?.source === source &&
      entry.partKey === partKey &&
      entry.options.breaks === options.breaks &&
      entry.options.allowHorizontalRules === options.allowHorizontalRules;
    return isSame ? entry.document : undefined;
  }
}

/**
 * `streaming` is left out of the key because streaming texts do not get this far within the cache.
 */
export function documentCacheKey(source: string, partKey: string, options: MarkdownParseOptions): string {
  const { breaks, allowHorizontalRules } = options;
  return [
    fnv1aHash(partKey),
    partKey.length,
    fnv1aHash(source),
    source.length,
    Number(breaks),
    Number(allowHorizontalRules),
  ].join(':');
}
