/*
 * Plays scripts against one model server that runs for the whole suite, through the Anthropic
 * client and through plain fetch for the other two APIs. The user text holds the script, and the
 * step in it follows from the messages sent along, so a request for the next line has to carry the
 * earlier answer. Because the server is shared, what a test leaves set in it would reach the tests
 * after it.
 */
import Anthropic from '@anthropic-ai/sdk';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Models, startModels } from './index.ts';

let models: Models;
let client: Anthropic;
beforeAll(async () => {
  models = await startModels();
  // The client repeats a 529 by itself unless maxRetries is 0, and would use up the counted
  // failures before a test sees them.
  client = new Anthropic({ apiKey: 'any', baseURL: models.url, maxRetries: 0 });
});
afterAll(() => models.stop());

const BASH = { name: 'Bash', input_schema: { type: 'object' as const } };
const question = (typed: string) => ({
  model: 'claude-sonnet-5',
  max_tokens: 1000,
  tools: [BASH],
  messages: [{ role: 'user' as const, content: typed }],
});

test('a script is played line by line, one answer each', async () => {
  const asked = question('think: Let me *see*.\n+ run: ls\nsay: Seen.');
  const first = await client.messages.stream(asked).finalMessage();
  expect(first.content).toMatchObject([
    { type: 'thinking' },
    { type: 'text', text: 'Let me *see*.' },
    { type: 'tool_use', name: 'Bash', input: { command: 'ls' } },
  ]);
  expect(first.stop_reason).toBe('tool_use');

  const result = { type: 'tool_result' as const, tool_use_id: 'any', content: 'a.txt' };
  const messages = [
    ...asked.messages,
    { role: 'assistant' as const, content: first.content },
    { role: 'user' as const, content: [result] },
  ];
  const second = await client.messages.create({ ...asked, messages });
  expect(second).toMatchObject({ stop_reason: 'end_turn', content: [{ text: 'Seen.' }] });
});

test('failures come as often as they are asked for, and streams break off', async () => {
  // The same request is sent three times, so the server has to count between requests: two
  // failures for x2, then the answer.
  const asked = question('fail: 529 x2');
  await expect(client.messages.create(asked)).rejects.toMatchObject({ status: 529 });
  await expect(client.messages.create(asked)).rejects.toMatchObject({ status: 529 });
  await expect(client.messages.create(asked)).resolves.toMatchObject({ content: [{ text: 'It works again.' }] });
  // A broken stream names its error, while a lost connection has no agreed message, so the second
  // check takes any error.
  await expect(client.messages.stream(question('break')).finalMessage()).rejects.toThrow('Overloaded');
  await expect(client.messages.stream(question('cut')).finalMessage()).rejects.toThrow();
});

test('somebody who just types gets an answer, and a command when he asks for one', async () => {
  const answer = await client.messages.create(question('Please run `ls -la`'));
  expect(answer.content).toMatchObject([{ type: 'text' }, { type: 'tool_use', input: { command: 'ls -la' } }]);
  models.setScript('say: Set for everybody.');
  const scripted = await client.messages.create(question('Hello'));
  // The script is taken back before the check, so a failed check does not leave it set for the
  // tests that follow.
  models.setScript();
  expect(scripted.content).toMatchObject([{ text: 'Set for everybody.' }]);
});

test.each(['@"/home/ann/a.txt"', '@"C:\\My files\\a.txt"'])(
  'what is typed counts, not the attached %s',
  async (file) => {
    // The file comes as the last text of the message, so taking the last one as typed would miss
    // the script.
    const content = ['say: Read.', file].map((text) => ({ type: 'text' as const, text }));
    const answer = await client.messages.create({ ...question(''), messages: [{ role: 'user', content }] });
    expect(answer.content).toMatchObject([{ text: 'Read.' }]);
  },
);

const read = async (path: string, body: object): Promise<string> => {
  const headers = { authorization: 'Bearer any', 'content-type': 'application/json' };
  const response = await fetch(models.url + path, { method: 'POST', headers, body: JSON.stringify(body) });
  return response.text();
};
/**
 * Takes only data lines that begin with a brace, so the closing [DONE] of Chat Completions never
 * gets to JSON.parse.
 */
const eventsOf = (stream: string): Record<string, unknown>[] =>
  [...stream.matchAll(/^data: (\{.*)$/gm)].map(([, data]) => JSON.parse(data!) as Record<string, unknown>);

test('the Responses API streams calls in the words of Codex and counts parallel calls as one answer', async () => {
  const user = { role: 'user', content: [{ type: 'input_text', text: 'run: ls\n+ run: pwd\nsay: Both are done.' }] };
  const body = { model: 'gpt-5.2', stream: true, tools: [{ type: 'function', name: 'exec_command' }], input: [user] };
  const output = (events: Record<string, unknown>[]): unknown[] =>
    (events.at(-1)!.response as { output: unknown[] }).output;

  const calls = output(eventsOf(await read('/v1/responses', body)));
  expect(calls).toMatchObject([{ name: 'exec_command', arguments: '{"cmd":"ls"}' }, { arguments: '{"cmd":"pwd"}' }]);
  // The two calls go back without results. They have to count as one step: counted singly they
  // would make step 2, past the end of this script of two steps, and the answer would be "Done."
  const next = eventsOf(await read('/v1/responses', { ...body, input: [user, ...calls] }));
  expect(output(next)).toMatchObject([{ type: 'message', content: [{ text: 'Both are done.' }] }]);
});

test('Chat Completions stream text and calls', async () => {
  const tools = [{ type: 'function', function: { name: 'Bash' } }];
  const messages = [{ role: 'user', content: 'say: Two words.\n+ run: ls' }];
  const stream = await read('/v1/chat/completions', { model: 'any', stream: true, tools, messages });
  const choices = eventsOf(stream).flatMap((event) => event.choices as { delta: { content?: string } }[]);
  expect(choices.map(({ delta }) => delta.content ?? '').join('')).toBe('Two words.');
  expect(choices.at(-1)).toMatchObject({ finish_reason: 'tool_calls' });
  expect(stream.trimEnd()).toMatch(/\[DONE\]$/);
});
