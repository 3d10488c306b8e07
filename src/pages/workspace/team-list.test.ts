/*
 * Checks against a running online service that the team list fills itself, first after an outage
 * and then when a new team appears. The count of agents serves as the sign that the members of the
 * teams were read.
 */
import { effectScope } from 'vue';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openChannel } from '#dev/online-service/channel-members.ts';
import { fillAgents } from '#dev/online-service/fill.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { createGroup } from '#dev/online-service/records/conversations.ts';
import { openPage } from '#pages/messaging/testing/live-page.ts';

it('teams that were opened in an outage have their agents when it is over', async () => {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const { session } = await openPage(service, 'ann@our.team');
  const { useTeamList } = await import('./team-list.ts');
  // Owns the watcher and the computed values, since no component is there to do so; stopping it
  // ends them.
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const list = scope.run(useTeamList)!;
  service.setOnline(false);
  // Has to resolve although the service is away, and leaves the list empty.
  await list.load();
  expect(list.teams).toEqual([]);
  service.setOnline(true);
  await session.connect();
  const { workspace } = service.accountOf('ann@our.team');
  await vi.waitFor(() => expect(list.agentCount).toBe(workspace.agents.length));

  // So has one that is made meanwhile.
  fillAgents(workspace, 1);
  // Its one agent was added just now and is in no other team, so the count goes up by one as soon
  // as these members are read.
  const harbour = createGroup('harbour', workspace.agents.slice(-1), 'Harbour');
  harbour.members.push({ ...workspace.channels[0]!.members.find(({ memberType }) => memberType === 'human')! });
  openChannel(service.hubs, workspace.channels, harbour);
  await vi.waitFor(() => expect(list.agentCount).toBe(workspace.agents.length));
});
