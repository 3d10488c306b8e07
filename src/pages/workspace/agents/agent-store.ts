/*
 * Keeps the agents of the workspace in use for the pages and carries out what the user orders of
 * them. What is known sits in a context made for one workspace and account; entering another
 * replaces it, and its ticket lets late answers be dropped. Reads and changes pass through
 * `attempt`, which turns failures into `error` and null, while `during` marks operations and agent
 * questions as running. Changes carry a stamp or look afterwards whether a lost answer hid a
 * success. Hub news is laid over the same records, and after a gap in the news the reads in use
 * are repeated.
 */
import { defineStore } from 'pinia';
import { computed, reactive, ref, shallowReactive, shallowRef, watch } from 'vue';
import { allOf, Scope, type Ticket } from '#app-shared/base/scope.ts';
import { isOutage, isRefusal, storeErrorOf, type StoreError } from '#pages/client/service-answers.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { persistently } from '#pages/kit/recovery.ts';
import { onHubEvent } from '#pages/messaging/connection/messaging-hub.ts';
import { onNewsMissed } from '#pages/messaging/connection/missed-news.ts';
import { useResponseFeedbackStore } from '#pages/messaging/delivery/response-feedback.ts';
import { attachmentApi } from '#pages/messaging/writing/attachment-api.ts';
import type {
  AgentListQuery,
  AgentMemoryFiles,
  AgentRuntimeTools,
  CloudAgent,
  CloudAgentDetail,
  LifecycleOperation,
  MainAgentStatus,
  PlacementOperationResult,
  WorkStatus,
} from '../records.ts';
import { agentReads } from '../service-ports.ts';
import { useWorkspaceStore } from '../workspace-store.ts';
import { agentsApi, type AgentCreation, type AgentUpdate } from './agent-api.ts';
import { joinProfiles } from './agent-profile.ts';
import { createAgents, type Agents } from './agents.ts';

type AgentQuery = AgentListQuery & { readonly workspaceId: string };
export type AgentOperation =
  'kill' | 'resume' | 'archive' | 'switchVendor' | 'updateModel' | 'sessionRotation' | 'cancelSessionRotation';
type AgentOf = Pick<CloudAgent, 'id'>;

/**
 * A failure with this code means that the stamp sent along was out of date. It is handled apart
 * from other refusals, because the order may have changed the stamp itself the first time it was
 * sent.
 */
const staleStamp = 'App:AgentPlacement:ConcurrentStateChanged';
/**
 * With one of these states an operation is over, so the list and the details are read again. Other
 * states just update the entry that is held.
 */
const endsOfOperations = new Set(['completed', 'rejected', 'failed']);
/**
 * These differ from the ends of lifecycle operations: a rotation can also be cancelled or aborted.
 * `isRotating` uses the same set, so a state added here also changes what counts as a rotation
 * under way.
 */
const endsOfRotations = new Set(['completed', 'cancelled', 'failed', 'aborted']);

/** What the store knows of one workspace, for one account. Another one begins with nothing. */
interface Context {
  /**
   * Null before a workspace is known and after a reset. Hub news that names a workspace matches
   * nothing then.
   */
  readonly workspaceId: string | null;
  readonly agents: Agents;
  readonly ticket: Ticket;
  /** In the background, and until the service answers. */
  readonly refresh: Readonly<Record<'list' | 'archived' | 'selected' | 'mainAgent', () => Promise<void>>>;
}

/** The agents of the user's workspace. Operations answer null or false when they fail; `error` then tells why. */
export const useAgentStore = defineStore('agent', () => {
  const workspaces = useWorkspaceStore();
  const contexts = new Scope();

  // The agents and the background reads share one ticket, so both end together when the account or
  // the context changes.
  function begin(workspaceId: string | null): Context {
    const ticket = allOf(accountTicket(), contexts.renew());
    const agents = createAgents(agentReads(workspaceId ?? ''), ticket);
    // True means answered: a success does, and so does a failure that is no outage, since asking
    // again would bring the same refusal. An outage gives false and leaves the read to be repeated
    // while the ticket is current.
    const inBackground = (read: () => Promise<void>) =>
      persistently(
        () =>
          read().then(
            () => true,
            (failure) => !isOutage(failure),
          ),
        () => ticket.isCurrent,
      );
    const refresh = {
      list: inBackground(agents.refresh),
      archived: inBackground(agents.refreshArchived),
      selected: inBackground(agents.refreshSelected),
      mainAgent: inBackground(agents.readMainAgent),
    };
    return { workspaceId, ticket, agents, refresh };
  }
  const context = shallowRef(begin(null));
  // Readers go through this rather than keep the agents object, so that they follow along when
  // `enter` puts in another context.
  const core = computed(() => context.value.agents);

  const loading = ref(false);
  const detailLoading = ref(false);
  const error = shallowRef<StoreError | null>(null);
  // Shallow on purpose: `fetchAgents` compares the held query by identity, and a deep ref would
  // hand back a proxy that is not equal to the object put in.
  const lastQuery = shallowRef<AgentQuery | null>(null);
  /** Some page shows how the main agent is. */
  let isMainAgentWanted = false;
  /** Which agents there were before a creation, until it is answered: a further try may find it done. */
  let earlier: ReadonlySet<string> | undefined;
  // Keys have the form agentId:operation or agentId:kind, such as ann:kill or ann:memoryFiles.
  // `isOperationLoading` builds the same key, so the two forms must change together.
  const running = reactive(new Set<string>());
  const runtimeTools = shallowReactive(new Map<string, AgentRuntimeTools>());
  const memoryFiles = shallowReactive(new Map<string, AgentMemoryFiles>());
  /** What agents were asked to tell in an outage. */
  const unanswered = new Map<string, () => Promise<unknown>>();

  // The context is replaced first, which makes the former ticket stale; requests still under way
  // then leave the cleared fields alone. A new field that belongs to one workspace has to be
  // cleared here too.
  function enter(workspaceId: string | null): void {
    context.value = begin(workspaceId);
    loading.value = detailLoading.value = isMainAgentWanted = false;
    error.value = lastQuery.value = null;
    earlier = undefined;
    for (const held of [running, runtimeTools, memoryFiles, unanswered]) held.clear();
  }
  // Entering the same workspace again keeps all that is held. Without the comparison each list
  // query would throw the details and running marks away.
  function activateWorkspaceContext(workspaceId: string): void {
    if (context.value.workspaceId !== workspaceId) enter(workspaceId);
  }
  const reset = (): void => enter(null);
  onAccountEnd(reset);
  // Runs once right here, so the state that `enter` clears must be declared above. The sync flush
  // changes the context together with the workspace id, before other code can read the former
  // agents under the new id. A missing id is passed over and leaves the context as it is.
  watch(
    () => workspaces.workspace?.id,
    (workspaceId) => workspaceId && activateWorkspaceContext(workspaceId),
    { immediate: true, flush: 'sync' },
  );

  // ---- Reading ----

  /** Answers null on a failure, and for a workspace or an account that has been left. */
  async function attempt<Answer>(
    work: (agents: Agents) => Promise<Answer>,
    onFailure?: (failure: StoreError) => unknown,
  ): Promise<Answer | null> {
    // Taken before the wait: afterwards `context` may hold another workspace, and the answer has
    // to be judged by the ticket under which it was asked.
    const { ticket, agents } = context.value;
    error.value = null;
    try {
      const answer = await work(agents);
      return ticket.isCurrent ? answer : null;
    } catch (failure) {
      // A failure from a context that has been left must not show up as an error in the new one.
      if (!ticket.isCurrent) return null;
      error.value = storeErrorOf(failure);
      // Awaited, so an operation stays marked as running until what `onFailure` returns is done,
      // such as the rereading after a conflict.
      await onFailure?.(error.value);
      return null;
    }
  }

  async function fetchAgents({ workspaceId, ...asked }: AgentQuery): Promise<void> {
    activateWorkspaceContext(workspaceId);
    const query = { archiveStatus: 'active', ...asked };
    // This object also serves as the token of the call. A later query or a reset puts something
    // else in its place, and `isWanted` is false from then on.
    const own = (lastQuery.value = { workspaceId, ...query });
    loading.value = true;
    const isWanted = (): boolean => lastQuery.value === own;
    const clearError = (): unknown => isWanted() && (error.value = null);
    await attempt((agents) =>
      agents.show(query).catch((failure) => {
        // Swallowed, because a newer query has taken over and its own outcome decides what the
        // page shows.
        if (!isWanted()) return;
        // Not awaited: the user sees the error and the end of loading at once, while the list is
        // read in the background. When that is over the error goes away, unless another query has
        // been made meanwhile.
        if (isOutage(failure)) void context.value.refresh.list().then(clearError);
        throw failure;
      }),
    );
    // The newer call owns the flag once this one is overtaken, and clearing it here would end its
    // loading sign too early.
    if (isWanted()) loading.value = false;
  }

  /** Without them old messages are only less colourful. */
  const fetchArchivedAgents = (): void => void context.value.refresh.archived();

  async function refetch(): Promise<void> {
    // Without an earlier query there is no page to renew, so nothing is asked.
    if (lastQuery.value) await attempt((agents) => agents.refresh());
  }

  async function fetchAgentDetail(agentId: string, workspaceId: string): Promise<CloudAgentDetail | null> {
    // Unlike `fetchAgents` this does not enter the workspace; it answers null without setting an
    // error.
    if (workspaceId !== context.value.workspaceId) return null;
    detailLoading.value = true;
    const isWanted = (): boolean => core.value.selectedAgentId.value === agentId;
    const detail = await attempt(
      async (agents) => {
        // `select` puts the id in place before its first wait, so `isWanted` compares with the
        // newest choice once the details arrive. If ann is asked for and then bob, the call for
        // ann answers null and leaves the loading flag to the one for bob.
        await agents.select(agentId);
        return isWanted() ? agents.selectedAgent.value : null;
      },
      () => refreshDetail(agentId),
    );
    if (isWanted()) detailLoading.value = false;
    return detail;
  }

  function clearSelectedAgent(): void {
    // The call under way no longer finds its agent selected and so would leave the flag set.
    detailLoading.value = false;
    void core.value.select(null);
  }

  function fetchMainAgentStatus(_workspaceId: string): Promise<MainAgentStatus | null> {
    // Set before the answer, so that a status which could not be read is asked for again after
    // missed news.
    isMainAgentWanted = true;
    return attempt(
      async (agents) => {
        await agents.readMainAgent();
        return agents.mainAgentStatus.value;
      },
      (told) => {
        // Compared by identity: a different failure shown since then stays visible.
        const clearError = (): unknown => error.value === told && (error.value = null);
        void context.value.refresh.mainAgent().then(clearError);
      },
    );
  }

  /** What an agent at work tells of itself, one request at a time for each. */
  const reader =
    <Answer>(
      kind: string,
      held: Map<string, Answer>,
      read: (agentId: string, workspaceId: string) => Promise<Answer>,
    ) =>
    (agentId: string, workspaceId: string): Promise<Answer | null> => {
      // The kind is part of the key, so tools and memory files of one agent load and wait
      // independently.
      const key = `${agentId}:${kind}`;
      const ask = (): Promise<Answer | null> =>
        during(key, async () => {
          const answer = await attempt(() =>
            read(agentId, workspaceId).catch((failure) => {
              // Just an outage leaves the question waiting; a refusal is an answer. The key holds
              // one question, so asking twice in an outage still repeats it once.
              if (isOutage(failure)) unanswered.set(key, ask);
              throw failure;
            }),
          );
          // After a failure the former answer stays in the map.
          if (answer) held.set(agentId, answer);
          return answer;
        });
      return ask();
    };

  async function during<Answer>(key: string, work: () => Promise<Answer>): Promise<Answer> {
    // After a change of context `running` has been emptied and may hold the same key for new work.
    // The old work must not remove that mark when it ends, which is why the ticket is kept.
    const { ticket } = context.value;
    running.add(key);
    try {
      return await work();
    } finally {
      if (ticket.isCurrent) running.delete(key);
    }
  }

  // ---- Changing ----

  const newRequest = (workspaceId: string) => ({ workspaceId, requestId: crypto.randomUUID() });

  /** After a conflict the screens show how it really is, and the next attempt has the new stamp. */
  const refreshAfter =
    (agentId: string) =>
    async ({ code }: StoreError): Promise<void> => {
      // Any other failure stays in `error`, and the records are read in the background without
      // holding up the caller.
      if (code !== staleStamp) {
        // Only the answer may have been lost.
        refreshList();
        return refreshDetail(agentId);
      }
      // A conflict is not shown as a failure. The error is cleared before the reads, so that one
      // of them can still report its own.
      error.value = null;
      const isSelected = core.value.selectedAgentId.value === agentId;
      // The operation remains busy until both reads are done; a second press before that would
      // send the outdated stamp again.
      await Promise.all([isSelected && attempt((agents) => agents.refreshSelected()), refetch()]);
    };

  const operate = <Answer>(
    { id }: AgentOf,
    operation: AgentOperation,
    work: (agents: Agents) => Promise<Answer>,
  ): Promise<Answer | null> =>
    during(`${id}:${operation}`, () =>
      attempt(async (agents) => {
        const answer = await work(agents);
        // More may have been told since the service wrote it.
        refreshDetail(id);
        return answer;
      }, refreshAfter(id)),
    );

  /** Only the answer may have been lost. What was sent again then is refused for the stamp that the first time has changed. */
  const unlessDone =
    (agents: Agents, agentId: string, isDone: (agent: CloudAgentDetail) => boolean) =>
    async (failure: unknown): Promise<CloudAgentDetail & PlacementOperationResult> => {
      // A refusal for another reason is certain, so no further read is spent on it. An outage or a
      // stale stamp leaves open whether the order got through.
      const isRefused = isRefusal(failure) && storeErrorOf(failure).code !== staleStamp;
      const stored = isRefused ? null : await agents.readDetail(agentId).catch(() => null);
      // If a kill loses its answer and the stored placement is killing, it counts as done. If it
      // is still alive, or cannot be read, the first failure goes on to the caller rather than
      // that of the check.
      if (!stored || !isDone(stored)) throw failure;
      return { ...stored, agentId };
    };

  /** With the newest stamp that there is. */
  const order = (
    agent: AgentOf,
    operation: AgentOperation,
    send: (concurrencyStamp: string) => Promise<PlacementOperationResult>,
    isDone: (agent: CloudAgentDetail) => boolean,
    changes: Partial<CloudAgent> = {},
  ): Promise<PlacementOperationResult | null> =>
    operate(agent, operation, async (agents) => {
      // Read before the request is built, and a failure here ends the operation with nothing sent.
      const stamp = await placementStampOf(agents, agent.id);
      // The check is inside `agents.order`, so a recovered result is also weighed against
      // placement news that came in during the request.
      const result = await agents.order(() => send(stamp).catch(unlessDone(agents, agent.id, isDone)));
      // Shows the new values at once in the row and the details. The list read that follows may
      // fail without harm to the result, since the order itself has succeeded.
      agents.change(agent.id, changes);
      await agents.refresh().catch(() => {});
      return result;
    });

  async function placementStampOf(agents: Agents, agentId: string): Promise<string> {
    const selected = agents.selectedAgent.value;
    // Saves a request when the details are open. Hub news about placement and model has them read
    // again, which keeps this stamp up to date.
    const detail = selected?.id === agentId ? selected : await agents.readDetail(agentId);
    return detail.placementConcurrencyStamp;
  }

  const killAgent = (agent: AgentOf, workspaceId: string): Promise<PlacementOperationResult | null> =>
    order(
      agent,
      'kill',
      (concurrencyStamp) => agentsApi.kill(agent.id, { ...newRequest(workspaceId), concurrencyStamp }),
      isStopped,
    );

  // Sends no placement stamp, so it does without `order` and the read before it. Otherwise it
  // follows the same steps.
  const resumeAgent = (agent: AgentOf, workspaceId: string): Promise<PlacementOperationResult | null> =>
    operate(agent, 'resume', async (agents) => {
      const send = () => agentsApi.resume(agent.id, newRequest(workspaceId));
      const result = await agents.order(() => send().catch(unlessDone(agents, agent.id, isStarted)));
      await agents.refresh().catch(() => {});
      return result;
    });

  const archiveAgent = (agent: AgentOf, workspaceId: string, reason?: string): Promise<CloudAgentDetail | null> =>
    operate(agent, 'archive', async (agents) => {
      const concurrencyStamp = await placementStampOf(agents, agent.id);
      // An empty reason is sent as null.
      const request = { ...newRequest(workspaceId), concurrencyStamp, reason: reason || null };
      const detail = await agentsApi.archive(agent.id, request).catch(async (failure) => {
        // Only the answer may have been lost, or somebody else was faster.
        const stored = await agents.readDetail(agent.id).catch(() => null);
        // Looks at the stored state after a refusal too, not just after an outage: an agent
        // archived by somebody else is the result that was wanted.
        if (stored?.archiveStatus !== 'archived') throw failure;
        return stored;
      });
      agents.change(agent.id, detail);
      await agents.refresh().catch(() => {});
      return detail;
    });

  function switchVendor(
    agent: AgentOf,
    workspaceId: string,
    vendorType: CloudAgent['vendorType'],
    modelName: string | null,
    reasoningEffort: string | null,
    confirmed: boolean,
  ): Promise<PlacementOperationResult | null> {
    // Used twice, as part of the request and as the change to the records. `confirmed` stays out
    // because it belongs to the request alone.
    const runtime = { vendorType, modelName, reasoningEffort };
    const send = (concurrencyStamp: string) =>
      agentsApi.switchVendor(agent.id, { ...newRequest(workspaceId), ...runtime, concurrencyStamp, confirmed });
    return order(agent, 'switchVendor', send, (stored) => stored.vendorType === vendorType, runtime);
  }

  function updateAgentModel(
    agent: AgentOf,
    workspaceId: string,
    modelName: string | null,
    reasoningEffort: string | null,
  ): Promise<PlacementOperationResult | null> {
    const runtime = { modelName, reasoningEffort };
    const send = (concurrencyStamp: string) =>
      agentsApi.updateModel(agent.id, { ...newRequest(workspaceId), ...runtime, concurrencyStamp });
    // Both values must match, null included, before a lost answer counts as a success.
    const isDone = (stored: CloudAgentDetail): boolean =>
      stored.modelName === modelName && stored.reasoningEffort === reasoningEffort;
    return order(agent, 'updateModel', send, isDone, runtime);
  }

  const createAgent = (agent: AgentCreation): Promise<CloudAgentDetail | null> =>
    attempt(async (agents) => {
      // A set left from a failed try means that the agent may exist already. If this search fails,
      // the whole attempt fails and nothing is created, which avoids a second agent.
      const made = earlier && (await findMade(agent, earlier));
      // Taken once and kept over further tries. Say a and b were listed and the answer for c was
      // lost: even if c is listed by the next try, it is still missing from the set and is found
      // as the new one.
      earlier ??= new Set(agents.agents.value.map(({ id }) => id));
      const detail =
        made ??
        (await agentsApi.create(agent).catch((failure) => {
          // A refusal settles that nothing was made. After an outage the set stays for the next
          // try.
          if (isRefusal(failure)) earlier = undefined;
          throw failure;
        }));
      earlier = undefined;
      await agents.refresh().catch(() => {});
      return detail;
    });

  async function findMade(
    { workspaceId, name, description, vendorType }: AgentCreation,
    before: ReadonlySet<string>,
  ): Promise<CloudAgentDetail | undefined> {
    // The service narrows the search by keyword; the exact name, the description and the absence
    // from the earlier agents are then compared here.
    const { items } = await agentsApi.list({ workspaceId, archiveStatus: 'active', vendorType, keyword: name });
    const isMade = (agent: CloudAgent): boolean =>
      !before.has(agent.id) && agent.name === name && (agent.description || null) === description;
    const made = items.find(isMade);
    return made && agentsApi.get(made.id, workspaceId);
  }

  const updateAgent = (agentId: string, changes: AgentUpdate): Promise<CloudAgentDetail | null> =>
    attempt(async (agents) => {
      // Held from before the request as the common base of a merge, since the selected record may
      // change while the update is on its way.
      const known = agents.selectedAgent.value;
      const detail = await agentsApi.update(agentId, changes).catch(async (failure) => {
        // Whoever has changed something else meanwhile is in nobody's way.
        const isKnown = known?.id === agentId && known.concurrencyStamp === changes.concurrencyStamp;
        // Merging needs the very version that the changes were based on. If another agent is
        // selected, or the stamps differ, there is no base and the conflict goes to the caller.
        if (!isKnown || storeErrorOf(failure).code !== staleStamp) throw failure;
        // The new stamp is set apart from the stored fields and goes with the joined changes.
        const { concurrencyStamp, ...stored } = await agents.readDetail(agentId);
        const joined = joinProfiles(changes, known, stored);
        // Changes that cannot be joined surface as the original conflict, and `refreshAfter` then
        // loads the current record.
        if (!joined) throw failure;
        // Tried once more only. If this fails too, the failure is handled like one of the first
        // update.
        return agentsApi.update(agentId, { ...joined, concurrencyStamp });
      });
      agents.change(agentId, detail);
      // How the agent is may have been told since the service wrote this.
      refreshDetail(agentId);
      await agents.refresh().catch(() => {});
      return detail;
    }, refreshAfter(agentId));

  /** Of the selected agent, whichever is selected when the picture has arrived. */
  async function saveAgentProfile(
    workspaceId: string,
    changes: { avatarFile?: File; defaultAvatarType?: number; description?: string | null },
  ): Promise<CloudAgentDetail | null> {
    const agent = core.value.selectedAgent.value;
    if (!agent) return null;
    // Leaving the description out keeps the present one, while null is passed on as a value of its
    // own.
    const { avatarFile, defaultAvatarType, description = agent.description } = changes;
    const picture = avatarFile && (await attempt(() => attachmentApi.upload(avatarFile, 'avatar')));
    // The upload has already set `error`. Going on would save the other changes without the
    // picture.
    if (avatarFile && !picture) return null;
    // An uploaded picture sets the default avatar to null, even if one was given. Without a
    // picture the default is compared with undefined, so the type 0 is sent as well.
    return updateAgent(agent.id, {
      workspaceId,
      description,
      concurrencyStamp: agent.concurrencyStamp,
      ...(picture
        ? { avatarAttachmentId: picture.id, defaultAvatarType: null }
        : defaultAvatarType !== undefined && { defaultAvatarType }),
    });
  }

  // Undefined for an agent that is not selected, as distinct from null for one without a rotation
  // state.
  const rotationOf = (agentId: string): string | null | undefined =>
    core.value.selectedAgent.value?.id === agentId ? core.value.selectedAgent.value.sessionRotationState : undefined;

  /** The state is the answer's unless more has been told meanwhile. */
  const rotate =
    (operation: 'sessionRotation' | 'cancelSessionRotation', sessionRotationState: string | null) =>
    async (agent: AgentOf, workspaceId: string): Promise<boolean> => {
      // If the state is null before and the hub tells completed during the request, the two differ
      // and the answer's pending is not written over it. For an agent that stays unselected both
      // are undefined, and the state is applied.
      const before = rotationOf(agent.id);
      const isDone = await operate(agent, operation, async (agents) => {
        const send = () => agentsApi.requestSessionRotation(agent.id, newRequest(workspaceId));
        // The state doubles as the choice: pending requests a rotation, null cancels one.
        if (sessionRotationState) await send().catch(unlessDone(agents, agent.id, isRotating));
        else await agentsApi.cancelSessionRotation(agent.id, workspaceId);
        if (rotationOf(agent.id) === before) agents.change(agent.id, { sessionRotationState });
        return true;
      });
      // A failed or abandoned operation answers null, which callers see as false.
      return isDone ?? false;
    };

  // ---- What the hub tells ----

  const isHere = ({ workspaceId }: { readonly workspaceId: string }): boolean =>
    workspaceId === context.value.workspaceId;
  const isSelected = (agentId: string): boolean => core.value.selectedAgentId.value === agentId;
  // Does nothing for an agent that is not selected, so callers need not check first.
  const refreshDetail = (agentId: string): void => void (isSelected(agentId) && context.value.refresh.selected());
  const refreshList = (): void => void (lastQuery.value && context.value.refresh.list());

  // After either the next order needs a new stamp, which only the details tell.
  onHubEvent('AgentPlacementStatusChanged', (news) => {
    if (!isHere(news)) return;
    core.value.receivePlacement(news);
    refreshDetail(news.agentId);
  });
  onHubEvent('ReceiveAgentModelChanged', ({ agentId, ...runtime }) => {
    core.value.change(agentId, runtime);
    refreshDetail(agentId);
  });
  onHubEvent('AgentWorkStatusChanged', ({ agents }) => core.value.receiveWork(agents));
  onHubEvent('AgentSessionRotationChanged', ({ agentId, state, effectiveOperationId, ...news }) => {
    const { phaseRevision: rotationPhaseRevision, result: rotationResult, canRequestRotation } = news;
    const operation = effectiveOperationId;
    const told = {
      effectiveRotationOperationId: operation,
      activeRotationOperationId: operation,
      rotationPhaseRevision,
      rotationResult,
      canRequestRotation,
    };
    // Fields that the news leaves out would otherwise wipe what is known. Null passes, as it is a
    // real value.
    const changes = Object.fromEntries(Object.entries(told).filter(([, value]) => value !== undefined));
    core.value.change(agentId, { ...changes, sessionRotationState: state });
    if (endsOfRotations.has(state)) refreshDetail(agentId);
  });
  onHubEvent('AgentLifecycleOperationChanged', (news) => {
    const { agentId, operation } = news;
    // The operations are kept in the open details alone, so news of other agents has nothing to
    // update.
    if (!isHere(news) || !isSelected(agentId)) return;
    const held = core.value.selectedAgent.value?.activeLifecycleOperations ?? [];
    core.value.change(agentId, { activeLifecycleOperations: withOperation(held, operation) });
    if (!endsOfOperations.has(operation.status)) return;
    refreshDetail(agentId);
    refreshList();
  });
  onHubEvent('AgentChanged', (news) => {
    if (!isHere(news)) return;
    if (news.changeType === 'archived') {
      // Marks the record before the service is asked, so the change shows even while the list is
      // still being read.
      core.value.change(news.agentId, { archiveStatus: 'archived' });
      fetchArchivedAgents();
    }
    refreshList();
    refreshDetail(news.agentId);
  });
  // Each is tried again by itself.
  onNewsMissed(async () => {
    if (!context.value.workspaceId) return;
    await core.value.catchUp();
    // Whoever is still at work may come to what waits.
    if (core.value.busyAgentIds.value.length === 0) useResponseFeedbackStore().endWaits();
  });
  onNewsMissed(async () => {
    if (!lastQuery.value) return;
    await core.value.refresh();
    // Reached when the read has succeeded; a failure leaves the error in place and the task to be
    // tried again.
    error.value = null;
  });
  onNewsMissed(() => context.value.workspaceId && core.value.refreshArchived());
  // Once a status is held it is not read again here; news of placement and work is laid over it.
  onNewsMissed(() => isMainAgentWanted && !core.value.mainAgentStatus.value && core.value.readMainAgent());
  onNewsMissed(() => core.value.selectedAgentId.value && core.value.refreshSelected());
  onNewsMissed(async () => {
    // Copied and emptied first, because a question that meets an outage again puts itself back.
    // With two questions and one outage, one entry is left and the error below has the task
    // repeated; a refused question does not return.
    const questions = [...unanswered.values()];
    unanswered.clear();
    await Promise.all(questions.map((ask) => ask()));
    if (unanswered.size > 0) throw new Error('The agents do not answer yet');
  });

  // ---- What was just sent is seen to be worked on ----

  const channelsAtWork = new Map<string, ReadonlySet<string>>();
  // The sync flush looks at every change by itself. Batched, an agent that moved quickly from one
  // channel to the next could leave a channel that was never collected.
  watch(
    () => ({ busy: core.value.busyAgentIds.value, listed: new Set(core.value.agents.value.map(({ id }) => id)) }),
    ({ busy, listed }) => {
      const { takeOver } = useResponseFeedbackStore();
      for (const id of busy) {
        const channels = channelsOf(core.value.workOf(id));
        // Channels add up while the agent is busy. If it works in a and then in b, both are handed
        // over when it comes to rest.
        channelsAtWork.set(id, new Set([...(channelsAtWork.get(id) ?? []), ...channels]));
        // An agent that is not in the list has its channels handed over at the end of its work
        // instead.
        if (listed.has(id)) channels.forEach(takeOver);
      }
      for (const [id, channels] of channelsAtWork) {
        // After a change of context no agent is busy at first, so the remaining channels are
        // handed over and removed here.
        if (busy.includes(id)) continue;
        channelsAtWork.delete(id);
        channels.forEach(takeOver);
      }
    },
    { flush: 'sync' },
  );

  return {
    agents: computed(() => core.value.agents.value),
    archivedAgents: computed(() => core.value.archivedAgents.value),
    totalCount: computed(() => core.value.totalCount.value),
    loading,
    detailLoading,
    selectedAgent: computed(() => core.value.selectedAgent.value),
    detailIntentAgentId: computed(() => core.value.selectedAgentId.value),
    /** Of any agent, listed or not. */
    workOf: (agentId: string) => core.value.workOf(agentId),
    mainAgentStatus: computed(() => core.value.mainAgentStatus.value),
    runtimeToolsByAgentId: runtimeTools,
    memoryFilesByAgentId: memoryFiles,
    error,
    lastQuery,
    /** What is read before an order counts to it, so that its button is busy from the press on. */
    prepare: ({ id }: AgentOf, operation: AgentOperation, read: () => Promise<unknown>) =>
      during(`${id}:${operation}`, read),
    // Gives the state of one agent and one operation, so other buttons stay usable.
    isOperationLoading: (agentId: string, operation: AgentOperation | 'runtimeTools' | 'memoryFiles') =>
      running.has(`${agentId}:${operation}`),

    activateWorkspaceContext,
    fetchAgents,
    fetchArchivedAgents,
    fetchAgentDetail,
    clearSelectedAgent,
    clearError: () => void (error.value = null),
    fetchMainAgentStatus,
    fetchRuntimeTools: reader('runtimeTools', runtimeTools, agentsApi.getRuntimeTools),
    fetchMemoryFiles: reader('memoryFiles', memoryFiles, agentsApi.getMemoryFiles),

    createAgent,
    updateAgent,
    saveAgentProfile,
    killAgent,
    resumeAgent,
    archiveAgent,
    switchVendor,
    updateAgentModel,
    requestSessionRotation: rotate('sessionRotation', 'pending'),
    cancelSessionRotation: rotate('cancelSessionRotation', null),
    /** Fails when the service does. */
    abortTurn: (agentId: string) => core.value.abortTurn(agentId, () => agentsApi.abortTurn(agentId)),
    reset,
  };
});

/**
 * Killing counts as well, since the service has then taken the order even if the agent is not gone
 * yet.
 */
const isStopped = ({ placementStatus }: CloudAgent): boolean =>
  placementStatus === 'killing' || placementStatus === 'gone';
const isStarted = ({ placementStatus }: CloudAgent): boolean =>
  placementStatus === 'spawning' || placementStatus === 'alive';
/**
 * Pending is under way; null and completed are not.
 */
const isRotating = ({ sessionRotationState: state }: CloudAgentDetail): boolean =>
  Boolean(state) && !endsOfRotations.has(state ?? '');

/**
 * An entry with the same id is replaced where it stands, a new one goes to the end. The held array
 * is left untouched and a new one returned.
 */
const withOperation = (held: readonly LifecycleOperation[], operation: LifecycleOperation): LifecycleOperation[] =>
  held.some(({ lifecycleOperationId: id }) => id === operation.lifecycleOperationId)
    ? held.map((each) => (each.lifecycleOperationId === operation.lifecycleOperationId ? operation : each))
    : [...held, operation];

/** Where an agent works and where it is waited for. */
function channelsOf(work: WorkStatus): string[] {
  const { workStatus = 'idle', workChannelId, workQueuedChannelIds, workNextChannelId } = work;
  const present = workStatus === 'idle' ? null : workChannelId;
  // The full queue goes before the single next channel. Thinking in a with b and c queued gives a,
  // b, c; idle with just b as the next gives b.
  return [present, ...(workQueuedChannelIds ?? [workNextChannelId])].filter((id) => id != null);
}
