import { expect, it } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import type { DraftSession } from '#shared-types/local-cli-chat/snapshots.ts';
import type { SessionExecutionOptions } from './session-execution-controller.ts';
import { FakeAgent } from './testing/fake-agent.ts';
import { liveSessions, newDraft, surroundings } from './testing/surroundings.ts';

const { supplierId, modelId, workingDirectory, persistenceMode } = newDraft;
const chat = { supplierId, modelId, workingDirectory, persistenceMode };

/** Somebody writes the first message of a new chat. */
async function write(own: Partial<SessionExecutionOptions> = {}) {
  const draft: DraftSession = { ...newDraft };
  const world = { folder: 'as it was', catalog: 1, version: '1' };
  const { catalog, managedCliRegistry } = surroundings({} as never);
  const live = liveSessions({
    drafts: { get: () => draft, titleOf: () => '', accepted: () => {} },
    stateOfFolder: async () => (world.folder === 'gone' ? Promise.reject(new Error('ENOENT')) : world.folder),
    catalog: { ...catalog, getCatalogRevision: () => world.catalog },
    managedCliRegistry: {
      ...managedCliRegistry,
      getLaunchTarget: () => ({ ok: true, executablePath: '/agent', registrationId: world.version }),
    },
    ...own,
  });
  const { controller, agents } = live;
  controller.prepareNewChat(chat, 'writing');
  await settled();
  const send = (owner: Parameters<typeof controller.submitMessage>[1] = 1) =>
    controller.submitMessage({ operationId: 'first', draftId: 'draft', text: 'x', resourceIds: [] }, owner);
  const messages = () => agents.map(({ alive, sent }) => (alive ? sent.length : 'ended'));
  return { ...live, draft, world, send, messages };
}

it('gives the first message the agent that was started while it was written, and shows nothing before', async () => {
  const { controller, agents, events, send, messages } = await write();
  controller.prepareNewChat(chat, 'writing on');
  await settled();
  expect(messages()).toEqual([0]);
  expect([controller.getRuntimes(), events]).toEqual([[], []]);
  expect(await send()).toMatchObject({ data: { status: 'accepted', session: agents[0]!.session } });
  expect(messages()).toEqual([1]);
  void controller.leaveNewChat();
  await settled();
  expect(messages()).toEqual([1]);
});

type Written = Awaited<ReturnType<typeof write>>;

it.each<[string, (written: Written) => unknown]>([
  ['another model', ({ draft }) => (draft.modelId = 'large')],
  ['another effort', ({ draft }) => (draft.requestedReasoningEffort = 'high')],
  ['another folder', ({ draft }) => (draft.workingDirectory = '/elsewhere')],
  ['a project', ({ draft }) => (draft.projectRoot = '/work')],
  ['another permission mode', ({ draft }) => (draft.permissionMode = 'full_access')],
  ['incognito', ({ draft }) => (draft.persistenceMode = 'ephemeral')],
  ['other instructions in the folder', ({ world }) => (world.folder = 'changed')],
  ['the end of the folder', ({ world }) => (world.folder = 'gone')],
  ['a change in the list of models', ({ world }) => world.catalog++],
  ['an update of the agent', ({ world }) => (world.version = '2')],
  ['another key', ({ controller }) => controller.configuration.markOfficialSubscriptionCredentialsStale()],
  ['a changed provider', ({ controller }) => changeProvider(controller)],
  [
    'another way to the model',
    ({ controller }) => controller.configuration.handleBridgeInvalidation({ generation: 1 }),
  ],
  ['a crash', ({ agents }) => agents[0]!.exit()],
  ['a long pause', ({ clock }) => clock.advance(5 * 60_000)],
  ['another sign-in', ({ controller }) => controller.stopAll()],
  ['another chat on screen', ({ controller }) => controller.leaveNewChat()],
])('starts anew after %s', async (_, change) => {
  const written = await write();
  await change(written);
  expect(await written.send()).toMatchObject({ data: { status: 'accepted' } });
  await settled();
  expect(written.messages()).toEqual(['ended', 1]);
  expect(written.agents[0]!.sent).toEqual([]);
});

const changeProvider = (controller: Written['controller']) =>
  controller.configuration.applyRuntimeConfigurationChange({ target: { supplierId: 'own' }, catalogRevision: 2 });

it('starts nothing ahead where the user has to be asked, nor for a chat that he has left meanwhile', async () => {
  expect((await write({ stateOfFolder: async () => undefined })).messages()).toEqual([]);
  const folder = Promise.withResolvers<string>();
  const { controller, messages } = await write({ stateOfFolder: () => folder.promise });
  void controller.leaveNewChat();
  folder.resolve('');
  await settled();
  expect(messages()).toEqual([]);
});

it('takes one of the places that idle agents have', async () => {
  const { controller, agents } = liveSessions();
  for (const id of ['a', 'b', 'c', 'd', 'e']) {
    await controller.prepareSessionRuntime({ vendorType: 'claude_code', nativeSessionId: id });
  }
  controller.prepareNewChat(chat, 'writing');
  await settled();
  expect(agents.map(({ alive }) => alive)).toEqual([false, true, true, true, true, true]);
});

it('a paired browser leaves the agent to who writes at the computer', async () => {
  const { send, messages } = await write();
  await send({ kind: 'remote' } as never);
  expect(messages()).toEqual([0, 1]);
});

it('a message that comes early waits for the agent that is starting, or for another when that fails', async () => {
  const launches: PromiseWithResolvers<void>[] = [];
  const agents: FakeAgent[] = [];
  const { send } = await write({
    runtimeFactory: {
      async start(request, callbacks) {
        launches.push(Promise.withResolvers());
        await launches.at(-1)!.promise;
        agents.push(new FakeAgent(request, callbacks));
        return agents.at(-1)!;
      },
    },
  });
  const answer = send();
  await settled();
  expect(launches.length).toBe(1);
  launches[0]!.reject(new Error('no'));
  await settled();
  launches[1]!.resolve();
  expect(await answer).toMatchObject({ data: { status: 'accepted' } });
  expect(agents.map(({ sent }) => sent.length)).toEqual([1]);
});
