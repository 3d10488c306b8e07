/** For tests: a host that plays sessions with agents which say what the test has them say. */
import type { Codec } from '#shared-types/codec.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import {
  errorResult,
  succeeded,
  unifiedEventCodec,
  type MessagePart,
  type QueueItem,
  type RuntimeSnapshot,
  type SessionHistory,
  type SessionListEntry,
  type SessionRef,
  type SubmitMessageRequest,
  type UnifiedContentItem,
  type UnifiedEvent,
  type UnifiedTurn,
  type UnreadChangedEvent,
  type WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/codecs.ts';
import { localCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import { ableAgent } from '#shared-types/local-cli-chat/testing.ts';
import { sessionKeyOf } from '../keys.ts';
import { omit } from '../plain-values.ts';

type Name = keyof LocalCliChatBridge;
type Answers = { [Each in Name]: Awaited<ReturnType<LocalCliChatBridge[Each]>> };
/**
 * `order` is the request's place among the calls, taken when the page called and not when the
 * request is served.
 */
type Handlers = Partial<{
  [Each in Name]: (
    input: Parameters<LocalCliChatBridge[Each]>[0],
    order: number,
  ) => Answers[Each] | Promise<Answers[Each]>;
}>;
/**
 * The conditional type makes `Omit` work on each kind of event separately; on the whole union it
 * would keep just the fields they have in common. `emit` adds the two omitted fields.
 */
type Change = UnifiedEvent extends infer Event
  ? Event extends UnifiedEvent
    ? Omit<Event, 'revision' | 'schemaVersion'>
    : never
  : never;

/** A request on its way. Each can be served without an answer yet, refused, or lose its answer. */
export interface HeldRequest {
  readonly name: string;
  serve(): void;
  answer(): void;
  refuse(): void;
  lose(): void;
}

/** One conversation as its agent has it. */
export class FakeSession {
  /** What its agent runs with, if it tells. */
  selection?: RuntimeSnapshot['selection'];
  readonly ref: SessionRef;
  readonly turns: UnifiedTurn[] = [];
  queue: QueueItem[] = [];
  /** What the agent has written to its own store so far. */
  stored: readonly UnifiedTurn[] = [];
  /** An agent runs, or has run since the sign-in. */
  isLive = false;
  /**
   * When set, `store` writes turns and user messages under other ids than the live ones, so the
   * same turn reaches the page under two ids.
   */
  isRenumbered = false;
  persistenceMode: SessionHistory['persistenceMode'] = 'persistent';

  constructor(ref: SessionRef) {
    this.ref = ref;
  }

  get isRunning(): boolean {
    return this.turns.at(-1)?.status === 'running';
  }
}

export class FakeHost {
  sessions: FakeSession[] = [];
  /** Every message that has reached an agent. */
  readonly arrivals: { readonly text: string; readonly session: SessionRef }[] = [];
  /** Answers of the test's own, at once or later; everything else has a default one. */
  readonly answers: Handlers = {};
  /**
   * Requests stay listed after they are answered; taking them out is up to the test.
   */
  readonly requests: HeldRequest[] = [];
  readonly events: UnifiedEvent[] = [];
  listener: ((event: UnifiedEvent) => void) | undefined;
  /**
   * Rises with each event, heard or not, and also when a session is selected or a draft is
   * created, which send no event. Numbers seen by a listener can therefore have gaps.
   */
  revision = 0;
  /** What time it is for the agents. */
  clock: () => number = Date.now;
  readonly #isHeld: (name: string) => boolean;
  #unreadListener: ((change: UnreadChangedEvent) => void) | undefined;
  #selection: { order: number; session?: SessionRef } = { order: 0 };
  #signIn = 0;
  /**
   * One counter numbers requests, turns, messages, drafts and resources alike. Ids are unique but
   * not consecutive, so a test should read a turn's id from its session and not expect "turn1".
   */
  #count = 0;

  /** `isHeld`: which requests wait until the test moves them; with any, events wait too. */
  constructor(isHeld: (name: string) => boolean = () => false) {
    this.#isHeld = isHeld;
  }

  /**
   * Any name yields a function, so operations need no entry here. One that neither the test nor
   * the default handlers know succeeds with nothing.
   */
  readonly bridge = new Proxy({} as LocalCliChatBridge, {
    get: (_, name: Name) => (input: never) => {
      if (name === 'subscribeEvents') return this.#subscribe(input);
      if (name === 'subscribeUnreadChanges') return this.#subscribeUnread(input);
      return this.#call(name, input);
    },
  });

  // ---- What the test does ----

  addSession(nativeSessionId: string, turns: readonly UnifiedTurn[] = []): FakeSession {
    const session = new FakeSession({ vendorType: 'claude_code', nativeSessionId });
    session.turns.push(...turns);
    session.stored = [...turns];
    this.sessions.push(session);
    // Before the page has subscribed this just raises the revision; the page then finds the
    // session by asking for the list.
    this.emit({ type: 'session_index.invalidated', indexRevision: String(this.revision) });
    return session;
  }

  /** A message starts a turn, or waits behind the running one. */
  submit(session: FakeSession, operationId: string, parts: MessagePart[]): void {
    if (session.isRunning) {
      session.queue.push({
        queueItemId: `queue:${operationId}`,
        operationId,
        parts,
        admission: 'queued_behind_turn',
        state: 'queued',
        enqueuedAt: this.#now(),
      });
    } else {
      // The store is written just before a new turn begins, so it holds the turns up to the
      // previous one. After the first message in an empty session it is still empty; the second
      // message brings the first turn into it.
      this.store(session);
      const turnId = `turn${++this.#count}`;
      const message = { ...item(turnId, `user:${operationId}`), type: 'user_message' as const, parts };
      session.turns.push({
        turnId,
        status: 'running',
        itemsView: 'full',
        items: [message],
        startedAt: this.#now(),
        origin: 'human',
      });
    }
    this.publish(session);
  }

  /** The agent says more, in its last message or in a new one. */
  speak(session: FakeSession, text: string, { anew = false } = {}): void {
    const turn = session.turns.at(-1);
    if (turn?.status !== 'running') return;
    // Relies on a running turn having at least one item, which `submit` ensures by starting it
    // with the user's message.
    const last = turn.items.at(-1)!;
    if (anew || last.type !== 'assistant_message') {
      const { turnId } = turn;
      const message = { ...item(turnId, `message${++this.#count}`), type: 'assistant_message' as const };
      const items: UnifiedContentItem[] = [
        ...turn.items,
        { ...message, stage: 'final', parts: [{ type: 'text', text }] },
      ];
      this.publish(session, { ...turn, items });
      return;
    }
    const parts: MessagePart[] = [{ type: 'text', text: textOf(last) + text }];
    // The host's record grows along with the increment, so a later snapshot has the whole text.
    // After "Hi " and "there" the record says "Hi there", while the event carries just "there".
    session.turns.splice(-1, 1, { ...turn, items: turn.items.with(-1, { ...last, parts }) });
    const { turnId } = turn;
    this.emit({
      type: 'item.delta',
      ...this.#run(session),
      turnId,
      itemId: last.itemId,
      delta: { kind: 'text', text },
    });
  }

  finish(session: FakeSession, status: 'completed' | 'cancelled' = 'completed'): void {
    const turn = session.turns.at(-1);
    if (turn?.status !== 'running') return;
    // Published before the queue moves on: the page first sees the turn ended with the next
    // message still waiting, then, from `submit`, that message as the running turn.
    this.publish(session, { ...turn, status, completedAt: this.#now() });
    const next = session.queue.shift();
    if (next) this.submit(session, next.operationId, next.parts);
  }

  /** The agent dies amid its work, and what waited for it is given up. */
  crash(session: FakeSession): void {
    const turn = session.turns.at(-1);
    if (turn?.status !== 'running') return;
    this.publish(session, { ...turn, status: 'interrupted', completedAt: this.#now() });
    // `splice(0)` empties the queue before the first of these events goes out. The snapshot before
    // them still shows the waiting messages, and the one after them shows none.
    for (const { operationId, parts } of session.queue.splice(0)) {
      this.emit({ type: 'input.settled', ...this.#run(session), operationId, parts, status: 'failed' });
    }
    this.publish(session);
  }

  /** The agent writes its store, where some number their turns and messages anew. */
  store(session: FakeSession): void {
    session.stored = session.isRenumbered ? session.turns.map(renumbered) : [...session.turns];
  }

  /** The program is killed. Answers whether the agent had stored anything. */
  end(session: FakeSession): boolean {
    const stored = session.stored.map((turn) =>
      turn.status === 'running' ? { ...turn, status: 'interrupted' as const } : turn,
    );
    // The live turns fall back to what was stored, so a turn begun since the last `store` is lost.
    // A session killed during its first turn ends up empty and answers false. No event tells the
    // page.
    session.turns.splice(0, Infinity, ...stored);
    Object.assign(session, { stored, queue: [], isLive: false });
    return stored.length > 0;
  }

  /** Tells the page how the session stands. */
  publish(session: FakeSession, turn?: UnifiedTurn): void {
    if (turn) session.turns.splice(-1, 1, turn);
    // From here on `#snapshot` includes this session among its runtimes.
    session.isLive = true;
    this.emit({ type: 'runtime.snapshot.changed', ...this.#run(session), snapshot: runtimeOf(session) });
  }

  emit(change: Change): void {
    this.revision++;
    if (!this.listener) return;
    // Parsing makes a malformed event fail in the test that emits it instead of somewhere in the
    // page.
    const event = unifiedEventCodec.parse({ ...change, schemaVersion: 1, revision: this.revision });
    // Held events keep their order, and the test hands them to `listener` itself.
    if (this.#isHeld('event')) this.events.push(event);
    else this.listener(event);
  }

  markUnread(sessions: SessionRef[], revision: number): void {
    this.#unreadListener?.({ type: 'unread.changed', sessions, revision });
  }

  /** Another user, or the same one again: what was asked before is refused. */
  signIn(sessions = this.sessions): void {
    this.sessions = sessions;
    // A fresh order number also clears the selection, so the next user starts with no active
    // session.
    this.#selection = { order: ++this.#count };
    this.#signIn++;
  }

  // ---- What the page asks ----

  #call(name: Name, input: never): Promise<unknown> {
    // Both are noted at the time of the call. A request held across `signIn` therefore fails the
    // comparison below and is refused without reaching a handler.
    const [signIn, order] = [this.#signIn, ++this.#count];
    // Input that the channel's codec rejects throws at the call itself, before a request exists
    // that could be held.
    if (!adapted.has(name)) inputsOf(localCliChatChannels)[name]?.input?.parse(input);
    return this.hold(name, () => {
      if (signIn !== this.#signIn) return errorResult('authentication_required');
      const handler = this.answers[name] ?? this.#handlers[name];
      return handler ? (handler as (input: never, order: number) => unknown)(input, order) : succeeded(undefined);
    });
  }

  /** Anything that the page waits for. */
  hold(name: string, handle: () => unknown): Promise<unknown> {
    return new Promise((resolve) => {
      let reply: unknown;
      // The handler's effects happen once: after `serve`, `answer` passes on the reply already
      // made. This lets a test have the host act first and the page hear of it later.
      const serve = (): unknown => (reply ??= handle());
      const request: HeldRequest = {
        name,
        serve,
        answer: () => resolve(serve()),
        // A request that was served can't be refused any more and gets its real reply. `lose`, in
        // contrast, hides the reply even when the host has acted.
        refuse: () => resolve(reply ?? errorResult('provider_unavailable')),
        lose: () => resolve(errorResult('invalid_bridge_response')),
      };
      if (this.#isHeld(name)) this.requests.push(request);
      else request.answer();
    });
  }

  #subscribe(listener: (event: UnifiedEvent) => void): () => void {
    this.listener = listener;
    return () => {
      // An old subscription that ends after a new one began must not silence the new one or drop
      // its held events.
      if (this.listener !== listener) return;
      this.listener = undefined;
      this.events.length = 0;
    };
  }

  #subscribeUnread(listener: (change: UnreadChangedEvent) => void): () => void {
    this.#unreadListener = listener;
    return () => {
      if (this.#unreadListener === listener) this.#unreadListener = undefined;
    };
  }

  readonly #handlers: Handlers = {
    getSnapshot: () => succeeded(this.#snapshot()),
    listSessionGroups: () => succeeded({ items: [], ...wholePage }),
    listSessions: () => succeeded({ items: this.sessions.map(entryOf), ...wholePage }),
    listProjects: () => succeeded({ revision: 1, projects: [] }),
    listPinnedSessions: () => succeeded({ revision: 1, sessions: [] }),
    getPermissionPreferences: () => succeeded({ defaultPermissionMode: 'ask' }),
    getReminderPreferences: () => succeeded({ completionNotificationsEnabled: true }),
    listExecutionSelectionOptions: () => succeeded({ suppliers: [], productDefaults: {} }),
    resolveExecutionSelection: () =>
      succeeded({ status: 'resolved', suppliers: [], selection: { supplierId: 'supplier', modelId: 'model' } }),
    getSessionCapabilitySection: () => errorResult('unsupported_capability'),
    getSessionGitSummary: () =>
      succeeded({ state: 'not_git', scope: 'primary_working_directory', observedAt: this.#now() }),
    listMessages: ({ session, latestTurns = Infinity, earlierTurns }) => {
      const known = this.#find(session);
      if (!known) return errorResult('native_session_missing');
      const history = historyOf(known);
      // Pages run backwards from the named turn, which is itself left out. With 25 stored turns
      // and `latestTurns` 10, the first answer has turns 16 to 25 and names the 16th; asking
      // before that gives 6 to 15, then 1 to 5 with no further name. An id that isn't found gives
      // the newest page again.
      const end = history.turns.findIndex(({ turnId }) => turnId === earlierTurns);
      const turns = end >= 0 ? history.turns.slice(0, end) : history.turns;
      return succeeded({
        ...history,
        turns: turns.slice(-latestTurns),
        ...(turns.length > latestTurns && { earlierTurns: turns.at(-latestTurns)!.turnId }),
      });
    },
    setActiveSession: ({ session }, order) => {
      // Requests can be served out of order, and the later call wins: if call 9 was served first,
      // call 7 changes nothing. A call without a session clears the selection.
      if (order > this.#selection.order) this.#selection = { order, ...(session && { session }) };
      this.revision++;
      return succeeded(undefined);
    },
    createDraftSession: (request) => {
      this.revision++;
      const draft = { draftId: `draft${++this.#count}`, vendorType: 'claude_code' as const, catalogRevision: 1 };
      return succeeded({
        workingDirectory: '/work',
        text: '',
        resources: [],
        ...omit(request, 'operationId'),
        ...draft,
      });
    },
    registerInputFiles: ({ files }) =>
      succeeded(
        files.map(({ name }) => ({
          resource: {
            resourceId: `resource${++this.#count}`,
            kind: 'file',
            name,
            preview: 'none',
            availability: 'available',
          },
        })),
      ),
    submitMessage: (message) => this.#submitMessage(message),
    cancelTurn: ({ session }) => {
      const known = this.#find(session);
      // The turn id is not compared: whichever turn is running gets cancelled, and the next queued
      // message then starts.
      if (known) this.finish(known, 'cancelled');
      return succeeded(undefined);
    },
  };

  #submitMessage({ operationId, session: ref, text }: SubmitMessageRequest): Answers['submitMessage'] {
    // A message without a session, or for one the host doesn't know, opens a new session. Its
    // events are emitted before the answer is given.
    const session = (ref && this.#find(ref)) ?? this.addSession(`new${++this.#count}`);
    this.arrivals.push({ text, session: session.ref });
    this.submit(session, operationId, [{ type: 'text', text }]);
    // `submit` tells nothing back, so the outcome is read from the session: found in the queue,
    // the message waits; otherwise the last turn is the one it started.
    const queued = session.queue.find((entry) => entry.operationId === operationId);
    return succeeded(
      queued
        ? { status: 'queued', session: session.ref, queueItemId: queued.queueItemId }
        : { status: 'accepted', session: session.ref, turnId: session.turns.at(-1)!.turnId },
    );
  }

  #snapshot(): WorkspaceSnapshot {
    const { session } = this.#selection;
    return {
      schemaVersion: 1,
      revision: this.revision,
      ...(session && { activeSession: session }),
      drafts: [],
      runtimes: this.sessions.filter(({ isLive }) => isLive).map(runtimeOf),
      capabilities: { claude_code: ableAgent, codex: ableAgent },
      unread: { revision: 0, sessions: [] },
    };
  }

  #now(): string {
    return new Date(this.clock()).toISOString();
  }

  #run(session: FakeSession) {
    // Read before `emit` raises the revision, so the sequence is one less than the event's own
    // revision: 5 beside 6.
    return { session: session.ref, runtimeInstanceId: runtimeIdOf(session), sequence: this.revision };
  }

  #find(session: SessionRef): FakeSession | undefined {
    // Compared by key, since the page may pass an equal reference that is another object.
    return this.sessions.find(({ ref }) => sessionKeyOf(ref) === sessionKeyOf(session));
  }
}

// ---- Records ----

/** The bridge takes these in another form than the host. */
const adapted = new Set<Name>(['registerInputFiles', 'initializeAuthenticationState', 'syncAuthenticationState']);

/** What the bridge lets through. */
const inputsOf = (channels: object) => channels as Partial<Record<Name, { input?: Codec<unknown> }>>;

/**
 * Depends on the native id alone, so a session keeps it even after `end`. The benchmark spells out
 * "runtime:long" and has to follow any change of this form.
 */
const runtimeIdOf = ({ ref }: FakeSession): string => `runtime:${ref.nativeSessionId}`;

function renumbered(turn: UnifiedTurn): UnifiedTurn {
  const turnId = `stored:${turn.turnId}`;
  const itemId = (entry: UnifiedContentItem): string =>
    entry.type === 'user_message' ? `stored:${entry.itemId}` : entry.itemId;
  return { ...turn, turnId, items: turn.items.map((entry) => ({ ...entry, turnId, itemId: itemId(entry) })) };
}

const item = (turnId: string, itemId: string) => ({ itemId, turnId, status: 'completed' as const });

/**
 * Parts other than text count as empty, as does an item without parts, such as a plan.
 */
export const textOf = (entry: UnifiedContentItem): string =>
  'parts' in entry ? entry.parts.map((part) => (part.type === 'text' ? part.text : '')).join('') : '';

const wholePage = {
  hasMore: false,
  indexRevision: '1',
  sourceHealth: { status: 'available' as const, sources: [] },
};

const entryOf = (session: FakeSession): SessionListEntry => ({
  session: session.ref,
  vendorType: session.ref.vendorType,
  persistenceMode: session.persistenceMode,
  title: `About ${session.ref.nativeSessionId}`,
  titleSource: 'native',
  workingDirectory: '/work',
  archived: false,
});

const historyOf = (session: FakeSession): SessionHistory => ({
  session: session.ref,
  persistenceMode: session.persistenceMode,
  title: `About ${session.ref.nativeSessionId}`,
  titleSource: 'native',
  workingDirectory: '/work',
  turns: [...session.stored],
});

const runtimeOf = (session: FakeSession): RuntimeSnapshot => ({
  session: session.ref,
  persistenceMode: session.persistenceMode,
  runtimeInstanceId: runtimeIdOf(session),
  processState: 'running',
  executionState: session.isRunning ? 'running' : 'idle',
  presentationState: session.isRunning ? 'running' : 'completed',
  ...(session.turns.length > 0 && { currentTurn: session.turns.at(-1)! }),
  queueState: 'running',
  queue: [...session.queue],
  ...(session.selection && { selection: session.selection }),
  interactions: [],
  permissionMode: 'ask',
  sendability: { canSend: true },
});
