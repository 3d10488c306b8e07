// @vitest-environment happy-dom
import { effectScope, nextTick } from 'vue';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { useMemoryEntries } from './memory-entries.ts';

const entry = (scope: string, key: string, value = '') => ({ id: key, scope, key, value, updatedAt: '' });
const route = 'GET /api/app/app/memory';

it('filters what is held, asks for what was typed, and shows the newest answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { service, requests } = startTestPage();
  // Given out of section order, and with a scope that is no section: the groups must come as
  // global, agent, and the third entry must not show.
  const all = [entry('agent', 'Export'), entry('global', 'zone', 'Stockholm'), entry('other', 'hidden')];
  service[route] = () => all;
  const page = effectScope();
  onTestFinished(() => page.stop());
  const memory = page.run(useMemoryEntries)!;
  const shown = () => memory.groups.map(({ name, entries }) => [name, ...entries.map(({ key }) => key)]);

  await memory.load();
  expect(shown()).toEqual([
    ['global', 'zone'],
    ['agent', 'Export'],
  ]);
  memory.scope = 'agent';
  await nextTick();
  // The entries were read without a scope, so choosing one filters them and sends no second
  // request.
  expect([shown(), requests.length]).toEqual([[['agent', 'Export']], 1]);

  service[route] = () => [all[0]!];
  memory.search = 'EXP';
  // Matched at once and regardless of case; the request follows after the pause of 300 ms.
  expect(shown()).toEqual([['agent', 'Export']]);
  await vi.advanceTimersByTimeAsync(300);
  expect(requests).toHaveLength(2);

  // Only entries of agents are held now.
  const slow = Promise.withResolvers<object>();
  service[route] = () => slow.promise;
  memory.scope = '';
  await nextTick();
  service[route] = () => all;
  memory.search = '';
  await vi.advanceTimersByTimeAsync(300);
  // The earlier question is answered last, and with nothing. Its ticket is stale by then, so both
  // groups of the newer answer stay.
  slow.resolve([]);
  await vi.waitFor(() => expect(shown()).toHaveLength(2));

  // Without its route the reading fails: the groups must stay and the loading mark must still go.
  delete service[route];
  await memory.load();
  expect([shown().length, memory.loading]).toEqual([2, false]);
});
