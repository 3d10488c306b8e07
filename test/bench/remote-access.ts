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
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import type { Report } from './report.ts';

/** What may pass between the window's event and the browser's. */
const LATE_MS = 20;
/** A host that stands still for longer is felt in the window. */
const LONGEST_PAUSE_MS = 50;

const session = { vendorType: 'claude_code', nativeSessionId: 's' } as const;
const projection = new RemoteProjection({
  accountId: 'ann',
  projectResource: ({ resourceId, kind, availability }) => ({ resourceId, kind, availability, name: 'file' }),
  sourceTurn: () => undefined,
});

export async function benchRemoteAccess(report: Report): Promise<void> {
  report(`an event on its way to a browser, of ${LATE_MS} ms`, (await millisecondsOnTheWay()) / LATE_MS, 1);
  const pause = Math.min(await longestPause(), await longestPause(), await longestPause());
  report(`the longest pause while a history of 16 MB leaves, of ${LONGEST_PAUSE_MS} ms`, pause / LONGEST_PAUSE_MS, 1);
  costOfCommands(600);
  const [short, long] = [costOfCommands(60), costOfCommands(600)];
  report('bytes for a command in a turn of 600, beside one in a turn of 60', long.bytes / short.bytes, 1.1);
  report('its time', long.ms / short.ms, 3);
}

/** Over a real line, the median of many. */
async function millisecondsOnTheWay(): Promise<number> {
  const service = await startOnlineService();
  const { certificateAuthority, origin } = service;
  const guests = new GuestList();
  const chat: SmallChat = new SmallChat((tunnelId) => client.tunnel(tunnelId));
  const accessToken = service.signIn('ann@example.com').access_token;
  const client: RemoteRelayClient = new RemoteRelayClient({
    authorizations: guests,
    business: chat,
    businessCodecs: {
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
  while (service.relay.computerIds.length === 0) await delay(10);
  const browser = new RemoteBrowser({ link: guests.link(origin), openSocket: nodeSocket(certificateAuthority) });
  await browser.pair();
  const times: number[] = [];
  let saidAt = 0;
  const isFollowing = Promise.withResolvers<void>();
  browser.follow({ snapshot: () => isFollowing.resolve(), event: () => times.push(performance.now() - saidAt) });
  await isFollowing.promise;
  for (let count = 0; count < 200; count++) {
    await delay(5);
    saidAt = performance.now();
    chat.say('word');
  }
  await delay(100);
  client.dispose();
  await browser.leave();
  await service.stop();
  return times.toSorted((a, b) => a - b)[times.length >> 1]!;
}

async function longestPause(): Promise<number> {
  const text = 'See /home/ann/app/src/x.ts, https://a.b/c/d and 1/2 (or /etc/passwd). '.repeat(50);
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
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  await delay(50);
  pauses.enable();
  const payload = await projectRemoteOperationResult('listMessages', history, projection);
  const address = { remoteProtocolVersion: 1, type: 'result', computerId: 'pc', requestId: randomUUID() } as const;
  let size = 0;
  for await (const message of chunkRelayObject({ ...address, ok: true, payload })) {
    size += message.length;
    await delay(0);
  }
  pauses.disable();
  if (size < 16e6) throw new Error('The history is shorter than that');
  return pauses.max / 1e6;
}

/** For one command, at the end of a turn of so many. */
function costOfCommands(count: number): { bytes: number; ms: number } {
  const stream = new RemoteEventStream(projection);
  const items: UnifiedContentItem[] = [];
  const runtime = { session, runtimeInstanceId: 'r' };
  const stamp = { schemaVersion: 1, revision: 1, sequence: 1, ...runtime } as const;
  const push = (event: UnifiedEvent): number => JSON.stringify(stream.push(event) ?? '').length;
  let bytes = 0;
  const startedAt = performance.now();
  for (let index = 0; index < count; index++) {
    for (const status of ['running', 'completed'] as const) {
      const common = { itemId: `${index}`.padStart(3), turnId: 't', callId: 'c', status };
      const item: UnifiedContentItem = { ...common, type: 'command_execution', command: 'cat /home/ann/x | head' };
      items[index] = item;
      const type = status === 'running' ? 'item.started' : 'item.completed';
      bytes += push({ ...stamp, type, turnId: 't', item: { ...item } });
      bytes += push({
        ...stamp,
        type: 'runtime.snapshot.changed',
        snapshot: {
          ...runtime,
          persistenceMode: 'persistent',
          processState: 'running',
          executionState: 'running',
          presentationState: 'running',
          queueState: 'running',
          queue: [],
          interactions: [],
          permissionMode: 'ask',
          sendability: { canSend: true },
          currentTurn: { turnId: 't', status: 'running', itemsView: 'full', items: [...items] },
        },
      });
    }
  }
  return { bytes: bytes / count, ms: (performance.now() - startedAt) / count };
}
