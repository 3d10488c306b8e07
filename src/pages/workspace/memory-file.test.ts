// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import type { ServiceModelDefinition } from '#pages/stores/models/official-models.ts';
import { pickAgentModelChoice } from './agents/agent-model-preferences.ts';
import { useMemoryFile, type MemoryFile } from './memory-file.ts';

/**
 * The code under test reads nothing but the path, so the cast leaves out the rest of the record.
 */
const file = (path: string) => ({ path }) as MemoryFile;

it('the copy on this desktop comes first, and only the file that was opened last is shown', async () => {
  const { service } = startTestPage();
  // Three outcomes on the desktop: a copy, no copy, and a failure. Just the second one leads on to
  // the service.
  const copies: Record<string, () => Promise<{ content: string | null }>> = {
    'here.md': async () => ({ content: 'from here' }),
    'there.md': async () => ({ content: null }),
    'broken.md': () => Promise.reject(new Error('unreadable')),
  };
  const readAgentMemoryFile = ({ relativePath }: { relativePath: string }) => copies[relativePath]!();
  vi.stubGlobal('desktopApi', { readAgentMemoryFile });
  // The first item's key merely begins like the one asked for, so taking the first item would give
  // old where from there is expected.
  service['GET /api/app/memory'] = () =>
    reply(200, {
      items: [
        { key: 'there.md.old', content: 'old' },
        { key: 'there.md', content: 'from there' },
        { key: 'broken.md', content: 'not asked for' },
      ],
    });
  const { file: shown, content, loading, open, close } = useMemoryFile();
  // Left running on purpose: the next open makes its ticket stale, and its answer must not replace
  // here.md.
  const first = open('otto', file('there.md'));
  await open('otto', file('here.md'));
  await first;
  expect([shown.value?.path, content.value, loading.value]).toEqual(['here.md', 'from here', false]);
  await open('otto', file('there.md'));
  expect(content.value).toBe('from there');
  await open('otto', file('broken.md'));
  // The desktop's failure ends the reading; the text that the service has under this path is not
  // used instead.
  expect([content.value, loading.value]).toEqual([null, false]);
  const late = open('otto', file('here.md'));
  close();
  await late;
  expect([shown.value, content.value]).toEqual([null, null]);
});

it('a file that an outage has hidden is shown when the network is back', async () => {
  const { service } = startTestPage();
  let isBack = false;
  service['GET /api/app/memory'] = () =>
    isBack ? reply(200, { items: [{ key: 'tea.md', content: 'at four' }] }) : reply(503, {});
  const { content, open } = useMemoryFile();
  await open('otto', file('tea.md'));
  // The 503 shows as no content, but it is also noted as a failure, and that is what the return of
  // the network acts on.
  expect(content.value).toBeNull();
  isBack = true;
  window.dispatchEvent(new Event('online'));
  // Nobody calls open again. The event starts the reading, which leaves no promise to await, hence
  // the polling.
  await expect.poll(() => content.value).toBe('at four');
});

it('a runtime goes on with the model that was used there, as far as it is offered', () => {
  const model = (modelId: string, reasoningEfforts: string[], defaultReasoningEffort?: string) =>
    ({
      modelId,
      reasoningEfforts,
      defaultReasoningEffort,
    }) as Partial<ServiceModelDefinition> as ServiceModelDefinition;
  const offered = [model('big', ['low', 'high'], 'high'), model('small', [])];
  // Turns the choice into a pair of model and effort; no choice would become an empty array.
  const pick = (modelName: string, reasoningEffort: string | null) =>
    Object.values(pickAgentModelChoice(offered, { modelName, reasoningEffort }) ?? {});
  expect(pick('big', 'low')).toEqual(['big', 'low']);
  // The model does not offer xhigh, so its default, high, takes the place.
  expect(pick('big', 'xhigh')).toEqual(['big', 'high']);
  expect(pick('small', 'low')).toEqual(['small', null]);
  // With the model gone, big is chosen with its own default; low is not carried over although big
  // offers it.
  expect(pick('withdrawn', 'low')).toEqual(['big', 'high']);
  expect(pickAgentModelChoice([])).toBeUndefined();
});
