import { expect, it, vi } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import type { ContextUsageReport } from '#shared-types/local-cli-chat/activity.ts';
import { claude, codex, FakeLease, featuredSessions } from '../testing/featured-sessions.ts';

const report = (detail: ContextUsageReport['detail'], totalTokens: number): ContextUsageReport => ({
  detail,
  fetchedAt: 1,
  model: 'small',
  totalTokens,
  categories: [],
});

/** A session whose agent answers when it is told to. */
async function start() {
  const asked: { detail: string; answer: (tokens: number) => void; fail: (code: string) => void }[] = [];
  const getContextUsage = (detail: ContextUsageReport['detail']) =>
    new Promise<ContextUsageReport>((resolve, reject) => {
      const answer = (tokens: number): void => resolve(report(detail, tokens));
      asked.push({ detail, answer, fail: (code) => reject(new Error(code)) });
    });
  const sessions = featuredSessions({ getContextUsage });
  await sessions.controller.prepareSessionRuntime(claude);
  const lease = new FakeLease();
  const refresh = (detail: ContextUsageReport['detail'] = 'summary', session = claude) =>
    sessions.contextUsage.refreshContextUsage({ session, detail }, lease);
  const shown = () => sessions.controller.getRuntime(claude)!.snapshot.contextUsage!;
  return { ...sessions, asked, lease, refresh, shown };
}
const done = { ok: true };
const refused = (code: string) => ({ ok: false, error: { code } });

it('asks once for all who want the same or less', async () => {
  const { asked, refresh, shown } = await start();
  const answers = [refresh(), refresh(), refresh('full'), refresh('full')];
  await settled();
  expect(shown().refresh).toEqual({ state: 'loading', detail: 'summary' });
  asked[0]!.answer(10);
  await settled();
  expect(asked.map(({ detail }) => detail)).toEqual(['summary', 'full']);
  answers.push(refresh());
  await settled();
  asked[1]!.answer(20);
  expect(await Promise.all(answers)).toMatchObject(answers.map(() => done));
  expect(shown()).toMatchObject({
    report: { freshness: 'ready', data: { totalTokens: 20 } },
    refresh: { state: 'idle' },
  });

  const lesser = refresh();
  await settled();
  asked[2]!.answer(30);
  expect(await lesser).toMatchObject(done);
  expect(shown().report.data).toMatchObject({ detail: 'full', totalTokens: 20 });
});

it('drops an answer that a new turn or the end of the agent has outdated, and asks again after a turn', async () => {
  const { agents, asked, controller, refresh, shown } = await start();
  const first = refresh();
  await settled();
  asked[0]!.answer(10);
  await first;

  const late = refresh();
  await settled();
  await controller.submitMessage({ operationId: 'a', session: claude, text: 'hello', resourceIds: [] }, 1);
  expect(shown()).toMatchObject({ report: { staleReason: 'turn_changed' }, refresh: { state: 'idle' } });
  asked[1]!.answer(11);
  expect(await late).toMatchObject(refused('context_usage_unavailable'));
  expect(shown().report.data?.totalTokens).toBe(10);

  agents[0]!.hear({ type: 'turn.completed', turnId: 'turn-a', status: 'completed' });
  await settled();
  asked[2]!.answer(12);
  await vi.waitFor(() => expect(shown().report).toMatchObject({ freshness: 'ready', data: { totalTokens: 12 } }));

  const unanswered = refresh('full');
  await settled();
  agents[0]!.exit();
  expect(await unanswered).toMatchObject(refused('context_usage_unavailable'));
  expect(shown()).toMatchObject({ report: { staleReason: 'runtime_replaced' }, refresh: { state: 'idle' } });
});

it('tells why there are no figures', async () => {
  const { asked, lease, refresh, say, shown } = await start();
  expect(await refresh('summary', codex)).toMatchObject(refused('unsupported_capability'));
  for (const [code, retryable] of [
    ['context_usage_timeout', true],
    ['context_usage_invalid_response', false],
  ] as const) {
    const answer = refresh();
    await settled();
    asked.at(-1)!.fail(code);
    expect(await answer).toMatchObject({ error: { code, retryable } });
  }
  const answer = refresh();
  await settled();
  lease.isCurrent = false;
  asked.at(-1)!.answer(1);
  expect(await answer).toMatchObject(refused('authentication_required'));
  expect(shown().refresh.state).toBe('idle');
  expect(await refresh()).toMatchObject(refused('authentication_required'));

  const requests = asked.length;
  await say(claude, 'hello');
  await settled();
  expect(asked).toHaveLength(requests);
});
