import { expect, it, onTestFinished, vi } from 'vitest';
import { placeAgent, setWork } from '#dev/online-service/agent-placement.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { refusalReply } from '#dev/online-service/routes.ts';
import { openPage } from '#pages/messaging/testing/live-page.ts';

it('agents are shown as the service has them, ordered about with the newest stamp, and gone with their account', async () => {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const ann = service.accountOf('ann@our.team');
  const { session, switchTo } = await openPage(service, 'ann@our.team');
  const [{ useAgentStore }, { useWorkspaceStore }, { useResponseFeedbackStore }, { readMissedNews }] =
    await Promise.all([
      import('./agent-store.ts'),
      import('../workspace-store.ts'),
      import('#pages/messaging/delivery/response-feedback.ts'),
      import('#pages/messaging/connection/missed-news.ts'),
    ]);
  const [agents, workspaces, feedback] = [useAgentStore(), useWorkspaceStore(), useResponseFeedbackStore()];
  await workspaces.load();
  const workspaceId = workspaces.workspace!.id;
  await session.connect();
  await agents.fetchAgents({ workspaceId });
  const [, there, other] = ann.workspace.agents;
  const shown = () => agents.agents.find(({ id }) => id === there!.id)!;

  // What was sent to a conversation is taken over by the agent that works there.
  feedback.beginSend('somewhere', 'one');
  setWork(service.hubs, ann.workspace, there!, 'thinking', 'somewhere');
  await vi.waitFor(() => expect(shown().workStatus).toBe('thinking'));
  expect(feedback.hasFeedback('somewhere')).toBe(false);

  // Somebody else has moved the agent, and this page has not heard of it.
  await agents.fetchAgentDetail(there!.id, workspaceId);
  there!.placementConcurrencyStamp = 'newer';
  expect([await agents.killAgent(shown(), workspaceId), agents.error]).toEqual([null, null]);
  expect(agents.selectedAgent?.placementConcurrencyStamp).toBe('newer');
  expect((await agents.killAgent(shown(), workspaceId))?.placementStatus).toBe('killing');
  await vi.waitFor(() => expect(shown()).toMatchObject({ placementStatus: 'gone', workStatus: 'idle' }));
  const { placementConcurrencyStamp } = there!;
  await vi.waitFor(() => expect(agents.selectedAgent).toMatchObject({ placementConcurrencyStamp }));
  service.faults.set('POST /api/app/agents/{id}/resume', { reply: refusalReply(500, 'App:Busy') });
  expect([await agents.resumeAgent(shown(), workspaceId), agents.error?.code]).toEqual([null, 'App:Busy']);

  // An answer that came while nobody listened is waited for no longer; what is on its way still is.
  for (const conversation of ['answered', 'leaving']) feedback.beginSend(conversation, 'two');
  feedback.commitSend('answered', 'two');
  await readMissedNews();
  expect([feedback.hasFeedback('answered'), feedback.hasFeedback('leaving')]).toEqual([false, true]);

  // The browser sends again what lost its answer.
  for (const order of ['PUT /api/app/agents/{id}', 'POST /api/app/agents/{id}/archive'])
    service.faults.set(order, { isDoubled: true, times: 1 });
  const { concurrencyStamp } = agents.selectedAgent!;
  const note = { workspaceId, description: 'Sent twice', concurrencyStamp };
  expect(await agents.updateAgent(there!.id, note)).toMatchObject({ description: 'Sent twice' });
  expect(await agents.archiveAgent(other!, workspaceId)).toMatchObject({ archiveStatus: 'archived' });

  // The answer was lost, and what was ordered has been done.
  service.faults.set('POST /api/app/agents/{id}/resume', { ending: 'lose_answer', times: 1 });
  expect(await agents.resumeAgent(shown(), workspaceId)).toMatchObject({ agentId: there!.id });
  service.faults.set('PUT /api/app/agents/{id}/model', { ending: 'lose_answer', times: 1 });
  expect(await agents.updateAgentModel(shown(), workspaceId, 'other', null)).toMatchObject({ agentId: there!.id });
  expect(agents.error).toBeNull();

  // Sent again it could cut off the next turn.
  service.faults.set('POST /api/app/agents/{id}/abort-turn', { ending: 'lose_answer', times: 1 });
  await expect(agents.abortTurn(there!.id)).rejects.toMatchObject({ status: 0 });

  // A second try finds what the first one has made, and the next one makes another.
  service.faults.set('POST /api/app/agents', { ending: 'lose_answer', times: 1 });
  const twin = { workspaceId, name: 'Twin', description: null, vendorType: 'codex', machineId: '' } as const;
  const twins = () => ann.workspace.agents.filter(({ name }) => name === 'Twin').map(({ id }) => id);
  expect([await agents.createAgent(twin), twins().length]).toEqual([null, 1]);
  expect([(await agents.createAgent(twin))?.id, (await agents.createAgent(twin))?.id]).toEqual(twins());

  // Only for a moment nobody knows of a main agent.
  service.faults.set('GET /api/app/agents/main-agent/status', { reply: refusalReply(500, 'App:Busy'), times: 1 });
  expect([await agents.fetchMainAgentStatus(workspaceId), agents.error?.code]).toEqual([null, 'App:Busy']);
  await vi.waitFor(() => expect([agents.mainAgentStatus?.exists, agents.error]).toEqual([true, null]));

  // Its details are still held, but others are looked for.
  await agents.fetchAgents({ workspaceId, keyword: 'nobody' });
  placeAgent(service.hubs, ann.workspace, there!, 'standby');
  await vi.waitFor(() =>
    expect(agents.selectedAgent).toHaveProperty('placementConcurrencyStamp', there!.placementConcurrencyStamp),
  );
  expect([agents.agents, agents.totalCount]).toEqual([[], 0]);

  const late = agents.fetchAgentDetail(there!.id, workspaceId);
  switchTo('bob@example.com');
  expect([agents.agents, agents.selectedAgent, agents.error, workspaces.workspace]).toEqual([[], null, null, null]);
  await late;
  placeAgent(service.hubs, ann.workspace, there!, 'alive');
  expect([agents.agents, agents.selectedAgent]).toEqual([[], null]);
});
