/** Plays what may happen around sessions, in any order, and checks the rules that always hold. */
import { type Answer, type HeldAgent, sessionOf, World } from './session-world.ts';

const toSession: Record<string, (world: World, session: string) => unknown> = {
  'cancel-turn'(world, session) {
    const turnId = world.controller.getRuntime(sessionOf(session))?.snapshot.currentTurn?.turnId ?? '';
    void world.track(
      'cancel',
      world.controller.cancelTurn({ operationId: 'cancel', session: sessionOf(session), turnId }),
    );
  },
  'answer-question': answerQuestion,
  'cancel-queue': (world, session) => {
    // What still waits leaves without an event of its own.
    for (const { operationId } of world.controller.getRuntimeSnapshot(sessionOf(session))?.queue ?? []) {
      world.settled.add(operationId);
    }
    world.controller.cancelQueue({ session: sessionOf(session) });
  },
  'pause-queue': ({ controller }, session) => controller.getRuntime(sessionOf(session))?.queue.pause('turn_cancelled'),
  'continue-queue': ({ controller }, session) => controller.continueQueue({ session: sessionOf(session) }),
  sleep({ controller }, session) {
    const record = controller.getRuntime(sessionOf(session));
    return record?.slot.down('sleep', () => record.isIdle).catch(() => {});
  },
  archive: (world, session) =>
    world.controller.getRuntime(sessionOf(session))?.isIdle &&
    world.track('archive', world.controller.putToSleep(sessionOf(session))).catch(() => {}),
  'switch-server': (world, session) => {
    const { controller } = world;
    const record = controller.getRuntime(sessionOf(session));
    if (record?.vendorType !== 'claude_code') return;
    return world.track(
      'switch',
      controller.setDisabledMcpServers(record, record.disabledMcpServerNames.size > 0 ? [] : ['x']),
    );
  },
  async delete(world, session) {
    // Nobody who receives an event deletes the session at once.
    await Promise.resolve();
    // One of which its agent has kept nothing would be gone.
    if (world.begun.has(session) && !world.kept.has(session)) return;
    world.deleted.add(session);
    const preparation = await world.track('delete', world.controller.prepareSessionDeletion(sessionOf(session)));
    if (preparation.status === 'ready') preparation.release();
    if (preparation.status !== 'stop_failed') world.deleted.delete(session);
  },
  'end-temporary': (world, session) => world.track('end', world.controller.endTemporaryRuntime(sessionOf(session))),
  'change-model': (world, session) => choose(world, session, 'own'),
  'change-supplier': (world, session) => choose(world, session, officialOf(session)),
};

const toAgent: Record<string, (agent: HeldAgent) => unknown> = {
  'begin-turn': (agent) => agent.turn ?? agent.beginTurn(),
  'complete-turn': (agent) => agent.turn && agent.endTurn('completed'),
  'fail-turn': (agent) => agent.turn && agent.endTurn('failed'),
  'interrupt-turn': (agent) => agent.turn && agent.endTurn('interrupted'),
  'say-text': (agent) => agent.turn && agent.say('.'),
  question: (agent) => agent.turn && agent.question(),
  'withdraw-question'(agent) {
    const title = agent.lastQuestion;
    if (title) agent.withdraw(title);
  },
  'refine-turn': (agent) => agent.lastTurn && !agent.turn && agent.refineTurn(),
  'stray-error': (agent) =>
    agent.hear({
      type: 'runtime.error',
      error: { category: 'protocol', code: 'vendor_unavailable', message: '', retryable: false },
    }),
  'go-deaf': (agent) => (agent.deaf = true),
  crash: (agent) => agent.exit(),
};

const toWorld: Record<string, (world: World, session: string) => unknown> = {
  submit: (world, session) => world.account && world.submit(session),
  'submit-twice': (world, session) => world.account && world.submit(session, world.submit(session).operationId),
  'submit-draft': (world) => world.account && world.submitDraft('persistent'),
  'submit-temporary': (world) => world.account && world.submitDraft('ephemeral'),
  'write-draft': (world) => world.account && world.writeDraft('persistent'),
  'write-temporary': (world) => world.account && world.writeDraft('ephemeral'),
  'leave-draft': ({ controller }) => controller.leaveNewChat(),
  'sign-out': (world) => world.end(),
  'sign-in': (world) => world.begin(),
  'change-fields': (world) =>
    void world.track(
      'fields',
      world.controller.configuration.applyRuntimeConfigurationChange({
        target: { supplierId: 'own' },
        catalogRevision: world.count(),
        runtimeFieldsChanged: true,
      }),
    ),
  'change-servers': (world) =>
    void world.track(
      'servers',
      world.controller.configuration.applyMcpRuntimeConfigurationChange({
        revision: world.count(),
        authEpoch: 'epoch',
        servers: [],
      }),
    ),
  'remove-supplier': (world) => deleteSupplier(world),
  'lose-bridge': ({ controller }) => controller.configuration.handleBridgeInvalidation({ generation: 1 }),
  'change-mode'(world) {
    world.permissionMode = world.permissionMode === 'ask' ? 'full_access' : 'ask';
    world.isChoosing = true;
  },
  show: (world, session) =>
    world.account && world.track('show', world.controller.prepareSessionRuntime(sessionOf(session))),
  'change-credentials': ({ controller }) => controller.configuration.markOfficialSubscriptionCredentialsStale(),
  'late-event': ({ agents }) =>
    agents
      .find(({ alive }) => !alive)
      ?.hear({ type: 'turn.started', turn: { turnId: 'late', status: 'running', itemsView: 'full', items: [] } }),
  'wait-50ms': (world) => world.wait(50),
  'wait-5s': (world) => world.wait(5_000),
  'wait-10s': (world) => world.wait(10_000),
};

function answerQuestion(world: World, session: string): void {
  const { controller, interactions } = world;
  const prompt = controller.getRuntime(sessionOf(session))?.snapshot.interactions.at(-1);
  if (prompt?.kind !== 'question') return;
  const answers = [{ questionId: prompt.title!, values: [prompt.title!] }];
  void world.track(
    'respond',
    interactions.respond(sessionOf(session), prompt.interactionId, { kind: 'question', answers }),
  );
}

const officialOf = (session: string): string => `default:${sessionOf(session).vendorType}`;

async function deleteSupplier(world: World): Promise<void> {
  const { selections } = world.controller;
  const target = { supplierId: 'own' };
  const hold = selections.prepareSelectionDeletion(target);
  await selections.applyExplicitSelectionDeletion({ target, catalogRevision: world.count() });
  hold.release();
}

function choose(world: World, session: string, supplierId: string): void {
  world.isChoosing = true;
  const modelId = world.count() % 2 === 0 ? 'small' : 'large';
  const request = { operationId: 'choice', session: sessionOf(session), supplierId, modelId };
  void world.track('choose', world.controller.changeExecutionSelection(request));
}

function act(world: World, action: string, session: string): void {
  const agent = world.agentOf(session);
  const [, kind, answer] = /^(\w+)-(succeeds|fails|stays-unclear)$/.exec(action) ?? [];
  if (kind) {
    const call = world.calls.find((open) => open.kind === kind);
    return world.answer(call, answer as Answer);
  }
  if (action.startsWith('with-')) return void world.habits.add(action.slice('with-'.length));
  if (action in toWorld) toWorld[action]!(world, session);
  else if (action in toSession) toSession[action]!(world, session);
  else if (agent) toAgent[action]!(agent);
}

const quiet = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));

/** "crash a": then all is quiet. "crash a 2": the next comes two microtasks later. "sleep a event": amid the next event. */
async function perform(world: World, step: string): Promise<void> {
  const [action = '', session = '', moment] = step.split(' ');
  if (moment === 'event') world.atNextEvent = () => act(world, action, session);
  else act(world, action, session);
  for (let task = 0; task < Number(moment); task++) await Promise.resolve();
  if (moment) return;
  await quiet();
  check(world);
}

/** Answers the rule that the history breaks, if it breaks one. */
export async function play(nextStep: (world: World) => string | undefined): Promise<string | undefined> {
  const world = new World();
  world.begin();
  try {
    for (let step = nextStep(world); step; step = nextStep(world)) await perform(world, step);
    await comeToRest(world);
    for (const session of world.sessions) await proveUsable(world, session);
  } catch (failure) {
    return (failure as Error).message;
  }
}

/** Something that can happen now. */
export function suggest(world: World, random: () => number): string {
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const session = pick(world.sessions);
  const answer = pick(['succeeds', 'succeeds', 'fails', 'stays-unclear']);
  const groups = [
    world.calls.map(({ kind }) => `${kind}-${answer}`),
    world.calls.map(({ kind }) => `${kind}-succeeds`),
    world.agentOf(session) ? Object.keys(toAgent) : [],
    world.controller.getRuntime(sessionOf(session)) ? Object.keys(toSession) : [],
    world.account ? ['submit'] : ['sign-in'],
    Object.keys(toWorld),
  ];
  const action = pick(pick(groups.filter((group) => group.length > 0)));
  const moments = [' 0', ' 1', ' 2', ' 3', ' 5', ' 8', ' 13', ' 21', action in toAgent ? '' : ' event'];
  return `${action} ${session}${random() < 0.6 ? '' : pick(moments)}`;
}

function demand(holds: boolean, rule: string): void {
  if (!holds) throw new Error(rule);
}

function check(world: World): void {
  if (world.failure) throw new Error(world.failure);
  world.rest();
  for (const session of world.sessions) demand(world.isShown(sessionOf(session)), 'the page shows another state');
  for (const { resisting, account } of world.agents.filter(({ alive }) => alive)) {
    demand(resisting || !world.endedAccounts.has(account), 'a process outlives its sign-in');
  }
  for (const { sent } of world.submits) demand(sent <= 1, 'a message was sent twice');
  for (const { endings } of world.prompts) demand(endings <= 1, 'a question was ended twice');
}

/** The outside answers, the agents work on and the user cancels what hangs, until nothing is left to do. */
async function finishWork(world: World, continueQueues: boolean): Promise<void> {
  world.atNextEvent = undefined;
  const isOpen = ({ agent, kind }: World['calls'][number]): boolean =>
    !agent || (agent.alive && (!agent.deaf || kind === 'kill'));
  for (let round = 0, calm = 0; calm < 6 && !(calm > 1 && world.isAtRest); round++, calm++) {
    demand(round < 1000, 'the work never ends');
    await quiet();
    for (let call = world.calls.find(isOpen); call; call = world.calls.find(isOpen), calm = 0) {
      world.answer(call, 'succeeds');
      await quiet();
      check(world);
    }
    for (const agent of world.agents.filter(({ alive, deaf, turn, inbox }) => alive && !deaf && (turn || inbox[0]))) {
      if (agent.turn) agent.endTurn('completed');
      else agent.beginTurn();
      calm = 0;
    }
    for (const session of world.sessions) {
      if (world.agentOf(session)?.deaf) act(world, 'cancel-turn', session);
      const record = world.controller.getRuntime(sessionOf(session));
      if (continueQueues && record && !record.snapshot.selection) act(world, 'change-model', session);
      if (continueQueues) act(world, 'continue-queue', session);
      act(world, 'answer-question', session);
    }
    world.wait(60_000);
    check(world);
  }
  await quiet();
  for (const { answers } of world.submits) demand(answers.length === 1, 'a submit was never answered');
  demand(world.endingAccounts.size === 0, 'a sign-out never ends');
  demand(world.open.size === 0, `never answered: ${[...world.open.values()].join()}`);
}

/** Once all queues may go on, no message is left and the page shows what is. */
async function comeToRest(world: World): Promise<void> {
  await finishWork(world, false);
  await finishWork(world, true);
  for (const { operationId, account, sent, answers } of world.submits) {
    const fateIsKnown = world.settled.has(operationId) || world.endedAccounts.has(account);
    demand(answers[0] !== 'accepted' || sent === 1, 'a message was accepted but not sent');
    demand(answers[0] !== 'queued' || fateIsKnown, 'a queued message was lost');
  }
  for (const { agent, endings } of world.prompts) {
    demand(endings === 1 || world.isDraft(agent), 'a question was never ended');
  }
  for (const agent of world.agents.filter((one) => one.alive && world.isDraft(one))) {
    const first = world.submits.find(({ session }) => session === agent.session.nativeSessionId);
    demand(agent.resisting || first?.answers[0] === 'accepted', 'a refused draft leaves a process behind');
  }
  for (const session of world.sessions) {
    const snapshot = world.controller.getRuntimeSnapshot(sessionOf(session));
    if (!snapshot) continue;
    const expected = world.agentOf(session) ? ['running'] : ['sleeping', 'stopped'];
    demand(expected.includes(snapshot.processState), 'the process state is wrong');
    demand(snapshot.queue.length === 0, 'a message stays in the queue');
    demand(snapshot.currentTurn?.status !== 'running', 'a turn is shown that nobody runs');
  }
}

async function proveUsable(world: World, session: string): Promise<void> {
  world.begin();
  if (!world.isReachable(session)) return;
  if (world.agentOf(session)?.deaf) {
    world.submit(session); // It takes one message to find out.
    await comeToRest(world);
  }
  const { answers } = world.submit(session);
  await comeToRest(world);
  demand(answers[0] === 'accepted', 'a session cannot be used any more');
}

// ---- Random histories ----

const slowThings = ['servers', 'preferences', 'ownership', 'storage', 'files', 'index', 'answers'];
const habits = [...slowThings.map((thing) => `slow-${thing}`), 'eager-agents', 'mute-agents'];

function generator(seed: number): () => number {
  return () => {
    seed = (seed + 0x6d2b79f5) | 0;
    let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

export function replay(history: readonly string[]): Promise<string | undefined> {
  const steps = history.values();
  return play(() => steps.next().value);
}

/** Answers the broken rule with the shortest history that breaks it. */
export async function playRandom(seed: number): Promise<{ rule: string; history: string[] } | undefined> {
  const random = generator(seed);
  const history: string[] = [];
  const length = 5 + random() * 75;
  const special = habits.filter(() => random() < 0.15).map((habit) => `with-${habit}`);
  const rule = await play((world) => {
    if (history.length >= length) return undefined;
    const step = special[history.length] ?? suggest(world, random);
    history.push(step);
    return step;
  });
  return rule === undefined ? undefined : { rule, history: await shrink(history, rule) };
}

/** Leaves out whatever the history does not need to break the same rule. */
async function shrink(history: string[], rule: string): Promise<string[]> {
  for (let size = history.length; size > 0; size >>= 1) {
    for (let at = 0; at < history.length;) {
      const shorter = history.toSpliced(at, size);
      if ((await replay(shorter)) === rule) history = shorter;
      else at += size;
    }
  }
  return history;
}
