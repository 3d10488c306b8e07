/** The pages' chat and the program's session execution, joined, and moved in any order. */
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { createAccountChat } from '#pages/local-cli-chat/chat.ts';
import { FakeHost, textOf } from '#pages/local-cli-chat/testing/fake-host.ts';
import { quietPorts } from '#pages/local-cli-chat/testing/quiet-ports.ts';
import { assert, historiesOf, on, takeFrom, type World } from '#pages/kit/testing/histories.ts';
import { isSameSession, type UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { type Agent, JoinedHost } from './host.ts';

/**
 * These requests belong to the agents and not to the page, so a reload keeps them.
 */
const ofAgents = ['agent', 'launch'];
const ofPage = 'getSnapshot listSessions listMessages setActiveSession createDraftSession submitMessage cancelTurn';
const held = [...ofAgents, ...ofPage.split(' ')];
const selection = { supplierId: 'own', modelId: 'small' };

function createWorld(): World {
  const clock = new ManualClock(1e6);
  const link = new FakeHost((name) => held.includes(name));
  const host = new JoinedHost(link, clock);
  // One session of each vendor exists from the start, because the agents treat the two differently
  // when an answer is lost and when a turn begins.
  host.sessionOf({ vendorType: 'claude_code', nativeSessionId: 'a' });
  host.sessionOf({ vendorType: 'codex', nativeSessionId: 'b' });
  /** What outlives the page. */
  const kept = new Map<string, string>();
  let chat = openChat();
  /** After a failed request nobody knows for certain what an agent has. */
  let isUncertain = false;
  const words: string[] = [];
  const seen = new Set<string>();

  function openChat() {
    // Each page starts from a copy of the kept texts and changes them only through this function,
    // so a reload finds what was last kept. An empty text removes its entry.
    const keep = (at: string, text: string) => (text === '' ? kept.delete(at) : kept.set(at, text));
    const opened = createAccountChat({
      ...quietPorts(link),
      clock,
      kept: { texts: new Map(kept), files: new Map(), readings: 1, keep, keepFiles() {} },
    });
    void opened.surface.initialize();
    return opened;
  }

  const surface = () => chat.surface;
  const listed = () => surface().sessionListFor({ scope: 'recent', groupKey: 'recent', displayName: '' }).items;
  const working = (): Agent[] => host.agents.filter(({ alive }) => alive);

  // ---- What may happen ----

  function send(): void {
    // The semicolon ends the word, so w1; is not found within w12;.
    words.push(`w${words.length};`);
    // Added to what the editor already holds, such as words of a message that was given back. One
    // message may thus carry several words.
    surface().updateText(`${surface().activeEditor.value.text}${words.at(-1)}`);
    void surface().send({ selection });
  }

  function cancel(): void {
    const { activeSession, activeRuntime } = surface();
    const turn = activeRuntime.value?.currentTurn;
    if (activeSession.value && turn) void surface().cancelCurrentTurn(activeSession.value, turn.turnId);
  }

  function reload(): void {
    const others = link.requests.filter(({ name }) => ofAgents.includes(name));
    // Emptied in place, because the bridge holds the same array. The old page's own requests go
    // unanswered.
    link.requests.splice(0, Infinity, ...others);
    chat.end();
    chat = openChat();
  }

  function fail(pick: number, how: 'refuse' | 'lose'): void {
    // Never reset: from here on a word may arrive twice, as a page that got no answer may send it
    // again.
    isUncertain = true;
    takeFrom(link.requests, pick)?.[how]();
  }

  // A finish step fails when its pick is divisible by 5: 10 ends the turn as failed, 11 as
  // completed.
  const steps: World['steps'] = {
    open: [3, (pick) => on(listed(), pick, surface().selectSession)],
    newChat: [1, () => void surface().startNewChat()],
    send: [7, send],
    cancel: [1.5, cancel],
    reload: [0.5, reload],
    work: [10, (pick) => on(working(), pick, (agent) => agent.work())],
    speak: [8, (pick) => on(working(), pick, (agent) => agent.speak())],
    finish: [6, (pick) => on(working(), pick, (agent) => agent.end(pick % 5 === 0 ? 'failed' : 'completed'))],
    crash: [0.5, (pick) => on(working(), pick, (agent) => agent.exit())],
    answer: [30, (pick) => takeFrom(link.requests, pick)?.answer()],
    refuse: [0.5, (pick) => fail(pick, 'refuse')],
    loseAnswer: [0.5, (pick) => fail(pick, 'lose')],
    time: [10, () => clock.advance(20)],
    wait: [1, () => clock.advance(10_000)],
    rest: [1, rest],
  };

  // ---- What has to hold ----

  /** Without what no agent has got. */
  const told = (): UnifiedTurn[] =>
    surface().activeTimelineTurns.value.filter(({ turnId }) => !turnId.startsWith('input:'));

  function check(): void {
    // Taking the arrivals out makes each count once, however often this runs.
    for (const { text } of link.arrivals.splice(0)) {
      for (const word of text.match(/w\d+;/g)!) {
        assert(isUncertain || !seen.has(word), `${word} arrived twice`);
        seen.add(word);
      }
    }
    // Only the first item of a turn is compared, which is the user's message. Replies do repeat
    // across turns, as each turn has its "said 1".
    const texts = told().flatMap(({ items }) => items.slice(0, 1).map(textOf));
    assert(new Set(texts).size === texts.length, `shown twice: ${texts.join(' | ')}`);
  }

  /** Everything under way arrives. */
  async function rest(): Promise<void> {
    for (let quiet = 0, rounds = 0; quiet < 3; rounds++) {
      assert(rounds < 200, 'the page never comes to rest');
      quiet = link.requests.length === 0 ? quiet + 1 : 0;
      for (const request of link.requests.splice(0)) request.answer();
      // Small steps while requests come in, large ones once it is quiet, so that timers set for
      // later fire too and may start new requests. From a quiet start this takes three rounds,
      // 21000 in all.
      await clock.advance(quiet > 0 ? 7000 : 20);
      check();
    }
  }

  /** Each agent does what it was asked; then every conversation shows what its agent has of it, and no word is lost. */
  async function settle(): Promise<void> {
    await rest();
    void surface().recoverFromForeground();
    for (let isBusy = true; isBusy;) {
      await rest();
      isBusy = false;
      for (const agent of working()) {
        agent.work();
        // Has to be read before end clears the turn. Another pass follows as long as any agent had
        // work, since a finished turn may let a waiting message go out.
        isBusy ||= agent.turn !== undefined;
        agent.end('completed');
      }
    }
    let found = '';
    for (const place of [undefined, ...surface().pendingChats.value, ...link.sessions]) {
      if (!place) void surface().startNewChat();
      else if ('ref' in place) void surface().selectSession({ session: place.ref });
      else void surface().openPendingChat(place.operationId);
      await rest();
      const { activeSession, activeEditor, activeQueue } = surface();
      const session = link.sessions.find(({ ref }) => activeSession.value && isSameSession(ref, activeSession.value));
      // A new or pending chat matches no session, so it has to show no turns apart from unsent
      // input.
      const [shown, wanted] = [told(), session?.turns ?? []].map((turns) => JSON.stringify(turns.map(contentOf)));
      assert(shown === wanted, `${session?.ref.nativeSessionId} shows ${shown} instead of ${wanted}`);
      // A word counts as kept wherever it is: in a turn, in the editor or in the queue of any
      // place visited.
      found += shown + activeEditor.value.text + JSON.stringify(activeQueue.value);
    }
    const lost = words.filter((word) => !found.includes(word));
    assert(lost.length === 0, `${lost.join()} lost`);
    chat.end();
  }

  return { steps, check, settle };
}

/**
 * Of the status only running or not matters, so a failed and an interrupted turn are alike here. A
 * finished turn may read [false, "w0;", "said 1"]; ids and times are left out.
 */
const contentOf = ({ status, items }: UnifiedTurn) => [status === 'running', ...items.map(textOf)];

export const { play, findFailure } = historiesOf(createWorld);
