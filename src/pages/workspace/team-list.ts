/*
 * Joins channels, their members and the agent store into the list of teams that the sidebar-like
 * callers show, with counts and an open or closed state for each. Channels and members stay in the
 * channel store; this code decides when they are fetched: on `load`, on opening a team, when the
 * number of teams changes and after missed news.
 */
import { computed, reactive, ref, watch } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { onNewsMissed } from '#pages/messaging/connection/missed-news.ts';
import { useAgentStore } from './agents/agent-store.ts';

export type TeamList = ReturnType<typeof useTeamList>;

/** The groups of the workspace with the agents in them. */
export function useTeamList() {
  const channels = useChannelStore();
  const agents = useAgentStore();
  const expanded = ref(new Set<string>());
  const loading = ref(new Set<string>());

  const teams = computed(() => channels.channels.filter(({ type }) => type === 'public' || type === 'private'));
  const known = computed(() => new Map(agents.agents.map((agent) => [agent.id, agent])));

  /** The main agent first. */
  const agentIdsOf = (channelId: string): readonly string[] =>
    (channels.members.get(channelId) ?? [])
      .filter(({ memberType }) => memberType === 'agent')
      .map(({ memberId }) => memberId)
      .toSorted((one, other) => Number(isMain(other)) - Number(isMain(one)));
  // An agent that is not known yet counts as not main. The sort is stable: of a, b and c with b as
  // the main one it makes b, a, c.
  const isMain = (agentId: string): boolean => known.value.get(agentId)?.isMain === true;

  // An agent in two teams is counted once.
  const allAgentIds = computed(() => [...new Set(teams.value.flatMap(({ id }) => agentIdsOf(id)))]);

  // The teams are looked up after the channels have come, so those just fetched are included. The
  // caller decides whether members already held are read again.
  async function readAll(readMembers: (channelId: string) => Promise<void>): Promise<void> {
    if (channels.channels.length === 0) await channels.fetchChannels();
    await Promise.all(teams.value.map(({ id }) => readMembers(id)));
  }

  async function loadMembers(channelId: string): Promise<void> {
    // A failure leaves the members missing, so the next opening or load asks again.
    if (!channels.members.has(channelId)) await channels.fetchMembers(channelId).catch(() => {});
  }

  async function toggle(channelId: string): Promise<void> {
    // `delete` answers true if the team was open, and has closed it by then.
    if (expanded.value.delete(channelId)) return;
    expanded.value.add(channelId);
    if (channels.members.has(channelId)) return;
    loading.value.add(channelId);
    await loadMembers(channelId);
    loading.value.delete(channelId);
  }

  // Members already held may be out of date after missed news, so they are fetched again and not
  // skipped as in `loadMembers`.
  onNewsMissed(() => readAll(channels.fetchMembers));
  watch(
    () => teams.value.length,
    () => teams.value.forEach(({ id }) => void loadMembers(id)),
  );
  onAccountEnd(() => {
    expanded.value.clear();
    loading.value.clear();
  });

  // Unwraps the refs, so callers read `list.teams` without `.value`.
  return reactive({
    teams,
    isWaiting: computed(() => channels.loading && channels.channels.length === 0),
    agentCount: computed(() => allAgentIds.value.length),
    onlineCount: computed(
      () => allAgentIds.value.filter((id) => known.value.get(id)?.placementStatus === 'alive').length,
    ),
    agentIdsOf,
    // Ids without a known agent are left out here, though `agentCount` includes them.
    knownAgentsOf: (channelId: string) => agentIdsOf(channelId).flatMap((id) => known.value.get(id) ?? []),
    expanded,
    loading,
    toggle,
    load: () => readAll(loadMembers),
  });
}
