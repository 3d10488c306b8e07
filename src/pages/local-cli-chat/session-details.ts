/** What the panes beside a Claude Code session show: its git state, its skills, MCP servers, plugins and subagents. */
import { computed, shallowRef } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import {
  errorResult,
  unsupportedCapabilityResult,
  type CapabilitySection,
  type FailedResult,
  type ResultEnvelope,
  type RuntimeSnapshot,
  type SessionCapabilitySection,
  type SessionCapabilitySummary,
  type SessionGitSummary,
  type SessionPluginDetails,
  type SessionRef,
  type UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls } from './bridge-calls.ts';
import { sessionKeyOf, toSessionRef, type SessionKey } from './keys.ts';
import type { DetailLoadState } from './records.ts';
import type { PluginReference } from './surface.ts';
import { subagentTurnsCover } from './timeline/timeline-merge.ts';

/**
 * The age up to which a held value is answered without asking the host. A value 10,000 ms old
 * still counts as fresh, one of 10,001 ms is read again.
 */
const FRESH_MS = 10_000;
const sections: readonly CapabilitySection[] = ['skills', 'mcp', 'plugins'];

/**
 * The members that `isDetailFresh` and `settledState` need, so that git states, sections and
 * plugin details share the same rules.
 */
interface Observed {
  readonly state: string;
  readonly observedAt: string;
}
/**
 * All that is kept of one session. `capabilities` repeats the content of `sections` as one
 * summary, so whatever stores a usable section must bring both up to date. Plugins are keyed by
 * scope and plugin key, subagents by activity id.
 */
interface Details {
  readonly git?: DetailLoadState<SessionGitSummary>;
  readonly capabilities?: DetailLoadState<SessionCapabilitySummary>;
  readonly sections: Readonly<Partial<Record<CapabilitySection, DetailLoadState<SessionCapabilitySection>>>>;
  readonly plugins: Readonly<Record<string, DetailLoadState<SessionPluginDetails>>>;
  readonly subagents: Readonly<Record<string, DetailLoadState<readonly UnifiedTurn[]>>>;
  /** Of each section the user's last change; what was read before it is out of date. */
  readonly changes: Readonly<Partial<Record<CapabilitySection, object>>>;
}
/**
 * Shared by all sessions without an entry, so it must never be changed in place.
 */
const noDetails: Details = { sections: {}, plugins: {}, subagents: {}, changes: {} };
const idle = { status: 'idle' } as const;

export function createSessionDetails(
  calls: BridgeCalls,
  runtimeOf: (session: SessionRef) => RuntimeSnapshot | undefined,
) {
  // A shallow ref notices only assignment, hence each change puts a new map here.
  const details = shallowRef<ReadonlyMap<SessionKey, Details>>(new Map());
  // All kinds of reads share these flights, so a key begins with its kind and ends with the
  // session.
  const flights = new SingleFlight<string, ResultEnvelope<unknown>>();
  /** Controls whose request runs, by session. */
  const running = shallowRef<readonly { kind: 'mcp' | 'activity'; session: SessionKey; id: string }[]>([]);
  // One flag for all sessions, unlike `running`: while one plugin operation runs, no other may
  // begin anywhere.
  const pluginOperationPending = shallowRef(false);

  const of = (session: SessionRef): Details => details.value.get(sessionKeyOf(session)) ?? noDetails;

  // Merges into what is stored at this moment, so that reads running side by side do not undo each
  // other. It merges one level deep: whoever changes one section, plugin or subagent must spread
  // its current siblings, as the small setters below do.
  function set(session: SessionRef, changes: Partial<Details>): void {
    details.value = new Map(details.value).set(sessionKeyOf(session), { ...of(session), ...changes });
  }

  // ---- Reading ----

  /**
   * Answers a fresh value at once. A forced read counts only when it began after the call, so that it shows what has
   * just changed.
   */
  function read<Value>(
    key: string,
    { force, held, isFresh }: { force: boolean; held: Value | undefined; isFresh: boolean },
    load: () => Promise<ResultEnvelope<Value>>,
  ): Promise<ResultEnvelope<Value>> {
    if (!force && held !== undefined && isFresh) return Promise.resolve({ ok: true, data: held });
    const reply = force ? flights.fresh(key, load) : flights.run(key, load);
    // The flights do not know the type of their values. The cast holds as long as one key stands
    // for one kind of value.
    return reply as Promise<ResultEnvelope<Value>>;
  }

  function getSessionGitSummary(session: SessionRef, force = false): Promise<ResultEnvelope<SessionGitSummary>> {
    // Refused before anything is stored, so a session of another vendor never gets an entry.
    if (!isClaude(session)) return unsupported();
    const held = of(session).git?.value;
    return read(`git:${sessionKeyOf(session)}`, { force, held, isFresh: isDetailFresh(held) }, async () => {
      // Taken when the request starts, not when the caller asked. A forced read that waited for an
      // earlier one thus builds on the value which that one stored.
      const before = of(session).git;
      set(session, { git: loadingState(before) });
      const reply = await calls.synced((api) => api.getSessionGitSummary({ session: toSessionRef(session) }), {
        withCatalog: false,
      });
      // For git any state but `unavailable` is usable, while sections and plugin details must be
      // `ready`.
      set(session, { git: settledState(before, reply, ({ state }) => state !== 'unavailable') });
      return reply;
    });
  }

  function getSessionCapabilitySection(
    session: SessionRef,
    section: CapabilitySection,
    force = false,
  ): Promise<ResultEnvelope<SessionCapabilitySection>> {
    if (!isClaude(session)) return unsupported();
    const setSection = (state: DetailLoadState<SessionCapabilitySection>): void =>
      set(session, { sections: { ...of(session).sections, [section]: state } });
    const held = of(session).sections[section]?.value;
    const key = `${section}:${sessionKeyOf(session)}`;
    return read(key, { force, held, isFresh: isDetailFresh(held) }, async () => {
      const before = of(session).sections[section];
      // Each adopted change puts a new object here, so comparing identity tells whether one came
      // in while the request ran.
      const lastChange = of(session).changes[section];
      setSection(loadingState(before));
      const reply = await calls.synced(
        (api) => api.getSessionCapabilitySection({ session: toSessionRef(session), section }),
        { withCatalog: false },
      );
      // The caller still gets the reply, but it is not stored, since it may describe the time
      // before the change. The section is not left loading, because `adoptSummary` has already
      // replaced its state.
      if (lastChange !== of(session).changes[section]) return reply;
      setSection(settledState(before, reply, ({ state }) => state === 'ready'));
      includeSection(session, reply);
      return reply;
    });
  }

  // Carries a section's reply into the summary. A failed or unready reply leaves a held summary as
  // it is; without one, an empty summary is stored as `unavailable`, so that the loading state
  // ends.
  function includeSection(session: SessionRef, reply: ResultEnvelope<SessionCapabilitySection>): void {
    const held = of(session).capabilities?.value;
    const observedAt = reply.ok ? reply.data.observedAt : new Date().toISOString();
    if (reply.ok && reply.data.state === 'ready') {
      const value = withSection(held ?? emptySummary(session, observedAt), reply.data);
      set(session, { capabilities: { status: 'ready', value } });
    } else if (!held) {
      set(session, { capabilities: { status: 'unavailable', value: emptySummary(session, observedAt) } });
    }
  }

  async function getSessionCapabilitySummary(
    session: SessionRef,
    force = false,
  ): Promise<ResultEnvelope<SessionCapabilitySummary>> {
    if (!isClaude(session)) return unsupported();
    // Only a session without a summary shows as loading; a held one stays visible during the
    // reads.
    if (!of(session).capabilities?.value) set(session, { capabilities: { status: 'loading' } });
    // The sections are read side by side, and each enters the summary as it arrives, so a slow one
    // does not hold back the others.
    const replies = await Promise.all(sections.map((section) => getSessionCapabilitySection(session, section, force)));
    const summary = of(session).capabilities?.value;
    // This can be an empty summary after three refusals, so `ok` alone does not mean that anything
    // was found; the state in the data tells.
    if (summary) return { ok: true, data: summary };
    return replies.find((reply): reply is FailedResult => !reply.ok) ?? errorResult('provider_unavailable');
  }

  /** The host does not know a session right after its first message. */
  function readRefusedSections(session: SessionRef): void {
    for (const section of sections) {
      const { error } = of(session).sections[section] ?? {};
      // A first refusal stores an error but no value, so an unforced read does ask the host. Once
      // it starts, `loadingState` drops the error, and a further call finds nothing to repeat.
      if (error?.code === 'native_session_missing') void getSessionCapabilitySection(session, section);
    }
  }

  function getSessionPluginDetails(
    session: SessionRef,
    { pluginKey, scope }: PluginReference,
    force = false,
  ): Promise<ResultEnvelope<SessionPluginDetails>> {
    if (!isClaude(session) || !scope) return unsupported();
    // The same plugin may be installed in two scopes, so `a@b` for the user is kept as `user:a@b`,
    // apart from its other scopes.
    const key = `${scope}:${pluginKey}`;
    const setPlugin = (state: DetailLoadState<SessionPluginDetails>): void =>
      set(session, { plugins: { ...of(session).plugins, [key]: state } });
    const held = of(session).plugins[key]?.value;
    const flight = `plugin:${key}:${sessionKeyOf(session)}`;
    return read(flight, { force, held, isFresh: isDetailFresh(held) }, async () => {
      const before = of(session).plugins[key];
      const lastChange = of(session).changes.plugins;
      setPlugin(loadingState(before));
      const reply = await calls.synced(
        (api) => api.getSessionPluginDetails({ session: toSessionRef(session), pluginKey, scope }),
        { withCatalog: false },
      );
      // Details share the change mark of the plugins section, so a change to one plugin makes
      // running reads of all of them out of date.
      if (lastChange === of(session).changes.plugins) {
        setPlugin(settledState(before, reply, ({ state }) => state === 'ready'));
      }
      return reply;
    });
  }

  // ---- Changing ----

  async function control<T>(
    kind: 'mcp' | 'activity',
    session: SessionRef,
    id: string,
    request: () => Promise<ResultEnvelope<T>>,
  ): Promise<ResultEnvelope<T>> {
    if (!isClaude(session)) return unsupported();
    const mine = { kind, session: sessionKeyOf(session), id };
    const isSame = (other: typeof mine): boolean =>
      other.kind === kind && other.session === mine.session && other.id === id;
    // There is no await between this check and the entry below, so of two calls in a row the
    // second already finds the first.
    if (running.value.some(isSame)) return errorResult('operation_in_progress');
    running.value = [...running.value, mine];
    try {
      return await request();
    } finally {
      // Runs when the request throws as well; otherwise the control would stay refused for good.
      // Removal goes by identity, so only this call's entry leaves.
      running.value = running.value.filter((other) => other !== mine);
    }
  }

  function setSessionMcpEnabled(
    session: SessionRef,
    { capabilityKey }: { readonly capabilityKey: string },
    enabled: boolean,
  ): Promise<ResultEnvelope<SessionCapabilitySummary>> {
    return control('mcp', session, capabilityKey, async () => {
      const operationId = crypto.randomUUID();
      const request = { operationId, session: toSessionRef(session), capabilityKey, enabled };
      const reply = await calls.synced((api) => api.setSessionMcpEnabled(request));
      // A success brings the new summary along. A failure does not tell how the server is set now,
      // so the section is read by force, without making the caller wait for it.
      if (reply.ok) adoptSummary(session, reply.data, 'mcp');
      else void getSessionCapabilitySection(session, 'mcp', true);
      return reply;
    });
  }

  async function manageSessionPlugin(
    session: SessionRef,
    { pluginKey, scope }: PluginReference,
    action: 'enable' | 'disable' | 'update' | 'uninstall',
  ): Promise<ResultEnvelope<SessionCapabilitySummary>> {
    if (!isClaude(session) || !scope || scope === 'managed') return unsupported();
    if (pluginOperationPending.value) return errorResult('operation_in_progress');
    pluginOperationPending.value = true;
    try {
      const operationId = crypto.randomUUID();
      const request = { operationId, session: toSessionRef(session), pluginKey, scope, action };
      const reply = await calls.synced((api) => api.manageSessionPlugin(request), { withCatalog: false });
      if (reply.ok) {
        // This must come before the forced read below: that read then starts from the new change
        // mark and its reply is stored.
        adoptSummary(session, reply.data, 'plugins');
        // Details read before the change are dropped. Entries still loading must go too, because
        // their reads will find a new change mark and leave them unsettled.
        set(session, { plugins: {} });
      }
      // A refusal may come from what has changed meanwhile.
      await getSessionCapabilitySection(session, 'plugins', true);
      return reply;
    } finally {
      // The flag falls only after the plugins have been read anew, so the next operation starts
      // from what that read showed.
      pluginOperationPending.value = false;
    }
  }

  /** It tells of a change in this section, which is shown at once. */
  function adoptSummary(session: SessionRef, summary: SessionCapabilitySummary, section: 'mcp' | 'plugins'): void {
    const { state: wholeState, sectionStates, observedAt } = summary;
    // A summary without states for its sections lends them its own.
    const state = sectionStates?.[section] ?? wholeState;
    const value = { session: toSessionRef(session), section, state, [section]: summary[section], observedAt };
    // One assignment changes all three, so no pane sees the new summary beside the old section.
    // The fresh object under `changes` differs from every earlier mark, even after two equal
    // changes.
    set(session, {
      capabilities: { status: wholeState, value: summary },
      sections: { ...of(session).sections, [section]: { status: state, value } },
      changes: { ...of(session).changes, [section]: {} },
    });
  }

  // ---- Subagents and background tasks ----

  function listSubagentMessages(session: SessionRef, activityId: string): Promise<ResultEnvelope<UnifiedTurn[]>> {
    if (!isClaude(session)) return unsupported();
    const setTurns = (state: DetailLoadState<readonly UnifiedTurn[]>): void =>
      set(session, { subagents: { ...of(session).subagents, [activityId]: state } });
    const key = `subagent:${activityId}:${sessionKeyOf(session)}`;
    // Messages are never answered from the store, since a subagent may have gone on; each call
    // goes to the flights.
    return read(key, { force: false, held: undefined, isFresh: false }, async () => {
      const value = of(session).subagents[activityId]?.value;
      // Unlike the other details, turns already held are shown under the status `loading`, and
      // after a failure under `unavailable`.
      setTurns({ status: 'loading', ...(value && { value }) });
      const request = { session: toSessionRef(session), activityId, itemsView: 'full' as const };
      const reply = await calls.synced((api) => api.listSubagentMessages(request));
      setTurns(
        reply.ok
          ? { status: 'ready', value: reply.data }
          : { status: 'unavailable', ...(value && { value }), error: reply.error },
      );
      return reply;
    });
  }

  /** What is seen live counts until the stored conversation tells all of it. */
  function getSubagentMessageState(session: SessionRef, activityId: string): DetailLoadState<readonly UnifiedTurn[]> {
    const loaded = of(session).subagents[activityId] ?? idle;
    const live = runtimeOf(session)?.subagentTurns?.find((entry) => entry.activityId === activityId)?.turn;
    if (!live) return loaded;
    // The stored turns take over only when the live turn has ended, the list is loaded and it
    // covers that turn. If one of these is missing, the live turn alone is shown, even when older
    // stored turns are held.
    const isTold =
      live.status !== 'running' && loaded.status === 'ready' && subagentTurnsCover(loaded.value ?? [], live);
    return isTold ? loaded : { status: 'ready', value: [live] };
  }

  function stopSessionActivity(session: SessionRef, runtimeInstanceId: string, activityId: string) {
    const request = { session: toSessionRef(session), runtimeInstanceId, activityId };
    // The reply is only handed back; it changes none of the stored details.
    return control('activity', session, activityId, () => calls.synced((api) => api.stopSessionActivity(request)));
  }

  function forget(session: SessionRef): void {
    const remaining = new Map(details.value);
    if (remaining.delete(sessionKeyOf(session))) details.value = remaining;
  }

  // Without a session there are no ids, though controls of other sessions may run.
  const runningIds = (kind: 'mcp' | 'activity', session: SessionRef | undefined): string[] =>
    running.value
      .filter((control) => session && control.kind === kind && control.session === sessionKeyOf(session))
      .map(({ id }) => id);

  return {
    getSessionGitSummary,
    getSessionCapabilitySection,
    getSessionCapabilitySummary,
    readRefusedSections,
    getSessionPluginDetails,
    setSessionMcpEnabled,
    manageSessionPlugin,
    pluginOperationPending,
    stopSessionActivity,
    listSubagentMessages,
    getSubagentMessageState,
    forget,
    runningIds,
    getSessionPluginDetailStates: (session: SessionRef) => of(session).plugins,
    // Follows both the active session and its stored details, so a pane needs no subscription of
    // its own when the user changes the session.
    activeDetails: (active: () => SessionRef | undefined) => computed(() => (active() ? of(active()!) : noDetails)),
  };
}

// ---- Rules ----

const isClaude = ({ vendorType }: SessionRef): boolean => vendorType === 'claude_code';
/**
 * Async so that methods which are not can return it as it is, in place of a reply.
 */
const unsupported = async (): Promise<FailedResult> => unsupportedCapabilityResult();

/** A time that cannot be read is long past; one ahead of the clock is now. */
const isDetailFresh = (detail: Observed | undefined): boolean =>
  Date.now() - Date.parse(detail?.observedAt ?? '') <= FRESH_MS;

/**
 * A held value stays on the screen as `ready` with a mark, so a pane does not flicker at each
 * refresh. An earlier error is dropped here.
 */
const loadingState = <Value>(before: DetailLoadState<Value> | undefined): DetailLoadState<Value> =>
  before?.value === undefined ? { status: 'loading' } : { status: 'ready', value: before.value, refreshing: true };

/** A good value stays when a newer one is none. */
function settledState<Value extends Observed>(
  before: DetailLoadState<Value> | undefined,
  reply: ResultEnvelope<Value>,
  isUsable: (value: Value) => boolean,
): DetailLoadState<Value> {
  const held = before?.value;
  // A usable reply replaces everything, including an error left from before.
  if (reply.ok && isUsable(reply.data)) return { status: 'ready', value: reply.data };
  if (reply.ok) {
    // If git held one added line and the new reply is `unavailable`, the one line stays. With
    // nothing good held, the reply itself is kept, so that the pane can tell its state.
    return held && held.state !== 'unavailable'
      ? { status: 'ready', value: held }
      : { status: 'unavailable', value: reply.data };
  }
  // After a failed call the old value remains `ready` with the error beside it, so a pane must
  // look at `error` even when the status is good.
  return held ? { status: 'ready', value: held, error: reply.error } : { status: 'unavailable', error: reply.error };
}

/**
 * The base on which the first section is laid. The sections may share one empty object because
 * records are replaced, not changed.
 */
function emptySummary(session: SessionRef, observedAt: string): SessionCapabilitySummary {
  const empty = { availableCount: 0, entries: [] };
  const sectionStates = { skills: 'unavailable', mcp: 'unavailable', plugins: 'unavailable' } as const;
  const state = 'unavailable';
  return {
    session: toSessionRef(session),
    state,
    sectionStates,
    skills: empty,
    mcp: empty,
    plugins: empty,
    observedAt,
  };
}

function withSection(
  summary: SessionCapabilitySummary,
  { section, observedAt, ...payload }: SessionCapabilitySection,
): SessionCapabilitySummary {
  // A reply carries only its own section, and the defaults fill in the rest: with `section` as
  // `mcp`, skills and plugins come from the summary.
  const { skills = summary.skills, mcp = summary.mcp, plugins = summary.plugins } = payload;
  // Without states by section, the old state of the whole stands for each. If it was `unavailable`
  // and the skills arrive, skills become `ready` while mcp and plugins stay `unavailable`.
  const known = summary.sectionStates ?? { skills: summary.state, mcp: summary.state, plugins: summary.state };
  const sectionStates = { ...known, [section]: 'ready' as const };
  // One ready section makes the whole `ready`, so whether another can be used is told by
  // `sectionStates`. The time is that of the section merged last.
  return { ...summary, skills, mcp, plugins, sectionStates, state: 'ready', observedAt };
}
