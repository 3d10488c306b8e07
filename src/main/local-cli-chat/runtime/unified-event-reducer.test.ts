import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { type UnifiedEvent, unifiedEventCodec } from '#shared-types/local-cli-chat/events.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { QueueItem, RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { ContentItemOf, UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { CodexEventConverter } from '../adapters/unified/codex/codex-event-converter.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import { playClaudeSession, recordedClaudeLines } from '../adapters/unified/testing/claude-session.ts';
import { ProcessRevisionClock } from './event-outlet.ts';
import { grown } from './item-rules.ts';
import { newReducer } from './testing/folded-session.ts';

// ---- Recorded sessions ----

const fixtures = new URL('../adapters/unified/fixtures/', import.meta.url);
const recordings = readdirSync(fixtures).map((name) => name.replace('.jsonl', ''));

function recordedInputs(recording: string): RuntimeInput[] {
  if (recording.startsWith('claude-')) {
    return playClaudeSession(recordedClaudeLines(recording.replace('claude-', ''))).inputs;
  }
  const converter = new CodexEventConverter({ threadId: 'id-1', workingDirectory: '/home/ada/work' });
  const lines = readFileSync(new URL(`${recording}.jsonl`, fixtures), 'utf8')
    .trim()
    .split('\n');
  return lines
    .map((line) => JSON.parse(line))
    .flatMap((line) => (line.id === undefined ? converter.convert(line) : []));
}

/** What a page makes of the events alone. */
function follow(shown: RuntimeSnapshot | undefined, event: UnifiedEvent): RuntimeSnapshot | undefined {
  if (event.type === 'runtime.snapshot.changed') return event.snapshot;
  if (event.type !== 'item.delta' || !shown?.currentTurn) return shown;
  const items = shown.currentTurn.items.map((item) =>
    item.itemId === event.itemId ? grown(item, event.delta)!.item : item,
  );
  return { ...shown, currentTurn: { ...shown.currentTurn, items } };
}

function deepFreeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  Object.values(value).forEach(deepFreeze);
  return Object.freeze(value);
}

/** Always the same shuffling: a failure can be looked at again. */
function shuffled<T>(values: readonly T[], seed: number): T[] {
  let state = seed;
  const next = (): number => (state = (state * 48271) % 2147483647) / 2147483647;
  return values
    .map((value) => ({ value, place: next() }))
    .sort((a, b) => a.place - b.place)
    .map(({ value }) => value);
}

test.each(recordings)('pages that follow the events of %s see what the host sees', (recording) => {
  const inputs = recordedInputs(recording);
  expect(inputs.length).toBeGreaterThan(0);
  for (const order of [inputs, ...[1, 2, 3].map((seed) => shuffled(inputs, seed))]) {
    const revisionClock = new ProcessRevisionClock();
    const reducer = newReducer(recording.startsWith('claude-') ? 'claude_code' : 'codex', { revisionClock });
    let shown: RuntimeSnapshot | undefined;
    let revision = 0;
    for (const input of order) {
      for (const event of reducer.apply(input)) {
        expect(event).toMatchObject({ revision: ++revision, sequence: revision });
        expect(unifiedEventCodec.safeParse(event)).toMatchObject({ success: true });
        shown = follow(shown, deepFreeze(event));
      }
      expect(shown ?? reducer.getSnapshot()).toEqual(reducer.getSnapshot());
    }
    expect(revisionClock.current()).toBe(revision);
  }
});

// ---- Single rules ----

const turnId = 'turn-1';
const text = (value: string): MessagePart[] => [{ type: 'text', text: value }];
const common = { turnId, status: 'completed' } as const;

const answer = (value: string, more: Partial<ContentItemOf<'assistant_message'>> = {}): UnifiedContentItem => ({
  ...common,
  itemId: 'answer',
  type: 'assistant_message',
  stage: 'progress',
  parts: value ? text(value) : [],
  ...more,
});
const userMessage = (value: string, itemId = 'echo'): UnifiedContentItem => ({
  ...common,
  itemId,
  type: 'user_message',
  parts: text(value),
});
const tool: UnifiedContentItem = {
  ...common,
  itemId: 'tool',
  status: 'running',
  type: 'tool_call',
  callId: 'call',
  toolName: 'Read',
  actor: 'tool',
};
const retryNotice: UnifiedContentItem = {
  ...common,
  itemId: 'notice',
  status: 'running',
  type: 'notice',
  level: 'warning',
  message: 'upstream_service_retrying',
};
const queued: QueueItem = {
  queueItemId: 'queued-1',
  operationId: 'operation-1',
  parts: text('as sent'),
  admission: 'immediate',
  state: 'waiting_acceptance',
  enqueuedAt: '2026-01-01T00:00:00.000Z',
};
const error = { category: 'process', code: 'crash', message: 'crash', retryable: false } as const;

const started = (id = turnId, more: Partial<UnifiedTurn> = {}): RuntimeInput => ({
  type: 'turn.started',
  turn: { turnId: id, status: 'running', itemsView: 'full', items: [], ...more },
});
const done = (item: UnifiedContentItem): RuntimeInput => ({ type: 'item.completed', turnId: item.turnId, item });
const begun = (item: UnifiedContentItem): RuntimeInput => ({ type: 'item.started', turnId: item.turnId, item });
const delta = (value: string, itemId = 'answer', kind: 'text' | 'output' = 'text'): RuntimeInput => ({
  type: 'item.delta',
  turnId,
  itemId,
  delta: { kind, text: value },
});
const ended = (status: 'completed' | 'failed' | 'cancelled' | 'interrupted', more = {}): RuntimeInput => ({
  type: 'turn.completed',
  turnId,
  status,
  ...more,
});
const accepted = (parts?: MessagePart[], id = turnId): RuntimeInput => ({
  type: 'input.accepted',
  operationId: 'operation-1',
  turnId: id,
  ...(parts && { parts }),
});

/** The turn as one line: its status, and each item with what is told of it. */
function shownTurn({ currentTurn }: Readonly<RuntimeSnapshot>): string {
  const items = currentTurn?.items.map((item) => {
    const parts = 'parts' in item ? item.parts.map((part) => (part.type === 'text' ? part.text : '')).join('') : '';
    return `${item.itemId}=${parts || item.status}`;
  });
  return `${currentTurn?.turnId} ${currentTurn?.status}: ${items?.join(', ')}`;
}

function play(...inputs: RuntimeInput[]) {
  const reducer = newReducer();
  const last = inputs.map((input) => reducer.apply(input)).at(-1) ?? [];
  return { reducer, last, types: last.map(({ type }) => type) };
}

test.each<[string, RuntimeInput[], string]>([
  [
    'a completion without content keeps the streamed text',
    [begun(answer('')), delta('Hi'), done(answer(''))],
    'turn-1 running: answer=Hi',
  ],
  [
    'the echo of the agent shows what was sent',
    [accepted(text('as sent')), done(userMessage('as echoed'))],
    'turn-1 running: echo=as sent',
  ],
  [
    'also before the acceptance is known',
    [{ type: 'queue.changed', queueState: 'running', queue: [queued] }, started(), done(userMessage('as echoed'))],
    'turn-1 running: echo=as sent',
  ],
  [
    'the message of the agent is not replaced',
    [started(), done(userMessage('native')), accepted(text('as sent'))],
    'turn-1 running: echo=native',
  ],
  [
    'a repeated request drops the answer that broke off, but no subagent and no tool',
    [
      started(),
      done(tool),
      done(answer('half')),
      done(answer('aside', { itemId: 'subagent', actor: 'subagent' })),
      done(retryNotice),
      begun(answer('', { itemId: 'again', status: 'running' })),
      delta('whole', 'again'),
    ],
    'turn-1 running: tool=running, subagent=aside, notice=completed, again=whole',
  ],
  [
    'which stays when nothing comes in its place',
    [accepted(text('Go on')), done(answer('half')), done(retryNotice), done(retryNotice), ended('failed', { error })],
    'turn-1 failed: user:operation-1=Go on, answer=half, notice=running',
  ],
  [
    'a tool without a result spoils a turn without an answer',
    [started(), begun(tool), ended('completed')],
    'turn-1 failed: tool=failed',
  ],
  [
    'but not one with an answer',
    [started(), begun(tool), done(answer('Done.', { stage: 'final' })), ended('completed')],
    'turn-1 completed: tool=failed, answer=Done.',
  ],
  ['tools end with a cancelled turn', [started(), begun(tool), ended('cancelled')], 'turn-1 cancelled: tool=cancelled'],
  [
    'and with one that breaks off',
    [started(), begun(tool), { type: 'runtime.error', turnId, error }],
    'turn-1 failed: tool=failed, turn-1:runtime-error=failed',
  ],
  [
    'what comes late for an earlier turn does not begin it again',
    [started(), ended('completed'), started('turn-2'), accepted(text('late')), done(answer('late'))],
    'turn-2 running: ',
  ],
  [
    'a message that was not taken stays visible',
    [{ type: 'input.settled', operationId: 'operation-1', status: 'failed', parts: text('as sent'), error }],
    'input:operation-1 failed: user:operation-1=as sent',
  ],
  [
    'unless a turn runs',
    [started(), { type: 'input.settled', operationId: 'operation-1', status: 'failed', parts: text('as sent'), error }],
    'turn-1 running: ',
  ],
])('%s', (_, inputs, expected) => {
  expect(shownTurn(play(...inputs).reducer.snapshot)).toBe(expected);
});

test('Codex keeps what it had finished when it repeats a request', () => {
  const reducer = newReducer('codex');
  const half = answer('half', { itemId: 'half', status: 'running' });
  const again = answer('whole', { itemId: 'again' });
  for (const input of [started(), done(tool), done(answer('I look.')), begun(half), done(retryNotice), done(again)])
    reducer.apply(input);
  const shown = 'turn-1 running: tool=running, answer=I look., notice=completed, again=whole';
  expect(shownTurn(reducer.snapshot)).toBe(shown);
});

test('a text grows to one mebibyte of whole characters, whatever comes after', () => {
  const emoji = '😀'.repeat(1000);
  const { reducer } = play(started(), begun(answer('', { status: 'running' })), delta('a'));
  const parts = Array.from({ length: 300 }, () => reducer.apply(delta(emoji)));
  const [item] = reducer.snapshot.currentTurn!.items as ContentItemOf<'assistant_message'>[];
  const [part] = item!.parts as { text: string }[];
  expect(Buffer.byteLength(part!.text)).toBe(1024 * 1024 - 3);
  expect(part!.text.endsWith('😀')).toBe(true);
  expect(parts.at(-1)).toEqual([]);
});

test('facts about a turn that contradict each other are left out; a correction comes once', () => {
  const evidence = (actualModel: string): RuntimeInput => ({ type: 'turn.evidence', turnId, actualModel });
  const { reducer } = play(started(), evidence('one'), evidence('two'), evidence('one'));
  expect(reducer.snapshot.currentTurn).not.toHaveProperty('actualModel');
  const refined = ended('completed', { refineTerminal: true, usage: { inputTokens: 7 } });
  const told = [ended('completed'), ended('failed'), refined, refined].map((input) => reducer.apply(input));
  expect(told.map((events) => events.map(({ type }) => type))).toEqual([
    ['turn.completed', 'runtime.snapshot.changed'],
    [],
    ['turn.completed', 'runtime.snapshot.changed'],
    [],
  ]);
  expect(told[2]![0]).toMatchObject({ status: 'completed', usage: { inputTokens: 7 } });
});

test.each<[RuntimeSnapshot['presentationState'], RuntimeInput[]]>([
  ['completed', []],
  ['waiting_response', [started()]],
  ['running', [started(), begun(tool)]],
  ['stopping', [started(), begun(tool), { type: 'turn.stopping.changed', turnId, stopping: true }]],
  ['waiting_response', [started(), { type: 'turn.stopping.changed', turnId: 'another', stopping: true }]],
  ['cancelled', [started(), ended('cancelled'), { type: 'queue.changed', queueState: 'paused', queue: [] }]],
  ['queue_paused', [{ type: 'queue.changed', queueState: 'paused', queue: [] }]],
  [
    'queued',
    [
      {
        type: 'queue.changed',
        queueState: 'running',
        queue: [{ ...queued, state: 'queued', admission: 'queued_behind_turn' }],
      },
    ],
  ],
])('a session looks %s', (state, inputs) => {
  expect(play(...inputs).reducer.snapshot.presentationState).toBe(state);
});

test('snapshots follow only what changed', () => {
  const queue: RuntimeInput = { type: 'queue.changed', queueState: 'running', queue: [] };
  expect(play(queue).types).toEqual(['queue.changed']);
  const begin = [started(), begun(answer('', { status: 'running' }))];
  expect(play(...begin, delta('a'), delta('b')).types).toEqual(['item.delta']);
  expect(play(...begin, delta('a', 'answer', 'output')).types).toEqual([]);
  expect(play({ type: 'title.changed', title: 'Title' }).types).toEqual([]);
});

test('a new process begins anew, and what ran in the old one is over', () => {
  const subagent: RuntimeInput = {
    type: 'subagent.items',
    activityId: 'a',
    turnId: 'side',
    items: [{ ...tool, turnId: 'side' }],
  };
  const { reducer } = play(subagent, { type: 'process.changed', processState: 'sleeping' });
  const [side] = reducer.snapshot.subagentTurns!;
  expect(side!.turn).toMatchObject({ status: 'interrupted', items: [{ status: 'cancelled' }] });
  const [event, ...others] = reducer.replaceRuntimeInstance('runtime-2');
  expect(event).toMatchObject({ sequence: 1, runtimeInstanceId: 'runtime-2', snapshot: { processState: 'running' } });
  expect(reducer.snapshot).not.toHaveProperty('subagentTurns');
  expect([...others, ...reducer.replaceRuntimeInstance('runtime-2')]).toEqual([]);
});

test('what breaks a limit of the pages is cut before it gets a revision', () => {
  const long = 'x'.repeat(600);
  const { reducer, last } = play(started(turnId, { startedAt: long }), done(answer('', { itemId: long })));
  for (const event of last) expect(unifiedEventCodec.safeParse(event)).toMatchObject({ success: true });
  expect(last).toHaveLength(2);
  expect(reducer.getSnapshot().currentTurn!.items).toHaveLength(1);
});

test('of a turn that does not end the latest items are kept, and the message that has begun it', () => {
  const reducer = newReducer();
  const add = (item: UnifiedContentItem): void =>
    void reducer.apply({ type: 'item.completed', turnId: 'turn-1', item });
  const common = { turnId: 'turn-1', status: 'completed' } as const;
  add({ ...common, itemId: 'message', type: 'user_message', parts: [{ type: 'text', text: 'Go on' }] });
  for (let index = 0; index < 16_000; index++) {
    add({ ...common, itemId: `item-${index}`, type: 'unsupported', nativeType: 'news' });
  }
  const { items } = reducer.snapshot.currentTurn!;
  expect(items.length).toBeLessThan(16_000);
  expect([items[0]?.itemId, items.at(-1)?.itemId]).toEqual(['message', 'item-15999']);
  expect(reducer.getSnapshot().currentTurn?.items).toHaveLength(10_000);
});
