/*
 * A small Claude Code for tests. It speaks the same JSON lines, keeps its sessions in the same files, and plays what the
 * user types, one command a line:
 *
 *   say: TEXT              an answer; any other line is said as it stands
 *   slow: N                N words, 50 ms apart
 *   run: COMMAND           a shell command, which is asked for but never run
 *   read: PATH             a file, which is asked for but never read
 *   write: PATH TEXT       a file, really written
 *   ask                    a question to the user      exitplan          a plan to approve
 *   plan                   a plan of two steps, the first done
 *   agent: TEXT            a subagent that says TEXT
 *   bg: MS                 a task in the background; when it ends, a turn begins by itself
 *   fail                   the turn ends in an error
 *   /model NAME            another model from now on   drift: NAME       the same, but nobody asked for it
 *
 * and how it misbehaves:
 *
 *   hang                   says nothing more until it is interrupted
 *   deaf                   ignores interrupts from now on
 *   stay                   ignores the end of its input and polite signals from now on
 *   stuck                  stops reading its input
 *   silent                 answers no more requests of the host
 *   refuse: SUBTYPE        answers such requests with an error
 *   crash: CODE            ends at once
 *   child                  starts a process of its own that outlives it, and says its id
 *   flood: N               N pieces of text without a pause
 *   garbage                lines that are no JSON objects
 *   split: TEXT            says it byte by byte
 *   leak                   prints its key to the error output, in two halves
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

type Json = Record<string, unknown>;

const VERSION = '2.1.277';
const args = process.argv.slice(2);
/**
 * The argument after the name; undefined when the name is absent or stands last.
 */
const option = (name: string): string | undefined => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined);

// These questions are answered before the session is looked at, so they neither need nor create a
// transcript. `finish` can be called above its declaration because function declarations are
// hoisted.
if (args.includes('--version')) finish(`${VERSION} (Claude Code)`);
if (args[0] === 'auth') finish('{"loggedIn": true}');
if (args[0] === 'plugin') finish('[]');

function finish(text: string): never {
  console.log(text);
  process.exit();
}

// ---- The session and its file ----

const resumes = args.includes('--resume');
const sessionId = option('--resume') ?? option('--session-id') ?? randomUUID();
/**
 * Each character other than an ASCII letter or digit becomes a hyphen: `/tmp/my_app` gives
 * `-tmp-my-app`.
 */
const folder = process.cwd().replace(/[^a-zA-Z0-9]/g, '-');
const transcript = join(homedir(), '.claude', 'projects', folder, `${sessionId}.jsonl`);

// Fails in both directions: a session to resume must have a file already, and a new one must not.
if (resumes !== existsSync(transcript)) {
  const unknown = `No conversation found with session ID: ${sessionId}`;
  console.error(resumes ? unknown : `Session ID ${sessionId} is already in use.`);
  process.exit(1);
}
/**
 * The chain of entries goes on where the file ends. The last match is the `uuid` of the last
 * entry, because `store` writes that member at the very end of a line; `parentUuid` does not
 * match, as the pattern wants a quotation mark right before `uuid`.
 */
let lastUuid = resumes
  ? readFileSync(transcript, 'utf8')
      .match(/(?<="uuid":")[^"]+/g)
      ?.at(-1)
  : undefined;

/**
 * Appends an entry that points to the one before it. What a subagent says carries a parent tool
 * call and is left out, so the chain holds the main conversation only. `lastUuid` moves on after
 * the write, which makes this entry the parent of the next.
 */
function store(line: Json): void {
  if (line.parent_tool_use_id || args.includes('--no-session-persistence')) return;
  const { type, message, uuid, tool_use_result: toolUseResult } = line;
  const place = { userType: 'external', entrypoint: 'sdk-ts', cwd: process.cwd(), sessionId, version: VERSION };
  const entry = { parentUuid: lastUuid ?? null, isSidechain: false, type, message, toolUseResult, ...place };
  mkdirSync(dirname(transcript), { recursive: true });
  appendFileSync(transcript, `${JSON.stringify({ ...entry, timestamp: new Date().toISOString(), uuid })}\n`);
  lastUuid = String(uuid);
}

// ---- Lines to the host ----

const write = (line: Json): void => void process.stdout.write(`${JSON.stringify(line)}\n`);
/**
 * The session and a fresh `uuid` come last and therefore win over members of the same name in
 * `more`.
 */
const tell = (type: string, more: Json): void => write({ type, ...more, session_id: sessionId, uuid: randomUUID() });
const system = (subtype: string, more: Json): void => tell('system', { subtype, ...more });

const usage = { input_tokens: 100, cache_creation_input_tokens: 0, cache_read_input_tokens: 0, output_tokens: 10 };

/** What somebody says in the conversation, and thus in the session's file. */
function message(said: { role: 'user' | 'assistant'; content: unknown } & Json, more: Json = {}): void {
  // `more` comes after the defaults and may replace them: `takeMessage` puts in the host's own
  // `uuid`, `stream` the parent tool call. Printed line and stored entry share one `uuid`, so the
  // host can find in the file what it has read.
  const line = { type: said.role, message: said, parent_tool_use_id: null, uuid: randomUUID(), ...more };
  write({ ...line, session_id: sessionId });
  store(line);
}

// ---- What the host asks and sets ----

interface Settings extends Json {
  model?: string;
  effortLevel?: string;
  env: Json;
}
interface ControlRequest {
  subtype: string;
  settings: Settings;
  mode: string;
  servers: Json;
  task_id: string;
}

const settings: Settings = { env: {}, ...(JSON.parse(option('--settings') ?? '{}') as Json) };
let permissionMode = option('--permission-mode') ?? 'default';
let servers: Json = {};
/**
 * Asked anew at each use, because `apply_flag_settings` and `drift` change the model while the
 * process runs.
 */
const model = (): string => settings.model ?? process.env.ANTHROPIC_MODEL ?? 'fake-model';

function setMode(mode: string): void {
  permissionMode = mode;
  // Put off until the running code is through, so that the answer to `set_permission_mode` goes
  // out before the status line. The mode is read only then: two quick changes report the later one
  // twice.
  setImmediate(() => system('status', { status: null, permissionMode }));
}

/**
 * Handlers by subtype; what one returns becomes the `response` of the answer. The table is changed
 * at run time, as `refuse` deletes from it.
 */
const controls: Record<string, (request: ControlRequest) => Json | void> = {
  initialize: () => ({ commands: [], agents: [], models: [] }),
  apply_flag_settings({ settings: { env, ...others } }) {
    Object.assign(settings, others);
    // Variables are merged one by one, so a patch that names a single variable keeps the others.
    // The remaining settings are replaced whole.
    Object.assign(settings.env, env);
  },
  get_settings: () => ({ effective: settings, applied: { model: model(), effort: settings.effortLevel ?? null } }),
  set_permission_mode({ mode }) {
    setMode(mode);
    return { mode };
  },
  interrupt() {
    // Aborts the controller of the latest turn. Between turns this has no effect on the next one,
    // which makes a controller of its own. A deaf process still answers the request with success.
    if (!habits.isDeaf) turn.abort();
    return { still_queued: [] };
  },
  mcp_set_servers(request) {
    // Both differences must be taken before `servers` is replaced. With a and b present and b and
    // c requested, c is added and a removed.
    const added = Object.keys(request.servers).filter((name) => !(name in servers));
    const removed = Object.keys(servers).filter((name) => !(name in request.servers));
    servers = request.servers;
    return { added, removed, errors: {} };
  },
  mcp_status: () => ({ mcpServers: Object.keys(servers).map((name) => ({ name, status: 'connected' })) }),
  mcp_toggle: () => {},
  reload_skills() {
    const folder = '.claude/skills';
    const names = ['tidy', ...(existsSync(folder) ? readdirSync(folder) : [])];
    const skills = names.map((name) => ({ name, description: `Calls ${name}`, argumentHint: '' }));
    // This line goes out before the answer to the request, which is written only when the handler
    // has returned.
    system('commands_changed', { commands: skills });
    return { skills };
  },
  reload_plugins: () => ({ commands: [], agents: [], plugins: [], mcpServers: [], error_count: 0 }),
  // Aborts the wait in `runInBackground`, which then reports the end itself. An unknown id is
  // passed over and still answered with success.
  stop_task: ({ task_id: id }) => tasks.get(id)?.abort(),
  get_context_usage: () => ({
    model: model(),
    totalTokens: 100,
    rawMaxTokens: 200_000,
    categories: [{ name: 'Messages', tokens: 100, kind: 'used' }],
  }),
  generate_session_title: () => ({ title: 'A small errand' }),
};

/**
 * Handlers run synchronously, so the answers leave in the order of the requests. A subtype without
 * a handler, be it unknown or deleted by `refuse`, gets the error; a silent process neither
 * answers nor carries out the request.
 */
function answerRequest(id: string, request: ControlRequest): void {
  if (habits.isSilent) return;
  const control = controls[request.subtype];
  const error = `Unsupported control request subtype: ${request.subtype}`;
  const outcome = control ? { subtype: 'success', response: control(request) } : { subtype: 'error', error };
  write({ type: 'control_response', response: { request_id: id, ...outcome } });
}

interface Permission {
  behavior: 'allow' | 'deny';
  updatedInput: Json;
  updatedPermissions?: { type: string; mode: string }[];
  message?: string;
}
/**
 * Open questions by request id; `take` calls the function when the host answers. Entries stay, but
 * a second answer to the same id changes nothing, because a promise settles once.
 */
const prompts = new Map<string, (answer: Permission) => void>();

/** Asks the host and waits for its answer; an interrupt withdraws the question. */
async function askHost(tool: string, input: Json, toolUseId: string): Promise<Permission> {
  const id = randomUUID();
  // The function is registered before the request is written, so no answer can come too early for
  // it.
  const answer = new Promise<Permission>((settle) => prompts.set(id, settle));
  const request = { subtype: 'can_use_tool', tool_name: tool, display_name: tool, input, tool_use_id: toolUseId };
  // For other tools the host gets a change of mode to suggest. If it sends that back in
  // `updatedPermissions`, `useTool` applies it.
  const more = ['AskUserQuestion', 'ExitPlanMode'].includes(tool)
    ? { requires_user_interaction: true }
    : { permission_suggestions: [{ type: 'setMode', mode: 'acceptEdits', destination: 'session' }] };
  write({ type: 'control_request', request_id: id, request: { ...request, ...more } });
  try {
    return await unlessInterrupted(answer);
  } catch (error) {
    // Tells the host that its answer is no longer wanted. The error goes on to `playTurn`, which
    // ends the turn as interrupted.
    write({ type: 'control_cancel_request', request_id: id });
    throw error;
  }
}

// ---- Turns ----

let turn = new AbortController();
let lastTurn: Promise<void> = Promise.resolve();
let cost = 0;

/**
 * Queues work behind everything queued before, so turns do not overlap. Work that rejects keeps
 * what is queued after it from running; `playTurn` therefore catches interrupts and `FAILURE`
 * itself.
 */
const inTurn = (work: () => Promise<void>): Promise<void> => (lastTurn = lastTurn.then(work));

function unlessInterrupted<T>(work: Promise<T>): Promise<T> {
  // Taken at the call, so that a wait stays bound to its own turn even when `turn` has been
  // replaced. An interrupt ends only the waiting; `work` itself is not cancelled.
  const { signal } = turn;
  const interrupted = new Promise<never>((_, stop) => {
    signal.addEventListener('abort', () => stop(signal.reason as Error));
  });
  return Promise.race([work, interrupted]);
}

/**
 * Frames the work with the `init` line and the `result` line. Work ends early by throwing: an
 * interrupt and `FAILURE` become an error result, while any other error is passed on and no result
 * is told.
 */
async function playTurn(work: () => Promise<void>, more: Json = {}): Promise<void> {
  turn = new AbortController();
  const tools = ['Task', 'AskUserQuestion', 'Bash', 'Write'];
  system('init', { cwd: process.cwd(), model: model(), permissionMode, tools, mcp_servers: [], slash_commands: [] });
  system('status', { status: 'requesting' });
  let end: Json = { subtype: 'success', is_error: false, stop_reason: 'end_turn', terminal_reason: 'completed' };
  try {
    await work();
  } catch (error) {
    // The signal is asked first, so whatever is thrown after an interrupt counts as the interrupt.
    if (turn.signal.aborted)
      message({ role: 'user', content: [{ type: 'text', text: '[Request interrupted by user]' }] });
    else if (error !== FAILURE) throw error;
    const reason = turn.signal.aborted ? 'aborted_streaming' : 'api_error';
    end = { subtype: 'error_during_execution', is_error: true, stop_reason: null, terminal_reason: reason };
  }
  // The sum for the whole process, not for the turn: 0.005 after the first, 0.01 after the second.
  cost += 0.005;
  tell('result', { ...end, ...more, result: '', num_turns: 1, duration_ms: 10, total_cost_usd: cost, usage });
}

/**
 * Tells `queued` at once, even during another turn, and `started` when its own turn comes. The
 * message is repeated under the host's `uuid` and stored before its lines are played, so it
 * precedes the answers in the file.
 */
function takeMessage(uuid: string, content: { text?: string }[]): void {
  const tellState = (state: string): void => tell('command_lifecycle', { command_uuid: uuid, state });
  tellState('queued');
  void inTurn(async () => {
    tellState('started');
    await playTurn(async () => {
      message({ role: 'user', content }, { uuid, isReplay: true });
      await play(content.map(({ text = '' }) => text).join('\n'));
    });
    // `turn` is still this message's controller, since the next turn waits for this function to
    // end. A turn that failed without an interrupt is told as `completed`, too.
    tellState(turn.signal.aborted ? 'cancelled' : 'completed');
  });
}

type Block = { type: 'text'; text: string } | { type: 'tool_use'; id: string; name: string; input: Json };
interface Manner {
  pauseMs?: number;
  /** The tool call of the subagent that speaks. */
  parent?: string | null;
}

/** Streams a block, then tells it whole. */
async function stream(block: Block, { pauseMs = 0, parent = null }: Manner = {}): Promise<void> {
  const event = (type: string, more: Json = {}): void =>
    tell('stream_event', { event: { type, ...more }, parent_tool_use_id: parent });
  const isText = block.type === 'text';
  // The block starts out empty, and the deltas fill it.
  const start = isText ? { ...block, text: '' } : { ...block, input: {} };
  // Each piece is a word with the white space before it: `a b c` becomes `a`, ` b` and ` c`. A
  // tool's input goes out as one piece of JSON.
  const deltas = isText
    ? (block.text.match(/\s*\S+/g) ?? []).map((text) => ({ type: 'text_delta', text }))
    : [{ type: 'input_json_delta', partial_json: JSON.stringify(block.input) }];

  const answer = { id: `msg_${randomUUID()}`, type: 'message', role: 'assistant', model: model(), usage } as const;
  event('message_start', { message: { ...answer, content: [] } });
  event('content_block_start', { index: 0, content_block: start });
  for (const delta of deltas) {
    event('content_block_delta', { index: 0, delta });
    // The only place where a stream can be interrupted; without a pause the loop runs through in
    // one go. An interrupt here skips the whole message below, so the file gets nothing of the
    // unfinished answer.
    if (pauseMs) await unlessInterrupted(delay(pauseMs));
  }
  // The whole message bears the same id as `message_start` and goes out before the block is
  // closed.
  message({ ...answer, content: [block] }, { parent_tool_use_id: parent });
  event('content_block_stop', { index: 0 });
  event('message_delta', { delta: { stop_reason: isText ? 'end_turn' : 'tool_use' }, usage });
  event('message_stop');
}

const say = (text: string, manner?: Manner): Promise<void> => stream({ type: 'text', text }, manner);

interface ToolOutcome {
  content?: unknown;
  /** What the agent keeps for itself of the result. */
  native?: Json;
}
type Tool = (id: string, input: Json) => ToolOutcome | Promise<ToolOutcome>;

/** Calls a tool, after a question to the host unless it is free, and tells what came of it. */
async function useTool(name: string, input: Json, isFree: boolean, work: Tool = () => ({})): Promise<void> {
  const id = `toolu_${randomUUID()}`;
  await stream({ type: 'tool_use', id, name, input });
  // A free tool gets the answer that a consenting host would give, so both ways go on alike.
  const answer: Permission = isFree ? { behavior: 'allow', updatedInput: input } : await askHost(name, input, id);
  // The new mode holds before the work begins, and so for the next tool of the same turn.
  for (const { type, mode } of answer.updatedPermissions ?? []) if (type === 'setMode') setMode(mode);
  const isAllowed = answer.behavior === 'allow';
  // The work receives the input as the host sent it back, not as it was asked for; the answers to
  // `ask` arrive that way. After a refusal the work is not begun, and the host's message becomes
  // the content of the result.
  const { content = 'Done.', native } = isAllowed ? await work(id, answer.updatedInput) : { content: answer.message };
  const result = { type: 'tool_result', tool_use_id: id, content, is_error: !isAllowed };
  message({ role: 'user', content: [result] }, { tool_use_result: native });
}

const tasks = new Map<string, AbortController>();

/**
 * Runs beside the turns and touches their queue only at the end. A task that is stopped reports
 * this but starts no turn.
 */
async function runInBackground(ms: number, toolUseId: string): Promise<void> {
  const stop = new AbortController();
  const id = randomUUID().slice(0, 8);
  const task = { task_id: id, task_type: 'local_bash', description: `Wait ${ms} ms` };
  tasks.set(id, stop);
  system('background_tasks_changed', { tasks: [task] });
  system('task_started', { ...task, tool_use_id: toolUseId, is_backgrounded: true });
  // The wait gives false when its time is up and rejects when it is aborted, which becomes true.
  const isStopped = await delay(ms, false, { signal: stop.signal }).catch(() => true);
  const status = isStopped ? 'stopped' : 'completed';
  system('background_tasks_changed', { tasks: [] });
  // A stopped task has two names: `killed` in this patch and `stopped` in the notification below.
  system('task_updated', { task_id: id, patch: { status: isStopped ? 'killed' : status, end_time: Date.now() } });
  system('task_notification', { task_id: id, tool_use_id: toolUseId, status, summary: task.description });
  if (isStopped) return;
  // Queued like a message from the host, so the turn waits for one that is still being played.
  await inTurn(async () => {
    await delay(50); // It takes a moment.
    await playTurn(() => say('The task has ended.'), { origin: { kind: 'task-notification' } });
  });
}

// ---- Commands ----

const FAILURE = new Error('the turn fails');
/**
 * Switched on by commands and not switched off again; `interrupt`, `answerRequest` and the end of
 * the input look at them.
 */
const habits = { isDeaf: false, isSilent: false, stays: false };

/**
 * What the user can type, by its first word. `play` waits for a promise that is returned, so a
 * command that returns nothing is over at once.
 */
const commands: Record<string, (argument: string) => void | Promise<void>> = {
  say: (text) => say(text),
  slow: (count) => say('word '.repeat(Number(count)), { pauseMs: 50 }),
  // Without work of its own the tool answers `Done.`, also for a command that was allowed.
  run: (command) => useTool('Bash', { command, description: `Run ${command}` }, permissionMode === 'bypassPermissions'),
  read: (path) => useTool('Read', { file_path: path }, false),
  write(argument) {
    // The path ends at the first white space: `a.txt hello there` writes `hello there` and a line
    // break to `a.txt`.
    const [, path = '', text = ''] = /^(\S+)\s*(.*)$/.exec(argument) ?? [];
    const [filePath, content] = [resolve(path), `${text}\n`];
    // Asks in the mode `default` only; any other mode lets it write at once.
    return useTool('Write', { file_path: filePath, content }, permissionMode !== 'default', () => {
      writeFileSync(filePath, content);
      const native = { type: 'create', filePath, content, structuredPatch: [], originalFile: null };
      return { content: `File created successfully at: ${filePath}`, native };
    });
  },
  ask() {
    const options = ['Red', 'Blue'].map((label) => ({ label, description: `A ${label.toLowerCase()} one` }));
    const questions = [{ question: 'Which colour?', header: 'Colour', multiSelect: false, options }];
    return useTool('AskUserQuestion', { questions }, false, (_, { answers }) => ({
      content: `The answers are ${JSON.stringify(answers)}`,
      native: { questions, answers },
    }));
  },
  exitplan: () => useTool('ExitPlanMode', { plan: '# Plan\n\n1. Look\n2. Change' }, false),
  async plan() {
    for (const [id, subject] of Object.entries({ 1: 'First step', 2: 'Second step' })) {
      await useTool('TaskCreate', { subject, description: subject }, true, () => ({
        native: { task: { id, subject } },
      }));
    }
    const native = { success: true, taskId: '1', updatedFields: ['status'] };
    await useTool('TaskUpdate', { taskId: '1', status: 'completed' }, true, () => ({ native }));
  },
  agent(prompt) {
    const errand = { description: 'A small errand', subagent_type: 'general-purpose', prompt };
    return useTool('Agent', { ...errand, run_in_background: false }, true, async (parent) => {
      const task = { task_id: randomUUID().slice(0, 8), tool_use_id: parent };
      system('task_started', { ...task, ...errand, is_backgrounded: false, task_type: 'local_agent' });
      // With the parent's id these words reach the host but not the transcript. The tool's result,
      // which repeats them, is stored.
      await say(prompt, { parent });
      system('task_updated', { ...task, patch: { status: 'completed', end_time: Date.now() } });
      system('task_notification', { ...task, status: 'completed', summary: prompt });
      return { content: [{ type: 'text', text: prompt }] };
    });
  },
  bg: (ms) =>
    useTool('Bash', { command: `sleep ${ms}`, description: 'Wait', run_in_background: true }, true, (id) => {
      // Not waited for, so the tool's result and the end of the turn can come while the task still
      // runs.
      void runInBackground(Number(ms), id);
      return { content: 'Command running in background.' };
    }),
  // Must be this very object: `playTurn` compares by identity and passes on any other error.
  fail: () => Promise.reject(FAILURE),
  drift: (name) => void (settings.model = name),

  // The promise does not settle, so only an interrupt ends it; after `deaf` an interrupt does not
  // either.
  hang: () => unlessInterrupted(new Promise(() => {})),
  deaf: () => void (habits.isDeaf = true),
  silent: () => void (habits.isSilent = true),
  refuse(subtype) {
    delete controls[subtype];
  },
  // Three things are needed: the flag keeps the end of the input from exiting, the listener
  // replaces the signal's default effect, and the timer keeps the event loop busy.
  stay() {
    habits.stays = true;
    process.on('SIGTERM', () => {});
    setInterval(() => {}, 1000);
  },
  stuck() {
    process.stdin.pause();
    // With nothing to wait for it would end.
    setInterval(() => {}, 1000);
  },
  // A bare `crash` exits with 1. `crash: 0` exits with 0, because the text `0` is truthy.
  crash: (code) => process.exit(Number(code || 1)),
  // The child inherits the output streams, so a host that waits for them to close waits for the
  // child, even after this process has gone.
  child: () => say(`child ${spawn('sleep', ['60'], { stdio: 'inherit' }).pid}`),
  flood: (count) => say('x '.repeat(Number(count))),
  garbage: () => void process.stdout.write('not json\n[1]\n42\n\n'),
  async split(text) {
    const line = { type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text }] } };
    // Waits for each byte to be written, so a character of several bytes, such as the two of `é`,
    // can reach the host in pieces. The line bypasses `message`: it has no `uuid` and is not
    // stored.
    for (const byte of Buffer.from(`${JSON.stringify(line)}\n`)) {
      await new Promise((written) => process.stdout.write(Buffer.of(byte), written));
    }
  },
  async leak() {
    const key = process.env.ANTHROPIC_API_KEY ?? '';
    process.stderr.write(`The key is ${key.slice(0, 5)}`);
    // The pause lets the halves arrive as separate chunks, so a search within one chunk does not
    // find the whole key.
    await delay(20);
    process.stderr.write(`${key.slice(5)}, keep it.\n`);
  },
};

/**
 * Plays the lines one after another; one that throws, by an interrupt or by `fail`, drops those
 * after it.
 */
async function play(script: string): Promise<void> {
  for (const typed of script.split('\n')) {
    const line = typed.replace(/^\/model /, 'drift: ');
    // A line is a command only if it is one word, alone or before a colon. `hello there` does not
    // match, and `Note: x` names no command, so both are said in full. Asking for own members
    // keeps words such as `constructor` from being taken for commands.
    const [, word = '', argument = ''] = /^(\w+)(?::\s*([^]*))?$/.exec(line.trim()) ?? [];
    await (Object.hasOwn(commands, word) ? commands[word]?.(argument) : say(line));
  }
}

// ---- Lines from the host ----

type HostLine =
  | { type: 'control_request'; request_id: string; request: ControlRequest }
  | { type: 'control_response'; response: { request_id: string; response: Permission } }
  | { type: 'user'; uuid: string; message: { content: { text?: string }[] } };

/**
 * An answer to an id that nobody asked about is passed over.
 */
function take(line: HostLine): void {
  if (line.type === 'control_request') answerRequest(line.request_id, line.request);
  else if (line.type === 'control_response') prompts.get(line.response.request_id)?.(line.response.response);
  else takeMessage(line.uuid, line.message.content);
}

// Played to the end before the input is listened to, and outside a turn, so without `init` and
// `result` lines. A `silent` or `refuse` given here thus holds from the host's first request.
if (process.env.FAKE_CLAUDE) await play(process.env.FAKE_CLAUDE);

let rest = '';
process.stdin.setEncoding('utf8');
process.stdin.on('data', (text: string) => {
  // A chunk may end within a line. After `{"a":1}` with its line break and then `{"b"`, the first
  // part is taken and the second waits in `rest` for the next chunk. Each complete line has to be
  // JSON, as the parser throws on anything else, even an empty line.
  const lines = (rest + text).split('\n');
  rest = lines.pop() ?? '';
  for (const line of lines) take(JSON.parse(line) as HostLine);
});
process.stdin.on('end', () => {
  // Ends at once, even in the middle of a turn or with tasks in the background.
  if (!habits.stays) process.exit();
});
