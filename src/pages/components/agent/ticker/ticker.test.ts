// @vitest-environment happy-dom
import { enableAutoUnmount, mount } from '@vue/test-utils';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useLocale } from '#pages/messages/locale.ts';
import AgentWorkTicker from './AgentWorkTicker.vue';
import { canBeStopped, selectWorkingAgents, type TickerAgent, type WorkingAgent } from './working-agents.ts';

enableAutoUnmount(afterEach);
beforeEach(() => {
  // Vitest's fake timers replace Date as well, so Date.now() moves only when a test advances it
  // and an elapsed time can be compared to the second.
  vi.useFakeTimers();
  useLocale().setLocale('en');
});
afterEach(() => void vi.useRealTimers());

// Each row gives a name, the state laid over a living idle agent, the status expected in channel
// 'here' (undefined for no entry) and whether a stop is offered there. In "waited for by others"
// the list of queued channels is not empty, so it decides and workNextChannelId is not looked at;
// the row before it has no list, so workNextChannelId makes the agent 'waiting'.
it.each<[string, Partial<WorkingAgent>, TickerAgent['workStatus'] | undefined, boolean]>([
  ['busy here', { workStatus: 'thinking', workChannelId: 'here' }, 'thinking', true],
  ['busy wherever it does not say', { workStatus: 'tool_call' }, 'tool_call', true],
  ['busy elsewhere', { workStatus: 'thinking', workChannelId: 'there' }, undefined, false],
  [
    'busy elsewhere, and waited for',
    { workStatus: 'thinking', workChannelId: 'there', workQueueDepth: 1, workNextChannelId: 'here' },
    'waiting',
    true,
  ],
  [
    'waited for by others',
    { workQueueDepth: 2, workNextChannelId: 'here', workQueuedChannelIds: ['there'] },
    undefined,
    false,
  ],
  ['in maintenance', { workStatus: 'tool_call', workMaintenance: true }, undefined, true],
  [
    'on its way',
    { placementStatus: 'spawning', workStatus: 'thinking', workQueueDepth: 1, workQueuedChannelIds: ['here'] },
    'waiting',
    false,
  ],
  ['idle, with tasks', { backgroundTasks: [{ taskType: 'shell', description: '' }] }, 'background_task', false],
])('tells of an agent that is %s', (_, state, workStatus, isStoppable) => {
  // The row is spread last so that it can replace 'alive', which canBeStopped needs stated because
  // it assumes no default.
  const agent: WorkingAgent = { id: 'otto', name: 'Otto', placementStatus: 'alive', ...state };
  // The id 'gone' belongs to no agent and has to drop out without leaving an entry.
  expect(selectWorkingAgents([agent], ['gone', 'otto'], 'here').map((entry) => entry.workStatus)).toEqual(
    workStatus ? [workStatus] : [],
  );
  expect(canBeStopped(agent, 'here')).toBe(isStoppable);
});

it('shows one agent after the other, and for how long it works', async () => {
  // 3725 seconds are 1 hour, 2 minutes and 5 seconds, hence the 01:02:05 below.
  const agents: TickerAgent[] = [
    { id: 'a', name: 'Ann', workStatus: 'thinking', workStatusStartedAt: Date.now() - 3725_000 },
    { id: 'b', name: 'Bo', workStatus: 'background_task', backgroundTaskCount: 2 },
    { id: 'c', name: 'Cy', workStatus: 'waiting' },
  ];
  const ticker = mount(AgentWorkTicker, { props: { agents, cycleMs: 500 } });
  expect(ticker.text()).toContain('Ann Thinking...');
  expect(ticker.text()).toContain('01:02:05');
  await vi.advanceTimersByTimeAsync(1200);
  expect(ticker.text()).toContain('+2 tasks');
  await vi.advanceTimersByTimeAsync(1200);
  expect(ticker.text()).toContain('Cy Queued...');
  // The list shrinks to one while the third agent is on show, so the ticker must come back to an
  // entry that still exists.
  await ticker.setProps({ agents: agents.slice(0, 1) });
  expect(ticker.text()).toContain('Ann');
  await ticker.setProps({ agents: [] });
  expect(ticker.text()).toBe('');
});
