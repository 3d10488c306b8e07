/*
 * Checks how `createAgents` weighs answers of the service against news of the hub, using reads
 * that are plain functions in memory. Most tests start from `open`, send work news, change the
 * stored agent and look at the row that is shown.
 */
import { expect, test } from 'vitest';
import { Scope } from '#app-shared/base/scope.ts';
import type { CloudAgent, WorkNews } from '../records.ts';
import { createAgents } from './agents.ts';

const ann = { id: 'ann', placementStatus: 'alive', stateChangedAt: '2027-01-01T00:00:00Z' } as CloudAgent;

async function open(agent: CloudAgent = ann) {
  // Held in an object so that a test can put in another agent, which the next refresh then reads.
  const service = { agent };
  const list = async () => ({ items: [service.agent], totalCount: 1 });
  const reads = { list, get: async () => service.agent as never, getMainAgentStatus: async () => null as never };
  const agents = createAgents(reads, new Scope().ticket());
  await agents.refresh();
  const work = (workStatus: WorkNews['workStatus'], channelId: string | null, timestamp: number) =>
    agents.receiveWork([{ agentId: 'ann', workStatus, channelId, timestamp }]);
  // A function, because the computed row is a new object after each change.
  return { agents, service, work, shown: () => agents.agents.value[0]! };
}

test('a phase of work lasts while the agent stays busy in one channel', async () => {
  const { work, shown } = await open();
  const starts = [];
  for (const [status, channel, time] of [
    ['thinking', 'a', 10],
    ['tool_call', 'a', 20],
    ['tool_call', 'b', 30],
    ['idle', null, 40],
    ['thinking', 'b', 50],
  ] as const) {
    // Moving to b at 30 begins a new phase, while the change of status in a at 20 keeps the start
    // at 10. Idle has no start, so the work at 50 begins afresh.
    work(status, channel, time);
    starts.push(shown().workStatusStartedAt);
  }
  expect(starts).toEqual([10, 10, 30, null, 50]);
});

test('of two words about its work the later counts; an answer of the same time is the later one', async () => {
  const { agents, service, work, shown } = await open();
  work('thinking', 'a', 2000);
  for (const [workStatusUpdatedAt, expected] of [
    [1999, 'thinking'],
    [2000, 'idle'],
  ] as const) {
    service.agent = { ...ann, workStatus: 'idle', workStatusUpdatedAt };
    await agents.refresh();
    expect(shown().workStatus).toBe(expected);
  }
});

test('what the hub tells counts at once, without a time or by a slow clock, and hinders nothing that follows', async () => {
  const { agents, service, work, shown } = await open();
  work('thinking', 'a', 3000);
  // The earlier time 1000 replaces 3000 as the mark, so an answer of 1001 counts afterwards.
  work('idle', null, 1000);
  expect(shown().workStatus).toBe('idle');
  service.agent = { ...ann, workStatus: 'thinking', workStatusUpdatedAt: 1001 };
  await agents.refresh();
  expect(shown().workStatus).toBe('thinking');

  work('thinking', 'a', 2000);
  // Zero means no time; the mark stays at 2000.
  work('tool_call', 'a', 0);
  expect(shown().workStatus).toBe('tool_call');
  work('idle', null, 2001);
  expect(shown().workStatus).toBe('idle');
});

test('an agent whose details are open leaves the page of active ones when it is archived', async () => {
  const page = { items: [ann], totalCount: 1 };
  const get = async () => ({ ...ann, archiveStatus: 'archived' }) as never;
  const agents = createAgents(
    { list: async () => page, get, getMainAgentStatus: async () => null as never },
    new Scope().ticket(),
  );
  // The details load, yet `select` does not add an archived agent to a page of active ones.
  await agents.select('ann');
  expect([agents.agents.value, agents.selectedAgent.value?.archiveStatus]).toEqual([[], 'archived']);
});
