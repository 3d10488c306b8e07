/*
 * Puts the program's real session execution behind the fake bridge of the pages, with agents that
 * act only when a history moves them. A submitted message has its text noted under its operation
 * id, passes through the operations and reaches an agent's sendNative, which looks that text up
 * again. Launches and deliveries wait in the bridge until they are answered, refused or lost. What
 * an agent does then changes the session's turns, is stored, and returns as events through the
 * outlet to the page's listener.
 */
import type { ManualClock } from '#app-shared/base/manual-clock.ts';
import {
  InteractionOperations,
  type InteractionOperationsOptions,
} from '#main/local-cli-chat/interaction/interaction-operations.ts';
import { SessionExecutionController } from '#main/local-cli-chat/interaction/session-execution-controller.ts';
import { FakeAgent } from '#main/local-cli-chat/interaction/testing/fake-agent.ts';
import { storedSession, surroundings } from '#main/local-cli-chat/interaction/testing/surroundings.ts';
import { NoAnswer } from '#main/local-cli-chat/runtime/agent-link.ts';
import { BatchingEventOutlet, ProcessRevisionClock } from '#main/local-cli-chat/runtime/event-outlet.ts';
import { RuntimeLifecycleManager } from '#main/local-cli-chat/runtime/runtime-lifecycle-manager.ts';
import { FakeSession, type FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import {
  errorResult,
  isSameSession,
  type ResultEnvelope,
  type SessionRef,
  succeeded,
  type UnifiedEventOf,
  type UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { ableAgent } from '#shared-types/local-cli-chat/testing.ts';

/** Takes messages, and works on them when it is told to. */
export class Agent extends FakeAgent {
  readonly inbox: UnifiedTurn[] = [];
  turn: UnifiedTurn | undefined;
  readonly #host: JoinedHost;

  constructor(host: JoinedHost, ...[request, callbacks]: ConstructorParameters<typeof FakeAgent>) {
    // A session without a native id is named after the number of agents so far. The agent joins
    // the list only after it is constructed, so the first one gets new0, and as the list only
    // grows here, no number comes twice.
    super({ ...request, nativeSessionId: request.nativeSessionId ?? `new${host.agents.length}` }, callbacks);
    this.#host = host;
  }

  override async sendNative({ operationId }: { operationId: string }) {
    const turnId = `turn-${operationId}`;
    // The text has to be in the host's map by now; submitMessage puts it there before the
    // operations see the message.
    const take = () => this.#take(turnId, this.#host.texts.get(operationId)!);
    const reply = await this.#host.ask('agent', take);
    if (reply.ok) return { status: 'accepted' as const, turnId };
    // This one code stands for an answer that got lost, so the caller gets NoAnswer and cannot
    // tell whether the message arrived. Any other error is a plain refusal, and the agent has
    // taken nothing.
    if (reply.error.code !== 'invalid_bridge_response') throw new Error('refused');
    // Codex has the message all the same.
    if (this.session.vendorType === 'codex' && take().ok) this.work();
    throw new NoAnswer();
  }

  #take(turnId: string, text: string): ResultEnvelope<void> {
    if (!this.alive) return errorResult('refused');
    this.#host.link.arrivals.push({ text, session: this.session });
    const items = [messageOf('user_message', turnId, text)];
    const startedAt = this.#host.time();
    const turn: UnifiedTurn = { turnId, status: 'running', itemsView: 'full', startedAt, origin: 'human', items };
    this.inbox.push(turn);
    // The inbox and the session share one turn object, so what speak and end later change in it
    // shows up in the session without copying.
    this.#session.turns.push(turn);
    this.#host.store(this.#session);
    return succeeded(undefined);
  }

  work(): void {
    // One turn at a time. Without this check the next turn would replace the running one, which
    // could then never be ended.
    if (!this.alive || this.turn) return;
    this.turn = this.inbox.shift();
    if (!this.turn) return;
    const { turnId, items } = this.turn;
    this.hear({ type: 'turn.started', turn: { ...this.turn, items: [] } });
    // Claude Code does not repeat what it was asked.
    if (this.session.vendorType === 'codex') this.hear({ type: 'item.completed', turnId, item: items[0]! });
  }

  speak(): void {
    if (!this.turn) return;
    const { turnId, items } = this.turn;
    // The user's message is item 0, so the first reply reads "said 1" and the next "said 2". Item
    // ids contain the text, so the count also keeps the ids within a turn apart.
    const item = messageOf('assistant_message', turnId, `said ${items.length}`);
    items.push(item);
    this.hear({ type: 'item.completed', turnId, item });
  }

  end(status: UnifiedEventOf<'turn.completed'>['status']): void {
    if (!this.turn) return;
    const { turnId } = this.turn;
    const completedAt = this.#host.time();
    // Has to come before the store, or the session would be stored with a turn that still runs.
    Object.assign(this.turn, { status, completedAt });
    this.turn = undefined;
    this.#host.store(this.#session);
    this.hear({ type: 'turn.completed', turnId, status, completedAt });
  }

  get #session(): FakeSession {
    return this.#host.sessionOf(this.session);
  }

  override async interrupt(): Promise<void> {
    // A turn that still waits in the inbox is begun first, so a stop that comes early has
    // something to interrupt. With a turn already running this does nothing.
    this.work();
    this.end('interrupted');
  }

  /** Amid its work, if there is any. */
  override exit(exit?: Parameters<FakeAgent['exit']>[0]): void {
    this.work();
    // Unlike end, this sends no turn.completed; the interruption is only written into the session,
    // before the exit is passed on.
    if (this.turn) Object.assign(this.turn, { status: 'interrupted', completedAt: this.#host.time() });
    this.turn = undefined;
    this.#host.store(this.#session);
    super.exit(exit);
  }
}

/** The program's own session execution behind the bridge of the pages, over agents that are moved by hand. */
export class JoinedHost {
  readonly link: FakeHost;
  readonly agents: Agent[] = [];
  readonly texts = new Map<string, string>();
  readonly operations: InteractionOperations;
  readonly #clock: ManualClock;

  constructor(link: FakeHost, clock: ManualClock) {
    this.link = link;
    this.#clock = clock;
    const outlet = new BatchingEventOutlet(clock);
    // The listener is looked up for each event, so after a reload events go to the new page, and
    // with no listener they are dropped.
    outlet.setSink((batch) => batch.forEach((event) => link.listener?.(event)));
    const revisionClock = new ProcessRevisionClock();
    const runtimeFactory = { start: this.#start.bind(this) };
    const existingSessions = {
      resolve: async (session: SessionRef) => (this.#find(session) ? storedSession : undefined),
    };
    const lifecycle = new RuntimeLifecycleManager({ clock });
    const own = { clock, outlet, revisionClock, runtimeFactory, existingSessions, lifecycle };
    this.operations = new InteractionOperations({
      ...surroundings(own),
      // The ports handed in here win over the shared ones of the same name; the rest, such as
      // clock, outlet and lifecycle, stay common to operations and execution.
      createExecution: (ports: object) => new SessionExecutionController(surroundings({ ...own, ...ports })),
      defaultWorkingDirectory: { resolve: async () => '/work', lend: async () => '/work', takeBack: async () => {} },
      getCapabilities: () => ({ claude_code: ableAgent, codex: ableAgent }),
      remoteCaller: { current: () => undefined },
      readLocale: () => 'en-US',
      onDraftAcceptedSelection() {
        const revision = revisionClock.next();
        outlet.emit([{ schemaVersion: 1, revision, type: 'session_index.invalidated', indexRevision: `${revision}` }]);
      },
    } as unknown as InteractionOperationsOptions);
    const { operations } = this;
    Object.assign(link.answers, {
      getSnapshot() {
        const reply = operations.getSnapshot();
        return reply.ok ? succeeded({ ...reply.data, unread: { revision: 0, sessions: [] } }) : reply;
      },
      setActiveSession: (input) => operations.setActiveSession(input),
      createDraftSession: (input) => operations.drafts.createDraftSession(input),
      submitMessage: (input) => {
        // Must precede the submission, since the agent is later given only the operation id.
        this.texts.set(input.operationId, input.text);
        return operations.submitMessage(input);
      },
      cancelTurn: (input) => (operations.execution as SessionExecutionController).cancelTurn(input),
    } satisfies FakeHost['answers']);
  }

  time = (): string => new Date(this.#clock.now()).toISOString();
  /** The history decides when there is an answer, and which. */
  ask = (name: string, answer: () => ResultEnvelope<void>) =>
    this.link.hold(name, answer) as Promise<ResultEnvelope<void>>;

  async #start(...start: ConstructorParameters<typeof FakeAgent>): Promise<Agent> {
    const agent = new Agent(this, ...start);
    // The agent is listed before its launch is answered, so a history can already move it. If the
    // launch is refused, it is marked as no longer alive, and from then on takes no message and
    // begins no work.
    this.agents.push(agent);
    const reply = await this.ask('launch', () => succeeded(undefined));
    if (reply.ok) return agent;
    agent.alive = false;
    throw new Error('refused');
  }

  #find = (session: SessionRef) => this.link.sessions.find(({ ref }) => isSameSession(ref, session));

  sessionOf(ref: SessionRef): FakeSession {
    const session = this.#find(ref) ?? new FakeSession(ref);
    session.isRenumbered = ref.vendorType === 'claude_code';
    if (!this.link.sessions.includes(session)) this.link.sessions.push(session);
    return session;
  }

  /** No store tells that a turn runs. */
  store(session: FakeSession): void {
    this.link.store(session);
    // The copy is needed because the agent goes on changing its turns: marking a running turn as
    // interrupted must alter the stored one alone, not the one at work.
    session.stored = structuredClone(session.stored);
    for (const turn of session.stored) if (turn.status === 'running') turn.status = 'interrupted';
  }
}

const messageOf = <Type extends 'user_message' | 'assistant_message'>(type: Type, turnId: string, text: string) => ({
  type,
  itemId: `${type}-${turnId}-${text}`,
  turnId,
  status: 'completed' as const,
  stage: 'final' as const,
  parts: [{ type: 'text' as const, text }],
});
