import { effectScope } from 'vue';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startOnlineService } from '#dev/online-service/index.ts';
import { openPage } from '#pages/messaging/testing/live-page.ts';

it('teams that were opened in an outage have their agents when it is over', async () => {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const { session } = await openPage(service, 'ann@our.team');
  const { useTeamList } = await import('./team-list.ts');
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const list = scope.run(useTeamList)!;
  service.setOnline(false);
  await list.load();
  expect(list.teams).toEqual([]);
  service.setOnline(true);
  await session.connect();
  await vi.waitFor(() => expect(list.agentCount).toBe(service.accountOf('ann@our.team').workspace.agents.length));
});
