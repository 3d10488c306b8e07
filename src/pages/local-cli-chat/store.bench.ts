/*
 * Times how long the chat store takes to join streamed increments to the last message of a running
 * turn, in three sizes of conversation. A fake host supplies the session, after which the events
 * go straight to the store's listener, and the store's frame task is caught so that the loop
 * decides when a frame is drawn. A synchronous effect reads the growing message as a view would,
 * and its length at the end shows whether all text came through. Results are ratios of medians to
 * the shortest conversation, so the speed of the machine largely cancels out.
 */
import { watchEffect } from 'vue';
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { createAccountChat } from './chat.ts';
import { FakeHost, textOf } from './testing/fake-host.ts';
import { quietPorts } from './testing/quiet-ports.ts';

const INCREMENTS = 100_000;
const INCREMENTS_A_FRAME = 50;
const ROUNDS = 15;

/** What a piece of streaming text costs in a short and in a long conversation, with a view that draws every frame. */
export async function benchChatStore(report: (what: string, ratio: number, goal?: number) => void): Promise<void> {
  const kinds = [
    { name: '100 items', stored: 100, running: 10, times: [] as number[] },
    { name: '10,000 items', stored: 10_000, running: 10, times: [] as number[] },
    { name: '10,000 items in the running turn', stored: 100, running: 10_000, times: [] as number[] },
  ];
  // In turn, so that whatever else the machine does falls on all alike.
  for (let round = 0; round < ROUNDS; round++) {
    for (const kind of kinds) kind.times.push(await stream(kind.stored, kind.running));
  }
  // With 15 rounds the index is 15 >> 1 = 7, the eighth smallest time, so a few slow rounds don't
  // move the result.
  const median = (times: readonly number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;
  const [short, ...long] = kinds;
  for (const { name, times } of long) {
    const ratio = median(times) / median(short!.times);
    report(`adding text in the page's store to ${name}, beside ${short!.name}`, ratio, 2);
  }
}

/** Answers milliseconds. */
async function stream(storedItems: number, runningItems: number): Promise<number> {
  const host = new FakeHost();
  const turns = Array.from({ length: storedItems / 10 }, (_, place) => turn(`turn${place}`, 10));
  const session = host.addSession('long', turns);
  // Pushed after `addSession` has copied the turns into `stored`, so the history lacks this turn
  // and only the runtime tells of it.
  session.turns.push({ ...turn('running', runningItems), status: 'running' });
  session.isLive = true;
  let draw = (): void => {};
  const chat = createAccountChat({ ...quietPorts(host), createFrames: (task) => ({ request: () => (draw = task) }) });
  await chat.surface.initialize();
  await chat.surface.selectSession({ session: session.ref });
  await chat.surface.refreshActiveSession();

  let length = 0;
  const stop = watchEffect(
    () => (length = textOf(chat.surface.activeTimelineTurns.value.at(-1)!.items.at(-1)!).length),
    { flush: 'sync' },
  );
  // Calling the listener directly leaves the host's own parsing in `emit` out of the measured
  // time.
  const { revision, listener } = host;
  const place = { session: session.ref, runtimeInstanceId: 'runtime:long', turnId: 'running' };
  const item = { type: 'item.delta', schemaVersion: 1, ...place, itemId: `running:${runningItems - 1}` } as const;
  const [before, start] = [length, performance.now()];
  for (let count = 1; count <= INCREMENTS; count++) {
    listener!({
      ...item,
      revision: revision + count,
      sequence: count,
      delta: { kind: 'text', text: 'word ' },
    });
    // 100,000 is a multiple of 50, so the last of the 2,000 frames shows the last increment before
    // the clock stops.
    if (count % INCREMENTS_A_FRAME === 0) draw();
  }
  const time = performance.now() - start;
  stop();
  chat.end();
  if (length !== before + INCREMENTS * 5) throw new Error('Text is missing');
  return time;
}

const turn = (turnId: string, count: number): UnifiedTurn => ({
  turnId,
  status: 'completed',
  itemsView: 'full',
  items: Array.from({ length: count }, (_, place) => message(turnId, place)),
});

const message = (turnId: string, place: number): UnifiedContentItem => ({
  itemId: `${turnId}:${place}`,
  turnId,
  status: 'completed',
  type: 'assistant_message',
  stage: 'progress',
  parts: [{ type: 'text', text: `${turnId} ${place} ${'text '.repeat(20)}` }],
});
