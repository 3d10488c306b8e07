/*
 * Checks the lists of skills, MCP servers and plugins, and the operations with which a window
 * reads and changes them. The first tests hand plain data to the collecting functions. The others
 * go through `start`, which joins the operations to sessions with fake agents and gives a request
 * whose lease a test can end. The fake servers keep their state, so a switch that was applied
 * shows when the status is read again. A test changes what agents do through `abilities`, or later
 * on a single entry of `agents`.
 */
import { expect, it, vi } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import type { SessionActivitySummary } from '#shared-types/local-cli-chat/activity.ts';
import {
  sessionCapabilitySectionResultCodec,
  sessionCapabilitySummaryResultCodec,
  sessionPluginDetailsResultCodec,
} from '#shared-types/local-cli-chat/results.ts';
import type { OperationRequest } from '../../ipc/guarded-surface.ts';
import type { NativeRuntimeHandle } from '../../contract/native-runtime.ts';
import { claude, codex, FakeLease, featuredSessions } from '../testing/featured-sessions.ts';
import { createCapabilityOperations } from './session-features.ts';
import { collectPlugins, collectServers, collectSkills } from './session-capabilities-entries.ts';

it('lists the skills that the session can use or has used, the most used first', () => {
  // These are both commands and skills from the start on. `doctor` drops out as a terminal command
  // and `__x` for its prefix. The long `skill-` name has no public label, and the last one is
  // shown as `report`.
  const atStart = ['a', 'b', 'doctor', '__x', `skill-${'0'.repeat(32)}`, 'varlune-user-skills:report'];
  // `installed-since` is found now and was no command at the start, so it is added. `unknown` is
  // just as new, but the current commands lack it, so it is dropped, as are `removed-since` and
  // `gone`.
  const answers = {
    skills: { skills: ['tidy', 'b', 'a', '__x', 'doctor', 'installed-since', 'unknown'].map((name) => ({ name })) },
    commands: {
      commands: [{ name: 'tidy', aliases: ['clean'] }, ...[...atStart, 'installed-since'].map((name) => ({ name }))],
    },
    initialization: {
      slash_commands: ['tidy', 'removed-since', ...atStart],
      terminal_slash_commands: ['doctor'],
      skills: ['clean', 'removed-since', 'gone', ...atStart],
    },
  };
  const used = (capabilityKey: string, invocationCount: number) => ({
    capabilityKey,
    displayName: capabilityKey,
    invocationCount,
  });
  // `old` is known only from its use and comes first with 3. `b` is available as well, so its
  // count of 1 joins the entry that exists. The rest have 0 and are ordered by name.
  const list = collectSkills(answers, [used('old', 3), used('b', 1)]);
  expect(list.map((entry) => `${entry.displayName} ${entry.invocationCount} ${entry.currentlyAvailable}`)).toEqual([
    'old 3 false',
    'b 1 true',
    'a 0 true',
    'installed-since 0 true',
    'report 0 true',
    'tidy 0 true',
  ]);
});

it('tells how the MCP servers are, and which can be switched', () => {
  // Each server is named after its status, so a row expected below tells both what went in and
  // what came out.
  const servers = ['connected', 'needs-auth', 'strange', 'failed', 'disabled'].map((status) => ({
    name: status,
    status,
  }));
  const used = { capabilityKey: 'used before', displayName: 'Used before', invocationCount: 2 };
  // The agent still reports this server as disabled, so the wish for it must show as enabled and
  // pending.
  const wanted = new Map([['disabled', true]]);
  const list = collectServers([...servers, { name: 'varlune_products', status: 'connected' }], [used], {
    wanted,
    // Only `failed` is refused here. `Used before` is never asked about and gets its false from
    // the defaults for servers that are not there.
    isToggleable: (name) => name !== 'failed',
  });
  expect(list.map((entry) => [entry.capabilityKey, entry.status, entry.enabled, entry.toggleable])).toEqual([
    ['connected', 'connected', true, true],
    ['disabled', 'pending', true, true],
    ['failed', 'failed', false, false],
    ['needs-auth', 'needs_auth', false, true],
    ['strange', 'unavailable', false, true],
    ['used before', 'unavailable', false, false],
  ]);
});

/**
 * Also what the agents in `start` list, so the operations below find exactly this plugin, in the
 * scope `user`.
 */
const plugin = { id: 'notes@shop', scope: 'user', enabled: true };

it('keeps of plugins only what can be shown', () => {
  // The unknown scope is left out, which also gives this entry another key than the plugin in
  // `user`. The version is trimmed, the time is turned into UTC, from 03:04 at +02:00 to 01:04,
  // and the control character costs the whole details text.
  const odd = {
    ...plugin,
    version: ' 2\n',
    installedAt: '2026-01-02T03:04:05+02:00',
    detailsText: 'a\u0007',
    scope: 'x',
  };
  const components = [
    { kind: 'skills', names: ['a', '', 5] },
    { kind: 'other', names: [] },
  ];
  // The second plugin has the scope and key of the first and replaces it, hence `enabled: false`.
  // The last two have no usable id and vanish.
  expect(collectPlugins([plugin, { ...plugin, enabled: false, components }, odd, { id: 'no market' }, 7])).toEqual([
    {
      pluginKey: 'notes@shop',
      displayName: 'notes',
      source: 'notes@shop',
      scope: 'user',
      enabled: false,
      components: [{ kind: 'skills', names: ['a'] }],
    },
    {
      pluginKey: 'notes@shop',
      displayName: 'notes',
      source: 'notes@shop',
      enabled: true,
      version: '2',
      installedAt: '2026-01-02T01:04:05.000Z',
    },
  ]);
});

/** The operations as a window asks for them. */
async function start(abilities: Partial<NativeRuntimeHandle> = {}) {
  // `files` is configured by the program further down, `own` is not. That difference decides which
  // of them can be switched.
  const servers = new Map([
    ['files', 'connected'],
    ['own', 'connected'],
  ]);
  // Stands for the agent taking over a configuration: the names in `disabled` decide what
  // `getMcpServerStatus` reports for `files` afterwards.
  const applyMcpServers = vi.fn(async (_servers: unknown, disabled: readonly string[] = []) => {
    servers.set('files', disabled.includes('files') ? 'disabled' : 'connected');
    return [];
  });
  const sessions = featuredSessions({
    getMcpServerStatus: async () => [...servers].map(([name, status]) => ({ name, status })),
    applyMcpServers,
    listPlugins: async () => [plugin],
    getPluginDetails: async () => ({ ...plugin, detailsText: 'Takes notes' }),
    managePlugin: async () => {},
    reloadPlugins: async () => {},
    ...abilities,
  });
  const { controller, index } = sessions;
  // Has to come before a test uses the operations, as it is what makes `files` a server that can
  // be switched.
  await controller.configuration.applyMcpRuntimeConfigurationChange({
    revision: 1,
    authEpoch: 'epoch',
    servers: [{ key: 'files', transport: 'http', url: 'http://127.0.0.1:9' }],
  });
  const disabled = new Set<string>();
  // Answers with all names that are disabled after the change, not just with the one that was
  // changed.
  const setEnabled = vi.fn(async (_session: unknown, _mode: unknown, name: string, enabled: boolean) => {
    if (enabled) disabled.delete(name);
    else disabled.add(name);
    return [...disabled];
  });
  const operations = createCapabilityOperations({
    ...sessions,
    execution: controller,
    mcpPreferences: { setEnabled },
    sessionIndex: index,
    temporarySessions: {
      // Lets any named session pass as one of the account, apart from `foreign`, so tests need no
      // stored sessions.
      isTemporary: (_account, session) => session !== undefined && session.nativeSessionId !== 'foreign',
    },
  });
  const lease = new FakeLease();
  const request: OperationRequest = { accountId: 'account', authEpoch: 'epoch', windowId: 1, lease };
  return { ...sessions, operations, request, lease, applyMcpServers, setEnabled };
}

/**
 * Meant for `toMatchObject`, so other fields of the error do not matter.
 */
const failed = (code: string) => ({ ok: false, error: { code } });

it('answers only for sessions of the account, and only of Claude Code', async () => {
  const { operations, request, lease } = await start();
  const foreign = { ...claude, nativeSessionId: 'foreign' };
  const plugins = { pluginKey: plugin.id, scope: 'user', operationId: 'o' } as const;
  const asks = [
    (session: typeof claude) => operations.getSessionCapabilitySummary({ session }, request),
    (session: typeof claude) => operations.getSessionCapabilitySection({ session, section: 'mcp' }, request),
    (session: typeof claude) => operations.getSessionPluginDetails({ session, ...plugins }, request),
    (session: typeof claude) => operations.manageSessionPlugin({ session, ...plugins, action: 'enable' }, request),
    (session: typeof claude) =>
      operations.setSessionMcpEnabled({ session, operationId: 'o', capabilityKey: 'files', enabled: true }, request),
    (session: typeof claude) => operations.refreshContextUsage({ session, detail: 'full' }, request),
  ];
  for (const ask of asks) {
    expect(await ask(foreign)).toMatchObject(failed('native_session_missing'));
    expect(await ask(codex)).toMatchObject(failed('unsupported_capability'));
  }
  // The session is now one that would be answered, so only the ended lease can be the cause of the
  // refusal.
  lease.isCurrent = false;
  for (const ask of asks) expect(await ask(claude)).toMatchObject(failed('authentication_required'));
});

it('sums up what can be read, and says what cannot', async () => {
  // Fails until the test gives it a list further down. One section that cannot be read must not
  // take the summary or the other sections with it.
  const listPlugins = vi.fn(async (): Promise<unknown[]> => Promise.reject(new Error('plugin_list_failed')));
  const { operations, request, controller } = await start({ listPlugins });
  const summary = await operations.getSessionCapabilitySummary({ session: claude }, request);
  // The codec throws on an answer of the wrong shape, so the shape is checked along with the
  // values.
  expect(sessionCapabilitySummaryResultCodec.parse(summary)).toMatchObject({
    data: { state: 'ready', sectionStates: { skills: 'ready', mcp: 'ready', plugins: 'unavailable' } },
  });
  const section = { session: claude, section: 'plugins' } as const;
  const unread = await operations.getSessionCapabilitySection(section, request);
  expect(sessionCapabilitySectionResultCodec.parse(unread)).toMatchObject({ data: { state: 'unavailable' } });

  listPlugins.mockResolvedValue([plugin]);
  const asked = { session: claude, pluginKey: plugin.id, scope: 'user' } as const;
  const details = await operations.getSessionPluginDetails(asked, request);
  expect(sessionPluginDetailsResultCodec.parse(details)).toMatchObject({
    data: { state: 'ready', details: { detailsText: 'Takes notes' } },
  });
  // The plugin exists, but only in the scope `user`. A key that matches in another scope is not
  // enough.
  const elsewhere = await operations.getSessionPluginDetails({ ...asked, scope: 'local' }, request);
  expect(elsewhere).toMatchObject(failed('invalid_request'));
  // With the agent still running, the summary would not need `getOrResumeRuntime`, and its
  // replacement below would have no effect.
  await controller.stopAll();
  const gone = { getOrResumeRuntime: () => Promise.reject(new Error('vendor_unavailable')) };
  Object.assign(controller, gone);
  const nothing = await operations.getSessionCapabilitySummary({ session: claude }, request);
  expect(sessionCapabilitySummaryResultCodec.parse(nothing)).toMatchObject({ data: { state: 'unavailable' } });
});

it('switches an MCP server of a session, at once or after its turn', async () => {
  const { operations, request, controller, agents, applyMcpServers, setEnabled } = await start();
  // Gives the entry of the server after a success and the whole answer after a failure, so both
  // can be matched in one line.
  const change = async (capabilityKey: string, enabled: boolean) => {
    const input = { operationId: 'o', session: claude, capabilityKey, enabled };
    const answer = await operations.setSessionMcpEnabled(input, request);
    return answer.ok ? answer.data.mcp.entries.find((entry) => entry.capabilityKey === capabilityKey) : answer;
  };
  expect(await change('files', false)).toMatchObject({ status: 'disabled', enabled: false, toggleable: true });
  expect(await change('own', false)).toMatchObject(failed('unsupported_capability'));

  // Begins a turn, named `turn-a` after the operation, that stays open until the agent reports its
  // end below. A switch made meanwhile is only noted, which shows as `pending`.
  await controller.submitMessage({ operationId: 'a', session: claude, text: 'hello', resourceIds: [] }, 1);
  expect(await change('files', true)).toMatchObject({ status: 'pending', enabled: true });
  agents[0]!.hear({ type: 'turn.completed', turnId: 'turn-a', status: 'completed' });
  await settled();
  // The second argument has the disabled servers. It is empty, since `files` was switched on again
  // during the turn.
  expect(applyMcpServers.mock.lastCall?.[1]).toEqual([]);

  // Rejects one call only. The preference was already set to off by then, so the last call to
  // `setEnabled` has to put it back to on.
  applyMcpServers.mockRejectedValueOnce(new Error('refused'));
  expect(await change('files', false)).toMatchObject(failed('mcp_reload_failed'));
  expect(setEnabled.mock.lastCall?.slice(2)).toEqual(['files', true]);
});

it('changes one plugin at a time, and running sessions take note', async () => {
  // Left unresolved to keep the first change under way while the second is tried.
  const change = Promise.withResolvers<void>();
  const reloadPlugins = vi.fn(async () => {});
  const { operations, request, controller, agents } = await start({
    managePlugin: () => change.promise,
    reloadPlugins,
  });
  for (const nativeSessionId of ['asleep', 'odd']) {
    await controller.prepareSessionRuntime({ ...claude, nativeSessionId });
  }
  // One session has lost its agent and the other's agent refuses to reload. Neither may make the
  // change fail.
  agents[0]!.exit();
  Object.assign(agents[1]!, { reloadPlugins: () => Promise.reject(new Error('of no concern')) });
  const input = { operationId: 'o', session: claude, pluginKey: plugin.id, scope: 'user', action: 'disable' } as const;
  const first = operations.manageSessionPlugin(input, request);
  // Lets the first change get as far as `managePlugin`, so that the second one meets it there.
  await settled();
  expect(await operations.manageSessionPlugin(input, request)).toMatchObject(failed('operation_in_progress'));
  change.resolve();
  expect(await first).toMatchObject({ ok: true });
  // Neither the ended agent nor the one with the replaced method adds to this count, which leaves
  // the session that the change was asked for.
  expect(reloadPlugins).toHaveBeenCalledTimes(1);
});

it('stops a task, and has the agent cancel what it has planned', async () => {
  // Holds the first stop open, so that a second one for the same task can be refused as busy.
  const stop = Promise.withResolvers<void>();
  const { operations, request, controller, agents } = await start({
    isActivityRunningAndStoppable: (id) => id === 'task',
    resolveNativeActivityTask: () => 'native-task',
    isActivityScheduledAndStoppable: (id) => id === 'plan',
    resolveNativeScheduledActivity: () => 'job "1"',
    stopActivity: () => stop.promise,
    getActivitySummary: () => ({ skillInvocations: [], mcpInvocations: [] }) as unknown as SessionActivitySummary,
  });
  // The default is worked out at each call: `none` before an agent exists, and the id of the first
  // agent afterwards.
  const end = (activityId: string, runtimeInstanceId = agents[0]?.runtimeInstanceId ?? 'none') =>
    operations.stopSessionActivity({ session: claude, runtimeInstanceId, activityId }, request);
  expect(await end('task')).toMatchObject(failed('native_session_missing'));
  await controller.prepareSessionRuntime(claude);
  // The session runs by now, but the id belongs to another run of the agent, so the task must not
  // be looked up in this one.
  expect(await end('task', 'earlier')).toMatchObject(failed('native_session_missing'));
  expect(await end('other')).toMatchObject(failed('invalid_request'));
  const stopping = end('task');
  expect(await end('task')).toMatchObject(failed('session_busy'));
  stop.resolve();
  expect(await stopping).toEqual({ ok: true, data: { status: 'accepted' } });

  expect(await end('plan')).toEqual({ ok: true, data: { status: 'accepted' } });
  // Only the plan was cancelled by a message to the agent; the task went through `stopActivity`.
  // The message must not show up in the session's queue either.
  expect(agents[0]!.sent).toHaveLength(1);
  expect(controller.getRuntime(claude)!.snapshot.queue).toEqual([]);
});
