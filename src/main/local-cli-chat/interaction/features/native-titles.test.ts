/*
 * Tests how sessions get their titles, with requests that stay open until a test answers them.
 * `start` puts each request into `asked`. A test sends messages with `say`, answers a request by
 * its place in that list, and then checks the titles shown, the requests that followed or the
 * changes sent to the agent. What the index holds is set apart from that with `stored`, and has to
 * be set before the step that makes the feature read it.
 */
import { expect, it, vi } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import type { SessionIndexEntry } from '../../history/index.ts';
import type { NativeRuntimeHandle } from '../../contract/native-runtime.ts';
import { claude, codex, featuredSessions } from '../testing/featured-sessions.ts';

type Outcome = 'generated' | 'retryable_null' | 'native_error' | 'wait_timed_out';

/** Sessions whose agents answer title requests as they are told to. */
function start() {
  const asked: { description: string; generationId: string; turnId: string; answer: (outcome: Outcome) => void }[] = [];
  const generateSessionTitle: NonNullable<NativeRuntimeHandle['generateSessionTitle']> = (request) =>
    new Promise((resolve) => {
      // Counted from the requests made before it, so `asked[1]` has the id `request-1`, which a
      // test below uses to settle that request late.
      const requestId = `request-${asked.length}`;
      const answer = (outcome: Outcome): void => {
        // The agent's settlement comes before the answer to the request itself. A timeout sends
        // none, so its request stays open in the generation until a test settles it.
        if (outcome !== 'wait_timed_out') world.agents.at(-1)!.settleTitle({ ...request, requestId, outcome });
        resolve({ requestId, outcome, durationMs: 1 });
      };
      asked.push({ ...request, answer });
    });
  const mutateSession = vi.fn(async () => {});
  const world = featuredSessions({ nativeTitleGenerationEnabled: true, generateSessionTitle, mutateSession });
  const shown = () => world.events.flatMap((event) => (event.type === 'title.changed' ? [event.title] : []));
  const say: typeof world.say = async (...message) => {
    const answer = await world.say(...message);
    // The request is made only after the check for a stored title has resolved, so without this
    // wait `asked` could still lack it.
    await settled();
    return answer;
  };
  const stored = (title: string) =>
    world.index.findSession.mockResolvedValue({ title, hasRawCustomTitle: true } as SessionIndexEntry);
  return { ...world, say, asked, shown, stored, mutateSession };
}

it('asks with the message of the first turn that succeeds, and shows what the agent has stored', async () => {
  const { say, asked, shown, stored, publishIndex } = start();
  await say(claude, 'breaks', 'failed');
  await say(claude, ' /tidy up ');
  expect(asked.map(({ description }) => description)).toEqual(['tidy up']);
  stored('Tidying');
  asked[0]!.answer('generated');
  await vi.waitFor(() => expect(publishIndex).toHaveBeenCalledWith('revision'));
  expect(shown()).toEqual(['Tidying']);
  await say(claude, 'more');
  expect(asked).toHaveLength(1);
});

it('asks again with the newest message only, when all requests have ended without a title', async () => {
  const { say, asked, agents } = start();
  // The first message is asked about at once. While that request waits, `two` is kept as the next
  // candidate and `three` takes its place.
  for (const text of ['one', 'two', 'three']) await say(claude, text);
  asked[0]!.answer('retryable_null');
  await settled();
  expect(asked.map(({ description }) => description)).toEqual(['one', 'three']);

  // The late request keeps its generation open, though nobody waits for it. That is why `four` is
  // asked about at once and under the same generation id.
  asked[1]!.answer('wait_timed_out');
  await settled();
  await say(claude, 'four');
  expect(asked[2]).toMatchObject({ description: 'four', generationId: asked[1]!.generationId });
  asked[2]!.answer('retryable_null');
  // Settles the late `request-1`. Only when it and the request for `four` are both over does the
  // generation end, so `five` gets a new id.
  agents[0]!.settleTitle({ ...asked[1]!, requestId: 'request-1', outcome: 'retryable_null' });
  await settled();
  await say(claude, 'five');
  expect(asked[3]!.generationId).not.toBe(asked[1]!.generationId);
});

it('names the session by the message that an agent was asked about before it failed or ended', async () => {
  const { say, asked, agents } = start();
  await say(claude, 'one');
  asked[0]!.answer('native_error');
  await settled();
  await say(claude, 'two');
  // The request made after `two` is still unanswered here. As no answer showed that `one` was
  // looked at, the next agent is asked about `one` again.
  agents[0]!.exit();
  await say(claude, 'three');
  expect(asked.map(({ description }) => description)).toEqual(['one', 'one', 'one']);
});

it('leaves sessions alone that have a title or lose their agent', async () => {
  const { say, asked, agents, stored, shown, controller } = start();
  await say(claude, 'one');
  agents[0]!.exit();
  asked[0]!.answer('generated');
  await settled();
  expect(shown()).toEqual([]);
  // Has to be stored before the next message, since the agent started for it is checked for an
  // existing title at its start.
  stored('A title');
  await say(claude, 'two');
  expect(asked).toHaveLength(1);
  await controller.stopAll();
});

it('keeps the name that the user gives, also against a title that was on its way', async () => {
  const { say, asked, titles, shown, stored, mutateSession, agents } = start();
  const rename = { method: 'rename', name: 'Mine' } as const;
  expect(await titles.mutateIfActive(claude, rename)).toBe(false);
  expect(agents).toEqual([]);

  await say(claude, 'one');
  expect(await titles.mutateIfActive(claude, rename)).toBe(true);
  stored('Generated');
  asked[0]!.answer('generated');
  await settled();
  // The first rename is the user's. The second puts the name back after the agent has stored its
  // generated title over it.
  expect(mutateSession.mock.calls).toEqual([[rename], [rename]]);
  await say(claude, 'two');
  expect(asked).toHaveLength(1);
  expect(shown()).toEqual([]);
});

it('ends the agent of a session that is archived, so that the next message resumes it', async () => {
  const { say, titles, agents, mutateSession } = start();
  await say(codex, 'first');
  expect(await titles.mutateIfActive(codex, { method: 'archive' })).toBe(true);
  expect(mutateSession).toHaveBeenCalledWith({ method: 'archive' });
  expect(await titles.mutateIfActive(codex, { method: 'unarchive' })).toBe(false);
  await say(codex, 'second');
  expect(agents.map(({ alive }) => alive)).toEqual([false, true]);
});
