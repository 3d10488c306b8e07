/*
 * Feeds chat events through a RemoteEventStream and checks what a browser gets: texts without
 * folders, and which events are told at all. Each test opens a stream of its own and pushes in
 * order, because held text and the sessions already told carry over from one event to the next.
 * The builders delta, message and snapshot share turn t and item i, so that their texts meet in
 * one message. shownBy folds the projected events into the text that a browser would then show.
 */
import { expect, test } from 'vitest';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { RemoteEvent } from '#shared-types/local-cli-chat/remote-runtime.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import { workingSession } from '#shared-types/local-cli-chat/testing.ts';
import type { ContentItemOf, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { RemoteEventStream } from './event-stream.ts';
import { PathRedaction } from './local-paths.ts';
import { RemoteProjection } from './projection.ts';

/**
 * Session id and instance id are part of the key under which text is held, so events built from
 * these reach the same stream when turn and item agree.
 */
const runtime = { session: { vendorType: 'claude_code', nativeSessionId: 's' }, runtimeInstanceId: 'r' } as const;
const stamp = { schemaVersion: 1, revision: 1, sequence: 1, ...runtime } as const;

function openStream() {
  const stream = new RemoteEventStream(
    new RemoteProjection({
      accountId: 'ann',
      projectResource: ({ resourceId, kind, availability }) => ({ resourceId, kind, availability, name: 'file' }),
      sourceTurn: () => undefined,
    }),
  );
  return {
    // project does not ask for news itself, so it is asked first here. An event that is no news
    // gives undefined and leaves the held text as it was.
    push: async (event: UnifiedEvent) => (stream.isNews(event) ? stream.project(event) : undefined),
    rebaseSnapshot: (runtimes: RuntimeSnapshot[]) => stream.rebaseSnapshot({ runtimes }),
  };
}

const delta = (text: string): UnifiedEvent => ({
  ...stamp,
  type: 'item.delta',
  turnId: 't',
  itemId: 'i',
  delta: { kind: 'text', text },
});

/**
 * A stream follows a message only while its status is running; a completed one makes it drop what
 * it held for the item.
 */
const message = (text: string, status: 'running' | 'completed' = 'running'): ContentItemOf<'assistant_message'> => ({
  itemId: 'i',
  turnId: 't',
  type: 'assistant_message',
  status,
  stage: 'progress',
  parts: [{ type: 'text', text }],
});

/**
 * Text from a snapshot is held under the snapshot's own session and instance. workingSession
 * therefore has to carry the ids of runtime, or a delta after a rebase would find no stream and go
 * out empty.
 */
const snapshot = (text: string): RuntimeSnapshot => ({
  ...workingSession,
  currentTurn: { turnId: 't', status: 'running', itemsView: 'full', items: [message(text)] },
});

/** What stands in a browser that follows the events, as far as it is about the one message. */
function shownBy(events: readonly (RemoteEvent | undefined)[]): string {
  // A delta adds to the text, while a snapshot or a completed item replaces it, as both carry the
  // message from its beginning. Events that were not told are undefined and change nothing.
  let shown = '';
  for (const event of events) {
    if (event?.type === 'item.delta') shown += event.delta.text;
    const item =
      event?.type === 'runtime.snapshot.changed'
        ? event.snapshot.currentTurn?.items[0]
        : event?.type === 'item.completed'
          ? event.item
          : undefined;
    if (item?.type === 'assistant_message')
      shown = item.parts.map((part) => ('text' in part ? part.text : '')).join('');
  }
  return shown;
}

test('a path is told when it is complete, and nothing else waits for it', async () => {
  const stream = openStream();
  const textOf = async (text: string) => {
    const event = await stream.push(delta(text));
    return event?.type === 'item.delta' && event.delta.text;
  };
  // Of a text whose beginning it has not seen, a browser could get the rest of a path.
  expect(await textOf('cret/plan.md')).toBe('');
  // Starting with an empty text opens a stream that holds nothing; without it the deltas below
  // would go out empty too.
  await stream.push({ ...stamp, type: 'item.started', turnId: 't', item: message('') });
  // The first piece may end within a path from offset 9 on, so all of it is held and '' is told.
  // The second completes the path, and both go out together. ' f' waits as well, since a single
  // last letter could become a drive or "file:"; 'or you' settles that.
  const texts = ['Saved to /Users/ann/se', 'cret/plan.md now', ' and', ' f', 'or you'];
  const told: unknown[] = [];
  for (const text of texts) told.push(await textOf(text));
  expect(told).toEqual(['', 'Saved to plan.md now', ' and', '', ' for you']);
  const prompt = { ...stamp, type: 'permission.changed', permissionMode: 'ask' } as const;
  // The path begun here stays held, yet the event pushed next passes at once.
  await textOf(' in /home/a');
  expect(await stream.push(prompt)).toMatchObject({ permissionMode: 'ask' });
  expect(await stream.push({ ...prompt, session: { vendorType: 'codex', nativeSessionId: 'x' } })).toBeUndefined();
});

test('however a text is cut, and wherever a snapshot falls, the browser reads it without paths', async () => {
  const words = [
    'Saved',
    'to',
    '/Users/ann/secret/plan.md',
    '(/home/ann/x y)',
    '/home/ann/My Secret Plans/x.txt',
    '~/Library/Application Support/secret/y',
    'https://a.b/c/d',
    'f',
    'D:\\ann\\z.txt',
  ];
  // A fixed seed makes each run draw the same texts and cuts, so a failing round can be repeated.
  // The first draw is 7 * 48271 = 337897, and 337897 % 9 = 1 picks 'to'.
  let seed = 7;
  const random = (limit: number): number => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  for (let round = 0; round < 2000; round++) {
    // The line break at the end closes an open path, and a dot begins none. So nothing is held
    // after the last piece, and the texts can be compared before the item completes.
    const text = `${Array.from({ length: 6 }, () => words[random(words.length)]).join([' ', '\n', '="'][random(3)])}\n.`;
    const stream = openStream();
    const told = [await stream.push({ ...stamp, type: 'item.started', turnId: 't', item: message('') })];
    for (let start = 0; start < text.length;) {
      // Pieces have 1 to 20 characters, so the loop moves on each time; the last is cut to fit.
      const end = Math.min(text.length, start + 1 + random(20));
      told.push(await stream.push(delta(text.slice(start, end))));
      start = end;
      if (random(4) === 0) {
        told.push(
          await stream.push({ ...stamp, type: 'runtime.snapshot.changed', snapshot: snapshot(text.slice(0, end)) }),
        );
      }
      if (random(9) === 0) {
        // A rebase returns nothing, so a second stream projects the same snapshot for the browser.
        // Both have to hold back the same end of the text, or the next delta would repeat or lose
        // some of it.
        stream.rebaseSnapshot([snapshot(text.slice(0, end))]);
        const asked = await openStream().push({
          ...stamp,
          type: 'runtime.snapshot.changed',
          snapshot: snapshot(text.slice(0, end)),
        });
        told.push(asked);
      }
      // Checked after each piece, as a folder shown for a moment would be gone from the final
      // text.
      expect(shownBy(told)).not.toMatch(/ann|secret/i);
    }
    expect(shownBy(told)).toBe(PathRedaction.general.text(text));
    told.push(await stream.push({ ...stamp, type: 'item.completed', turnId: 't', item: message(text, 'completed') }));
    expect(shownBy(told)).toBe(PathRedaction.general.text(text));
  }
});

test('the state of a session is told again when the events before it have left something out', async () => {
  const stream = openStream();
  const told: string[] = [];
  const push = async (event: UnifiedEvent): Promise<void> => {
    const shown = await stream.push(event);
    told.push(shown ? shown.type : '-');
  };
  // The test changes this list as it goes; state copies it, so that a snapshot already pushed
  // keeps its own list.
  const items: UnifiedContentItem[] = [];
  const state = (more: Partial<RuntimeSnapshot> = {}): UnifiedEvent => {
    const base = snapshot('');
    return {
      ...stamp,
      type: 'runtime.snapshot.changed',
      snapshot: { ...base, currentTurn: { ...base.currentTurn!, items: [...items] }, ...more },
    };
  };
  const run = (index: number, status: 'running' | 'completed'): UnifiedContentItem => ({
    itemId: `${index}`,
    turnId: 't',
    type: 'command_execution',
    callId: `${index}`,
    status,
  });
  await push(state());
  for (let index = 0; index < 3; index++) {
    items[index] = run(index, 'running');
    await push({ ...stamp, type: 'item.started', turnId: 't', item: { ...items[index]! } });
    await push(state());
    items[index] = run(index, 'completed');
    await push({ ...stamp, type: 'item.completed', turnId: 't', item: { ...items[index]! } });
    await push(state());
  }
  // Per command, the snapshots after its start and its completion say nothing that the item events
  // have not told, so they are left out.
  const ofCommands = Array.from({ length: 3 }, () => ['item.started', '-', 'item.completed', '-']).flat();
  // splice also empties the list, so that the last check sees only the three pushes below.
  expect(told.splice(0)).toEqual(['runtime.snapshot.changed', ...ofCommands]);
  await push(state({ presentationState: 'stopping' }));
  await push(state({ presentationState: 'stopping' }));
  // The exit code comes without an item event, so only the snapshot can tell it and it has to go
  // out.
  items[1] = { ...run(1, 'completed'), type: 'command_execution', exitCode: 1 } as UnifiedContentItem;
  await push(state({ presentationState: 'stopping' }));
  expect(told).toEqual(['runtime.snapshot.changed', '-', 'runtime.snapshot.changed']);
});
