import { expect, it, vi } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { RuntimeMcpServer } from '../contract/native-runtime.ts';
import type { SessionExecutionOptions } from './session-execution-controller.ts';
import type { FakeAgent } from './testing/fake-agent.ts';
import { liveSessions, storedSession, surroundings } from './testing/surroundings.ts';

const server = (key: string): RuntimeMcpServer => ({ key, transport: 'http', url: `http://127.0.0.1/${key}` });
const servers = (revision: number, ...keys: string[]) => ({ revision, authEpoch: 'epoch', servers: keys.map(server) });

/** A session that runs and rests. */
async function atRest(
  vendorType: SessionRef['vendorType'] = 'claude_code',
  own: Partial<SessionExecutionOptions> = {},
) {
  const stored = vi.fn<NonNullable<SessionExecutionOptions['onExecutionSelectionCommitted']>>();
  const live = liveSessions({ onExecutionSelectionCommitted: stored, ...own });
  const session: SessionRef = { vendorType, nativeSessionId: 'session' };
  await live.controller.prepareSessionRuntime(session);
  const record = live.controller.getRuntime(session)!;
  const choose = (modelId: string, supplierId = 'own') =>
    live.controller.changeExecutionSelection({ operationId: 'choice', session, supplierId, modelId });
  const submit = async (operationId: string) => {
    const result = await live.controller.submitMessage({ operationId, session, text: 'x', resourceIds: [] }, 1);
    return result.ok ? result.data.status : result.error.code;
  };
  const endTurn = async () => {
    const agent = live.agents.at(-1)!;
    agent.hear({ type: 'turn.completed', turnId: record.snapshot.currentTurn!.turnId, status: 'completed' });
    await settled();
  };
  const alive = () => live.agents.filter((agent) => agent.alive).length;
  return {
    ...live,
    configuration: live.controller.configuration,
    selections: live.controller.selections,
    session,
    record,
    agent: live.agents[0]!,
    stored,
    choose,
    submit,
    endTurn,
    alive,
  };
}

// ---- Models ----

it('changes the model of a running agent between two turns, and stores the choice then', async () => {
  const { agent, agents, choose, submit, endTurn, stored, record } = await atRest();
  const change = vi.spyOn(agent, 'changeModel');
  await submit('first');
  expect(await choose('large')).toMatchObject({ ok: true });
  expect(record.snapshot.selection?.modelId).toBe('large');
  expect([change.mock.calls.length, stored.mock.calls.length, record.routeApplied]).toEqual([0, 0, false]);
  await endTurn();
  expect(await submit('second')).toBe('accepted');
  expect(change).toHaveBeenCalledWith('large', undefined, 1_000_000, undefined, ['small', 'large']);
  expect(stored).toHaveBeenCalledWith(
    expect.objectContaining({ selection: expect.objectContaining({ modelId: 'large' }) }),
  );
  expect([agents.length, record.routeApplied]).toEqual([1, true]);
});

it('goes back to the former model when the agent refuses another', async () => {
  const { agent, choose, submit, stored, record } = await atRest();
  agent.changeModel = vi
    .fn<FakeAgent['changeModel']>(async () => {})
    .mockRejectedValueOnce(new Error('unsupported_capability'));
  expect(await choose('large')).toMatchObject({ ok: false, error: { code: 'unsupported_capability' } });
  expect(record.snapshot.selection?.modelId).toBe('small');
  expect(stored).not.toHaveBeenCalled();
  expect(await submit('first')).toBe('accepted');
});

it('starts another agent for another supplier, or for new credentials, but never amid a turn', async () => {
  const { agents, alive, choose, submit, endTurn, stored, record, configuration } = await atRest();
  await submit('first');
  await choose('small', 'default:claude_code');
  expect([stored.mock.calls.length, record.snapshot.configurationState]).toEqual([1, 'restart_required']);
  await submit('second');
  await endTurn();
  expect(agents.map(({ request, sent }) => [request.supplierId, sent.length])).toEqual([
    ['own', 1],
    ['default:claude_code', 1],
  ]);
  expect(record.snapshot.configurationState).toBeUndefined();

  expect(configuration.markOfficialSubscriptionCredentialsStale()).toBe(1);
  await endTurn();
  expect(agents.length).toBe(2);
  expect(await submit('third')).toBe('accepted');
  expect([agents.length, alive()]).toEqual([3, 1]);
});

it.each(['crash', 'sleep'])('takes a change over with the next start after a %s', async (end) => {
  const { agent, agents, alive, choose, submit, record, configuration, stored } = await atRest();
  if (end === 'crash') agent.exit();
  else await record.slot.down('sleep', () => record.isIdle);
  expect(await choose('large')).toMatchObject({ ok: true });
  await configuration.applyMcpRuntimeConfigurationChange(servers(1, 'x'));
  expect([agents.length, stored.mock.calls.length]).toEqual([1, 1]);
  expect(await submit('first')).toBe('accepted');
  expect(agents[1]!.request).toMatchObject({ modelId: 'large', mcpServers: [server('x')] });
  expect(alive()).toBe(1);
});

it('starts with the model that was chosen while none ran, or while one was starting', async () => {
  const launch = Promise.withResolvers<void>();
  let isBroken = true;
  const { controller, agents } = liveSessions({
    existingSessions: { resolve: async () => (isBroken ? undefined : storedSession) },
    onNativeSessionResolved: () => launch.promise,
  });
  const session: SessionRef = { vendorType: 'claude_code', nativeSessionId: 'session' };
  const choose = (modelId: string) =>
    controller.changeExecutionSelection({ operationId: 'choice', session, supplierId: 'own', modelId });
  expect(await controller.prepareSessionRuntime(session)).toMatchObject({ ok: false });
  await choose('large');
  expect(controller.getInactiveExecutionSelection(session)?.modelId).toBe('large');
  isBroken = false;
  const prepared = controller.prepareSessionRuntime(session);
  await settled();
  await choose('small');
  launch.resolve();
  await prepared;
  expect(agents.map(({ request }) => request.modelId)).toEqual(['large']);
  expect(controller.getRuntimeSnapshot(session)?.selection?.modelId).toBe('small');
  expect(controller.getInactiveExecutionSelection(session)).toBeUndefined();
});

it('lets one message fail and keeps the others when the agent does not come up again', async () => {
  let works = true;
  const live = await atRest('codex', {
    onNativeSessionResolved: async () => {},
    managedCliRegistry: {
      getLaunchTarget: () =>
        works ? { ok: true, executablePath: '/agent', registrationId: 'codex:1' } : { ok: false },
      getCapabilities: () => ({}) as never,
    },
  });
  const { submit, endTurn, record, configuration, controller, session, agents } = live;
  await submit('first');
  for (const operationId of ['second', 'third', 'fourth']) await submit(operationId);
  await configuration.applyMcpRuntimeConfigurationChange(servers(1, 'x'));
  works = false;
  await endTurn();
  expect(record.snapshot).toMatchObject({
    queuePausedReason: 'mcp_reload_failed',
    configurationState: 'mcp_reload_failed',
  });
  expect(record.snapshot.queue.map(({ operationId }) => operationId)).toEqual(['third', 'fourth']);
  works = true;
  controller.continueQueue({ session });
  await settled();
  expect(agents.at(-1)!.sent.map(({ operationId }) => operationId)).toEqual(['third']);
  expect([record.snapshot.queueState, record.snapshot.configurationState]).toEqual(['running', undefined]);
});

// ---- MCP servers ----

it('gives a running Claude Code its new servers, and a running Codex with a new process', async () => {
  const claude = await atRest();
  const apply = vi.spyOn(claude.agent, 'applyMcpServers');
  await claude.configuration.applyMcpRuntimeConfigurationChange(servers(2, 'x'));
  await claude.configuration.applyMcpRuntimeConfigurationChange(servers(1));
  expect(apply.mock.calls).toEqual([[[server('x')], []]]);
  expect([claude.agents.length, claude.record.snapshot.configurationState]).toEqual([1, undefined]);

  const codex = await atRest('codex');
  await codex.submit('first');
  await codex.configuration.applyMcpRuntimeConfigurationChange(servers(2, 'x'));
  const wait = codex.configuration.waitForMcpRuntimeConfiguration({ revision: 2, authEpoch: 'epoch' });
  expect([codex.agents.length, codex.record.snapshot.configurationState]).toEqual([1, 'restart_required']);
  await codex.endTurn();
  await codex.clock.advance(50);
  await wait;
  expect([codex.agents.length, codex.alive()]).toEqual([2, 1]);
});

it('waits only for agents that run with other servers, whatever else has failed', async () => {
  const { record, configuration } = await atRest();
  await configuration.applyMcpRuntimeConfigurationChange(servers(1, 'x'));
  record.setConfigurationState('mcp_reload_failed');
  await configuration.waitForMcpRuntimeConfiguration({ revision: 1, authEpoch: 'epoch' });
});

it('goes on with the old servers when Claude Code does not take new ones', async () => {
  const { agent, submit, record, configuration } = await atRest();
  agent.applyMcpServers = () => Promise.reject(new Error('mcp_server_configuration_rejected'));
  await configuration.applyMcpRuntimeConfigurationChange(servers(1, 'x'));
  expect(record.snapshot.configurationState).toBe('mcp_reload_failed');
  const wait = configuration.waitForMcpRuntimeConfiguration({ revision: 1, authEpoch: 'epoch' });
  await expect(wait).rejects.toThrow('mcp_reload_failed');
  expect(await submit('first')).toBe('accepted');
});

it('tells an agent that takes its time only the newest of the sets that came meanwhile', async () => {
  const { agent, configuration, submit } = await atRest();
  const taken = Promise.withResolvers<string[]>();
  const apply = vi.spyOn(agent, 'applyMcpServers').mockReturnValueOnce(taken.promise);
  const change = (revision: number) =>
    configuration.applyMcpRuntimeConfigurationChange(servers(revision, `x${revision}`));
  const changes = [change(1)];
  await settled();
  changes.push(change(2), change(3), change(4));
  const answer = submit('first');
  taken.resolve([]);
  await Promise.all(changes);
  expect(await answer).toBe('accepted');
  expect(apply.mock.calls.map(([[first]]) => first?.key)).toEqual(['x1', 'x4']);
});

it('tries a server that did not come up once, and not before each message', async () => {
  const { agent, submit, record, configuration } = await atRest();
  const apply = vi.spyOn(agent, 'applyMcpServers').mockResolvedValue(['x']);
  await configuration.applyMcpRuntimeConfigurationChange(servers(1, 'x'));
  await configuration.waitForMcpRuntimeConfiguration({ revision: 1, authEpoch: 'epoch' });
  expect(await submit('first')).toBe('accepted');
  expect([apply.mock.calls.length, record.snapshot.configurationState]).toEqual([1, 'mcp_reload_failed']);
});

it('keeps servers off that the user has switched off, also when they are gone', async () => {
  const { agent, controller, submit, record, configuration, session } = await atRest();
  const states = { x: 'connected' };
  agent.applyMcpServers = async (_, names = []) => {
    states.x = names.includes('x') ? 'disabled' : 'connected';
    return [];
  };
  agent.getMcpServerStatus = async () => Object.entries(states).map(([name, status]) => ({ name, status }));
  expect(await controller.setDisabledMcpServers(record, ['x'])).toBe(true);
  expect([states.x, record.pendingMcpServers.size]).toEqual(['disabled', 0]);

  agent.applyMcpServers = async () => [];
  agent.getMcpServerStatus = async () => [];
  await configuration.applyMcpRuntimeConfigurationChange(servers(1));
  expect(await submit('first')).toBe('accepted');

  // A server of the agent's own cannot be switched off this way.
  agent.getMcpServerStatus = async () => [{ name: 'own', status: 'connected' }];
  agent.hear({ type: 'turn.completed', turnId: 'turn-first', status: 'completed' });
  expect(await controller.setDisabledMcpServers(record, ['x', 'own'])).toBe(false);
  expect([...record.disabledMcpServerNames]).toEqual(['x']);
  expect(controller.getRuntimeSnapshot(session)?.queuePausedReason).toBe('mcp_reload_failed');
  expect(await submit('second')).toBe('accepted');
});

// ---- What the session works with goes away ----

it('holds sessions whose model is being deleted, and goes on with another', async () => {
  const { agents, choose, submit, record, selections, endTurn } = await atRest();
  await submit('first');
  await submit('second');
  const target = { supplierId: 'own' };
  const before = record.getSnapshot();
  const rolledBack = selections.prepareSelectionDeletion(target);
  expect(rolledBack.usage).toMatchObject([{ activeTurn: true, queuedMessages: 1 }]);
  rolledBack.rollback();
  expect(record.getSnapshot()).toEqual(before);

  const hold = selections.prepareSelectionDeletion(target);
  await selections.applyExplicitSelectionDeletion({ target, catalogRevision: 2 });
  hold.release();
  await endTurn();
  expect(record.snapshot).toMatchObject({ queuePausedReason: 'selection_required', processState: 'stopped' });
  expect(await submit('third')).toBe('unsupported_capability');
  expect(await choose('large', 'default:claude_code')).toMatchObject({ ok: true });
  await settled();
  expect(agents.at(-1)!.sent.map(({ operationId }) => operationId)).toEqual(['second']);
});

it('asks for no model any more once another was chosen in the turn that still runs', async () => {
  const { agents, choose, submit, record, selections, endTurn } = await atRest();
  await submit('first');
  await submit('second');
  const target = { supplierId: 'own' };
  const hold = selections.prepareSelectionDeletion(target);
  await selections.applyExplicitSelectionDeletion({ target, catalogRevision: 2 });
  hold.release();
  await choose('large', 'default:claude_code');
  expect(record.snapshot.queuePausedReason).toBeUndefined();
  await endTurn();
  expect(agents.map(({ sent }) => sent.map(({ operationId }) => operationId))).toEqual([['first'], ['second']]);
});

it('goes on by itself once the deleted model is there again', async () => {
  const { agents, submit, record, selections, endTurn } = await atRest();
  await submit('first');
  await submit('second');
  const target = { supplierId: 'own', modelId: 'small' };
  const hold = selections.prepareSelectionDeletion(target);
  await selections.applyExplicitSelectionDeletion({ target, catalogRevision: 2 });
  hold.release();
  await endTurn();
  const offer = (modelId: string) => {
    const suppliers = [{ supplierId: 'own', models: [{ modelId }] }];
    selections.applyRestoredModels({ catalogRevision: 3, suppliers } as unknown as ModelCatalogSnapshot);
    return settled();
  };
  await offer('large');
  expect(record.snapshot).toMatchObject({ queuePausedReason: 'selection_required', sendability: { canSend: false } });
  await offer('small');
  expect(agents.at(-1)!.sent.map(({ operationId }) => operationId)).toEqual(['second']);
  await endTurn();
  expect(await submit('third')).toBe('accepted');
});

it('a session whose model was withdrawn waits for another, whoever looks at it meanwhile', async () => {
  const offered = ['own', 'default:claude_code'];
  const { catalog } = surroundings({} as never);
  const listAvailable: typeof catalog.listAvailable = async (request) =>
    (await catalog.listAvailable(request)).filter(({ supplierId }) => offered.includes(supplierId));
  const { agents, choose, controller, submit, record, selections, session } = await atRest('claude_code', {
    catalog: { ...catalog, listAvailable },
  });
  offered.shift();
  selections.applyCatalogAvailability({ suppliers: [] } as unknown as ModelCatalogSnapshot);
  await controller.prepareSessionRuntime(session);
  expect(record.snapshot).toMatchObject({ queuePausedReason: 'selection_required', sendability: { canSend: false } });
  expect(await submit('first')).toBe('unsupported_capability');
  expect(await choose('small', 'default:claude_code')).toMatchObject({ ok: true });
  expect(await submit('second')).toBe('accepted');
  expect(agents.map(({ sent }) => sent.map(({ operationId }) => operationId))).toEqual([[], ['second']]);
});

it('goes on with a model that is offered again while its agent still has to start anew for it', async () => {
  const { choose, endTurn, record, selections, submit } = await atRest();
  const offer = (...supplierIds: string[]) => {
    const models = [{ modelId: 'small' }];
    const suppliers = supplierIds.map((supplierId) => ({ supplierId, vendorType: 'claude_code', models }));
    selections.applyCatalogAvailability({ suppliers } as ModelCatalogSnapshot);
    return record.snapshot.sendability.canSend;
  };
  await submit('first');
  await choose('small', 'default:claude_code');
  expect([offer('own'), offer('own', 'default:claude_code')]).toEqual([false, true]);
  await endTurn();
  expect(await submit('second')).toBe('accepted');
});

it('replaces an agent whose model bridge is gone', async () => {
  const { agent, agents, alive, configuration, controller, submit } = await atRest();
  Object.assign(agent, { bridgeGeneration: 7 });
  configuration.handleBridgeInvalidation({ generation: 6 });
  configuration.handleBridgeInvalidation({ generation: 7 });
  configuration.handleBridgeInvalidation({ generation: 7 });
  await settled();
  expect([agents.length, alive()]).toEqual([2, 1]);
  expect(controller.getRuntimes()[0]!.snapshot.configurationState).toBeUndefined();

  // A turn may not go on with whoever takes the port.
  const kill = vi.spyOn(Object.assign(agents[1]!, { bridgeGeneration: 8 }), 'forceKillTree');
  await submit('first');
  configuration.handleBridgeInvalidation({ generation: 8 });
  expect(kill).toHaveBeenCalled();
  await settled();
  expect(controller.getRuntimes()[0]!.snapshot.currentTurn?.error?.code).toBe('bridge_process_exited');
});
