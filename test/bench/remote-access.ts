/** What a paired browser costs the program, beside what may be felt. */
import { randomUUID } from 'node:crypto';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as delay } from 'node:timers/promises';
import { systemClock } from '#app-shared/base/clock.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { RemoteBrowser } from '#dev/remote-browser/index.ts';
import { nodeSocket } from '#dev/remote-browser/node-socket.ts';
import {
  projectRemoteOperationResult,
  RemoteEventStream,
  RemoteProjection,
} from '#main/local-cli-chat/remote-projection/index.ts';
import { RemoteRelayClient } from '#main/remote-access/relay-client.ts';
import { chunkRelayObject } from '#main/remote-access/relay-objects.ts';
import { createRelaySocket } from '#main/remote-access/relay-socket.ts';
import { GuestList } from '#main/remote-access/testing/guest-list.ts';
import { SmallChat } from '#main/remote-access/testing/small-chat.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { SessionHistory } from '#shared-types/local-cli-chat/listings.ts';
import { workingSession } from '#shared-types/local-cli-chat/testing.ts';
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import type { Report } from './report.ts';

/** What may pass between the window's event and the browser's. */
const LATE_MS = 20;
/** A host that stands still for longer is felt in the window. */
const LONGEST_PAUSE_MS = 50;

const session = { vendorType: 'claude_code', nativeSessionId: 's' } as const;
/**
 * Shared by the benches of the history, the long turn and the commands. The line to a real browser
 * does not use it.
 */
const projection = new RemoteProjection({
  accountId: 'ann',
  projectResource: ({ resourceId, kind, availability }) => ({ resourceId, kind, availability, name: 'file' }),
  sourceTurn: () => undefined,
});

export async function benchRemoteAccess(report: Report): Promise<void> {
  report(`an event on its way to a browser, of ${LATE_MS} ms`, (await millisecondsOnTheWay()) / LATE_MS, 1);
  // Other work on the machine can only lengthen a pause, so the shortest of three runs comes
  // nearest to what the code itself costs.
  const pause = Math.min(await longestPause(), await longestPause(), await longestPause());
  report(`the longest pause while a history of 16 MB leaves, of ${LONGEST_PAUSE_MS} ms`, pause / LONGEST_PAUSE_MS, 1);
  const stall = Math.min(await pauseOfLongTurn(), await pauseOfLongTurn(), await pauseOfLongTurn());
  report(
    `the longest pause while a turn of 10,000 items is told, of ${LONGEST_PAUSE_MS} ms`,
    stall / LONGEST_PAUSE_MS,
    1,
  );
  // This result is dropped. The run warms the code up; otherwise the turn of 60, measured first,
  // would bear that cost and make the ratio of the times look better than it is.
  await costOfCommands(600);
  const [short, long] = [await costOfCommands(60), await costOfCommands(600)];
  // If the whole turn were told again for each command, the bytes for one would grow about tenfold
  // here. The goal of 1.1 leaves room for almost no growth, while the time may triple.
  report('bytes for a command in a turn of 600, beside one in a turn of 60', long.bytes / short.bytes, 1.1);
  report('its time', long.ms / short.ms, 3);
}

/** Over a real line, the median of many. */
async function millisecondsOnTheWay(): Promise<number> {
  const service = await startOnlineService();
  const { certificateAuthority, origin } = service;
  const guests = new GuestList();
  // The chat and the client need each other. The arrow reads the client when it is called, so the
  // chat must not open a tunnel before the client is assigned. The written types keep the compiler
  // from inferring the two in a circle.
  const chat: SmallChat = new SmallChat((tunnelId) => client.tunnel(tunnelId));
  const accessToken = service.signIn('ann@example.com').access_token;
  const client: RemoteRelayClient = new RemoteRelayClient({
    authorizations: guests,
    business: chat,
    businessCodecs: {
      // The codecs hand everything through, so no checking of values is part of the measured time.
      parseOperationInput: (_, input) => input,
      parseOperationResult: (_, result) => result,
      parseEvent: (event) => event,
    },
    clock: systemClock,
    relayOrigin: origin,
    openSocket: createRelaySocket(certificateAuthority),
    getAccountContext: () => ({ accountId: 'ann', authEpoch: 'first', accessToken, expiresAtMs: Infinity }),
    requestTokenRenewal() {},
    onConnectionsChanged() {},
  });
  await client.reconcile();
  // The browser can pair once the relay lists the computer. Nothing here limits the wait.
  while (service.relay.computerIds.length === 0) await delay(10);
  const browser = new RemoteBrowser({ link: guests.link(origin), openSocket: nodeSocket(certificateAuthority) });
  await browser.pair();
  const times: number[] = [];
  let saidAt = 0;
  const isFollowing = Promise.withResolvers<void>();
  browser.follow({ snapshot: () => isFollowing.resolve(), event: () => times.push(performance.now() - saidAt) });
  // The first word waits for the snapshot. A word said before the browser follows could be missing
  // from the times.
  await isFollowing.promise;
  for (let count = 0; count < 200; count++) {
    await delay(5);
    saidAt = performance.now();
    chat.say('word');
  }
  // The last words get time to arrive before either end of the line closes. The service stops
  // last, because both ends are connected to it.
  await delay(100);
  client.dispose();
  await browser.leave();
  await service.stop();
  // With 200 times this is index 100, the upper one of the middle two.
  return times.toSorted((a, b) => a - b)[times.length >> 1]!;
}

async function longestPause(): Promise<number> {
  const text = 'See /home/ann/app/src/x.ts, https://a.b/c/d and 1/2 (or /etc/passwd). '.repeat(50);
  // 500 turns of 10 items with 3,500 characters each make 17.5 million characters, a little more
  // than the 16 million demanded below.
  const turns = Array.from({ length: 500 }, (_, number): UnifiedTurn => {
    const items = Array.from({ length: 10 }, (_item, index): UnifiedContentItem => ({
      itemId: `${index}`,
      turnId: `${number}`,
      status: 'completed',
      type: 'assistant_message',
      stage: 'progress',
      parts: [{ type: 'text', text }],
    }));
    return { turnId: `${number}`, status: 'completed', itemsView: 'full', items };
  });
  const history: SessionHistory = {
    session,
    persistenceMode: 'persistent',
    title: 'Long',
    titleSource: 'native',
    workingDirectory: '/home/ann/app',
    turns,
  };
  // The history is built before this call, so the pause for building it does not count.
  return longestPauseOf(async () => {
    const payload = await projectRemoteOperationResult('listMessages', history, projection);
    const address = { remoteProtocolVersion: 1, type: 'result', computerId: 'pc', requestId: randomUUID() } as const;
    let size = 0;
    for await (const message of chunkRelayObject({ ...address, ok: true, payload })) {
      size += message.length;
      // Hands the event loop back after each message. Without it, messages that are ready at once
      // would run together into one long pause.
      await delay(0);
    }
    // Guards the name of the row: if the projection or the packing shrank the history, the bench
    // would measure less than it claims.
    if (size < 16e6) throw new Error('The history is shorter than that');
  });
}

/**
 * Watches the event loop while the work runs. The monitor samples each millisecond and counts in
 * nanoseconds, so a maximum of 42,000,000 is answered as 42 ms.
 */
async function longestPauseOf(work: () => Promise<void>): Promise<number> {
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  // What the caller has just built gets time to settle before the counting begins.
  await delay(50);
  pauses.enable();
  await work();
  pauses.disable();
  return pauses.max / 1e6;
}

/** Its state is told anew with every question of the agent. */
function pauseOfLongTurn(): Promise<number> {
  const items = Array.from({ length: 10_000 }, (_, index) => command(index, 'completed'));
  const stream = new RemoteEventStream(projection);
  return longestPauseOf(async () => {
    const event = stateOf(items);
    // The stream is new, so the state has to be news to it. If it were not, nothing would be
    // projected and the pause would say nothing.
    if (!stream.isNews(event)) throw new Error('It is not told');
    const shown = (await stream.project(event))!;
    const envelope = { remoteProtocolVersion: 1, type: 'event', computerId: 'pc', previousRevision: 0 } as const;
    const messages = chunkRelayObject({ ...envelope, revision: 1, event: shown }, 'subscription');
    // The generator is walked by hand because the messages themselves are not needed, just the
    // work of making them.
    while (!(await messages.next()).done) await delay(0);
  });
}

const runtime = { session, runtimeInstanceId: 'r' };
const stamp = { schemaVersion: 1, revision: 1, sequence: 1, ...runtime } as const;

/**
 * The padding gives each id five characters, 7 as well as 599, so that higher numbers do not add
 * bytes to the later commands of a long turn.
 */
const command = (index: number, status: 'running' | 'completed'): UnifiedContentItem => ({
  itemId: `${index}`.padStart(5),
  turnId: 't',
  callId: 'c',
  status,
  type: 'command_execution',
  command: 'cat /home/ann/x | head',
});

const stateOf = (items: UnifiedContentItem[]): UnifiedEvent => ({
  ...stamp,
  type: 'runtime.snapshot.changed',
  snapshot: {
    ...workingSession,
    ...runtime,
    currentTurn: { turnId: 't', status: 'running', itemsView: 'full', items },
  },
});

/** For one command, at the end of a turn of so many. */
async function costOfCommands(count: number): Promise<{ bytes: number; ms: number }> {
  // Each call has a stream of its own, so a run does not profit from what an earlier one has told.
  const stream = new RemoteEventStream(projection);
  const items: UnifiedContentItem[] = [];
  // An event that is no news counts as zero bytes, since nothing would be sent for it.
  const tell = async (event: UnifiedEvent): Promise<number> =>
    stream.isNews(event) ? JSON.stringify(await stream.project(event)).length : 0;
  let bytes = 0;
  const startedAt = performance.now();
  // A command brings four events: its start, the state, its completion and the state again. For
  // 600 commands that makes 2,400.
  for (let index = 0; index < count; index++) {
    for (const status of ['running', 'completed'] as const) {
      // The completed item takes the place of the running one. The events get copies of the item
      // and of the list, because the list goes on changing after it has been told.
      const item = (items[index] = command(index, status));
      const type = status === 'running' ? 'item.started' : 'item.completed';
      bytes += await tell({ ...stamp, type, turnId: 't', item: { ...item } });
      bytes += await tell(stateOf([...items]));
    }
  }
  return { bytes: bytes / count, ms: (performance.now() - startedAt) / count };
}
