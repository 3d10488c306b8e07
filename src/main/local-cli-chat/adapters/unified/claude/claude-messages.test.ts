/*
 * Checks how finished message blocks get back their streamed numbers, how the window and tokens of
 * the answering model are picked from a result, and how usage is counted per turn and per
 * response. The ledger and the trackers keep state between calls, so the order of the calls inside
 * a test is part of what it checks. Each test makes its own ledger or tracker, and the one on
 * model selection works on plain objects.
 */
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../../kit/json.ts';
import { ClaudeMessageBlockLedger } from './claude-message-block-ledger.ts';
import { contextWindowOfModels, modelCapabilityConfirmation, modelUsageForModels } from './claude-model-usage.ts';
import { ClaudeUsageTracker } from './claude-usage-tracker.ts';

const text = (words: string): JsonObject => ({ type: 'text', text: words });
const tool = (id: string, input = {}): JsonObject => ({ type: 'tool_use', id, name: 'Read', input });

test('finished blocks find the numbers that they were streamed under', () => {
  const ledger = new ClaudeMessageBlockLedger();
  const indexes = (...blocks: JsonObject[]) =>
    ledger.resolveAssistantBlocks('message-1', blocks).map(({ index }) => index);
  // The three blocks are found again in different ways: the text because "Hello" begins with
  // "Hel", the tool by its id although its input has changed, the thinking by its kind alone.
  ledger.setStreamBlock('message-1', 0, { type: 'thinking', thinking: '' });
  ledger.setStreamBlock('message-1', 1, text('Hel'));
  ledger.setStreamBlock('message-1', 2, tool('tool-1'));
  expect(indexes(text('Hello'))).toEqual([1]);
  expect(indexes(tool('tool-1', { path: 'a' }))).toEqual([2]);
  expect(indexes({ type: 'thinking', thinking: 'So', signature: 'x' })).toEqual([0]);
  // A number is given only once per call. The first "Hello" is the stored block 1, the second
  // finds 1 taken and gets the next free number, 3, and the unknown tool gets 4.
  expect(indexes(text('Hello'), text('Hello'), tool('tool-2'))).toEqual([1, 3, 4]);
  ledger.discardMessage('message-1');
  expect(indexes(text('Anew'), text('And on'))).toEqual([0, 1]);
});

test('every text of a message stays, although its blocks come one by one', () => {
  const ledger = new ClaudeMessageBlockLedger();
  const indexOf = (block: JsonObject) => ledger.resolveAssistantBlocks('message-1', [block])[0]?.index;
  // Here each block comes in a call of its own, so the repeated "Second." counts as the same block
  // sent again and keeps 1.
  expect(['First.', 'Second.', 'Second.'].map(text).map(indexOf)).toEqual([0, 1, 1]);
});

test('blocks that were never streamed are the same only when nothing differs', () => {
  const ledger = new ClaudeMessageBlockLedger();
  const indexOf = (block: JsonObject) => ledger.resolveAssistantBlocks('message-1', [block], true)[0]?.index;
  // "ab" begins with "a" but gets its own number, and the last "a" still finds 0.
  expect([text('a'), text('a'), text('ab'), text('a')].map(indexOf)).toEqual([0, 0, 1, 0]);
});

test('a text that was streamed under another id is known', () => {
  const ledger = new ClaudeMessageBlockLedger();
  ledger.setStreamBlock('message-1', 0, text('Hello world'));
  expect(ledger.coveredStreamMessageId('message-2', 0, text('Hello'))).toBe('message-1');
  expect(ledger.coveredStreamMessageId('message-2', 1, text('Hello'))).toBeUndefined();
  ledger.setStreamBlock('message-3', 0, text('Hello again'));
  // Two streamed messages now begin with "Hello", so neither is chosen. A message that was
  // streamed itself is compared only with its own block, as the next line shows.
  expect(ledger.coveredStreamMessageId('message-2', 0, text('Hello'))).toBeUndefined();
  expect(ledger.coveredStreamMessageId('message-3', 0, text('Hello again'))).toBe('message-3');
});

test('the window and the tokens of the model that has answered', () => {
  // The -1 must not hide the 7 in the other spelling, and `haiku` has neither a window nor counts,
  // so it drops out.
  const modelUsage = {
    'sonnet[1m]': { canonicalModel: 'sonnet', contextWindow: 1000, inputTokens: -1, input_tokens: 7 },
    haiku: { contextWindow: 0 },
    opus: { contextWindow: 500, inputTokens: 5 },
  };
  const result = { modelUsage };
  expect(modelUsageForModels(result, ['sonnet'])).toMatchObject({ key: 'sonnet[1m]', usage: { inputTokens: 7 } });
  expect(contextWindowOfModels(result, ['opus', 'opus'])).toBe(500);
  expect(contextWindowOfModels(result, ['opus', 'sonnet'])).toBeUndefined();
  expect(contextWindowOfModels(result, [])).toBeUndefined();
  expect(contextWindowOfModels({ model_usage: { opus: modelUsage.opus } }, [])).toBe(500);
  // A sole entry is enough for the window, but a confirmation needs the name of a model.
  expect(modelCapabilityConfirmation({ modelUsage: { opus: modelUsage.opus } }, [])).toBeUndefined();
  expect(modelCapabilityConfirmation(result, ['opus'])).toEqual({ actualModel: 'opus', contextWindowTokens: 500 });
});

test('a turn without counts of its own has used what the session has used since', () => {
  let tracker = new ClaudeUsageTracker(200);
  const usageAfter = (inputTokens: number) => {
    const event = { modelUsage: { opus: { inputTokens, outputTokens: 1 } } };
    return tracker.finishTurn({ type: 'result', success: true, cancelled: false, event }, ['opus']);
  };
  // Sets the base for the next call: 1500 - 1000 gives 500 input tokens, and the unchanged output
  // count gives 0. A total that has fallen, as 20 after 1500, yields no counts.
  usageAfter(1000);
  expect(usageAfter(1500)).toEqual({ inputTokens: 500, outputTokens: 0, totalTokens: 500, contextWindowTokens: 200 });
  expect(usageAfter(20)).toEqual({ contextWindowTokens: 200 });

  // With `true`, the first total yields only the window, and counting starts from there: 1600 -
  // 1500 = 100.
  tracker = new ClaudeUsageTracker(200, true);
  expect(usageAfter(1500)).toEqual({ contextWindowTokens: 200 });
  expect(usageAfter(1600)).toMatchObject({ totalTokens: 100 });
});

test('each response is counted once, also when it tells its figures one by one', () => {
  const tracker = new ClaudeUsageTracker();
  // The third usage brings only cached tokens, and the expected 15 is the earlier 10 plus these 5.
  // The repeated 10 and the lone output count yield no new figure.
  const counts = [{ input_tokens: 10 }, { input_tokens: 10 }, { cache_read_input_tokens: 5 }, { output_tokens: 9 }];
  expect(counts.map((usage) => tracker.countResponse(usage, 'message-1', {})?.usedTokens)).toEqual([
    10,
    undefined,
    15,
    undefined,
  ]);
});
