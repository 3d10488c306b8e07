/** Whether a conversation costs more with every event, the longer it grows. */
import { classifyClaudeEvent } from '../claude/claude-events.ts';
import type { JsonObject } from '../../../kit/json.ts';
import { ClaudeEventConverter } from './claude/claude-event-converter.ts';

/**
 * Each measure compares the same amount of new work after a long and a short past. A ratio near 1
 * means that the past costs nothing; the goal is 1.5.
 */
export async function benchConversion(report: (what: string, ratio: number, goal?: number) => void): Promise<void> {
  // In one turn the items pile up inside it, in many turns the turns themselves pile up, so either
  // kind of growth can show.
  for (const isOneTurn of [true, false]) {
    report(
      `converting an event after 10,000 items in ${isOneTurn ? 'one turn' : 'many turns'}, beside one after 100`,
      ratio((items) => millisecondsOfEvents(items, isOneTurn), 10_000, 100),
      1.5,
    );
  }
  // A word is five characters with its space: 20,000 of them make 100 kB and 1000 make 5 kB.
  const growth = ratio(millisecondsOfWords, 20_000, 1000);
  report('converting a word after 100 kB of the same text, beside one after 5 kB', growth, 1.5);
}

/** Of the fastest runs, taken in turns: what the collector and the compiler do in between does not count. */
function ratio(measure: (amount: number) => number, large: number, small: number): number {
  // Large and small alternate within each of the nine rounds, so a slow spell of the machine does
  // not fall on one side alone.
  const runs = Array.from({ length: 9 }, () => [measure(large), measure(small)] as const);
  // The two minimums may come from different rounds.
  return Math.min(...runs.map(([time]) => time)) / Math.min(...runs.map(([, time]) => time));
}

/** What another 1000 items take after `before` ones. */
function millisecondsOfEvents(before: number, isOneTurn: boolean): number {
  const session = new Session();
  // Steps of two, because one call makes two items.
  for (let count = 0; count < before; count += 2) session.work(count, isOneTurn);
  // The clock starts after the past has been built, so only the next 1000 items are timed.
  const from = performance.now();
  // Counting on from `before` keeps message and tool ids from repeating earlier ones.
  for (let count = 0; count < 1000; count += 2) session.work(before + count, isOneTurn);
  return performance.now() - from;
}

/**
 * All words go into a single text block that is never closed, so the growing text is the only
 * thing that differs between the amounts.
 */
function millisecondsOfWords(before: number): number {
  const session = new Session();
  session.begin(0);
  const say = (words: number) => {
    for (let word = 0; word < words; word++) session.stream({ type: 'content_block_delta', index: 0, delta: aWord });
  };
  say(before);
  const from = performance.now();
  say(1000);
  return performance.now() - from;
}

const aWord = { type: 'text_delta', text: 'word ' };

/**
 * Plays the agent's side of a conversation into one converter, which keeps its state from call to
 * call. Every measurement makes a new one, so no past leaks into the next.
 */
class Session {
  readonly #converter = new ClaudeEventConverter({ nativeSessionId: 'session-1', workingDirectory: '/home/ada/work' });

  constructor() {
    // Opens the first turn before any event arrives.
    this.#converter.convert({ type: 'input.accepted', operationId: 'operation-1', turnId: 'turn-1' });
  }

  read(line: JsonObject): void {
    this.#converter.convert(classifyClaudeEvent(line), line);
  }

  stream(event: JsonObject): void {
    this.read({ type: 'stream_event', event });
  }

  /**
   * Opens a message and its text block at index 0 and leaves both open, so that deltas can follow.
   */
  begin(index: number): void {
    const usage = { input_tokens: 1000 + index };
    this.stream({ type: 'message_start', message: { id: `message-${index}`, model: 'claude-sonnet-5', usage } });
    this.stream({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
  }

  /** Two items: some words, and a tool with its result. */
  work(index: number, isOneTurn: boolean): void {
    // The same id as in `begin`, which ties the complete messages below to the streamed one.
    const id = `message-${index}`;
    // The index is even here, so the two tool names alternate: 0 and 4 give the `mcp__` one, 2 and
    // 6 give `Read`.
    const toolUse = { type: 'tool_use', id: `tool-${index}`, name: index % 4 ? 'Read' : 'mcp__files__read', input: {} };
    // Exactly the text of the three streamed words, so the complete message repeats what was
    // streamed.
    const answer = { type: 'text', text: 'word word word ' };
    this.begin(index);
    for (let word = 0; word < 3; word++) this.stream({ type: 'content_block_delta', index: 0, delta: aWord });
    this.read({ type: 'assistant', message: { id, model: 'claude-sonnet-5', content: [answer] } });
    this.stream({ type: 'content_block_stop', index: 0 });
    this.stream({ type: 'content_block_start', index: 1, content_block: toolUse });
    this.read({ type: 'assistant', message: { id, model: 'claude-sonnet-5', content: [toolUse] } });
    this.stream({ type: 'message_stop' });
    const result = { type: 'tool_result', tool_use_id: toolUse.id, content: 'export const answer = 42;' };
    this.read({ type: 'user', message: { content: [result] } });
    // Without a result the turn stays open and the next items join it.
    if (isOneTurn) return;
    this.read({ type: 'result', subtype: 'success', is_error: false, usage: {} });
    // Opens the turn for the next call. As the index is even, its ids do not meet "turn-1" and
    // "operation-1" of the constructor.
    this.#converter.convert({ type: 'input.accepted', operationId: `operation-${index}`, turnId: `turn-${index}` });
  }
}
