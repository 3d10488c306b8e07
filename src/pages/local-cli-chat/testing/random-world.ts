/** One page and one host, moved step by step in any order and checked after each step. */
import type { UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { assert, historiesOf, on, settled, type World } from '#pages/kit/testing/histories.ts';
import { createAccountChat } from '../chat.ts';
import type { Conversation } from '../conversations/conversation.ts';
import { sameSession, sessionKeyOf } from '../keys.ts';
import { isEqual } from '../plain-values.ts';
import { quietPorts } from './quiet-ports.ts';
import { FakeHost, textOf, type FakeSession, type HeldRequest } from './fake-host.ts';

type Steps = World['steps'];

const held = new Set(
  'event preflight getSnapshot listSessions listMessages setActiveSession createDraftSession submitMessage cancelTurn'.split(
    ' ',
  ),
);
const model = { supplierId: 'supplier', modelId: 'model' };

function createWorld(): World {
  const host = new FakeHost((name) => held.has(name));
  const accounts = { A: sessionsOf('A'), B: sessionsOf('B') };
  let account: keyof typeof accounts = 'A';
  let signIns = 1;
  /** Each step takes a second. */
  let seconds = 0;
  const now = (): number => seconds * 1000;
  host.clock = now;
  host.signIn(accounts.A);

  const callbacks: (() => void)[] = [];
  const later = (callback: () => void) => {
    callbacks.push(callback);
    return () => void callbacks.splice(callbacks.indexOf(callback), callbacks.includes(callback) ? 1 : 0);
  };
  /** What is on the disk. */
  const kept = new Map<string, string>();
  let chat = openChat();
  let isFollowing = false;
  /** After a failure the page is up to date once the user looks again, after a lost event once he reloads. */
  let [hasFailed, hasLostEvents] = [false, false];
  /** A page that loads anew opens what was open. */
  let isReturning = false;
  let count = 0;
  let words: string[] = [];
  /** What was on screen at each press of the send button. */
  const presses: { text: string; conversation: Conversation }[] = [];
  /** How much of each message's turn was shown, by conversation. */
  const shownLengths = new Map<Conversation, Map<string, number>>();
  follow(true);

  const surface = () => chat.surface;
  const shown = (): Conversation => chat.conversations.shown.value;
  const listed = () => surface().sessionListFor({ scope: 'recent', groupKey: 'recent', displayName: '' }).items;

  /** What the user does on the page: how often, and with which of the things there are. */
  const user: Steps = {
    open: [3, (pick) => on(listed(), pick, surface().selectSession)],
    openPending: [
      1,
      (pick) => on(surface().pendingChats.value, pick, (row) => surface().openPendingChat(row.operationId)),
    ],
    newChat: [1, startNewChat],
    type: [3, type],
    send: [6, send],
    cancel: [1, cancel],
    focus: [0.5, () => surface().recoverFromForeground()],
    leave: [0.7, () => follow(false)],
  };
  const steps: Steps = {
    ...user,
    enter: [2, () => follow(true)],
    switchAccount: [0.3, switchAccount],
    reload: [0.5, reload],
    kill: [0.5, kill],
    begin: [
      2,
      (pick) =>
        on(
          host.sessions.filter((session) => !session.isRunning),
          pick,
          beginElsewhere,
        ),
    ],
    speak: [
      14,
      (pick) => on(host.sessions, pick, (session) => host.speak(session, `${++count} `, { anew: pick % 4 === 0 })),
    ],
    finish: [5, (pick) => on(host.sessions, pick, (session) => host.finish(session))],
    crash: [0.7, (pick) => on(host.sessions, pick, (session) => host.crash(session))],
    store: [3, (pick) => on(host.sessions, pick, (session) => host.store(session))],
    release: [3, (pick) => on(host.sessions, pick, release)],
    serve: [4, (pick) => on(host.requests, pick, (request) => request.serve())],
    answer: [25, (pick) => take(pick)?.answer()],
    refuse: [0.7, (pick) => fail(pick)?.refuse()],
    loseAnswer: [0.7, (pick) => fail(pick)?.lose()],
    event: [22, () => host.events.length > 0 && host.listener?.(host.events.shift()!)],
    loseEvent: [0.5, loseEvent],
    lateEvent: [0.7, () => host.events.push(...host.events.splice(0, 1))],
    time: [5, () => callbacks.splice(0).forEach((callback) => callback())],
    rest: [1, () => {}],
  };

  let last = '';
  let before = shown();
  function step(name: string, pick: number): unknown {
    [last, before] = [name, shown()];
    seconds++;
    if (name === 'rest') return rest();
    // Nobody waits for what the user has begun.
    if (isFollowing || !user[name]) steps[name]![1](pick);
    return undefined;
  }

  function checkStep(): void {
    const isSame = shown() === before || sameSession(shown().session.value, before.session.value);
    assert(isSame || user[last] || last === 'switchAccount' || isReturning || hasFailed, 'the view was pulled away');
    if (!isSame && user[last]) isReturning = false;
    check();
  }

  /** Everything arrives; then each session shows what the host has of it, and no word is lost. */
  async function settle(): Promise<void> {
    follow(true);
    await rest();
    void surface().recoverFromForeground();
    await deliverAll();
    // What could not be looked up is looked up by the next page.
    if (hasFailed) {
      reload(0);
      await deliverAll();
    }
    const views: (() => unknown)[] = [startNewChat];
    for (const { operationId } of surface().pendingChats.value) {
      views.push(() => surface().openPendingChat(operationId));
    }
    for (const { ref: session } of host.sessions) {
      views.push(async () => {
        await surface().selectSession({ session });
        if (hasLostEvents) await surface().refreshActiveSession();
      });
    }
    let found = '';
    for (const view of views) {
      void view();
      await deliverAll();
      checkShown();
      found += textsOnScreen().join();
    }
    assert(
      words.every((word) => found.includes(word)),
      'words are lost',
    );
    chat.end();
  }

  /** Everything under way arrives, and what is on screen is up to date by itself. */
  async function rest(): Promise<void> {
    await deliverAll();
    if (isFollowing && !hasFailed && !hasLostEvents) checkShown();
  }

  async function deliverAll(): Promise<void> {
    for (let quiet = 0, rounds = 0; quiet < 3; rounds++) {
      assert(rounds < 1000, 'the page never comes to rest');
      quiet = host.events.length + host.requests.length + callbacks.length === 0 ? quiet + 1 : 0;
      for (const event of host.events.splice(0)) host.listener?.(event);
      for (const request of host.requests.splice(0)) request.answer();
      for (const callback of callbacks.splice(0)) callback();
      await settled();
      check();
    }
  }

  // ---- The page ----

  function openChat() {
    const ports = quietPorts(host, account);
    return createAccountChat({
      ...ports,
      signIn: { ...ports.signIn, localCliAuthenticationGeneration: signIns },
      clock: { now, after: (_, callback) => later(callback) },
      createFrames: (task) => ({ request: () => void later(task) }),
      kept: {
        texts: new Map(kept),
        files: new Map(),
        readings: 1,
        keep(at, text) {
          if (text === '') kept.delete(at);
          else kept.set(at, text);
        },
        keepFiles() {},
      },
    });
  }

  function follow(next: boolean): void {
    if (next && !isFollowing) void chat.surface.initialize();
    if (!next && isFollowing) chat.surface.disposePage();
    isFollowing = next;
  }

  /** The page is another one. What it had asked has reached the host as far as `pick` says. */
  function reload(pick: number, afterwards = () => {}): void {
    follow(false);
    for (const [place, request] of host.requests.splice(0).entries()) if (place < pick) request.serve();
    check();
    afterwards();
    isReturning = true;
    chat.end();
    chat = openChat();
    follow(true);
  }

  /** Of what the agents have done stays what they have stored. */
  function kill(pick: number): void {
    reload(pick, () => {
      host.signIn(
        host.sessions.filter((session) => host.end(session) || !session.ref.nativeSessionId.startsWith('new')),
      );
    });
  }

  function switchAccount(): void {
    follow(false);
    chat.end();
    for (const session of host.sessions) {
      session.queue = [];
      host.finish(session);
      release(session);
    }
    account = account === 'A' ? 'B' : 'A';
    signIns++;
    host.signIn(accounts[account]);
    words = [];
    kept.clear();
    chat = openChat();
    follow(true);
  }

  function startNewChat(): void {
    void surface().startNewChat();
    assert(!shown().session.value, 'the new chat is a session');
  }

  function type(): void {
    words.push(`${account}${++count};`);
    surface().updateText([shown().editor.value.text, words.at(-1)].filter(Boolean).join(' '));
  }

  function send(): void {
    const conversation = shown();
    // What came back to the composer leaves with a word more, so that no two messages are alike.
    if ([{ text: '' }, ...presses].some((press) => press.text === conversation.editor.value.text)) type();
    presses.push({ conversation, text: conversation.editor.value.text });
    const mayLeave = async () => (await host.hold('preflight', () => true)) === true;
    void surface().send({ selection: model, mayLeave });
  }

  function cancel(): void {
    const { activeSession, activeRuntime } = surface();
    const turnId = activeRuntime.value?.currentTurn?.turnId;
    if (activeSession.value && turnId) void surface().cancelCurrentTurn(activeSession.value, turnId);
  }

  // ---- The host ----

  const take = (pick: number): HeldRequest | undefined =>
    host.requests.splice(pick % Math.max(host.requests.length, 1), 1)[0];

  /** The page asks for the workspace again by itself, for anything else only when the user does something. */
  function fail(pick: number): HeldRequest | undefined {
    const request = take(pick);
    hasFailed ||= request !== undefined && request.name !== 'getSnapshot';
    return request;
  }

  function loseEvent(): void {
    if (host.events.length === 0 || host.events[0]!.type === 'session_index.invalidated') return;
    host.events.shift();
    hasLostEvents = true;
  }

  /** From another browser, or a schedule. */
  function beginElsewhere(session: FakeSession): void {
    const text = `${account}${++count};`;
    host.submit(session, `other${count}`, [{ type: 'text', text }]);
  }

  /** Something changes of which no event tells, at times a runtime that rests is given up. */
  function release(session: FakeSession): void {
    host.revision++;
    if (session.isRunning) return;
    host.store(session);
    session.isLive = false;
  }

  // ---- What has to hold ----

  function checkShown(): void {
    const session = host.sessions.find(({ ref }) => sessionKeyOf(ref) === surface().activeSessionKey.value);
    const name = session?.ref.nativeSessionId ?? 'the new chat';
    const turns = surface().activeTimelineTurns.value.map(contentOf);
    assertEqual(turns, (session?.turns ?? []).map(contentOf), `${name} differs from the host`);
    assertEqual(surface().activeQueue.value, session?.queue ?? [], `the queue of ${name} differs from the host`);
    const rows = listed().map((entry) => entry.session.nativeSessionId);
    assertEqual(rows.toSorted(), host.sessions.map(({ ref }) => ref.nativeSessionId).toSorted(), 'the list differs');
    assert(surface().activeHistoryState.value.status !== 'loading', 'still loading');
  }

  /** What is in the composer, then every message on screen; one that failed is in the composer again. */
  function textsOnScreen(): string[] {
    const { activeTimelineTurns, activeQueue, activeSubmissions } = surface();
    const sending = activeSubmissions.value.filter(({ operationId }) => !isFailed(operationId));
    const queued = activeQueue.value.map(({ parts }) =>
      parts.map((part) => (part.type === 'text' ? part.text : '')).join(''),
    );
    const told = activeTimelineTurns.value.map(({ items }) => textOf(items[0]!));
    return [shown().editor.value.text, ...told, ...queued, ...sending.map(({ text }) => text)];
  }

  const isFailed = (operationId: string): boolean =>
    chat.conversations.messages.value.get(operationId)?.outcome === 'failed';

  function check(): void {
    for (const { text, session } of host.arrivals.splice(0)) {
      const places = presses.filter((press) => press.text.endsWith(text)).map((press) => press.conversation.session);
      const isPlace = places.some(({ value = session }) => sessionKeyOf(value) === sessionKeyOf(session));
      assert(isPlace, `${text} went to ${session.nativeSessionId}`);
      assert(
        text.trim()[0] === account && host.sessions.some(({ ref }) => ref === session),
        `${text} was sent by another account`,
      );
    }
    const [draft = '', ...told] = textsOnScreen();
    assert(new Set(told).size === told.length, `shown twice: ${told.join(' | ')}`);
    assert(!told.includes(draft), `${draft} arrived, and is in the composer still`);
    assert(![draft, ...told].some((text) => text !== '' && text.trim()[0] !== account), 'text of another account');
    const lengths = shownLengths.get(shown()) ?? new Map<string, number>();
    shownLengths.set(shown(), lengths);
    for (const text of lengths.keys()) {
      assert([draft, ...told].join().includes(text), `${text} vanished`);
      if (!told.includes(text)) lengths.delete(text);
    }
    for (const text of told) lengths.set(text, lengths.get(text) ?? 0);
    for (const turn of surface().activeTimelineTurns.value) checkTurn(turn, lengths);
  }

  /** What is shown of a turn is a beginning of what the host has, and never becomes less. */
  function checkTurn(turn: UnifiedTurn, lengths: Map<string, number>): void {
    const [message = '', ...work] = contentOf(turn).texts;
    const truth = host.sessions.flatMap(({ turns }) => turns).find(({ items }) => textOf(items[0]!) === message);
    assert(truth, `${message} is no turn of the host`);
    const isBeginning = work.every((text, place) => textOf(truth.items[place + 1]!).startsWith(text));
    assert(isBeginning && work.join('').length >= lengths.get(message)!, `${message} shows ${work.join('|')}`);
    lengths.set(message, work.join('').length);
  }

  const moves = Object.entries(steps).map(
    ([name, [weight]]) => [name, [weight, (pick: number) => step(name, pick)]] as const,
  );
  return { steps: Object.fromEntries(moves), check: checkStep, settle };
}

function sessionsOf(account: string): FakeSession[] {
  const host = new FakeHost();
  const plain = host.addSession(`${account}1`);
  const renumbered = host.addSession(`${account}2`);
  renumbered.isRenumbered = true;
  return [plain, renumbered];
}

const contentOf = ({ status, items }: UnifiedTurn) => ({ isRunning: status === 'running', texts: items.map(textOf) });

function assertEqual(found: unknown, wanted: unknown, message: string): void {
  assert(isEqual(found, wanted), `${message}: ${JSON.stringify(found)} instead of ${JSON.stringify(wanted)}`);
}

export const { play, findFailure } = historiesOf(createWorld);
