/*
 * Tests the two protocol converters in both directions: a recorded Claude Code request goes
 * through `chatCompletionsBody` and `responsesBody`, and made-up provider events go through
 * `chatCompletionsAnswer` and `responsesAnswer`. `wholeMessage` gathers the events of an answer,
 * so the expectations look at finished blocks and not at the stream. The tests share the recorded
 * request and the endpoint, and spread the request into a new object where they need a different
 * one. The last tests cover the reader of event streams and the words taken from a provider's
 * error page.
 */
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { wholeMessage } from './answer.ts';
import { chatCompletionsAnswer, chatCompletionsBody } from './chat-completions.ts';
import { readRefusal } from './failures.ts';
import { readEvents } from './event-stream.ts';
import recorded from './fixtures/claude-code-request.json' with { type: 'json' };
import type { AnswerMessage, MessagesRequest } from './messages.ts';
import { responsesAnswer, responsesBody } from './responses.ts';

const request = recorded as MessagesRequest;
const endpoint = 'https://provider.example/v1/x';
/**
 * This name has 71 characters. Its short form keeps the first 55 and adds an underscore and eight
 * hex digits, 64 in all. Requests carry the short form, and an answer has to come back with the
 * long one, the only name under which Claude Code offered the tool.
 */
const longName = 'mcp__company-documentation__search_all_documentation_pages_and_comments';
const shortName = 'mcp__company-documentation__search_all_documentation_pa_66b0680c';

test('what Claude Code sends, as a provider of Chat Completions wants it', () => {
  const body = chatCompletionsBody(request, endpoint);
  expect(body).toMatchObject({ model: 'gpt-5-mini', max_tokens: 32000, reasoning_effort: 'xhigh', stream: true });
  expect(body['tools']).toMatchObject([{ function: { name: 'Read' } }, { function: { name: shortName } }]);
  // `toEqual` takes the whole list, so an extra, lost or reordered message fails here, while
  // `toMatchObject` above passes over keys it does not name. Reminders stay in the text with their
  // tags. The picture that `toolu_3` returned moves into the user message after it, and a sentence
  // takes its place in the `tool` message, so that the call still has its answer.
  expect(body['messages']).toEqual([
    { role: 'system', content: 'You are an agent.' },
    { role: 'user', content: 'Look at both.\n\n<system-reminder>\n# Environment\nLinux\n</system-reminder>' },
    {
      role: 'assistant',
      content: 'Reading.',
      tool_calls: [
        { id: 'toolu_1', type: 'function', function: { name: 'Read', arguments: '{"file_path":"note.txt"}' } },
        { id: 'toolu_2', type: 'function', function: { name: shortName, arguments: '{}' } },
      ],
    },
    { role: 'tool', tool_call_id: 'toolu_1', content: '1\thello' },
    {
      role: 'tool',
      tool_call_id: 'toolu_2',
      content:
        'Exit code 1\n\n<system-reminder>\n<total_tokens>14997871 tokens left</total_tokens>\n</system-reminder>',
    },
    {
      role: 'assistant',
      content: null,
      tool_calls: [{ id: 'toolu_3', type: 'function', function: { name: 'Read', arguments: '{"file_path":"p.png"}' } }],
    },
    { role: 'tool', tool_call_id: 'toolu_3', content: 'The next message shows the result.' },
    {
      role: 'user',
      content: [
        { type: 'image_url', image_url: { url: 'data:image/png;base64,iVBORw0K' } },
        {
          type: 'text',
          text: '<system-reminder>\n<total_tokens>14997782 tokens left</total_tokens>\n</system-reminder>',
        },
      ],
    },
  ]);
});

test('what Claude Code sends, as a provider of Responses wants it', () => {
  const body = responsesBody(request, endpoint);
  expect(body).toMatchObject({
    instructions: 'You are an agent.',
    max_output_tokens: 32000,
    reasoning: { effort: 'xhigh' },
    store: false,
  });
  // User and developer messages both carry `input_text`. The assistant's own words are
  // `output_text`, which is why that item is written out below.
  const said = (role: string, text: string) => ({ type: 'message', role, content: [{ type: 'input_text', text }] });
  // Here a reminder becomes a `developer` message of its own, without its tags. The picture stays
  // inside the output of `toolu_3`, because an output may be a list of parts. One assistant
  // message falls apart into an item for its text and one for each call, and `call_id` alone ties
  // a call to its output.
  expect(body['input']).toEqual([
    said('user', 'Look at both.'),
    said('developer', '# Environment\nLinux'),
    { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: 'Reading.' }] },
    { type: 'function_call', call_id: 'toolu_1', name: 'Read', arguments: '{"file_path":"note.txt"}' },
    { type: 'function_call', call_id: 'toolu_2', name: shortName, arguments: '{}' },
    { type: 'function_call_output', call_id: 'toolu_1', output: '1\thello' },
    { type: 'function_call_output', call_id: 'toolu_2', output: 'Exit code 1' },
    said('developer', '<total_tokens>14997871 tokens left</total_tokens>'),
    { type: 'function_call', call_id: 'toolu_3', name: 'Read', arguments: '{"file_path":"p.png"}' },
    {
      type: 'function_call_output',
      call_id: 'toolu_3',
      output: [{ type: 'input_image', image_url: 'data:image/png;base64,iVBORw0K', detail: 'auto' }],
    },
    said('developer', '<total_tokens>14997782 tokens left</total_tokens>'),
  ]);
});

test('a request that is about a tool of another service fails instead of getting an invented answer', () => {
  const search = { ...request, tools: [{ name: 'web_search' }] };
  for (const convert of [chatCompletionsBody, responsesBody]) {
    // The conversion itself throws, before anything could be sent. It has to run inside a
    // function, or the error would leave the test before `expect` could catch it.
    expect(() => convert(search, endpoint)).toThrow('The provider does not offer web_search.');
  }
});

/**
 * Without a second argument `finish_reason` is undefined, and `JSON.stringify` in `streamOf` drops
 * the key, so ordinary pieces arrive without one.
 */
const chunk = (delta: object, finish_reason?: string) => ({ choices: [{ delta, finish_reason }] });
const calls = (...tool_calls: object[]) => chunk({ tool_calls });

/** What providers of both protocols send for one answer: reasoning, words, two calls at once. */
const STREAMS = {
  'Chat Completions': {
    answer: chatCompletionsAnswer,
    events: [
      chunk({ role: 'assistant', content: '' }),
      chunk({ reasoning_content: 'Hm' }),
      chunk({ reasoning_content: 'm.' }),
      chunk({ content: 'Let me ' }),
      chunk({ content: 'look.' }),
      calls({ index: 0, id: 'a', function: { name: 'Read', arguments: '' } }),
      calls({ index: 0, function: { arguments: '{"file_' } }),
      calls({ index: 0, function: { arguments: 'path":"x"}' } }),
      calls({ index: 0, id: 'b', function: { name: shortName, arguments: '{}' } }),
      chunk({}, 'tool_calls'),
      {
        choices: [],
        usage: { prompt_tokens: 100, completion_tokens: 9, prompt_tokens_details: { cached_tokens: 60 } },
      },
      '[DONE]',
    ],
  },
  Responses: {
    answer: responsesAnswer,
    events: [
      { type: 'response.created', response: {} },
      { type: 'response.output_item.added', item: { type: 'reasoning' } },
      { type: 'response.reasoning_summary_text.delta', delta: 'Hmm.' },
      { type: 'response.output_item.done', item: { type: 'reasoning', encrypted_content: 'secret' } },
      { type: 'response.output_text.delta', delta: 'Let me look.' },
      { type: 'response.output_item.added', item: { type: 'function_call', call_id: 'a', name: 'Read' } },
      { type: 'response.function_call_arguments.delta', delta: '{"file_path":"x"}' },
      { type: 'response.output_item.done', item: { type: 'function_call', arguments: '{"file_path":"x"}' } },
      { type: 'response.output_item.added', item: { type: 'function_call', call_id: 'b', name: shortName } },
      { type: 'response.output_item.done', item: { type: 'function_call', arguments: '{}' } },
      {
        type: 'response.completed',
        response: { usage: { input_tokens: 100, output_tokens: 9, input_tokens_details: { cached_tokens: 60 } } },
      },
    ],
  },
};

// Both streams must give the same message. In the one of Chat Completions the two calls share
// index 0, so only the new id `b` shows where the second begins. In the one of Responses the
// arguments of call `a` come twice, as a delta and in the finished item, and must count once.
test.each(Object.entries(STREAMS))('an answer of %s comes back as blocks', async (_name, { answer, events }) => {
  const message = await wholeMessage(answer(streamOf(events), request, endpoint));
  // The provider counts the 60 cached tokens among its 100 input tokens, whereas this format
  // counts them apart: 100 - 60 = 40. Call `b` came in under the short name and leaves under the
  // long one.
  expect(message).toMatchObject({
    content: [
      { type: 'thinking', thinking: 'Hmm.' },
      { type: 'text', text: 'Let me look.' },
      { type: 'tool_use', id: 'a', name: 'Read', input: { file_path: 'x' } },
      { type: 'tool_use', id: 'b', name: longName, input: {} },
    ],
    stop_reason: 'tool_use',
    usage: { input_tokens: 40, cache_read_input_tokens: 60, output_tokens: 9 },
  });
});

// Two calls are written in turns, with text in between, and both have the id `same`. Only the
// index tells which piece belongs where: in the first stream `{"a":` at index 0 is completed by
// `1}`, and `{"b":` at index 1 by `2}`. The usage holds a null or lacks a count, which has to
// become 0.
test.each([
  [
    chatCompletionsAnswer,
    [
      calls({ index: 0, id: 'same', function: { name: 'Read', arguments: '{"a":' } }),
      calls({ index: 1, id: 'same', function: { name: 'Write', arguments: '{"b":' } }),
      chunk({ content: 'Both.' }),
      calls({ index: 0, function: { arguments: '1}' } }),
      calls({ index: 1, function: { arguments: '2}' } }),
      { ...chunk({}, 'tool_calls'), usage: { prompt_tokens: 5, prompt_tokens_details: { cached_tokens: null } } },
    ],
  ],
  [
    responsesAnswer,
    [
      ...['Read', 'Write'].map((name, output_index) => ({
        type: 'response.output_item.added',
        output_index,
        item: { type: 'function_call', call_id: 'same', name },
      })),
      { type: 'response.function_call_arguments.delta', output_index: 1, delta: '{"b":2}' },
      { type: 'response.output_text.delta', output_index: 2, delta: 'Both.' },
      { type: 'response.function_call_arguments.delta', output_index: 0, delta: '{"a":1}' },
      { type: 'response.completed', response: { usage: { input_tokens: 5, output_tokens: null } } },
    ],
  ],
])('calls that are written at once, under an id that was there before, are told apart (%o)', async (answer, events) => {
  const earlier = {
    role: 'assistant' as const,
    content: [{ type: 'tool_use' as const, id: 'same', name: 'Read', input: {} }],
  };
  const message = await wholeMessage(answer(streamOf(events), { ...request, messages: [earlier] }, endpoint));
  // The text arrived before the calls were complete, yet it stands after them: blocks keep the
  // order in which they were begun, with each call whole.
  expect(message).toMatchObject({
    content: [{ name: 'Read', input: { a: 1 } }, { name: 'Write', input: { b: 2 } }, { text: 'Both.' }],
    stop_reason: 'tool_use',
    usage: { input_tokens: 5, cache_read_input_tokens: 0, output_tokens: 0 },
  });
  // The set holds the earlier id and those of the two new calls; the text block has none. Only a
  // size of 3 shows that all differ, since a repeated id would fall together with its twin.
  expect(new Set(['same', ...message!.content.flatMap((block) => ('id' in block ? [block.id] : []))]).size).toBe(3);
});

test('reasoning goes back to the provider that gave it, and to no other', async () => {
  // Turns a stream into a message and puts its content into a new request as history, the way a
  // conversation goes on. The reasoning in it is thereby sealed for `endpoint`.
  const later = async ({ answer, events }: (typeof STREAMS)['Responses' | 'Chat Completions']) => {
    const { content } = (await wholeMessage(answer(streamOf(events), request, endpoint))) as AnswerMessage;
    return { ...request, messages: [{ role: 'assistant' as const, content }] };
  };
  const chat = await later(STREAMS['Chat Completions']);
  // The empty object stands for the system message. It matches whatever is there but keeps the
  // count, because a list of another length does not match.
  expect(chatCompletionsBody(chat, endpoint)['messages']).toMatchObject([{}, { reasoning_content: 'Hmm.' }]);
  // Searching the whole body as text also finds reasoning that ended up in some other field.
  expect(JSON.stringify(chatCompletionsBody(chat, 'https://other.example'))).not.toContain('Hmm.');

  const responses = await later(STREAMS.Responses);
  const item = { type: 'reasoning', summary: [{ type: 'summary_text', text: 'Hmm.' }], encrypted_content: 'secret' };
  // The reasoning comes first, followed by one item for the text and one for each of the two
  // calls.
  expect(responsesBody(responses, endpoint)['input']).toMatchObject([item, {}, {}, {}]);
  expect(JSON.stringify(responsesBody(responses, 'https://other.example'))).not.toContain('secret');
});

test.each([chatCompletionsAnswer, responsesAnswer])('an answer that breaks off is a failure (%o)', async (answer) => {
  // One piece of text and then the end, with no finish reason and no `response.completed`. If this
  // passed, a torn connection would look like a short but whole answer.
  const half =
    answer === responsesAnswer ? { type: 'response.output_text.delta', delta: 'a' } : chunk({ content: 'a' });
  await expect(wholeMessage(answer(streamOf([half]), request, endpoint))).rejects.toThrow('broke off');
});

test('events are read whatever the chunks and line ends', async () => {
  // The bytes hold a comment line, both kinds of line end, an event of two data lines and a last
  // event without a blank line after it. The `ä` takes two bytes, so chunks of one byte cut it in
  // half.
  const bytes = Buffer.from(': hello\r\ndata: {"a":"ä"}\r\n\r\nevent: x\ndata: 1\ndata: 2\n\ndata: [DONE]');
  const read = async (size: number, maximum?: number) => {
    // There are 67 bytes. With a size of 7, `Math.ceil` gives 10 chunks, the last one of 4 bytes;
    // rounding down would lose the end of `[DONE]`.
    const chunks = Array.from({ length: Math.ceil(bytes.length / size) }, (_, i) =>
      bytes.subarray(i * size, (i + 1) * size),
    );
    const events: string[] = [];
    for await (const event of readEvents(Readable.from(chunks), maximum)) events.push(event);
    return events;
  };
  for (const size of [1, 7, 1000]) expect(await read(size)).toEqual(['{"a":"ä"}', '1\n2', '[DONE]']);
  await expect(read(7, 20)).rejects.toThrow('too large');
});

/**
 * Strings pass unchanged, because `JSON.stringify` would put quotes around `[DONE]` and it would
 * no longer be the end mark.
 */
function streamOf(events: readonly (object | string)[]): AsyncIterable<string> {
  return Readable.from(events.map((event) => (typeof event === 'string' ? event : JSON.stringify(event))));
}

// The contents of style and script go as well as the tags, even with capitals or a space in the
// closing tag, while a lone `>` stays. The third page opens `<style ` 150,000 times and never
// closes it, over a million characters: a search that ran to the end again from every opening
// would take far too long.
test.each([
  [
    '<html><style>p > a {}</style ><h1>502</h1>\n<p>Bad <b>gateway</b></p><SCRIPT>if (a<b) c</script></html>',
    '502 Bad gateway',
  ],
  ['quota > 5', 'quota > 5'],
  [`gone ${'<style '.repeat(150_000)}`, 'gone'],
])('of a page that a provider answers, its words are told', (page, words) =>
  expect(readRefusal(page).message).toBe(words),
);
