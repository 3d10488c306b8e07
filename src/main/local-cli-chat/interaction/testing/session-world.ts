/** The page, the agents, the services and the clock around one controller. Nothing happens until a history says so. */
import { type Clock, TimeoutError } from '#app-shared/base/clock.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import {
  isSameSession,
  type PermissionMode,
  type PersistenceMode,
  type SessionRef,
} from '#shared-types/local-cli-chat/session.ts';
import type { DraftSession } from '#shared-types/local-cli-chat/snapshots.ts';
import type { InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import type { TurnStatus, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { type DiagnosticRecord, noopLocalCliDiagnostics } from '../../diagnostics/index.ts';
import { BatchingEventOutlet, ProcessRevisionClock } from '../../runtime/event-outlet.ts';
import { RuntimeLifecycleManager } from '../../runtime/runtime-lifecycle-manager.ts';
import { InteractionRegistry } from '../interaction-registry.ts';
import type {
  DispatchOutcome,
  NativeRuntimeHandle,
  RuntimeCallbacks,
  RuntimeLaunchRequest,
} from '../../contract/native-runtime.ts';
import type { RuntimeFeature, RuntimeRecord } from '../../contract/ports.ts';
import { SessionExecutionController } from '../session-execution-controller.ts';
import { FakeAgent } from './fake-agent.ts';
import { ListeningPage } from './listening-page.ts';
import { newDraft, storedSession, surroundings } from './surroundings.ts';

/** More rounds than any honest work takes between two moments of rest. */
const SPIN_ROUNDS = 1000;

export type Answer = 'succeeds' | 'fails' | 'stays-unclear';

function succeedOrFail(answer: Answer): void {
  if (answer !== 'succeeds') throw new Error('refused');
}

interface Call {
  kind: string;
  agent: HeldAgent | undefined;
  since: number;
  settle: (answer: Answer) => void;
}

interface Submit {
  operationId: string;
  session: string | undefined;
  account: string;
  answers: string[];
  sent: number;
}

/** An agent that does nothing by itself: the history answers for it and makes it speak. */
export class HeldAgent extends FakeAgent {
  readonly inbox: string[] = [];
  turn?: string;
  deaf = false;
  resisting = false;
  /** What it works with by now. */
  modelId = this.request.modelId;
  readonly bridgeGeneration = 1;
  #startup: NativeRuntimeHandle['mcpStartup'];
  lastTurn?: string;
  lastQuestion?: string;
  readonly #world: World;

  constructor(world: World, request: RuntimeLaunchRequest, callbacks: RuntimeCallbacks) {
    super({ ...request, nativeSessionId: request.nativeSessionId ?? world.nameSession() }, callbacks);
    this.#world = world;
  }

  /** The sign-in that the process works for: each has a folder of its own. */
  get account(): string {
    return this.request.workingDirectory;
  }

  get isSignedIn(): boolean {
    return this.account === this.#world.account;
  }

  /** Asked in every round in which the process is brought in line. */
  get mcpStartup(): NativeRuntimeHandle['mcpStartup'] {
    this.#world.countRound();
    if (!this.#world.habits.has('slow-servers')) return this.#startup;
    return (this.#startup ??= {
      outcome: this.#world.ask('startup', this, (answer) => ({ status: answer === 'succeeds' ? 'ready' : 'failed' })),
    });
  }

  override sendNative({ operationId }: { operationId: string }, mode: PermissionMode): Promise<DispatchOutcome> {
    this.#world.deliver(operationId, this, mode);
    this.inbox.push(operationId);
    return this.#world.ask('send', this, (answer) => {
      const begun = !this.inbox.includes(operationId);
      if (answer === 'succeeds' && !begun && this.#world.habits.has('eager-agents')) {
        this.hear({ type: 'input.accepted', operationId, turnId: `turn-${operationId}` });
        if (!this.turn && this.inbox[0] === operationId) this.beginTurn();
      }
      if (answer === 'succeeds' || begun) return { status: 'accepted', turnId: `turn-${operationId}` };
      if (answer === 'stays-unclear') return { status: 'acceptance_unknown' };
      this.inbox.splice(this.inbox.indexOf(operationId), 1);
      this.#world.submits.find((one) => one.operationId === operationId)!.sent--;
      throw this.#refusal();
    });
  }

  override interrupt({ turnId }: { turnId: string }): Promise<void> {
    this.#world.interrupted.add(turnId);
    return this.#world.ask('interrupt', this, succeedOrFail);
  }

  override changeModel(modelId: string): Promise<void> {
    if (this.turn && modelId !== this.modelId) this.#world.fail('a model was changed amid a turn');
    return this.#world.ask('model', this, (answer) => {
      if (answer === 'fails') throw new Error('unsupported_capability');
      if (answer !== 'succeeds') throw this.#refusal();
      this.modelId = modelId;
    });
  }

  override async applyMcpServers(): Promise<string[]> {
    await this.#world.ask('servers', this, succeedOrFail);
    return [];
  }

  override stop(): Promise<void> {
    const { intents, calls } = this.#world;
    const intent = intents.get(this.runtimeInstanceId);
    const taking = calls.some(({ agent, kind }) => agent === this && kind === 'send');
    const working = this.turn !== undefined || (taking && !this.#hangs);
    // A process is cut off for a cancelled turn that goes on, else it is left to finish.
    const untimely = intent === 'shutdown' ? !working && this.inbox.length === 0 : working;
    const matters = intent !== undefined && this.isSignedIn && !this.resisting && !this.deaf;
    const mayEnd =
      this.#world.isDraft(this) ||
      this.request.persistenceMode === 'ephemeral' ||
      this.#world.deleted.has(this.session.nativeSessionId);
    if (untimely && matters && !mayEnd) this.#world.fail('a process was stopped at the wrong moment');
    return this.#world.ask('stop', this, (answer) => this.#leave(answer));
  }

  override forceKillTree(): Promise<void> {
    this.resisting = true;
    return this.#world.ask('kill', this, (answer) => this.#leave(answer));
  }

  /** In its turn. Every question ends once: answered, expired, or refused from the start. */
  question(): void {
    const title = `question-${this.#world.count()}`;
    this.lastQuestion = title;
    const prompt = { agent: this, endings: 0, title };
    const end = (): void => {
      prompt.endings++;
    };
    this.#world.prompts.push(prompt);
    const respond = async (response: InteractionResponse): Promise<void> => {
      end();
      if (response.kind !== 'question' || response.answers[0]?.values[0] !== title)
        this.#world.fail('an answer went to another question');
      await this.#world.pass('answers');
    };
    this.askUser({ respond, expire: end }, title).catch(end);
  }

  beginTurn(): void {
    this.#world.kept.add(this.session.nativeSessionId);
    const turnId = `turn-${this.inbox.shift() ?? this.#world.count()}`;
    this.turn = turnId;
    this.hear({ type: 'turn.started', turn: bareTurn(turnId) });
    const item = { itemId: `${turnId}-text`, turnId, status: 'running', type: 'plan', text: '' } as const;
    this.hear({ type: 'item.started', turnId, item });
  }

  say(text: string): void {
    const turnId = this.turn!;
    this.hear({ type: 'item.delta', turnId, itemId: `${turnId}-text`, delta: { kind: 'text', text } });
  }

  endTurn(status: Exclude<TurnStatus, 'running'>): void {
    const turnId = this.turn!;
    const ranOn = this.#world.unwanted.has(turnId) && !this.#world.interrupted.has(turnId);
    if (ranOn && this.isSignedIn && !this.#world.habits.has('eager-agents'))
      this.#world.fail('a cancelled message ran on');
    delete this.turn;
    this.lastTurn = turnId;
    this.hear({ type: 'turn.completed', turnId, status });
  }

  /** Its last turn has ended otherwise than it said. */
  refineTurn(): void {
    const turnId = this.lastTurn!;
    this.hear({ type: 'turn.completed', turnId, status: 'cancelled', refineTerminal: true });
  }

  /** The answer of a mute agent is none. */
  #refusal(): Error {
    return new Error('refused', this.#world.habits.has('mute-agents') ? { cause: new TimeoutError() } : {});
  }

  /** It has not answered for so long that it may be replaced. */
  get #hangs(): boolean {
    return this.#world.calls.some(({ agent, since }) => agent === this && this.#world.now() - since >= 60_000);
  }

  #leave(answer: Answer): void {
    succeedOrFail(answer);
    this.exit({ expected: true, exitCode: 0 });
  }
}

export class World implements Clock {
  readonly agents: HeldAgent[] = [];
  readonly submits: Submit[] = [];
  readonly prompts: { agent: HeldAgent; endings: number; title: string }[] = [];
  readonly interactions = new InteractionRegistry();
  readonly settled = new Set<string>();
  /** Messages that an agent has accepted. */
  readonly taken = new Set<string>();
  readonly unwanted = new Set<string>();
  readonly interrupted = new Set<string>();
  readonly endedAccounts = new Set<string>();
  /** Sign-outs that have not come to their end. */
  readonly endingAccounts = new Set<string>();
  readonly turnEnds = new Map<string, TurnStatus>();
  /** Sessions whose process may be stopped at rest. */
  readonly deleted = new Set<string>();
  /** Why the host stops a process, by its id. */
  readonly intents = new Map<string, unknown>();
  /** What is special in this history: "slow-" and what takes its time, "eager-agents", "mute-agents". */
  readonly habits = new Set<string>();
  /** New sessions, with the account that has begun them. */
  readonly begun = new Map<string, string>();
  /** Those whose first message was accepted. */
  readonly accepted = new Set<string>();
  /** Those of which their agent has kept something. It resumes no others, and begins none of these. */
  readonly kept = new Set<string>();
  readonly temporary = new Set<string>();
  /** What was asked for and not answered yet. */
  readonly open = new Map<Promise<unknown>, string>();
  readonly controller: SessionExecutionController;
  calls: Call[] = [];
  account: string | undefined;
  atNextEvent: (() => void) | undefined;
  failure: string | undefined;
  permissionMode: PermissionMode = 'ask';
  /** The last step may have changed a choice while a message was past asking for it. */
  isChoosing = false;
  #rounds = 0;
  #now = 0;
  #counter = 0;
  #revision = 0;
  readonly #timers = new Set<{ at: number; task: () => void }>();
  readonly #revisionClock = new ProcessRevisionClock();
  readonly #pages = new Map<string, ListeningPage>();
  readonly #firstProcesses = new Set<string>();
  /** The messages in the order in which they entered their queues. */
  readonly #queued: string[] = [];
  readonly #drafts = new Map<string, DraftSession>();

  constructor() {
    const outlet = new BatchingEventOutlet(this);
    outlet.setSink((batch) => {
      for (const event of batch) this.#receive(event);
    });
    const diagnostics = { ...noopLocalCliDiagnostics, emit: (record: DiagnosticRecord) => this.#note(record) };
    const { nativeInputMapper } = surroundings({} as never);
    this.controller = new SessionExecutionController(
      surroundings({
        revisionClock: this.#revisionClock,
        resolveDefaultPermissionMode: async () => {
          await this.pass('preferences');
          return this.permissionMode;
        },
        onNativeSessionResolved: () => this.pass('ownership'),
        onExecutionSelectionCommitted: () => this.pass('storage'),
        sessionMcpPreferences: {
          readDisabled: async () => {
            await this.pass('preferences');
            return [];
          },
          deleteSession: async () => {},
          clearEphemeral: () => {},
        },
        nativeInputMapper: {
          map: async (request) => {
            if (this.#rounds++ > SPIN_ROUNDS) return this.#haltSpin();
            await this.pass('files');
            return nativeInputMapper.map(request);
          },
        },
        clock: this,
        diagnostics,
        outlet,
        interactions: this.interactions,
        features: [(record) => this.#follow(record)],
        lifecycle: new RuntimeLifecycleManager({ clock: this, idleSleepMs: Infinity }),
        runtimeFactory: { start: (request, callbacks) => this.#launch(request, callbacks) },
        existingSessions: {
          resolve: async ({ nativeSessionId }) => {
            await this.pass('index');
            const owner = this.begun.get(nativeSessionId) ?? this.account;
            if (owner !== this.account || this.temporary.has(nativeSessionId)) return undefined;
            return { ...storedSession, workingDirectory: this.account ?? 'nobody' };
          },
        },
        drafts: { get: (draftId) => this.#drafts.get(draftId), titleOf: (text) => text, accepted: () => {} },
        limitGate: {
          check: () =>
            this.ask('admit', undefined, (answer) => {
              succeedOrFail(answer);
              return { ok: true };
            }),
        },
        limitErrorEnricher: {
          shouldEnrich: (input) => input.type === 'turn.completed' && input.status === 'failed',
          enrich: (input) => this.ask('enrich', undefined, () => input),
        },
        onPersistenceDiagnostic: ({ error }) => this.fail(`persistence failed: ${String(error)}`),
      }),
    );
  }

  count(): number {
    return ++this.#counter;
  }

  fail(rule: string): void {
    this.failure ??= rule;
  }

  // ---- Work that goes round without waiting for anything would never let the history go on ----

  countRound(): void {
    if (this.#rounds++ <= SPIN_ROUNDS) return;
    void this.#haltSpin();
    throw new Error('halted');
  }

  rest(): void {
    this.#rounds = 0;
    this.isChoosing = false;
  }

  #haltSpin(): Promise<never> {
    this.fail('a dispatcher spins');
    return new Promise(() => {});
  }

  // ---- Time ----

  now(): number {
    return this.#now;
  }

  after(ms: number, task: () => void): () => void {
    const timer = { at: this.#now + ms, task };
    this.#timers.add(timer);
    return () => void this.#timers.delete(timer);
  }

  /** Nobody waits for anything any more. */
  get isAtRest(): boolean {
    return this.calls.length === 0 && [...this.#timers].every(({ at }) => at === Infinity);
  }

  wait(ms: number): void {
    this.#now += ms;
    for (const timer of [...this.#timers].sort((a, b) => a.at - b.at)) {
      if (timer.at <= this.#now && this.#timers.delete(timer)) timer.task();
    }
  }

  // ---- What the outside is asked ----

  /** A question stays open until the history answers it. */
  ask<T>(kind: string, agent: HeldAgent | undefined, reply: (answer: Answer) => T): Promise<T> {
    return new Promise((resolve, reject) => {
      const settle = (answer: Answer): void => {
        try {
          resolve(reply(answer));
        } catch (failure) {
          reject(failure as Error);
        }
      };
      this.calls.push({ kind, agent, since: this.#now, settle });
    });
  }

  /** At once, unless it is slow in this history. */
  async pass(kind: string): Promise<void> {
    if (this.habits.has(`slow-${kind}`)) await this.ask(kind, undefined, () => {});
  }

  /** Whoever asks for it has to get an answer. */
  track<T>(name: string, work: Promise<T>): Promise<T> {
    this.open.set(work, name);
    work.then(
      () => this.open.delete(work),
      () => this.open.delete(work),
    );
    return work;
  }

  answer(call: Call | undefined, answer: Answer): void {
    this.calls = this.calls.filter((open) => open !== call);
    call?.settle(answer);
  }

  #launch(request: RuntimeLaunchRequest, callbacks: RuntimeCallbacks): Promise<HeldAgent> {
    const agent = new HeldAgent(this, request, callbacks);
    if (this.agentOf(agent.session.nativeSessionId)) this.fail('two processes on one session');
    if (this.endedAccounts.has(agent.account)) this.fail('a process was started after its sign-in');
    this.agents.push(agent);
    if (request.persistenceMode === 'ephemeral') this.temporary.add(agent.session.nativeSessionId);
    return this.ask('launch', undefined, (answer) => {
      const { nativeSessionId } = agent.session;
      const isKept = !this.begun.has(nativeSessionId) || this.kept.has(nativeSessionId);
      const starts = answer === 'succeeds' && isKept === (request.operation === 'resume');
      agent.alive &&= starts;
      succeedOrFail(starts ? answer : 'fails');
      return agent;
    });
  }

  // ---- Sessions ----

  agentOf(session: string): HeldAgent | undefined {
    return this.agents.findLast((agent) => agent.alive && agent.session.nativeSessionId === session);
  }

  isDraft({ session: { nativeSessionId } }: HeldAgent): boolean {
    return this.begun.has(nativeSessionId) && !this.accepted.has(nativeSessionId);
  }

  nameSession(): string {
    const name = `n${this.begun.size + 1}`;
    this.begun.set(name, this.account ?? 'nobody');
    return name;
  }

  /** Of the user who is signed in, and not over. */
  isReachable(session: string): boolean {
    const owner = this.begun.get(session);
    return owner === undefined || (owner === this.account && !this.temporary.has(session));
  }

  /** All that can be used now. */
  get sessions(): string[] {
    return ['a', 'b', ...this.accepted];
  }

  begin(): void {
    this.account ??= `account-${this.count()}`;
  }

  end(): void {
    const { account } = this;
    if (!account) return;
    this.account = undefined;
    this.endingAccounts.add(account);
    void this.controller.stopAll().then(() => {
      this.endingAccounts.delete(account);
      this.endedAccounts.add(account);
    });
  }

  submit(session: string, operationId = `${session}${this.count()}`): Submit {
    return this.#submit(operationId, session, { session: sessionOf(session) });
  }

  submitDraft(persistenceMode: PersistenceMode): Submit {
    const draftId = `draft-${this.count()}`;
    this.#drafts.set(draftId, { ...newDraft, draftId, persistenceMode, workingDirectory: this.account! });
    return this.#submit(draftId, undefined, { draftId });
  }

  /** The next draft that is sent gets this agent, if nothing comes between. */
  writeDraft(persistenceMode: PersistenceMode): void {
    const { supplierId, modelId } = newDraft;
    const chat = { persistenceMode, supplierId, modelId, workingDirectory: this.account! };
    this.controller.prepareNewChat(chat, `writing-${this.count()}`);
  }

  #submit(
    operationId: string,
    session: string | undefined,
    target: { session?: SessionRef; draftId?: string },
  ): Submit {
    const submit: Submit = { operationId, session, account: this.account!, answers: [], sent: 0 };
    this.submits.push(submit);
    void this.controller.submitMessage({ operationId, ...target, text: 'text', resourceIds: [] }, 1).then((result) => {
      submit.answers.push(result.ok ? result.data.status : 'rejected');
      if (session || !result.ok || result.data.status !== 'accepted') return;
      this.accepted.add(result.data.session.nativeSessionId);
    });
    return submit;
  }

  deliver(operationId: string, agent: HeldAgent, mode: PermissionMode): void {
    const submit = this.submits.find((one) => one.operationId === operationId)!;
    submit.sent++;
    const { account } = submit;
    submit.session ??= agent.session.nativeSessionId;
    if (submit.session !== agent.session.nativeSessionId) this.fail('a message went to another session');
    if (account !== agent.account) this.fail('a message went to another account');
    if (agent.turn) this.fail('a message was sent amid a turn');
    if (this.settled.has(operationId)) this.fail('a message was sent after it had been given up');
    if (!agent.isSignedIn) this.fail('a message was sent after its sign-in');

    const wasAhead = (one: Submit): boolean =>
      one.sent > 0 && one.session === submit.session && one.account === account && one.operationId !== operationId;
    if (this.submits.slice(this.submits.indexOf(submit) + 1).some(wasAhead))
      this.fail('a message was overtaken by a later one');

    const { queue, selection } = this.controller.getRuntime(agent.session)?.snapshot ?? {};
    const place = this.#queued.lastIndexOf(operationId);
    const isAhead = (waiting: { operationId: string }) => this.#queued.indexOf(waiting.operationId) < place;
    if (queue?.some((waiting) => waiting.operationId !== operationId && isAhead(waiting)))
      this.fail('a message overtook another');
    const isAsChosen =
      selection?.supplierId === agent.request.supplierId &&
      selection.modelId === agent.modelId &&
      mode === this.permissionMode;
    if (!isAsChosen && !this.isChoosing) this.fail('a message ran with something else than was chosen');
  }

  // ---- What the page hears ----

  /** Unless events are still held back. */
  isShown(session: SessionRef): boolean {
    const snapshot = this.controller.getRuntimeSnapshot(session);
    if (!snapshot || this.#revision < this.#revisionClock.current()) return true;
    return this.#pageOf(snapshot).shows(snapshot);
  }

  /** A new record begins with a new page. */
  #follow({ snapshot }: RuntimeRecord): RuntimeFeature {
    this.#firstProcesses.add(snapshot.runtimeInstanceId);
    return {};
  }

  #pageOf({ session, runtimeInstanceId }: { session: SessionRef; runtimeInstanceId: string }): ListeningPage {
    if (this.#firstProcesses.delete(runtimeInstanceId)) this.#pages.set(session.nativeSessionId, new ListeningPage());
    return this.#pages.get(session.nativeSessionId)!;
  }

  #receive(event: UnifiedEvent): void {
    if (event.revision !== ++this.#revision) this.fail('the revisions have a gap');
    if (!('runtimeInstanceId' in event)) return;
    const { nativeSessionId } = event.session;
    const speaker = this.agents.find(({ runtimeInstanceId }) => runtimeInstanceId === event.runtimeInstanceId);
    // Snapshots and text may have been held back since before.
    const isHeld = event.type === 'runtime.snapshot.changed' || event.type === 'item.delta';
    if (!isHeld && this.endedAccounts.has(speaker!.account)) this.fail('a session is heard after its sign-in');
    const broken = this.#pageOf(event).hear(event);
    if (broken) this.fail(broken);
    if (event.type === 'turn.completed') this.turnEnds.set(nativeSessionId, event.status);
    if (event.type === 'input.accepted' && this.settled.has(event.operationId) && !this.taken.has(event.operationId))
      this.unwanted.add(event.turnId);
    if (event.type === 'input.accepted') this.taken.add(event.operationId);
    if (event.type === 'input.accepted' || event.type === 'input.settled') this.settled.add(event.operationId);
    const isLoss = event.type === 'input.settled' && event.status === 'failed';
    if (isLoss && /^(process_exited|native_protocol)/.test(event.error?.code ?? '')) this.#expectLoss(event.session);
    const { atNextEvent } = this;
    this.atNextEvent = undefined;
    atNextEvent?.();
  }

  /** Only a crash, a cut-off turn or a sign-out may cost a message that nobody cancelled. */
  #expectLoss(session: SessionRef): void {
    const agent = this.agents.findLast((one) => isSameSession(one.session, session))!;
    const intent = this.intents.get(agent.runtimeInstanceId);
    const turnCutOff = intent === 'shutdown' && this.turnEnds.get(session.nativeSessionId) === 'interrupted';
    const isStopped = intent !== undefined;
    if (isStopped && agent.isSignedIn && !turnCutOff && !this.isDraft(agent))
      this.fail('a message was given up without need');
  }

  #note({ event, runtimeInstanceId, intent, operationId }: DiagnosticRecord): void {
    if (event === 'input.queued') this.#queued.push(String(operationId));
    if (event === 'runtime.stop_intent.changed' && intent) this.intents.set(String(runtimeInstanceId), intent);
  }
}

export const sessionOf = (nativeSessionId: string): SessionRef => ({
  vendorType: nativeSessionId === 'b' ? 'codex' : 'claude_code',
  nativeSessionId,
});

export const bareTurn = (turnId: string): UnifiedTurn => ({ turnId, status: 'running', itemsView: 'full', items: [] });
