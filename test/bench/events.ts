/*
 * Measures whether a tool call gets dearer to show as its turn grows longer. Inputs go through the
 * reducer, whose events are published on a host; a bridge hands them to the chat's store, where a
 * watcher counts the items shown. The last 50 calls after 100 and after 2,000 earlier ones are
 * timed, and the ratio of the best times is reported.
 */
import { watchEffect } from 'vue';
import { newReducer } from '#main/local-cli-chat/runtime/testing/folded-session.ts';
import { createAccountChat } from '#pages/local-cli-chat/chat.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import { quietPorts } from '#pages/local-cli-chat/testing/quiet-ports.ts';
import type { Report } from './report.ts';
import { signedInPage } from './signed-in-page.ts';

const ROUNDS = 7;

/** The whole way of an event, from what the agent has said to what the page's store shows. */
export async function benchEvents(report: Report): Promise<void> {
  const turns = [100, 2000].map((calls) => ({ calls, times: [] as number[] }));
  // In turn, so that whatever else the machine does falls on both alike.
  for (let round = 0; round < ROUNDS; round++) {
    for (const { calls, times } of turns) times.push(await millisecondsOfLast50(calls));
  }
  const [short = 0, long = 0] = turns.map(({ times }) => Math.min(...times));
  report('a tool call from agent to page after 2,000 others in a turn, beside one after 100', long / short, 2);
}

/**
 * Builds everything anew on each call, so no round inherits items from another. The first calls
 * only fill the turn and are not timed.
 */
async function millisecondsOfLast50(calls: number): Promise<number> {
  const { host, bridge } = await signedInPage();
  const reducer = newReducer();
  const stored = new FakeHost();
  const { ref } = stored.addSession('session-1');
  const chat = createAccountChat(quietPorts(stored));
  await chat.surface.initialize();
  await chat.surface.selectSession({ session: ref });
  bridge.subscribeEvents((event) => stored.listener!(event));

  let shown = 0;
  // With a synchronous flush the timeline is evaluated again on each change, inside the timed
  // loop. The default flush would put that work off until after the clock has stopped.
  const stop = watchEffect(() => (shown = chat.surface.activeTimelineTurns.value.at(-1)?.items.length ?? 0), {
    flush: 'sync',
  });
  const turnId = 'turn-1';
  const tell = (...inputs: Parameters<typeof reducer.apply>[0][]): void => {
    for (const event of inputs.flatMap((input) => reducer.apply(input))) host.publish('event', event);
  };
  const call = (index: number): void => {
    const itemId = `item-${index}`;
    const item = { itemId, turnId, type: 'tool_call', callId: itemId, toolName: 'Read', actor: 'tool' } as const;
    tell(
      { type: 'item.started', turnId, item: { ...item, status: 'running' } },
      { type: 'item.completed', turnId, item: { ...item, status: 'completed', outputSummary: 'line\n'.repeat(100) } },
    );
  };
  tell({ type: 'turn.started', turn: { turnId, status: 'running', itemsView: 'full', items: [] } });
  for (let index = 0; index < calls; index++) call(index);
  const start = performance.now();
  for (let index = calls; index < calls + 50; index++) call(index);
  const time = performance.now() - start;
  stop();
  chat.end();
  // A time counts only if every call reached the page: after 2,000 calls it must show 2,050 items.
  if (shown !== calls + 50) throw new Error(`The page shows ${shown} items`);
  return time;
}
