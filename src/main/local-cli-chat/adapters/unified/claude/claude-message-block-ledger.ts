import { isDeepStrictEqual } from 'node:util';
import { isText, type JsonObject } from '../../../../kit/json.ts';

export interface NumberedBlock {
  index: number;
  block: JsonObject;
}

/**
 * Claude Code sends every block of an answer twice: while it is written, with its number in the message, and finished,
 * without it. This finds the number again, so that both forms become one item.
 */
export class ClaudeMessageBlockLedger {
  readonly #messages = new Map<string, MessageBlocks>();
  readonly #streamed = new Set<string>();

  setStreamBlock(messageId: string, index: number, block: JsonObject): void {
    this.#streamed.add(messageId);
    this.#blocksOf(messageId).begin(index, block);
  }

  isStreamed(messageId: string): boolean {
    return this.#streamed.has(messageId);
  }

  getStreamBlock(messageId: string, index: number): JsonObject | undefined {
    return this.isStreamed(messageId) ? this.#messages.get(messageId)?.get(index) : undefined;
  }

  /** The streamed message that has shown this text already, be it under another id. */
  coveredStreamMessageId(messageId: string, position: number, block: JsonObject): string | undefined {
    if (block.type !== 'text') return undefined;
    const covers = (candidate: string): boolean => {
      const shown = this.getStreamBlock(candidate, position);
      return shown?.type === 'text' && textOf(shown).startsWith(textOf(block));
    };
    if (this.isStreamed(messageId)) return covers(messageId) ? messageId : undefined;
    const others = [...this.#streamed].filter(covers);
    return others.length === 1 ? others[0] : undefined;
  }

  /** `exactOnly`: the blocks were never streamed, so that one that differs is another one. */
  resolveAssistantBlocks(messageId: string, blocks: readonly JsonObject[], exactOnly = false): NumberedBlock[] {
    const stored = this.#blocksOf(messageId);
    const taken = new Set<number>();
    return blocks.map((block) => {
      const grown = (): number | undefined => (exactOnly ? undefined : grownMatch(stored.unfinished(taken), block));
      const index = stored.findSame(block, taken) ?? grown() ?? stored.nextIndex;
      taken.add(index);
      stored.finish(index, block);
      return { index, block };
    });
  }

  discardMessage(messageId: string): void {
    this.#messages.delete(messageId);
    this.#streamed.delete(messageId);
  }

  #blocksOf(messageId: string): MessageBlocks {
    const blocks = this.#messages.get(messageId) ?? new MessageBlocks();
    this.#messages.set(messageId, blocks);
    return blocks;
  }
}

type Entry = [index: number, block: JsonObject];

/** The blocks of one message, by their numbers. Some models make thousands. */
class MessageBlocks {
  readonly #blocks = new Map<number, JsonObject>();
  /** Those whose finished form has not come yet. */
  readonly #unfinished = new Set<number>();
  readonly #finished = new Map<string, Set<number>>();
  nextIndex = 0;

  get(index: number): JsonObject | undefined {
    return this.#blocks.get(index);
  }

  begin(index: number, block: JsonObject): void {
    this.#put(index, block);
    this.#unfinished.add(index);
  }

  finish(index: number, block: JsonObject): void {
    this.#put(index, block);
    this.#unfinished.delete(index);
    const mark = markOf(block);
    const alike = this.#finished.get(mark);
    if (alike) alike.add(index);
    else this.#finished.set(mark, new Set([index]));
  }

  unfinished(taken: ReadonlySet<number>): Entry[] {
    return [...this.#unfinished].filter((index) => !taken.has(index)).map((index) => [index, this.#blocks.get(index)!]);
  }

  findSame(block: JsonObject, taken: ReadonlySet<number>): number | undefined {
    const firstIn = (indexes: Iterable<number>): number => {
      for (const index of indexes) {
        if (!taken.has(index) && isSameBlock(this.#blocks.get(index)!, block)) return index;
      }
      return Infinity;
    };
    const first = Math.min(firstIn(this.#finished.get(markOf(block)) ?? []), firstIn(this.#unfinished));
    return first === Infinity ? undefined : first;
  }

  #put(index: number, block: JsonObject): void {
    this.#blocks.set(index, block);
    this.nextIndex = Math.max(this.nextIndex, index + 1);
  }
}

/** The block while it was written. */
function grownMatch(entries: readonly Entry[], block: JsonObject): number | undefined {
  const inOrder = entries.toSorted(([a], [b]) => a - b);
  const match = inOrder.find(([, stored]) => isCompatible(stored, block))?.[0];
  if (match !== undefined || toolIdOf(block)) return match;
  const ofKind = inOrder.filter(([, stored]) => !toolIdOf(stored) && kindOf(stored) === kindOf(block));
  return ofKind.length === 1 ? ofKind[0]?.[0] : undefined;
}

/** The same for the same blocks, and mostly another for others. */
const markOf = (block: JsonObject): string => `${kindOf(block)}:${toolIdOf(block) ?? textOf(block)}`;

function isSameBlock(a: JsonObject, b: JsonObject): boolean {
  if (kindOf(a) !== kindOf(b)) return false;
  return toolIdOf(a) || toolIdOf(b) ? toolIdOf(a) === toolIdOf(b) : isDeepStrictEqual(a, b);
}

/** Whether the finished block can have grown out of the streamed one. */
function isCompatible(stored: JsonObject, block: JsonObject): boolean {
  const kind = kindOf(block);
  if (kindOf(stored) !== kind) return false;
  if (kind === 'reasoning') return true;
  if (kind !== 'text') return toolIdOf(stored) !== undefined && toolIdOf(stored) === toolIdOf(block);
  const [before, after] = [textOf(stored), textOf(block)];
  return before.startsWith(after) || after.startsWith(before);
}

const kindOf = ({ type }: JsonObject): string =>
  type === 'thinking' || type === 'reasoning' ? 'reasoning' : isText(type) ? type : 'unknown';

const toolIdOf = ({ type, id }: JsonObject): string | undefined =>
  (type === 'tool_use' || type === 'server_tool_use') && isText(id) ? id : undefined;

const textOf = ({ text }: JsonObject): string => (isText(text) ? text : '');
