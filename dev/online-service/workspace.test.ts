import { HubConnectionBuilder, LogLevel } from '@microsoft/signalr';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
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
