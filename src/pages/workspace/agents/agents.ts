import { computed, shallowRef } from 'vue';
import type { Ticket } from '#app-shared/base/scope.ts';
import { createLastWords } from '#pages/kit/last-words.ts';
import { compareTimes } from '#pages/messaging/service-time.ts';
import { createSyncedList } from '#pages/messaging/synced-list.ts';
import {
  placementFields,
  workFields,
  type AgentListQuery,
  type AgentPage,
  type CloudAgent,
  type CloudAgentDetail,
  type MainAgentStatus,
  type Placement,
  type PlacementNews,
  type PlacementOperationResult,
  type WorkNews,
  type WorkStatus,
} from '../records.ts';

export interface AgentReads {
  list(query: AgentListQuery): Promise<AgentPage>;
  get(agentId: string): Promise<CloudAgentDetail>;
  getMainAgentStatus(): Promise<MainAgentStatus>;
}

type Status = Placement & WorkStatus & { readonly id: string };

/**
 * Some news of an agent's work names no time. Then `toldAt` is that of the news before it. The hub tells in order, whatever
 * the clocks of the computers say: what it tells always counts.
 */
type WorkWord = WorkStatus & { readonly toldAt: number; readonly hasNoTime?: boolean; readonly isOfHub?: boolean };

const firstQuery: AgentListQuery = { archiveStatus: 'active', skipCount: 0, maxResultCount: 50 };
const largestPage = 100;

/**
 * The agents of one workspace. Where an agent is and what it does is kept once, and laid over every record of it: the
 * row of the list, the details, the main agent. Another workspace or account begins with another object.
 */
export function createAgents(reads: AgentReads, session: Ticket) {
  const placements = createLastWords<Placement>((word, held) => compareTimes(word.stateChangedAt, held.stateChangedAt));
  const work = createLastWords<WorkWord>((word, held) => {
    if (word.isOfHub) return 0;
    const difference = word.toldAt - held.toldAt;
    return held.hasNoTime ? Math.min(difference, 0) : difference;
  });

  function withStatus<Agent extends { readonly id: string }>(agent: Agent): Agent & Placement & WorkStatus {
    return { ...agent, ...placements.get(agent.id)!, ...work.get(agent.id) };
  }

  /** Sends a request and takes from its answer how the agents are. */
  async function read<Answer>(request: () => Promise<Answer>, agentsOf: (answer: Answer) => readonly Status[]) {
    session.check();
    const [placed, working] = [placements.ask(), work.ask()];
    const answer = await request();
    session.check();
    for (const agent of agentsOf(answer)) {
      const placement = pick(agent, placementFields);
      if (placed.learn(agent.id, placement)) noteEnd(agent.id, placement);
      const toldAt = agent.workStatusUpdatedAt ?? 0;
      if (agent.workStatus) working.learn(agent.id, { ...pick(agent, workFields), toldAt });
    }
    return answer;
  }
  const readPage = (query: AgentListQuery): Promise<AgentPage> =>
    read(
      () => reads.list(query),
      ({ items }) => items,
    );

  /** They write no more, but what they have written is still read. */
  const archived = createSyncedList(
    async () => (await readPage({ archiveStatus: 'archived', skipCount: 0, maxResultCount: largestPage })).items,
  );

  // ---- What is shown ----

  const totalCount = shallowRef(0);
  const list = shallowRef(listOf(firstQuery));

  function listOf(query: AgentListQuery, former: readonly CloudAgent[] = []) {
    const agents = createSyncedList(async () => {
      const page = await readPage(query);
      if (list.value === own) totalCount.value = page.totalCount;
      return page.items;
    });
    agents.entries.value = former;
    const own = { query, ...agents };
    return own;
  }

  /** Until the answer is here the former page stays. */
  function show(query: AgentListQuery): Promise<void> {
    list.value = listOf(query, list.value.entries.value);
    return list.value.refresh();
  }

  const readDetail = (agentId: string): Promise<CloudAgentDetail> =>
    read(
      () => reads.get(agentId),
      (detail) => [detail],
    );

  const selection = shallowRef(selectionOf(null));

  function selectionOf(agentId: string | null) {
    return { agentId, ...createSyncedList(async () => (agentId ? [await readDetail(agentId)] : [])) };
  }

  /** The details of an agent that is not on the page are first on it. */
  async function select(agentId: string | null): Promise<void> {
    if (selection.value.agentId !== agentId) selection.value = selectionOf(agentId);
    const own = selection.value;
    await own.refresh();
    const [agent] = own.entries.value;
    if (own !== selection.value || !agent || list.value.entries.value.some(({ id }) => id === agentId)) return;
    if (agent.archiveStatus === 'archived' && list.value.query.archiveStatus === 'active') return;
    list.value.apply((agents) => (agents.some(({ id }) => id === agentId) ? agents : [agent, ...agents]));
    totalCount.value += 1;
  }

  const mainAgent = shallowRef<MainAgentStatus | null>(null);
  const mainAgentStatus = computed((): MainAgentStatus | null => {
    const main = mainAgent.value;
    if (!main?.agentId) return main;
    const now = { ...main, ...placements.words.value.get(main.agentId), ...work.words.value.get(main.agentId) };
    const { placementStatus } = now;
    const canResume = placementStatus === 'placed' || placementStatus === 'gone';
    return { ...now, canResume: placementStatus === main.placementStatus ? main.canResume : canResume };
  });

  async function readMainAgent(): Promise<void> {
    const agentsOf = (main: MainAgentStatus): Status[] => (main.agentId ? [{ ...main, id: main.agentId }] : []);
    mainAgent.value = await read(reads.getMainAgentStatus, agentsOf);
  }

  /** What an operation has answered or the hub tells of a record itself: no older answer undoes it. */
  function change(agentId: string, changes: Partial<CloudAgentDetail>): void {
    const apply = <Agent extends CloudAgent>(agents: readonly Agent[]): readonly Agent[] =>
      agents.map((agent) => (agent.id === agentId ? { ...agent, ...changes } : agent));
    list.value.apply(apply);
    selection.value.apply(apply);
  }

  // ---- What the user orders ----

  /** How far the agent is by the time of the answer may have been told already. */
  async function order(request: () => Promise<PlacementOperationResult>): Promise<PlacementOperationResult> {
    session.check();
    const placed = placements.ask();
    const answer = await request();
    session.check();
    const { agentId, placementStatus, placementConcurrencyStamp } = answer;
    const held = placements.get(agentId);
    if (held) placed.learn(agentId, { ...held, placementStatus });
    if (!placed.wasToldSince(agentId)) change(agentId, { placementConcurrencyStamp });
    return answer;
  }

  /** It is shown at rest at once, and at work again when it could not be stopped. */
  async function abortTurn(agentId: string, request: () => Promise<unknown>): Promise<void> {
    const held = work.get(agentId);
    if (held) work.tell(agentId, { ...held, workStatus: 'idle', workChannelId: null });
    const working = work.ask();
    try {
      await request();
    } catch (error) {
      if (held) working.learn(agentId, held);
      throw error;
    }
  }

  // ---- What the hub tells ----

  function receivePlacement({ agentId, ...news }: PlacementNews): void {
    const placement = pick(news, placementFields);
    if (!placements.tell(agentId, placement)) return;
    noteEnd(agentId, placement);
    if (placement.placementStatus === 'alive') change(agentId, { lastAliveAt: placement.stateChangedAt });
  }

  /** Whatever a lost agent did, it does no more. What it does after its return is told with a later time. */
  function noteEnd(agentId: string, { placementStatus, stateChangedAt }: Placement): void {
    if (placementStatus !== 'gone') return;
    const toldAt = Date.parse(stateChangedAt ?? '') || (work.get(agentId)?.toldAt ?? 0);
    work.tell(agentId, { ...idle, workStatusUpdatedAt: toldAt, toldAt });
  }

  function receiveWork(news: readonly WorkNews[]): void {
    for (const change of news) work.tell(change.agentId, workAfter(change, work.get(change.agentId)));
  }

  /** After each connection: how all agents are, shown or not. Who is not there any more does nothing. */
  async function catchUp(): Promise<void> {
    const working = work.ask();
    const present = new Set<string>();
    for (let skipCount = 0, total = 1; skipCount < total;) {
      const page = await readPage({ archiveStatus: 'active', skipCount, maxResultCount: largestPage });
      for (const { id } of page.items) present.add(id);
      skipCount += page.items.length;
      total = page.items.length > 0 ? page.totalCount : 0;
    }
    for (const [id, { workStatusUpdatedAt, toldAt }] of work.words.value)
      if (!present.has(id) && !working.wasToldSince(id))
        work.tell(id, { ...idle, workStatusUpdatedAt, toldAt: toldAt + 1, hasNoTime: true });
  }

  return {
    agents: computed(() => list.value.entries.value.map(withStatus)),
    archivedAgents: archived.entries,
    refreshArchived: archived.refresh,
    totalCount,
    selectedAgent: computed(() => selection.value.entries.value.map(withStatus)[0] ?? null),
    /** Shown or not. */
    busyAgentIds: computed(() => [...work.words.value].filter(([, status]) => isAgentBusy(status)).map(([id]) => id)),
    /** Of the details that are wanted, here or not. */
    selectedAgentId: computed(() => selection.value.agentId),
    mainAgentStatus,
    readMainAgent,
    readDetail,
    workOf: (agentId: string): WorkStatus => work.get(agentId) ?? {},
    order,
    abortTurn,
    show,
    refresh: () => list.value.refresh(),
    select,
    /** As it is by now. The page stays as it was asked for. */
    refreshSelected: () => selection.value.refresh(),
    change,
    receivePlacement,
    receiveWork,
    catchUp,
  };
}
export type Agents = ReturnType<typeof createAgents>;

export const isAgentBusy = ({ workStatus = 'idle', workQueueDepth, backgroundTasks }: WorkStatus): boolean =>
  workStatus !== 'idle' || (workQueueDepth ?? 0) > 0 || (backgroundTasks?.length ?? 0) > 0;

const idle: WorkStatus = {
  workStatus: 'idle',
  workStatusStartedAt: null,
  workChannelId: null,
  workQueueDepth: null,
  workNextChannelId: null,
  workQueuedChannelIds: null,
  workMaintenance: false,
  backgroundTasks: [],
  backgroundTaskSessionId: null,
};

/** A phase of work lasts while the agent stays busy in one channel. */
function workAfter({ timestamp, channelId, ...news }: WorkNews, held: WorkWord = { ...idle, toldAt: 0 }): WorkWord {
  const hasNoTime = !(timestamp > 0);
  const workStatusUpdatedAt = hasNoTime ? Date.now() : timestamp;
  const isIdle = news.workStatus === 'idle';
  const workChannelId = isIdle ? null : (channelId ?? null);
  const goesOn = (held.workStatus ?? 'idle') !== 'idle' && (held.workChannelId ?? null) === workChannelId;
  const workStatusStartedAt = (goesOn && held.workStatusStartedAt) || workStatusUpdatedAt;
  const isQueued = (news.queueDepth ?? 0) > 0;
  return {
    ...held,
    ...(news.backgroundTasks && { backgroundTasks: news.backgroundTasks }),
    ...(news.backgroundTaskSessionId !== undefined && { backgroundTaskSessionId: news.backgroundTaskSessionId }),
    workStatus: news.workStatus,
    workStatusStartedAt: isIdle ? null : workStatusStartedAt,
    workStatusUpdatedAt,
    toldAt: hasNoTime ? held.toldAt : timestamp,
    hasNoTime,
    isOfHub: true,
    workChannelId,
    workQueueDepth: isQueued ? news.queueDepth : null,
    workNextChannelId: isQueued ? (news.nextChannelId ?? null) : null,
    workQueuedChannelIds: isQueued && news.queuedChannelIds?.length ? news.queuedChannelIds : null,
    workMaintenance: !isIdle && (news.maintenance ?? false),
  };
}

const pick = <Value extends object, Key extends keyof Value>(value: Value, keys: readonly Key[]): Pick<Value, Key> =>
  Object.fromEntries(keys.map((key) => [key, value[key]])) as Pick<Value, Key>;
