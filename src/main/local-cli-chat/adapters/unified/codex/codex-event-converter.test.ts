/*
 * Checks that what Codex sends, line by line, becomes the right inputs for the conversation.
 * Recorded sessions are replayed through one converter, rendered as text and compared as a whole,
 * which shows turns, items, approvals and errors in the order a reader would meet them. The later
 * tests feed single notifications by hand for cases that the recordings lack: late, empty,
 * incomplete or repeated ones. The converter remembers turns and items between calls, so the order
 * of calls within a test matters.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { type JsonObject } from '../../../../kit/json.ts';
import { commandInShell } from '../../native-values.ts';
import { toCodexInteraction } from '../../codex/codex-interactions.ts';
import { CodexEventConverter, type CodexPrompt } from './codex-event-converter.ts';
import type { ConvertedInput } from '../runtime-inputs.ts';
import { renderedConversation } from '../testing/rendered-conversation.ts';

/**
 * A line with a method and an id is a request that waits for an answer, and one with a method
 * alone is a notification. A line without a method marks the point at which the request with that
 * id was answered.
 */
type Line = { method: string; id?: number; params: JsonObject } | { method?: undefined; id: number };

/** What Codex sent in a recorded session, and at which point it was answered. */
function replay(name: string): ConvertedInput[] {
  const converter = new CodexEventConverter({ threadId: 'id-1', workingDirectory: '/home/ada/work' });
  const prompts = new Map<number, CodexPrompt>();
  const lines = readFileSync(new URL(`../fixtures/codex-${name}.jsonl`, import.meta.url), 'utf8')
    .trim()
    .split('\n');
  // The lines must go through in file order and through the same converter, as later ones refer to
  // turns and items that earlier ones have begun.
  return lines.flatMap((text) => {
    const line = JSON.parse(text) as Line;
    // The answer carries nothing but the id, so the prompt is taken from the map. This relies on a
    // recording holding the request before its answer. The flag is false once a prompt is settled
    // and true when it opens.
    if (line.method === undefined) return converter.convertInteraction(prompts.get(line.id)!, false);
    if (line.id === undefined) return converter.convert(line);
    const prompt = toCodexInteraction({ ...line, id: line.id });
    prompts.set(line.id, prompt);
    return converter.convertInteraction(prompt, true);
  });
}

// Each name picks the fixture `codex-<name>.jsonl`, and the text beside it is the whole
// conversation expected from it. The failures show what stays visible: 'error-fail-500-x2'
// recovers and leaves no retry notice, while 'error-fail-stream' gives up and keeps the notice of
// its last attempt, 5 of 5.
test.each([
  [
    'code-mode',
    `turn (completed)
  user: plan
    write: cm.txt Hello
    run: touch cm2.txt
    say: ok
  plan: Two steps
    in_progress: First step
    pending: Second step
  asks: file_change
  created: /home/ada/work/cm.txt missing
  agent: I run a command.
  runs: touch cm2.txt = 0
  asks: command_execution
  agent: ok
  changes /home/ada/work/cm.txt +1 -0`,
  ],
  [
    'command-untrusted-decline',
    `turn (completed)
  user: run: touch cx.txt && echo made
    run: touch cx.txt && echo made
    run: ls
    escalate: touch cx2.txt
    say: ok
  agent: I run a command.
  runs: touch cx.txt && echo made (cancelled)
  asks: command_execution
  agent: I run a command.
  runs: touch cx.txt && echo made (cancelled)
  asks: command_execution
  agent: I run a command.
  runs: ls (cancelled)
  asks: command_execution
  runs: touch cx2.txt (cancelled)
  asks: command_execution
  agent: ok`,
  ],
  [
    'compact',
    `turn (completed)
  user: say: one
  agent: one
turn (completed)
  user: tokens 195000 Nearly full.
  agent: Nearly full.
turn (completed)
  context compacted
  notice: Heads up: Long threads and multiple compactions can cause the model to be less accurate. Start a new thread when possible to keep threads small and targeted.
  user: say: after
  agent: after
turn (completed)
  context compacted
  notice: Heads up: Long threads and multiple compactions can cause the model to be less accurate. Start a new thread when possible to keep threads small and targeted.`,
  ],
  ['error-fail-400', 'turn (failed, upstream_invalid_request)\n  user: fail 400'],
  [
    'error-fail-401',
    `turn (failed, upstream_authentication_failed)
  user: fail 401
  notice: upstream_service_retrying {"attempt":5,"maxAttempts":5,"reason":"upstream_service_unavailable"} (running)`,
  ],
  ['error-fail-429', 'turn (failed, upstream_service_unavailable)\n  user: fail 429'],
  ['error-fail-500-x2', 'turn (completed)\n  user: fail 500 x2\n  agent: Recovered after 2 failures.'],
  [
    'error-fail-stream',
    `turn (failed, upstream_service_unavailable)
  user: fail stream
  notice: upstream_service_retrying {"attempt":5,"maxAttempts":5,"reason":"upstream_service_unavailable"}
  agent: This answer breaks (running)`,
  ],
  [
    'file-change-accept',
    `turn (completed)
  user: write: new-accept.txt Hello
    edit: old.txt alpha => beta
    say: ok
  asks: file_change
  created: /home/ada/work/new-accept.txt missing
  asks: file_change
  modified: /home/ada/work/old.txt missing
  agent: ok
  changes /home/ada/work/new-accept.txt +1 -0
  changes /home/ada/work/old.txt +1 -1`,
  ],
  [
    'interrupt-approval',
    `turn (interrupted)
  user: run: touch q.txt
  agent: I run a command.
  runs: touch q.txt (cancelled)
  asks: command_execution (cancelled)`,
  ],
  [
    'interrupt',
    `turn (interrupted)
  user: slow 100
  agent: word1 word2 word3 (running)
turn (completed)
  user: say: alive
  agent: alive`,
  ],
  [
    'mcp',
    `turn (completed)
  user: tool: register_product {"path":"/x"}
    say: ok
  tool: varlune_products/register_product /x = registered /x
  asks: tool
  agent: ok`,
  ],
  [
    'plan',
    `turn (completed)
  user: plan
    say: Planned.
  plan: Two steps
    in_progress: First step
    pending: Second step
  agent: Planned.`,
  ],
  [
    'question-plan-mode',
    `turn (completed)
  user: ask
    say: Thanks.
  asks: Which colour?
  agent: Thanks.`,
  ],
  [
    'store-1',
    `title: My thread
turn (completed)
  user: run: echo hi
    say: First.
  agent: I run a command.
  runs: echo hi = 0
  asks: command_execution
  agent: First.`,
  ],
])('recording %s', (name, conversation) => {
  // The comparison is exact, so an extra item, a changed order or a different indent fails the
  // recording.
  expect(renderedConversation(replay(name))).toBe(conversation);
});

// Shows when the shell around a command is taken off. The script must be one argument: quoted
// pieces that touch are joined, as in the first row, but in '-lc ls -a' the shell would run just
// 'ls', so that call stays whole. A shell in a work folder also stays, even if its file name
// matches, and '-NoProfile' before '-Command' doesn't hinder.
test.each([
  [`/usr/bin/zsh -lc "echo 'a' \\"\\$x\\""' $y'`, `echo 'a' "$x" $y`],
  ['/bin/bash -lc ls -a', '/bin/bash -lc ls -a'],
  ['/work/bin/bash -lc ls', '/work/bin/bash -lc ls'],
  [String.raw`"C:\\WINDOWS\\System32\\WindowsPowerShell\\v1.0\\powershell.exe" -Command "dir 'a b'"`, "dir 'a b'"],
  [String.raw`"C:\\Program Files\\PowerShell\\7\\pwsh.exe" -NoProfile -Command dir`, 'dir'],
  [String.raw`"C:\\work\\pwsh.exe" -Command dir`, String.raw`"C:\\work\\pwsh.exe" -Command dir`],
])('%s runs %s', (call, command) => {
  expect(commandInShell(call)).toBe(command);
});

// ---- What no recording holds ----

const converterOf = (options = {}) => {
  const converter = new CodexEventConverter({ threadId: 't', workingDirectory: '/work', ...options });
  // The turn id comes before the given params, so a test can replace it.
  const hear = (method: string, params: JsonObject = {}) =>
    converter.convert({ method, params: { turnId: '1', ...params } });
  // Starts turn '1' at once, as most tests below need a running turn. What this call returns is
  // dropped, so it doesn't show up in their expectations.
  hear('turn/started', { turn: { id: '1' } });
  return { converter, hear };
};

test('a thought is shown with its first words, and not at all without any', () => {
  const { hear } = converterOf();
  const item = { type: 'reasoning', id: 'r', summary: [] };
  // With an empty summary neither the start nor the end is passed on, so no blank thought appears.
  expect([...hear('item/started', { item }), ...hear('item/completed', { item })]).toEqual([]);

  const inputs = [
    ...hear('item/started', { item, startedAtMs: 1_798_267_567_000 }),
    ...['A', 'B'].flatMap((delta) => hear('item/reasoning/summaryTextDelta', { itemId: 'r', delta })),
    ...hear('item/completed', { item }),
  ];
  const common = { itemId: 'r', turnId: '1', type: 'reasoning' };
  // The start is held back until the first delta, which then travels inside it as 'A', with the
  // time from the original start. Just 'B' follows as a delta. The native item still has an empty
  // summary at its end, so 'AB' must come from the deltas that were collected.
  expect(inputs).toMatchObject([
    { type: 'item.started', item: { ...common, summaries: ['A'], startedAt: '2026-12-26T06:46:07.000Z' } },
    { type: 'item.delta', itemId: 'r', delta: { kind: 'text', text: 'B' } },
    { type: 'item.completed', item: { ...common, summaries: ['AB'] } },
  ]);
});

test('a server that runs on when the agent has answered is no failure', () => {
  const { hear } = converterOf();
  const item = { type: 'commandExecution', id: 'c', command: 'npm run dev', status: 'inProgress', exitCode: null };
  const begun = hear('item/started', { item });
  const ended = hear('turn/completed', { turn: { id: '1', status: 'completed' } });
  // The command is still in progress when its turn completes, and is shown with neither a failure
  // nor a running mark.
  expect(renderedConversation([...begun, ...ended])).toBe('turn (completed)\n  runs: npm run dev');
  // Its real end comes after the turn's. It must still reach the item under turn '1', with its own
  // status and exit code.
  const stopped = hear('item/completed', { item: { ...item, status: 'failed', exitCode: 130 } });
  expect(stopped).toMatchObject([{ turnId: '1', item: { itemId: 'c', status: 'failed', exitCode: 130 } }]);
});

test('a hook that keeps a message from the model is heard in its place', () => {
  const { hear } = converterOf();
  const run = { eventName: 'userPromptSubmit', status: 'blocked', entries: [{ kind: 'feedback', text: 'No secrets' }] };
  expect(renderedConversation(hear('hook/completed', { run }))).toContain(
    'agent: userPromptSubmit (blocked): No secrets',
  );
  // The same entries give nothing when the hook has let the message through: the status decides,
  // not the text.
  expect(hear('hook/completed', { run: { ...run, status: 'completed' } })).toEqual([]);
});

test('facts about a turn count only while it runs', () => {
  const { hear } = converterOf();
  const tokenUsage = { last: { totalTokens: 0, inputTokens: 5 }, modelContextWindow: 0 };
  // Zero means two things here. A total of 0 tokens is a valid count and is kept, also as the
  // context in use, which follows the total and not the 5 input tokens. A window of 0 tells
  // nothing and is left out.
  expect(hear('thread/tokenUsage/updated', { tokenUsage })).toEqual([
    { type: 'turn.evidence', turnId: '1', usage: { contextUsedTokens: 0, totalTokens: 0, inputTokens: 5 } },
  ]);
  expect(hear('model/rerouted', { toModel: 'm' })).toEqual([{ type: 'turn.evidence', turnId: '1', actualModel: 'm' }]);
  hear('turn/completed', { turn: { id: '1', status: 'completed' } });
  // The same notification that counted above now yields nothing, because its turn is over.
  expect(hear('thread/tokenUsage/updated', { tokenUsage })).toEqual([]);
  expect(hear('model/rerouted', { threadId: 'other', toModel: 'm' })).toEqual([]);
});

test('pictures that the model got back from a tool are added to its call', () => {
  // This stub hands back the name that it was asked for, so the 'generated-image-1' expected below
  // was chosen by the code under test.
  const resolveInlineMedia = ({ name, mimeType }: { name: string; mimeType: string }) => ({
    resourceId: 'r1',
    kind: 'image' as const,
    name,
    mimeType,
    preview: 'image' as const,
    availability: 'available' as const,
  });
  const { converter, hear } = converterOf({ resolveInlineMedia });
  const output = [{ type: 'input_image', image_url: 'data:image/png;base64,aGk=' }];
  // The output comes before its call is known, so there is no item yet to add the picture to.
  expect(converter.convertToolOutput('1', 'call', output)).toEqual([]);
  hear('item/completed', { item: { type: 'mcpToolCall', id: 'call', server: 's', tool: 'shot', status: 'completed' } });
  expect(renderedConversation(converter.convertToolOutput('1', 'call', output))).toContain(
    'tool: s/shot <generated-image-1>',
  );
  // A repeated output adds nothing, or the same picture would be shown twice.
  expect(converter.convertToolOutput('1', 'call', output)).toEqual([]);
});

// Each row lacks an id that the converter can't do without: that of the turn, of the item, and of
// the item a delta belongs to. `hear` still adds turn '1' to the params, which is why the errors
// are filed under it.
test.each([
  ['turn/started', { turn: {} }, 'Codex turn/started is missing turn.id'],
  ['item/completed', { item: { type: 'plan' } }, 'Codex item/completed is missing core fields'],
  ['item/agentMessage/delta', { delta: 'x' }, 'Codex item delta is missing core fields'],
])('%s without its core is told as a contradiction', (method, params, message) => {
  // The broken notification comes back as an error input instead of an exception, so the caller
  // can go on with the next one.
  expect(converterOf().hear(method, params)).toMatchObject([
    { type: 'runtime.error', turnId: '1', error: { code: 'vendor_unavailable', message } },
  ]);
});

test('a prompt outside any turn does not end the session', () => {
  // Built directly, because `converterOf` would start a turn and this prompt must arrive without
  // one.
  const converter = new CodexEventConverter({ threadId: 't', workingDirectory: '/work' });
  const request = { interactionId: 'i', kind: 'mcp_elicitation', prompt: 'Sign in?' } as const;
  // The result is an empty list and not a runtime error, so nothing tells the session that it has
  // failed.
  expect(converter.convertInteraction({ threadId: 't', request }, true)).toEqual([]);
});
