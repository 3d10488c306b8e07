/*
 * Drives the session details against a fake host whose answers each test replaces, often holding a
 * reply back to fix the order of events. `state` follows the stored details as a pane would see
 * them, so the tests compare what a call returns with what stays on the screen. The last test
 * covers the layouts of the panes instead.
 */
import { expect, test } from 'vitest';
import {
  errorResult,
  succeeded,
  type SessionCapabilitySummary,
  type SessionGitSummary,
} from '#shared-types/local-cli-chat/codecs.ts';
import { createBridgeCalls } from './bridge-calls.ts';
import { createSessionDetails } from './session-details.ts';
import { createPaneLayouts } from './pane-layouts.ts';
import { FakeHost } from './testing/fake-host.ts';
import { quietPorts } from './testing/quiet-ports.ts';

const session = { vendorType: 'claude_code', nativeSessionId: '1' } as const;
/**
 * Replies carry the present time, so a value just read counts as fresh.
 */
const now = (): string => new Date().toISOString();

function open() {
  const host = new FakeHost();
  const details = createSessionDetails(createBridgeCalls(quietPorts(host)), () => undefined);
  return { host, details, state: details.activeDetails(() => session) };
}

test('the git state is read once in ten seconds, and anew after a change', async () => {
  const { host, details, state } = open();
  // Each request leaves its resolver here, so the length counts the requests and the test decides
  // when each one is answered.
  const answers: ((summary: Partial<SessionGitSummary>) => void)[] = [];
  host.answers.getSessionGitSummary = () =>
    new Promise((resolve) => {
      const summary = { state: 'ready', scope: 'primary_working_directory', observedAt: now() } as const;
      answers.push((changes) => resolve(succeeded({ ...summary, ...changes })));
    });
  const first = details.getSessionGitSummary(session);
  const forced = details.getSessionGitSummary(session, true);
  // The forced read waits behind the first, which may have begun before the change it is to show.
  await expect.poll(() => answers.length).toBe(1);
  answers[0]!({ codeAdded: 1 });
  await first;
  await expect.poll(() => answers.length).toBe(2);
  // The second request runs, yet the first value stays visible and is only marked as refreshing.
  expect(state.value.git).toMatchObject({ status: 'ready', refreshing: true, value: { codeAdded: 1 } });
  answers[1]!({ codeAdded: 2 });
  expect(await forced).toMatchObject({ data: { codeAdded: 2 } });
  // This is answered from the held value. A request here would never be resolved, and would also
  // spoil the count of three below.
  expect(await details.getSessionGitSummary(session)).toMatchObject({ data: { codeAdded: 2 } });

  const broken = details.getSessionGitSummary(session, true);
  await expect.poll(() => answers.length).toBe(3);
  answers[2]!({ state: 'unavailable' });
  await broken;
  // An `unavailable` reply does not replace the good value 2.
  expect(state.value.git).toMatchObject({ status: 'ready', value: { codeAdded: 2 } });
});

test('a server that was switched stays switched, whatever was read before', async () => {
  const { host, details, state } = open();
  const server = { capabilityKey: 'a', displayName: 'A', invocationCount: 0, toggleable: true } as const;
  const mcp = (enabled: boolean) => ({
    availableCount: 0,
    entries: [{ ...server, status: 'pending' as const, currentlyAvailable: false, enabled }],
  });
  const empty = { availableCount: 0, entries: [] };
  // The gate holds back the section replies, which still say that the server is on, until the
  // switch to off has been adopted.
  const reading = Promise.withResolvers<void>();
  host.answers.getSessionCapabilitySection = async ({ section }) => {
    await reading.promise;
    const payload = section === 'mcp' ? { mcp: mcp(true) } : { [section]: empty };
    return succeeded({ session, section, state: 'ready' as const, observedAt: now(), ...payload });
  };
  // It has no `sectionStates`, so the MCP section takes its state from the whole summary.
  const summary: SessionCapabilitySummary = {
    session,
    state: 'ready',
    skills: empty,
    plugins: empty,
    mcp: mcp(false),
    observedAt: now(),
  };
  host.answers.setSessionMcpEnabled = () => succeeded(summary);
  const read = details.getSessionCapabilitySummary(session);
  const switched = details.setSessionMcpEnabled(session, server, false);
  // The same server is refused while its first switch runs, even though the wanted value differs.
  expect(await details.setSessionMcpEnabled(session, server, true)).toMatchObject({
    error: { code: 'operation_in_progress' },
  });
  await switched;
  reading.resolve();
  await read;
  // The late reply with `enabled: true` was dropped from both places where the servers are kept.
  expect(state.value.capabilities?.value?.mcp).toEqual(mcp(false));
  expect(state.value.sections.mcp?.value?.mcp).toEqual(mcp(false));
  expect(details.runningIds('mcp', session)).toEqual([]);
});

test('what the host refused for a session that it did not know yet is read when it does', async () => {
  const { host, details, state } = open();
  host.answers.getSessionCapabilitySection = () => errorResult('native_session_missing');
  // All three sections are refused, which leaves the error code that `readRefusedSections` looks
  // for.
  await details.getSessionCapabilitySummary(session);
  const skills = { availableCount: 3, entries: [] };
  host.answers.getSessionCapabilitySection = ({ section }) =>
    succeeded({ session, section, state: 'ready', observedAt: now(), [section]: skills });
  details.readRefusedSections(session);
  // `readRefusedSections` returns nothing to wait for, so the state is polled.
  await expect.poll(() => state.value.capabilities?.value?.skills).toEqual(skills);
});

test('the plugins stay on the screen while they are read anew after a change', async () => {
  const { host, details, state } = open();
  const empty = { availableCount: 0, entries: [] };
  const plugins = (enabled: boolean) => ({
    availableCount: 1,
    entries: [{ pluginKey: 'a@b', displayName: 'A', scope: 'user' as const, enabled }],
  });
  const shown = () => state.value.sections.plugins?.value?.plugins?.entries[0]?.enabled;
  host.answers.getSessionCapabilitySection = ({ section }) => {
    // A change is recorded only after the plugin was disabled, so this check runs in the forced
    // read that follows. By then the adopted `false` must be visible and the section must not have
    // fallen back to loading.
    if (state.value.changes.plugins) expect([state.value.sections.plugins?.status, shown()]).toEqual(['ready', false]);
    return succeeded({ session, section, state: 'ready' as const, observedAt: now(), plugins: plugins(true) });
  };
  await details.getSessionCapabilitySection(session, 'plugins');
  host.answers.manageSessionPlugin = () =>
    succeeded({ session, state: 'ready', skills: empty, mcp: empty, plugins: plugins(false), observedAt: now() });
  await details.manageSessionPlugin(session, { pluginKey: 'a@b', scope: 'user' }, 'disable');
  // The host's read says `true` where the adopted summary said `false`, which proves that the
  // later read was stored.
  expect(shown()).toBe(true);
  // One assertion here and one inside the host's answer; without the count, a missing second read
  // would pass unnoticed.
  expect.assertions(2);
});

test('other agents have none of this', async () => {
  const { details } = open();
  const codex = { vendorType: 'codex', nativeSessionId: '1' } as const;
  expect(await details.getSessionCapabilitySummary(codex)).toMatchObject({ error: { code: 'unsupported_capability' } });
  // The session is a Claude Code one here, so it is the managed scope that is refused.
  const managed = { pluginKey: 'a@b', scope: 'managed' } as const;
  expect(await details.manageSessionPlugin(session, managed, 'update')).toMatchObject({ ok: false });
});

test('each group of the workbench remembers its own file', () => {
  const layouts = createPaneLayouts();
  const set = (changes: Parameters<typeof layouts.setSessionFileWorkbenchState>[1]) => {
    layouts.setSessionFileWorkbenchState(session, changes);
    return layouts.getSessionFileWorkbenchState(session).selectedResourceId;
  };
  // The file `a` belongs to the working directory, where the layout starts. Choosing and then
  // clearing `b` under the products leaves it alone, so coming back gives `a` both times.
  expect([
    set({ selectedResourceId: 'a' }),
    set({ activeGroup: 'products' }),
    set({ selectedResourceId: 'b' }),
    set({ activeGroup: 'workingDirectory' }),
    set({ activeGroup: 'products', selectedResourceId: undefined }),
    set({ activeGroup: 'workingDirectory' }),
  ]).toEqual(['a', undefined, 'b', 'a', undefined, 'a']);
});
