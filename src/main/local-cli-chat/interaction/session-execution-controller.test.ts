import { expect, it, vi } from 'vitest';
import { TimeoutError } from '#app-shared/base/clock.ts';
import { settled } from '#app-shared/base/manual-clock.ts';
import { errorResult } from '#shared-types/local-cli-chat/errors.ts';
import type { SubmitMessageRequest } from '#shared-types/local-cli-chat/requests.ts';
import type { SessionRef, TokenUsage } from '#shared-types/local-cli-chat/session.ts';
import type { TurnStatus } from '#shared-types/local-cli-chat/turns.ts';
import type { DispatchOutcome } from '../contract/native-runtime.ts';
import type { MessageOwner } from '../contract/ports.ts';
import type { SessionExecutionOptions } from './session-execution-controller.ts';
import { FakeAgent } from './testing/fake-agent.ts';
import { liveSessions, newDraft, storedSession, surroundings } from './testing/surroundings.ts';

const session: SessionRef = { vendorType: 'claude_code', nativeSessionId: 'session' };

const message = (operationId: string, own: Partial<SubmitMessageRequest> = {}): SubmitMessageRequest => ({
  operationId,
  text: `text of ${operationId}`,
  resourceIds: [],
  ...(own.draftId === undefined && { session }),
  ...own,
});

const endTurn = (
  agent: FakeAgent,
  operationId: string,
  status: Exclude<TurnStatus, 'running'>,
  more: { refineTerminal?: true; usage?: TokenUsage } = {},
) =>
  agent.hear({
    type: 'turn.completed',
    turnId: `turn-${operationId}`,
    status,
    ...more,
  });

/** A session that works on the message "first". */
async function atWork(own: Partial<SessionExecutionOptions> = {}) {
  const live = liveSessions(own);
  const first = await live.controller.submitMessage(message('first'), 1);
  expect(first).toMatchObject({ ok: true, data: { status: 'accepted', turnId: 'turn-first' } });
  const submit = (operationId: string) => live.controller.submitMessage(message(operationId), 1);
  const sent = () => live.agents.flatMap((agent) => agent.sent.map(({ operationId }) => operationId));
  const snapshot = () => live.controller.getRuntimeSnapshot(session)!;
  return { ...live, agent: live.agents[0]!, submit, sent, snapshot };
}

it('tells the page step by step what becomes of a message, and its sender last', async () => {
  const { controller, clock, events } = liveSessions();
  await controller.prepareSessionRuntime(session);
  await clock.advance(50);
  events.length = 0;
  const answer = controller.submitMessage(message('first'), 1);
  const seenAtAnswer = answer.then(() => events.map(({ type }) => type));
  expect(await seenAtAnswer).toEqual([
    'queue.changed',
    'runtime.snapshot.changed',
    'queue.changed',
    'runtime.snapshot.changed',
    'input.accepted',
    'runtime.snapshot.changed',
    'queue.changed',
  ]);
  const states = events.flatMap((event) =>
    event.type === 'queue.changed' ? [event.queue.map(({ state }) => state)] : [],
  );
  expect(states).toEqual([['queued'], ['waiting_acceptance'], []]);
});

it.each<[string, Partial<SubmitMessageRequest>, Partial<SessionExecutionOptions>, object]>([
  ['neither session nor draft', { session: undefined } as never, {}, { code: 'invalid_request' }],
  ['blank text', { text: ' \n' }, {}, { code: 'invalid_request', message: 'empty_message' }],
  ['a command that leaves the session', { text: '/clear' }, {}, { code: 'unsupported_capability' }],
  [
    'an unknown draft',
    { draftId: 'gone' },
    { drafts: { get: () => undefined } as never },
    { message: 'draft_missing' },
  ],
  [
    'an unknown file',
    { resourceIds: ['gone'] },
    {},
    { code: 'unsupported_capability', message: 'resource_unavailable' },
  ],
  [
    'a session that nobody knows',
    {},
    { existingSessions: { resolve: async () => undefined } },
    { code: 'native_session_missing' },
  ],
  [
    'a folder that is gone',
    {},
    {
      existingSessions: {
        resolve: async () => ({
          ...storedSession,
          sendability: { canSend: false, reason: 'working_directory_missing' },
        }),
      },
    },
    { code: 'working_directory_missing' },
  ],
  [
    'an agent that is not installed',
    {},
    { managedCliRegistry: { getLaunchTarget: () => ({ ok: false }) } as never },
    { code: 'vendor_unavailable', category: 'protocol' },
  ],
  [
    'a model that is not on offer',
    {},
    { existingSessions: { resolve: async () => ({ ...storedSession, modelId: 'old' }) } },
    { code: 'provider_unavailable', category: 'model' },
  ],
  [
    'a limit that is reached',
    {},
    {
      limitGate: {
        check: async () => ({
          ok: false,
          error: {
            category: 'rate_limit',
            code: 'subscription_limit_blocked',
            message: '',
            retryable: false,
            context: { limitScope: 'weekly' },
          },
        }),
      },
    },
    { code: 'subscription_limit_blocked', context: { limitScope: 'weekly' } },
  ],
])('refuses a message with %s before any agent starts', async (_, request, own, error) => {
  const { controller, agents } = liveSessions(own);
  const result = await controller.submitMessage({ ...message('first', request), ...request }, 1);
  expect(result).toMatchObject({ ok: false, error });
  expect(agents).toEqual([]);
});

it('lets a message pass when the service does not tell the limit in time', async () => {
  const { controller, clock } = liveSessions({ limitGate: { check: () => new Promise(() => {}) } });
  const answer = controller.submitMessage(message('first'), 1);
  await clock.advance(10_000);
  expect(await answer).toMatchObject({ ok: true });
});

it('keeps the order of messages, however long the check of one takes', async () => {
  const slow = Promise.withResolvers<{ ok: true }>();
  const checks = [slow.promise];
  const { controller, agents } = liveSessions({
    limitGate: { check: () => checks.pop() ?? Promise.resolve({ ok: true }) },
  });
  const answers = ['first', 'second', 'third'].map((text) => controller.submitMessage(message(text), 1));
  await settled();
  slow.resolve({ ok: true });
  expect(await Promise.all(answers)).toMatchObject(
    ['accepted', 'queued', 'queued'].map((status) => ({ data: { status } })),
  );
  expect(agents[0]!.sent.map(({ operationId }) => operationId)).toEqual(['first']);
});

it('hands messages over one after the other, and gives them up with a cancelled turn', async () => {
  const { agent, controller, submit, sent, snapshot, events } = await atWork();
  expect(await submit('second')).toMatchObject({ data: { status: 'queued' } });
  endTurn(agent, 'first', 'completed');
  await settled();
  expect(sent()).toEqual(['first', 'second']);

  await submit('third');
  const interrupt = vi.spyOn(agent, 'interrupt');
  const cancel = { operationId: 'cancel', session, turnId: 'turn-second' };
  expect(await controller.cancelTurn({ ...cancel, turnId: 'turn-first' })).toMatchObject({
    error: { code: 'session_busy' },
  });
  expect(await Promise.all([controller.cancelTurn(cancel), controller.cancelTurn(cancel)])).toMatchObject([
    { ok: true },
    { ok: true },
  ]);
  expect(interrupt).toHaveBeenCalledTimes(1);
  expect(snapshot().presentationState).toBe('stopping');
  const usage = { totalTokens: 7 };
  endTurn(agent, 'second', 'failed', { usage });
  await settled();
  expect(events.findLast(({ type }) => type === 'turn.completed')).toMatchObject({ status: 'cancelled', usage });
  expect(events.findLast(({ type }) => type === 'input.settled')).toMatchObject({
    operationId: 'third',
    status: 'cancelled',
  });
  expect(sent()).toEqual(['first', 'second']);
});

it('begins nothing after a cancelled turn until it is certain how that has ended', async () => {
  const { agent, controller, submit, sent } = await atWork();
  await submit('second');
  await controller.cancelTurn({ operationId: 'cancel', session, turnId: 'turn-first' });
  endTurn(agent, 'first', 'completed');
  await settled();
  endTurn(agent, 'first', 'cancelled', { refineTerminal: true });
  await settled();
  expect(sent()).toEqual(['first']);
});

it('stops an agent that ignores the interrupt, and resumes the session with the next message', async () => {
  const { agent, agents, controller, clock, submit, snapshot, reports } = await atWork();
  await submit('second');
  await controller.cancelTurn({ operationId: 'cancel', session, turnId: 'turn-first' });
  await clock.advance(5000);
  expect(agent.alive).toBe(false);
  expect(snapshot()).toMatchObject({ processState: 'stopped', queue: [] });
  expect(await submit('third')).toMatchObject({ data: { status: 'accepted' } });
  expect(agents[1]!.request).toMatchObject({ operation: 'resume', nativeSessionId: 'session' });
  const previousSource = 'turn_cancel.convergence_timeout';
  expect(reports.filter(({ event }) => event === 'runtime.stop_intent.changed')).toMatchObject([
    { intent: 'shutdown', source: previousSource, previousIntent: null, previousSource: null },
    { intent: null, source: 'runtime.resume.completed', previousIntent: 'shutdown', previousSource },
  ]);
});

it('does not wait long for an agent that ignores its stop as well', async () => {
  const { agent, controller, clock, snapshot } = await atWork();
  agent.stop = () => new Promise(() => {});
  await controller.cancelTurn({ operationId: 'cancel', session, turnId: 'turn-first' });
  await clock.advance(5100);
  expect([agent.alive, snapshot().currentTurn?.status]).toEqual([false, 'cancelled']);
});

it('tries a failed first start again with the model that the session has by then', async () => {
  let modelId = 'small';
  const { controller, agents } = liveSessions({
    existingSessions: { resolve: async () => ({ ...storedSession, modelId }) },
    onNativeSessionResolved: vi.fn(async () => {}).mockRejectedValueOnce(new Error('no')),
  });
  expect(await controller.submitMessage(message('first'), 1)).toMatchObject({ ok: false });
  modelId = 'large';
  expect(await controller.submitMessage(message('second'), 1)).toMatchObject({ ok: true });
  expect(agents.map(({ request }) => request.modelId)).toEqual(['small', 'large']);
});

it('withdraws the stop when the agent cannot be asked', async () => {
  const { agent, controller, snapshot } = await atWork();
  agent.interrupt = () => Promise.reject(new Error('no'));
  const result = await controller.cancelTurn({ operationId: 'cancel', session, turnId: 'turn-first' });
  expect(result).toMatchObject({ error: { code: 'vendor_unavailable', retryable: true } });
  expect(snapshot().presentationState).toBe('waiting_response');
});

it('ends the turn of a crashed agent with the reason, and its waiting messages too', async () => {
  const { agent, submit, events, snapshot } = await atWork();
  await submit('second');
  agent.exit({ exitCode: 3 });
  const error = { code: 'process_exited_unexpectedly', context: { exitCode: 3 } };
  const end = { status: 'interrupted', error, completedAt: expect.any(String) as string };
  expect(events.findLast(({ type }) => type === 'turn.completed')).toMatchObject(end);
  expect(events.findLast(({ type }) => type === 'input.settled')).toMatchObject({ operationId: 'second', error });
  // A page that loads anew has its last words from here.
  expect(snapshot()).toMatchObject({ processState: 'stopped', currentTurn: { turnId: 'turn-first' } });
  expect(await submit('third')).toMatchObject({ data: { status: 'accepted' } });
});

it('answers for a message that the user gives up while the agent takes it, and stops its turn', async () => {
  const { controller, agents } = liveSessions();
  await controller.prepareSessionRuntime(session);
  const taken = Promise.withResolvers<DispatchOutcome>();
  const agent = agents[0]!;
  agent.sendNative = () => taken.promise;
  const interrupt = vi.spyOn(agent, 'interrupt');
  const answer = controller.submitMessage(message('first'), 1);
  await settled();
  expect(await controller.submitMessage(message('first'), 1)).toMatchObject({ error: { code: 'session_busy' } });
  controller.cancelQueue({ session });
  expect(await answer).toMatchObject({
    data: { status: 'acceptance_unknown', error: { code: 'input_acceptance_unknown' } },
  });
  taken.resolve({ status: 'accepted', turnId: 'turn' });
  await settled();
  expect(interrupt).toHaveBeenCalledWith({ session, turnId: 'turn' });
});

it('keeps what waits behind a message whose fate is unknown until the user goes on', async () => {
  const { agent, controller, submit, sent, snapshot } = await atWork();
  await submit('second');
  await submit('third');
  const send = agent.sendNative.bind(agent);
  agent.sendNative = async () => ({ status: 'acceptance_unknown' });
  endTurn(agent, 'first', 'completed');
  await settled();
  expect(snapshot()).toMatchObject({ queueState: 'paused', queuePausedReason: 'acceptance_unknown' });
  agent.sendNative = send;
  controller.continueQueue({ session });
  await settled();
  expect(sent()).toEqual(['first', 'third']);
});

it.each([
  ['credits_exhausted', { type: 'turn.completed', status: 'failed' }],
  ['credits_exhausted', { type: 'runtime.error' }],
  ['upstream_billing_error', { type: 'turn.completed', status: 'failed' }],
] as const)('keeps what waits behind a turn that had no credits until the user goes on: %s, %o', async (code, end) => {
  const { agent, controller, submit, sent, snapshot } = await atWork();
  await submit('second');
  const error = { category: 'rate_limit', code, message: code, retryable: false } as const;
  agent.hear({ ...end, turnId: 'turn-first', error });
  await settled();
  expect([sent(), snapshot().queueState]).toEqual([['first'], 'paused']);
  expect(await submit('third')).toMatchObject({ data: { status: 'queued' } });
  controller.continueQueue({ session });
  await settled();
  expect(sent()).toEqual(['first', 'second']);
});

it.each(['takes no message', 'does not answer to another model'])('replaces an agent that %s', async (habit) => {
  const { agents, agent, controller, submit, sent } = await atWork();
  endTurn(agent, 'first', 'completed');
  if (habit === 'takes no message') agent.sendNative = () => Promise.reject(new Error('refused'));
  else agent.changeModel = () => Promise.reject(new Error('timeout', { cause: new TimeoutError() }));
  const choice = { operationId: 'choice', session, supplierId: 'own', modelId: 'large' };
  expect(await controller.changeExecutionSelection(choice)).toMatchObject({ ok: true });
  expect(await submit('second')).toMatchObject({ ok: true, data: { status: 'accepted' } });
  expect([agent.alive, sent(), agents.length]).toEqual([false, ['first', 'second'], 2]);
});

it('keeps a temporary session whose agent takes no message, as no other could go on with it', async () => {
  const draft = { ...newDraft, persistenceMode: 'ephemeral' } as const;
  const live = liveSessions({ drafts: { get: () => draft, titleOf: () => '', accepted: () => {} } });
  await live.controller.submitMessage(message('first', { draftId: 'draft' }), 1);
  const agent = live.agents[0]!;
  endTurn(agent, 'first', 'completed');
  vi.spyOn(agent, 'sendNative').mockRejectedValueOnce(new Error('refused'));
  const submit = (operationId: string) =>
    live.controller.submitMessage(message(operationId, { session: agent.session }), 1);
  expect(await submit('second')).toMatchObject({ ok: false, error: { code: 'input_delivery_failed' } });
  expect(await submit('third')).toMatchObject({ ok: true, data: { status: 'accepted' } });
});

// ---- New chats ----

const windowOwner = 1;
const remoteOwner: MessageOwner = { kind: 'remote', computerId: 'c', authorizationId: 'a' };

it('makes a session of a draft once its first message is accepted', async () => {
  const accepted = vi.fn<() => void>();
  const { controller, events } = liveSessions({ drafts: { get: () => newDraft, titleOf: () => 'Title', accepted } });
  const result = await controller.submitMessage(message('first', { draftId: 'draft' }), windowOwner);
  expect(result).toMatchObject({ data: { status: 'accepted' } });
  const selection = { supplierId: 'own', modelId: 'small' };
  expect(accepted).toHaveBeenCalledWith(
    expect.objectContaining({ draftId: 'draft', text: 'text of first', selection: expect.objectContaining(selection) }),
  );
  // Its state once more, for a paired browser that has looked before the session was listed
  expect(events.slice(-2)).toMatchObject([
    { type: 'runtime.snapshot.changed' },
    { type: 'title.changed', title: 'Title', titleSource: 'temporary' },
  ]);
});

it('names the file that is gone when the turn of its message comes', async () => {
  const gone = errorResult('local_resource_missing', undefined, 'protocol', false, { details: 'notes.txt' });
  const { nativeInputMapper } = surroundings({} as never);
  const map = vi.fn<typeof nativeInputMapper.map>(nativeInputMapper.map);
  const { agent, submit, events } = await atWork({ nativeInputMapper: { map } });
  await submit('second');
  map.mockResolvedValue(gone);
  endTurn(agent, 'first', 'completed');
  await settled();
  const error = expect.objectContaining({ code: 'local_resource_missing', details: 'notes.txt' }) as unknown;
  expect(events).toContainEqual(expect.objectContaining({ operationId: 'second', error }));
});

it('leaves no agent behind when the first message of a draft is refused', async () => {
  const live = liveSessions();
  const start = live.controller;
  const refuse = vi.fn(async (): Promise<DispatchOutcome> => {
    return { status: 'rejected', error: { category: 'model', code: 'upstream_model_unavailable', retryable: false } };
  });
  const push = live.agents.push.bind(live.agents);
  live.agents.push = (agent) => push(Object.assign(agent, { sendNative: refuse }));
  const result = await start.submitMessage(message('first', { draftId: 'draft' }), windowOwner);
  expect(result).toMatchObject({ error: { code: 'upstream_model_unavailable', diagnosticId: 'first' } });
  await settled();
  expect(live.agents.map(({ alive }) => alive)).toEqual([false]);
  expect(live.controller.getRuntimes()).toEqual([]);
});

it('begins a new session again when its agent died before it had kept anything', async () => {
  const agents: FakeAgent[] = [];
  const { controller } = liveSessions({
    runtimeFactory: {
      async start(request, callbacks) {
        if (request.operation === 'resume') throw new Error('No conversation found');
        return agents[agents.push(new FakeAgent(request, callbacks)) - 1]!;
      },
    },
  });
  await controller.submitMessage(message('first', { draftId: 'draft' }), windowOwner);
  const { session: begun } = agents[0]!;
  const submit = (operationId: string) => controller.submitMessage(message(operationId, { session: begun }), 1);
  agents[0]!.exit();
  expect(await submit('second')).toMatchObject({ data: { status: 'accepted', session: begun } });
  endTurn(agents[1]!, 'second', 'cancelled');
  agents[1]!.exit();
  expect(await submit('third')).toMatchObject({ data: { status: 'accepted', session: begun } });

  endTurn(agents[2]!, 'third', 'completed');
  agents[2]!.exit();
  expect(await submit('fourth')).toMatchObject({ ok: false });
});

it('follows the account in its permission mode, except where a paired browser has chosen one for its chat', async () => {
  let accountMode: 'ask' | 'auto_safe' | 'full_access' = 'full_access';
  const { controller, agents } = liveSessions({ resolveDefaultPermissionMode: async () => accountMode });
  await controller.submitMessage(message('local', { draftId: 'draft' }), windowOwner);
  await controller.submitMessage(message('remote', { draftId: 'draft' }), remoteOwner);
  const modes = () => agents.map(({ sent }) => sent.at(-1)!.permissionMode);
  expect(modes()).toEqual(['full_access', 'ask']);

  accountMode = 'auto_safe';
  const remote = agents[1]!;
  endTurn(remote, 'remote', 'completed');
  await controller.submitMessage(
    { operationId: 'second', session: remote.session, text: 'x', resourceIds: [] },
    windowOwner,
  );
  expect(modes()).toEqual(['full_access', 'auto_safe']);
});

it('sends a message in the permission mode that was chosen while its agent got ready', async () => {
  let accountMode: 'ask' | 'full_access' = 'full_access';
  const { controller, agents } = liveSessions({ resolveDefaultPermissionMode: async () => accountMode });
  await controller.prepareSessionRuntime(session);
  const servers = Promise.withResolvers<{ status: 'ready' }>();
  Object.assign(agents[0]!, { mcpStartup: { outcome: servers.promise } });
  const answer = controller.submitMessage(message('first'), 1);
  await settled();
  accountMode = 'ask';
  servers.resolve({ status: 'ready' });
  await answer;
  expect(agents[0]!.sent).toEqual([{ operationId: 'first', permissionMode: 'ask' }]);
});

it('lets an agent sleep a quarter of an hour after its session was last opened', async () => {
  const { controller, clock } = liveSessions();
  const states: unknown[] = [];
  await controller.prepareSessionRuntime(session);
  await clock.advance(10 * 60_000);
  await controller.prepareSessionRuntime(session);
  for (const minutes of [10, 5]) {
    await clock.advance(minutes * 60_000);
    states.push(controller.getRuntimeSnapshot(session)?.processState);
  }
  expect(states).toEqual(['running', 'sleeping']);
});

it('tells which messages came from a window', async () => {
  const windows: unknown[] = [];
  const { controller } = liveSessions({ recordMessageSent: ({ windowId }) => void windows.push(windowId) });
  await controller.submitMessage(message('local'), windowOwner);
  await controller.submitMessage(message('remote'), remoteOwner);
  expect(windows).toEqual([windowOwner, undefined]);
});

it('tells the agent that a permission mode was chosen, also when it is the one of before', async () => {
  const { agent, controller } = await atWork();
  const permissionModeChosen = vi.fn();
  Object.assign(agent, { permissionModeChosen });
  for (const permissionMode of ['full_access', 'ask', 'ask'] as const) {
    controller.setPermissionMode({ session, permissionMode });
  }
  expect(permissionModeChosen).toHaveBeenCalledTimes(3);
});

// ---- The end of sessions ----

it('deletes a session only at rest, and lets nobody start it meanwhile', async () => {
  const { agent, controller, submit } = await atWork();
  expect(await controller.prepareSessionDeletion(session)).toEqual({ status: 'busy' });
  endTurn(agent, 'first', 'completed');
  const preparation = await controller.prepareSessionDeletion(session);
  expect(agent.alive).toBe(false);
  expect(await submit('second')).toMatchObject({ error: { code: 'session_busy', category: 'protocol' } });
  expect(await controller.prepareSessionDeletion(session)).toEqual({ status: 'busy' });
  if (preparation.status === 'ready') preparation.release();
  expect(await submit('third')).toMatchObject({ data: { status: 'accepted' } });
});

it('ends temporary sessions for good, and no others', async () => {
  const { controller, agents } = liveSessions({
    drafts: { get: () => ({ ...newDraft, persistenceMode: 'ephemeral' }), titleOf: () => '', accepted: () => {} },
  });
  await controller.submitMessage(message('first'), 1);
  expect(await controller.endTemporaryRuntime(session)).toBe(false);
  await controller.submitMessage(message('second', { draftId: 'draft' }), 1);
  const temporary = agents[1]!;
  temporary.exit();
  const again = { operationId: 'third', session: temporary.session, text: 'x', resourceIds: [] };
  expect(await controller.submitMessage(again, 1)).toMatchObject({ error: { code: 'native_session_missing' } });
  expect(await controller.endTemporaryRuntime(temporary.session)).toBe(true);
  expect(controller.getRuntime(temporary.session)).toBeUndefined();
});

it('stops an agent that was started for a sign-in which has ended meanwhile', async () => {
  const launched = Promise.withResolvers<void>();
  const { controller, agents } = liveSessions({ onNativeSessionResolved: () => launched.promise });
  const answer = controller.submitMessage(message('first'), 1);
  await settled();
  const stopped = controller.stopAll();
  launched.resolve();
  expect(await answer).toMatchObject({ error: { code: 'authentication_required', category: 'authentication' } });
  await stopped;
  expect(agents.map(({ alive }) => alive)).toEqual([false]);
});

it('never takes a complaint of the agent for its end', async () => {
  const { agent, clock, events, submit } = await atWork();
  endTurn(agent, 'first', 'completed');
  const error = { category: 'protocol', code: 'vendor_unavailable', message: '', retryable: false } as const;
  agent.hear({ type: 'runtime.error', error });
  await clock.advance(50);
  const shown = events.flatMap((event) => ('snapshot' in event ? [event.snapshot.processState] : []));
  expect(new Set(shown)).toEqual(new Set(['running']));
  expect(await submit('second')).toMatchObject({ data: { status: 'accepted' } });
});

it('keeps the order of what the agent says while a failure is being completed, but not for ever', async () => {
  const enriched = Promise.withResolvers<never>();
  const { agent, clock, snapshot } = await atWork({
    limitErrorEnricher: { shouldEnrich: ({ type }) => type === 'turn.completed', enrich: () => enriched.promise },
  });
  endTurn(agent, 'first', 'failed');
  agent.hear({ type: 'turn.started', turn: { turnId: 'next', status: 'running', itemsView: 'full', items: [] } });
  expect(snapshot().currentTurn?.turnId).toBe('turn-first');
  await clock.advance(10_000);
  expect(snapshot().currentTurn?.turnId).toBe('next');
});
