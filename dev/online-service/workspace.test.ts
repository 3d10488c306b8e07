import { once } from 'node:events';
import { HubConnectionBuilder, LogLevel } from '@microsoft/signalr';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { fillChannel } from './fill.ts';
import { type OnlineService, startOnlineService } from './index.ts';
import type { Channel, Message } from './records/conversations.ts';

const ANN = 'ann@example.com';
const BOB = 'bob@example.com';
let service: OnlineService;
beforeAll(async () => {
  service = await startOnlineService({ secure: false, agentStepMs: 20 });
  service.shareWorkspace(ANN, BOB);
});
afterAll(() => service.stop());

/** One of the two at his computer: what he asks for, and what his page hears. */
async function visitor(email: string) {
  const { access_token: token } = service.signIn(email);
  const call = async <Answer = Record<string, unknown>>(route: string, body?: object | FormData): Promise<Answer> => {
    const [method, path] = route.split(' ') as [string, string];
    const isForm = body instanceof FormData;
    const response = await fetch(`${service.origin}/api/app${path}`, {
      method,
      headers: { authorization: `Bearer ${token}`, ...(!isForm && { 'content-type': 'application/json' }) },
      body: isForm ? body : JSON.stringify(body),
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`${response.status} ${text}`);
    return (text ? JSON.parse(text) : undefined) as Answer;
  };
  const heard: [event: string, value: Record<string, unknown>][] = [];
  const connection = new HubConnectionBuilder()
    .withUrl(`${service.origin}/api/signalr-hubs/messaging`, { accessTokenFactory: () => token })
    .configureLogging(LogLevel.None)
    .build();
  const events = 'ReceiveMessage MessageStatusChanged AgentWorkStatusChanged GroupDeleted ChannelCreated AgentChanged';
  for (const event of events.split(' ')) connection.on(event, (value) => heard.push([event, value]));
  await connection.start();
  const valuesOf = (event: string) => heard.filter(([name]) => name === event).map(([, value]) => value);
  return { call, connection, valuesOf };
}

test('two people and an agent talk in one group, and each has his own marks', async () => {
  const [ann, bob] = await Promise.all([visitor(ANN), visitor(BOB)]);
  const group = (await bob.call<Channel[]>('GET /channel')).find(({ type }) => type === 'private')!;
  await bob.connection.invoke('JoinChannel', group.id);
  await ann.call(`POST /channel/${group.id}/pin`);
  const { agents } = service.accountOf(ANN).workspace;
  const reviewer = agents.find(({ name }) => name === 'Reviewer')!;
  const { id } = await ann.call(`POST /message?channelId=${group.id}`, {
    content: 'say: Good morning\nrun: ls',
    mentionedUserIds: [reviewer.id],
  });

  await vi.waitFor(() => expect(bob.valuesOf('ReceiveMessage').at(-1)).toMatchObject({ senderId: reviewer.id }));
  const processed = () => ann.call(`GET /message/message-processing-summaries/${group.id}?messageIds=${String(id)}`);
  await vi.waitFor(async () =>
    expect(await processed()).toEqual({
      [String(id)]: { totalRecipients: agents.length, readCount: agents.length, processedCount: agents.length },
    }),
  );
  const ofReviewer = bob.valuesOf('MessageStatusChanged').filter(({ agentId }) => agentId === reviewer.id);
  expect(ofReviewer.map(({ status }) => status)).toEqual(['queued', 'processing', 'processed']);
  expect(bob.valuesOf('ReceiveMessage').map(({ content }) => content)).toEqual([
    'say: Good morning\nrun: ls',
    'Good morning',
  ]);
  const marks = { pinned: async (person: typeof ann) => (await person.call(`GET /channel/${group.id}`)).isPinned };
  expect([await marks.pinned(ann), await marks.pinned(bob)]).toEqual([true, false]);
  await Promise.all([ann.connection.stop(), bob.connection.stop()]);
});

test('the main agent makes a team when it is approved, and deletes what it is told to', async () => {
  const ann = await visitor(ANN);
  const { id: direct } = await ann.call('POST /channel/start-dm');
  const ask = async (content: string, command?: object): Promise<string | undefined> => {
    const before = ann.valuesOf('ReceiveMessage').length;
    const metadata = command && JSON.stringify({ varluneCommand: command });
    await ann.call(`POST /message?channelId=${String(direct)}`, { content, metadata });
    await vi.waitFor(() => expect(ann.valuesOf('ReceiveMessage')).toHaveLength(before + 2));
    return (ann.valuesOf('ReceiveMessage').at(-1) as unknown as Message).content;
  };
  expect(await ask('Help me create a team.')).toContain('What is the team for?');
  expect(await ask('Our newsletter')).toContain('**Planner**');
  expect(await ask('Yes, please')).toContain('ready');
  const team = ann.valuesOf('ChannelCreated').at(-1)!;
  expect(team.name).toBe('Our newsletter');

  const planner = ann.valuesOf('AgentChanged').at(-1)!.agentId;
  await ask('Delete the agent', { type: 'delete_agent', agentId: planner });
  expect(ann.valuesOf('AgentChanged').at(-1)).toMatchObject({ agentId: planner, changeType: 'archived' });
  await ask('Delete the group', { type: 'delete_group', groupId: team.id });
  expect(ann.valuesOf('GroupDeleted')).toEqual([{ groupId: team.id }]);
  await expect(ann.call(`GET /channel/${String(team.id)}`)).rejects.toThrow('404');
  await ann.connection.stop();
});

test('whoever is new finds something on each page', async () => {
  const email = 'carla@example.com';
  const { workspace } = service.furnish(email);
  const carla = await visitor(email);
  const { machineToken } = await carla.call('POST /user-device/enroll', {
    machineId: 'm',
    deviceName: 'Desk',
    os: 'linux',
  });
  const agentId = workspace.agents[0]!.id;
  const group = workspace.channels.find(({ name }) => name === 'Launch')!;
  const upload = new FormData();
  upload.set('file', new File(['Hello'], 'a.txt', { type: 'text/plain' }));
  upload.set('filename', 'hello.txt');
  const file = await carla.call('POST /attachment', upload);

  const answers: [route: string, answer: unknown][] = [
    ['GET /workspace/default', { currentUserRole: 'owner', memberCount: 2, mainAgentId: agentId }],
    ['GET /channel', [{ type: 'private' }, { name: 'Varlune' }, { name: 'Reading circle', unreadCount: 1 }]],
    [
      `GET /message?channelId=${group.id}&limit=2`,
      { hasMore: true, items: [{ senderName: 'Noor' }, { readCount: 3 }] },
    ],
    ['GET /thread', { items: [{ channelName: 'Launch', summary: { replyCount: 2 } }] }],
    [
      'GET /agents?archiveStatus=active&maxResultCount=1',
      { items: [{ isMain: true, deviceName: 'Desk' }], totalCount: 4 },
    ],
    ['GET /agents/main-agent/status', { exists: true, agentId, placementStatus: 'alive' }],
    [`GET /agents/${agentId}/runtime-tools`, { available: true, mcpServers: [{ status: 'connected' }, {}] }],
    [`GET /agents/${agentId}/memory-files`, { files: [{ displayName: 'habits.md' }, { path: 'notes/people.md' }] }],
    [`GET /memory?scope=agent&scopeId=${agentId}&keyFilter=habits.md`, { items: [{ key: 'habits.md' }] }],
    ['GET /app/memory?scope=global', [{ key: 'language' }]],
    ['GET /audit-log?page=3&pageSize=50', { totalCount: 120, items: { length: 20 } }],
    ['GET /notifications', { items: [{ titleTextEn: 'Welcome' }] }],
    ['GET /subscription/payment-records', { totalCount: 4 }],
    ['GET /workspace-machine', { items: [{ machineName: 'Desk', ownerDisplayName: 'carla', status: 'offline' }] }],
    ['GET /onboarding-templates?culture=zh-Hans', [{ category: '工作' }, {}, {}, {}]],
    [`GET /attachment/batch?ids=${String(file.id)}`, [{ filename: 'hello.txt', mimeType: 'text/plain', sizeBytes: 5 }]],
    ['POST /im-binding/telegram/validate-token', { valid: false }],
  ];
  for (const [route, answer] of answers)
    expect(await carla.call(route, route.startsWith('GET') ? undefined : { botToken: 'x' }), route).toMatchObject(
      answer as object,
    );

  const { downloadUrl } = await carla.call(`GET /attachment/${String(file.id)}/download`);
  expect(await (await fetch(String(downloadUrl))).text()).toBe('Hello');
  const headers = { authorization: `Bearer ${String(machineToken)}` };
  const linkOfDaemon = () => new WebSocket(`${service.origin.replace('http', 'ws')}/api/app/machine-link`, { headers });
  const isConnected = async () => (await carla.call('GET /machines/m/status')).connected;
  const link = linkOfDaemon();
  await once(link, 'open');
  expect(await isConnected()).toBe(true);
  link.close();
  await vi.waitFor(async () => expect(await isConnected()).toBe(false));
  const [device] = await carla.call<{ id: string }[]>('GET /user-device');
  await carla.call(`POST /user-device/${device!.id}/revoke`);
  await expect(once(linkOfDaemon(), 'open')).rejects.toThrow('401');
  expect(workspace.agents[0]!.placementStatus).toBe('gone');
  await carla.connection.stop();
});

test('a computer on which two people sign in is one machine, and an archived agent stays as it is', async () => {
  const [ann, bob] = await Promise.all([visitor(ANN), visitor(BOB)]);
  const enrolment = { machineId: 'shared', deviceName: 'Desk', os: 'linux' };
  for (const { call } of [ann, bob]) await call('POST /user-device/enroll', enrolment);
  const linked = async () => (await ann.call<{ items: object[] }>('GET /workspace-machine')).items;
  expect(await linked()).toMatchObject([{ machineId: 'shared', ownerDisplayName: 'bob' }]);
  await bob.call('POST /workspace-machine/disassociate?machineId=shared');
  expect(await linked()).toEqual([]);
  expect(await ann.call('GET /workspace-machine/available')).toMatchObject({ items: [{ machineId: 'shared' }] });

  const { id, placementConcurrencyStamp, concurrencyStamp } = await ann.call('POST /agents', { name: 'Archivist' });
  const path = `/agents/${String(id)}`;
  await ann.call(`POST ${path}/archive`, { concurrencyStamp: placementConcurrencyStamp });
  await expect(ann.call(`PUT ${path}`, { name: 'Ghost', concurrencyStamp })).rejects.toThrow('App:Agent:Archived');
  await expect(ann.call(`POST ${path}/resume`, {})).rejects.toThrow('App:Agent:Archived');
  await Promise.all([ann.connection.stop(), bob.connection.stop()]);
});

test('an agent whom a message did not reach gets it once more', async () => {
  const ann = await visitor(ANN);
  const { workspace } = service.accountOf(ANN);
  const writer = workspace.agents.find(({ name }) => name === 'Writer')!;
  const { channel } = await ann.call<{ channel: Channel }>('POST /channel/dm', { targetMemberId: writer.id });
  writer.placementStatus = 'gone';
  const { id } = await ann.call(`POST /message?channelId=${channel.id}`, { content: 'say: Here I am' });
  const deliveries = `GET /messages/${String(id)}/target-deliveries`;
  const latest = async () => (await ann.call<Record<string, unknown>[]>(deliveries)).at(-1)!;
  await vi.waitFor(async () => expect(await latest()).toMatchObject({ status: 'failed', retryAvailable: true }));

  writer.placementStatus = 'standby';
  const { targetReceiptId, publicStatusRevision } = await latest();
  const resolve = (expectedStatusRevision: number) =>
    ann.call(`POST /messages/${String(id)}/target-deliveries/${writer.id}/resolve`, {
      targetReceiptId,
      expectedStatusRevision,
      resolution: 'retry',
    });
  await expect(resolve(0)).rejects.toThrow('StaleStatusRevision');
  expect(await resolve(Number(publicStatusRevision))).toMatchObject({ originalSnapshot: { resolution: 'retrying' } });
  await vi.waitFor(() => expect(ann.valuesOf('ReceiveMessage').at(-1)).toMatchObject({ content: 'Here I am' }));
  await ann.connection.stop();
});

test('faults: an outage hides messages, and a request is done twice', async () => {
  const dora = await visitor('dora@example.com');
  const channel = service.accountOf('dora@example.com').workspace.channels.find(({ type }) => type === 'dm')!;
  const closed = vi.fn();
  dora.connection.onclose(closed);
  service.hubs.drop('messaging');
  await vi.waitFor(() => expect(closed).toHaveBeenCalled());
  fillChannel(channel, 250);
  const missed = await dora.call(`GET /message?channelId=${channel.id}&afterSeq=0&limit=100`);
  expect(missed.items).toHaveLength(100);

  service.faults.set('POST /api/app/message', { times: 1, isDoubled: true });
  await dora.call(`POST /message?channelId=${channel.id}`, { content: 'say: Hello', clientRequestId: 'one' });
  expect(channel.messages.filter(({ clientRequestId }) => clientRequestId === 'one')).toHaveLength(1);
});
