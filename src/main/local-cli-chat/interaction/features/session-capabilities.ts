/*
 * Answers which skills, MCP servers and plugins a Claude Code session has, and switches plugins,
 * servers and activities on its behalf. Reads and the plugin and server switches go through
 * #withLive, which gets a live record, runs the work and turns a thrown error into an answer. The
 * raw lists come from the runtime or the command discovery, are shaped by the collect functions,
 * and end up as sections with a count and a state. A successful switch answers with a newly read
 * summary. Stopping an activity takes another path: it uses a record that is already there and
 * does its own checks.
 */
import { randomUUID } from 'node:crypto';
import type {
  CapabilitySection,
  PluginScope,
  SessionCapabilitySection,
  SessionCapabilitySummary,
  SessionPluginDetails,
} from '#shared-types/local-cli-chat/capabilities.ts';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { errorMessage } from '../../../kit/errors.ts';
import type { NativeRuntimeHandle, ProcessConfiguration } from '../../contract/native-runtime.ts';
import type { AuthorizationLease, Caller, RuntimeRecord, SessionExecution } from '../../contract/ports.ts';
import type { ComposerCommandDiscovery } from '../commands/composer-command-discovery.ts';
import type { SessionMcpPreferences } from '../preferences/session-mcp-preferences.ts';
import { collectPlugins, collectServers, collectSkills } from './session-capabilities-entries.ts';

interface LiveSession extends RuntimeRecord {
  /**
   * Its MCP server list decides which servers may be switched, see isToggleable.
   */
  readonly wanted: Pick<ProcessConfiguration, 'mcp'>;
}

/** The controller, which knows more of its sessions than others need. */
interface CapabilityExecution extends Pick<
  SessionExecution,
  'callerOf' | 'submitMessage' | 'applyConfiguration' | 'setDisabledMcpServers'
> {
  getOrResumeRuntime(session: SessionRef, caller: Caller): Promise<LiveSession>;
  /**
   * Gives undefined when there is no record, which lets stopSessionActivity refuse instead of
   * resuming a session just to stop something in it.
   */
  getRuntime(session: SessionRef): LiveSession | undefined;
  getRuntimes(): LiveSession[];
}

export interface SessionCapabilitiesOptions {
  execution: CapabilityExecution;
  commands: Pick<ComposerCommandDiscovery, 'discoverSkills'>;
  mcpPreferences: Pick<SessionMcpPreferences, 'setEnabled'>;
}

interface SessionRequest {
  session: SessionRef;
  operationId?: string;
}

/** What a session of Claude Code can use beside its conversation, and the switches for that. */
export class SessionCapabilities {
  readonly #options: SessionCapabilitiesOptions;
  /**
   * One flag for the whole instance, held until the reloads and the new summary are done, so a
   * second plugin operation is refused even for another session.
   */
  #pluginOperationPending = false;
  /**
   * Holds activity ids whose stop is under way, so that a repeated request gets session_busy
   * instead of a second stop or a second message to the agent.
   */
  readonly #pendingActivityStops = new Set<string>();

  constructor(options: SessionCapabilitiesOptions) {
    this.#options = options;
  }

  // ---- What there is ----

  getSessionCapabilitySummary(
    request: SessionRequest,
    lease: AuthorizationLease,
  ): Promise<ResultEnvelope<SessionCapabilitySummary>> {
    // Taken before the reads, so the summary never claims to be newer than what it shows.
    const observedAt = now();
    // Called without arguments it is the failure answer: still a success envelope, but with empty,
    // unavailable sections. One section that was read is enough for an overall ready: if skills
    // fail and mcp answers, state is ready while sectionStates.skills is unavailable.
    const answer = (skills?: Section<'skills'>, mcp?: Section<'mcp'>, plugins?: Section<'plugins'>) =>
      succeeded<SessionCapabilitySummary>({
        session: request.session,
        state: stateOf(skills ?? mcp ?? plugins),
        sectionStates: { skills: stateOf(skills), mcp: stateOf(mcp), plugins: stateOf(plugins) },
        skills: skills ?? nothing,
        mcp: mcp ?? nothing,
        plugins: plugins ?? nothing,
        observedAt,
      });
    return this.#withLive(request, lease, answer, async (record, caller) => {
      const sections = [this.#read.skills(record), this.#read.mcp(record), this.#read.plugins(record)] as const;
      // The three reads run side by side, and a failed one costs only its own section. This also
      // swallows an error about the sign-in, so the check after it has to notice that the caller
      // lost access in the meantime.
      const [skills, mcp, plugins] = await Promise.allSettled(sections);
      caller.check();
      return answer(valueOf(skills), valueOf(mcp), valueOf(plugins));
    });
  }

  getSessionCapabilitySection(
    request: SessionRequest & { section: CapabilitySection },
    lease: AuthorizationLease,
  ): Promise<ResultEnvelope<SessionCapabilitySection>> {
    const { session, section } = request;
    const answer = (payload?: Section) => {
      const common = { session, section, state: stateOf(payload), observedAt: now() };
      // The payload goes under the name of the section itself: a request for mcp gets an answer
      // with the field mcp. A failed read gives the shared empty section there and the state
      // unavailable.
      return succeeded<SessionCapabilitySection>({ ...common, [section]: payload ?? nothing });
    };
    return this.#withLive(request, lease, answer, async (record, caller) => {
      const payload = await this.#read[section](record);
      caller.check();
      return answer(payload);
    });
  }

  getSessionPluginDetails(
    request: SessionRequest & { pluginKey: string; scope: PluginScope },
    lease: AuthorizationLease,
  ): Promise<ResultEnvelope<SessionPluginDetails>> {
    const { session, pluginKey, scope } = request;
    const answer = (details?: SessionPluginDetails['details']) => {
      const common = { session, pluginKey, scope, state: stateOf(details), observedAt: now() };
      // Without details the field is left out altogether instead of being set to undefined.
      return succeeded<SessionPluginDetails>({ ...common, ...(details && { details }) });
    };
    // Key and scope must both match, since one plugin key may turn up in several scopes. The list
    // and the single details entry pass through the same collectPlugins, so both are compared in
    // the same shape.
    const find = (plugins: readonly unknown[]) =>
      collectPlugins(plugins).find((plugin) => plugin.pluginKey === pluginKey && plugin.scope === scope);
    return this.#withLive(request, lease, answer, async (record, caller) => {
      const runtime = runtimeOf(record);
      // A plugin that is not listed is a wrong request. One that is listed but whose details do
      // not match gives a success with the state unavailable.
      if (!find(await runtime.listPlugins!())) return errorResult('invalid_request');
      const details = find([await runtime.getPluginDetails!(pluginKey, scope)]);
      caller.check();
      return answer(details);
    });
  }

  /** Fails when the agent does not answer. */
  readonly #read = {
    skills: async (record: LiveSession) => {
      const skills = await this.#options.commands.discoverSkills(record);
      return sectionOf(collectSkills(skills, usedBy(record)?.skillInvocations ?? []));
    },
    mcp: async (record: LiveSession) => {
      // Server changes still waiting are applied first, so that the status read next reflects
      // them. While a turn runs they are left waiting, and collectServers gets them as wanted.
      if (record.pendingMcpServers.size > 0 && !turnRuns(record)) {
        await this.#options.execution.applyConfiguration(record);
      }
      const servers = await record.ask((runtime) => runtime.getMcpServerStatus!());
      return sectionOf(
        collectServers(servers, usedBy(record)?.mcpInvocations ?? [], {
          wanted: record.pendingMcpServers,
          isToggleable: (name) => isToggleable(record, name),
        }),
      );
    },
    plugins: async (record: LiveSession) => {
      const entries = collectPlugins(await runtimeOf(record).listPlugins!());
      // Counts every entry, unlike sectionOf, which counts those that are currently available.
      return { entries, availableCount: entries.length };
    },
  };

  // ---- Switches ----

  /** One at a time, whatever the session. */
  async manageSessionPlugin(
    request: SessionRequest & { pluginKey: string; scope: string; action: string },
    lease: AuthorizationLease,
  ): Promise<ResultEnvelope<SessionCapabilitySummary>> {
    if (!isClaude(request)) return errorResult('unsupported_capability');
    if (this.#pluginOperationPending) return errorResult('operation_in_progress');
    // Set with no await after the test above, so two calls cannot both get past it. The refusal
    // returns before the try, so a refused call does not clear the flag of the one that is
    // running.
    this.#pluginOperationPending = true;
    const failed = () => errorResult('provider_unavailable', 'plugin_operation_failed', 'process', true);
    try {
      return await this.#withLive(request, lease, failed, async (record, caller) => {
        const { pluginKey, scope, action } = request;
        // The callback lets the runtime ask during the operation whether the lease still holds.
        await runtimeOf(record).managePlugin!({ pluginKey, scope, action }, () => lease.assertCurrent());
        caller.check();
        // Has to come before the summary, which would otherwise be read from a session that has
        // not yet reloaded the plugin.
        await this.#reloadPlugin(record, pluginKey, scope);
        return this.getSessionCapabilitySummary(request, lease);
      });
    } finally {
      this.#pluginOperationPending = false;
    }
  }

  async #reloadPlugin(record: RuntimeRecord, pluginKey: string, scope: string): Promise<void> {
    // With the scope user, every other Claude Code session reloads. With another scope only those
    // in the same folder do: a change made in /a reaches a second session in /a but not one in /b.
    const others = this.#options.execution
      .getRuntimes()
      .filter((other) => other !== record && isClaude(other))
      .filter(({ workingDirectory }) => scope === 'user' || workingDirectory === record.workingDirectory);
    // The change is made: it does not fail for what another session does with it.
    const reloads = others.map((other) => other.runtime?.reloadPlugins?.(pluginKey).catch(() => {}));
    // A failed reload in the session that asked fails the operation. Sessions without a runtime or
    // without reloadPlugins add undefined to the list, which Promise.all takes as done.
    await Promise.all([runtimeOf(record).reloadPlugins!(pluginKey), ...reloads]);
  }

  setSessionMcpEnabled(
    request: SessionRequest & { capabilityKey: string; enabled: boolean },
    lease: AuthorizationLease,
  ): Promise<ResultEnvelope<SessionCapabilitySummary>> {
    const failed = () => errorResult('mcp_reload_failed', undefined, 'process', true);
    return this.#withLive(request, lease, failed, async (record, caller) => {
      const { session, capabilityKey: name, enabled } = request;
      const { execution, mcpPreferences } = this.#options;
      const servers = await record.ask((runtime) => runtime.getMcpServerStatus!());
      caller.check();
      // The name must be known to the agent and also be among the wanted servers; otherwise
      // nothing is stored.
      if (!servers.some((server) => server.name === name) || !isToggleable(record, name)) {
        return errorResult('unsupported_capability');
      }
      // Read before the change, as it is the value to put back if the session does not take the
      // new one.
      const wasEnabled = !record.disabledMcpServerNames.has(name);
      const store = (isEnabled: boolean) => mcpPreferences.setEnabled(session, record.persistenceMode, name, isEnabled);
      const disabled = await store(enabled);
      caller.check();
      // The preference is stored first because storing yields the list of disabled servers that
      // the session needs. If the session answers false, the old value is stored again; a failure
      // of that does not change the answer.
      if (!(await execution.setDisabledMcpServers(record, disabled))) {
        await store(wasEnabled).catch(() => {});
        return failed();
      }
      return this.getSessionCapabilitySummary(request, lease);
    });
  }

  /** Stops a task in the background, or has the agent cancel what it has planned for later. */
  async stopSessionActivity(
    { session, runtimeInstanceId, activityId }: SessionRequest & { runtimeInstanceId: string; activityId: string },
    lease: AuthorizationLease,
    windowId: number,
  ): Promise<ResultEnvelope<{ status: 'accepted' }>> {
    if (!isClaude({ session })) return errorResult('unsupported_capability');
    const record = this.#options.execution.getRuntime(session);
    // The instance id ties the request to one run of the agent, so an activity id seen in an
    // earlier run is not applied to a later one.
    if (!record?.runtime || record.snapshot.runtimeInstanceId !== runtimeInstanceId) {
      return errorResult('native_session_missing');
    }
    if (!lease.assertCurrent()) return errorResult('authentication_required');
    const { runtime } = record;
    // Both steps must succeed: the activity can be stopped now, and it resolves to an id the agent
    // knows. Otherwise the result is falsy and the scheduled kind decides.
    const taskId =
      runtime.isActivityRunningAndStoppable?.(activityId) && runtime.resolveNativeActivityTask?.(activityId);
    const jobId =
      runtime.isActivityScheduledAndStoppable?.(activityId) && runtime.resolveNativeScheduledActivity?.(activityId);
    if (!taskId && !jobId) return errorResult('invalid_request');
    if (this.#pendingActivityStops.has(activityId)) return errorResult('session_busy');
    // Added with no await since the test above, and removed in the finally whether the stop
    // succeeds, fails or throws.
    this.#pendingActivityStops.add(activityId);
    try {
      if (taskId) await record.ask(() => runtime.stopActivity!(taskId));
      else {
        // A scheduled job is cancelled by asking the agent in a message. JSON.stringify puts the
        // id in quotes and escapes it, so that it stays one string within the sentence.
        const text = `Cancel the scheduled task by calling CronDelete with job ID ${JSON.stringify(jobId)}. Do not perform any other action.`;
        const message = { operationId: randomUUID(), session, text, resourceIds: [] };
        const { execution } = this.#options;
        const submitted = await execution.submitMessage(message, windowId, lease, 'internal_control');
        if (!submitted.ok) return submitted;
      }
      // Accepted means that the stop was passed on; for a scheduled job the agent still has to act
      // on the message.
      return lease.assertCurrent() ? succeeded({ status: 'accepted' }) : errorResult('authentication_required');
    } catch {
      return errorResult('native_protocol_error');
    } finally {
      this.#pendingActivityStops.delete(activityId);
    }
  }

  /** Answers `otherwise` for every failure but the end of the sign-in. */
  async #withLive<T>(
    { session, operationId }: SessionRequest,
    lease: AuthorizationLease,
    otherwise: () => ResultEnvelope<T>,
    work: (record: LiveSession, caller: Caller) => Promise<ResultEnvelope<T>>,
  ): Promise<ResultEnvelope<T>> {
    if (!isClaude({ session })) return errorResult('unsupported_capability');
    const { execution } = this.#options;
    const caller = execution.callerOf(lease, operationId);
    try {
      const record = await execution.getOrResumeRuntime(session, caller);
      caller.check();
      // The await is needed: without it a rejection of the work would leave this method past the
      // catch and reach the caller as an error instead of an envelope.
      return await work(record, caller);
    } catch (failure) {
      return errorMessage(failure) === 'authentication_required' ? errorResult('authentication_required') : otherwise();
    }
  }
}

type Section<Name extends CapabilitySection = CapabilitySection> = SessionCapabilitySummary[Name];

/**
 * Shared by every answer with a missing section, so it must not be changed in place.
 */
const nothing = { availableCount: 0, entries: [] };

/**
 * Three entries of which one is not currently available give a count of 2, with all three still
 * listed.
 */
const sectionOf = <Entry extends { currentlyAvailable: boolean }>(entries: Entry[]) => ({
  entries,
  availableCount: entries.filter(({ currentlyAvailable }) => currentlyAvailable).length,
});

/**
 * An empty section is an object and so counts as ready: nothing installed is a different answer
 * from nothing read.
 */
const stateOf = (found: unknown): 'ready' | 'unavailable' => (found ? 'ready' : 'unavailable');

const valueOf = <T>(outcome: PromiseSettledResult<T>): T | undefined =>
  outcome.status === 'fulfilled' ? outcome.value : undefined;

const isClaude = ({ session }: { session: SessionRef }): boolean => session.vendorType === 'claude_code';

/** Servers that Claude Code has of its own cannot be switched from here. */
const isToggleable = ({ wanted }: LiveSession, name: string): boolean =>
  wanted.mcp?.servers.some(({ key }) => key === name) === true;

const turnRuns = ({ snapshot }: RuntimeRecord): boolean => snapshot.currentTurn?.status === 'running';

const usedBy = ({ runtime }: RuntimeRecord) => runtime?.getActivitySummary?.();

/** For what programs beside the agent do: it may take longer than an agent may be silent. */
function runtimeOf({ runtime }: RuntimeRecord): NativeRuntimeHandle {
  // This message is not the one #withLive looks for, so there it leads to the fallback answer.
  if (!runtime) throw new Error('vendor_unavailable');
  return runtime;
}

const now = (): string => new Date().toISOString();
