import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

/*
 * A small Codex app-server that does what the user types, one command a line:
 *
 *   say: TEXT        an answer; any other line is said as it stands
 *   run: COMMAND     a command that asks for approval and is only pretended
 *   serve            a command that runs until it is terminated
 *   edit: PATH       a file change that asks for approval
 *   ask              a question
 *   form             an MCP server wants a form filled in
 *   plan             a plan of two steps
 *   late             the turn begins a moment after its message was taken
 *   hang             nothing more until the turn is interrupted
 *   deaf             nothing more, and interrupts are not answered
 *   flood: N         N lines of output
 *   refuse           the turn is not accepted
 *   mute             the turn is played, but never accepted
 *   taken            the message itself is told
 *   agent            a subagent that works until it is interrupted
 *   fail             the turn fails, and ends a moment later
 *   crash            the process ends with code 3
 *
 * MCP servers start at once; one whose name begins with "broken" fails, with "slow" it never gets ready.
 */

export type FakeCodexFault =
  /** Never answers. */
  | 'hang_at_start'
  | 'crash_at_start'
  /** Answers nothing but the handshake. */
  | 'hang_at_thread'
  /** Stays when its input has ended. */
  | 'ignore_end'
  /** Leaves a process behind that holds its output open. Its id is in the file "grandchild" of the home folder. */
  | 'leave_grandchild'
  /** Does not tell that settings have changed. */
  | 'silent_settings'
  /** A terminal has every thread. */
  | 'open_elsewhere';

/** Puts a program in the folder that can be started in place of Codex. */
export async function installFakeCodex(folder: string, ...faults: FakeCodexFault[]): Promise<string> {
  const program = join(folder, ['codex', ...faults].join('-'));
  const command = [process.execPath, fileURLToPath(import.meta.url)].map((word) => `'${word}'`).join(' ');
  await mkdir(folder, { recursive: true });
  await writeFile(program, `#!/bin/sh\nFAKE_CODEX='${faults.join(' ')}' exec ${command} "$@"\n`);
  await chmod(program, 0o755);
  return program;
}

type Json = Record<string, unknown>;
interface Turn {
  threadId: string;
  turnId: string;
  /** By which the message is known to whoever has sent it. */
  clientId: unknown;
  interrupted: AbortController;
}

const faults = (process.env.FAKE_CODEX ?? '').split(' ');
const has = (fault: FakeCodexFault): boolean => faults.includes(fault);
const home = process.env.CODEX_HOME ?? '.';
const threadFile = (threadId: unknown): string => join(home, 'fake-threads', String(threadId));
const archiveFile = (threadId: unknown): string => `${threadFile(threadId)}.archived`;

const openQuestions = new Map<unknown, (answer: Json) => void>();
let running: (Turn & { isDeaf?: boolean }) | undefined;
let hasBegun = false;
/** The item of a command that runs. */
let served = '';
let nextQuestion = 0;

const write = (message: Json): void => void process.stdout.write(`${JSON.stringify(message)}\n`);
const tell = (method: string, params: Json): void => write({ method, params });

class Refusal extends Error {}

/** Nothing is no answer. */
const requests: Record<string, (params: Json) => Json | undefined> = {
  initialize: () => ({ userAgent: 'fake', codexHome: home }),
  'thread/start'({ config, ephemeral }) {
    const id = randomUUID();
    mkdirSync(join(home, 'fake-threads'), { recursive: true });
    if (!ephemeral) writeFileSync(threadFile(id), '');
    return openThread(id, config);
  },
  'thread/archive'({ threadId }) {
    renameSync(threadFile(threadId), archiveFile(threadId));
    return {};
  },
  'thread/unarchive'({ threadId }) {
    renameSync(archiveFile(threadId), threadFile(threadId));
    return {};
  },
  'thread/resume'({ threadId, config }) {
    if (existsSync(archiveFile(threadId))) throw new Refusal(`session ${threadId} is archived. Unarchive it first.`);
    if (has('open_elsewhere')) throw new Refusal(`thread ${threadId} already has an active writer`);
    if (!existsSync(threadFile(threadId))) throw new Refusal(`no rollout found for thread id ${threadId}`);
    return openThread(threadId, config);
  },
  'turn/start'({ threadId, input, approvalPolicy, sandboxPolicy, clientUserMessageId: clientId }) {
    const script = (input as { text?: string }[]).map(({ text }) => text ?? '').join('\n');
    if (script === 'refuse') throw new Refusal('the turn is refused');
    if (approvalPolicy && !has('silent_settings')) {
      tell('thread/settings/updated', { threadId, threadSettings: { approvalPolicy, sandboxPolicy } });
    }
    const turn = { threadId: String(threadId), turnId: randomUUID(), clientId, interrupted: new AbortController() };
    running = turn;
    hasBegun = false;
    setTimeout(() => void play(turn, script.split('\n')), script.startsWith('late') ? 100 : 0);
    if (script.startsWith('mute')) return undefined;
    return { turn: { id: turn.turnId, status: 'inProgress' } };
  },
  'turn/interrupt'() {
    if (!hasBegun) throw new Refusal('no active turn to interrupt');
    running?.interrupted.abort();
    return {};
  },
  'thread/backgroundTerminals/list': () => ({ data: [{ itemId: served, processId: served }], nextCursor: null }),
  'thread/backgroundTerminals/terminate'({ threadId, processId: id }) {
    tell('item/completed', { threadId, item: { id, type: 'commandExecution', command: 'serve', status: 'failed' } });
    return { terminated: true };
  },
  'skills/list': ({ cwds }) => ({ data: (cwds as string[]).map((cwd) => ({ cwd, skills: [], errors: [] })) }),
};

function openThread(id: unknown, config: unknown): Json {
  const { mcp_servers: servers = {} } = (config ?? {}) as { mcp_servers?: Json };
  setImmediate(() => {
    for (const name of Object.keys(servers)) {
      const report = (status: string, error: string | null = null): void =>
        tell('mcpServer/startupStatus/updated', { threadId: id, name, status, error });
      report('starting');
      if (name.startsWith('broken')) report('failed', 'it is broken');
      else if (!name.startsWith('slow')) report('ready');
    }
  });
  return { thread: { id, path: threadFile(id) } };
}

async function play(turn: Turn, script: string[]): Promise<void> {
  const { threadId, turnId, interrupted } = turn;
  hasBegun = true;
  tell('turn/started', { threadId, turn: { id: turnId, status: 'inProgress' } });
  try {
    for (const line of script) await playLine(turn, line);
  } catch (error) {
    if (!interrupted.signal.aborted) throw error;
  }
  const status = interrupted.signal.aborted ? 'interrupted' : 'completed';
  running = undefined;
  tell('turn/completed', { threadId, turn: { id: turnId, status, items: [], error: null } });
}

async function playLine(turn: Turn, line: string): Promise<void> {
  const [, word = '', argument = ''] = /^(\w+)(?:: *(.*))?$/.exec(line) ?? [];
  const { signal } = turn.interrupted;
  const about = { threadId: turn.threadId, turnId: turn.turnId };
  const itemId = randomUUID();
  const item = (type: string, moment: 'started' | 'completed', content: Json): void =>
    tell(`item/${moment}`, { ...about, item: { id: itemId, type, ...content } });

  /** A step that the user has to allow. */
  const approved = async (method: string, type: string, content: Json, details: Json): Promise<void> => {
    item(type, 'started', { ...content, status: 'inProgress' });
    const { decision } = await question(turn, method, { ...about, itemId, ...details });
    const isAllowed = String(decision).startsWith('accept');
    item(type, 'completed', { ...content, status: isAllowed ? 'completed' : 'declined' });
  };

  switch (word) {
    case 'run': {
      const command = { command: argument, cwd: process.cwd() };
      const availableDecisions = ['accept', { acceptWithExecpolicyAmendment: {} }, 'cancel'];
      return approved('item/commandExecution/requestApproval', 'commandExecution', command, {
        ...command,
        availableDecisions,
      });
    }
    case 'serve':
      served = itemId;
      return item('commandExecution', 'started', { command: 'serve', status: 'inProgress' });
    case 'edit': {
      const changes = [{ path: argument, kind: { type: 'add' }, diff: 'new\n' }];
      return approved('item/fileChange/requestApproval', 'fileChange', { changes }, {});
    }
    case 'ask': {
      const options = ['Red', 'Blue'].map((label) => ({ label, description: `${label}, of course` }));
      const questions = [{ id: 'colour', header: 'Colour', question: 'Which colour?', isSecret: false, options }];
      const { answers } = await question(turn, 'item/tool/requestUserInput', { ...about, itemId, questions });
      return item('agentMessage', 'completed', { text: JSON.stringify(answers) });
    }
    case 'form': {
      const requestedSchema = { type: 'object', properties: { name: { type: 'string' } }, required: ['name'] };
      const form = { ...about, serverName: 'forms', mode: 'form', message: 'Who are you?', requestedSchema };
      const { action } = await question(turn, 'mcpServer/elicitation/request', form);
      return item('agentMessage', 'completed', { text: String(action) });
    }
    case 'plan': {
      const plan = [
        { step: 'Look around', status: 'completed' },
        { step: 'Do it', status: 'inProgress' },
      ];
      return tell('turn/plan/updated', { ...about, explanation: null, plan });
    }
    case 'begin':
      item('agentMessage', 'started', { text: '' });
      tell('item/agentMessage/delta', { ...about, itemId, delta: argument });
      return wait(2 ** 31 - 1, undefined, { signal });
    case 'taken':
      return item('userMessage', 'completed', { clientId: turn.clientId, content: [] });
    case 'agent':
      return tell('turn/started', { threadId: 'subagent', turn: { id: 'errand', status: 'inProgress' } });
    case 'hang':
      return wait(2 ** 31 - 1, undefined, { signal });
    case 'deaf':
      running = undefined;
      return wait(2 ** 31 - 1);
    case 'flood':
      item('agentMessage', 'started', { text: '' });
      for (let count = Number(argument); count > 0; count--) {
        tell('item/agentMessage/delta', { ...about, itemId, delta: `${count} ` });
      }
      return item('agentMessage', 'completed', { text: 'flooded' });
    case 'fail':
      tell('error', { ...about, willRetry: false, error: { message: 'It fails' } });
      return wait(100);
    case 'crash':
      // What is still on its way out would be lost.
      return new Promise(() => process.stdout.write('', () => process.exit(3)));
    default: {
      const text = word === 'say' ? argument : line;
      item('agentMessage', 'started', { text: '' });
      tell('item/agentMessage/delta', { ...about, itemId, delta: text });
      item('agentMessage', 'completed', { text });
    }
  }
}

function question({ interrupted, threadId }: Turn, method: string, params: Json): Promise<Json> {
  const id = nextQuestion++;
  return new Promise((resolve, reject) => {
    interrupted.signal.addEventListener('abort', () => {
      tell('serverRequest/resolved', { threadId, requestId: id });
      reject(new Error('interrupted'));
    });
    openQuestions.set(id, resolve);
    write({ method, id, params });
  });
}

function serve(): void {
  if (process.argv.includes('--version')) return console.log('codex-cli 0.154.0');
  if (has('crash_at_start')) process.exit(3);
  if (has('leave_grandchild')) {
    const { pid } = spawn('sleep', ['600'], { stdio: ['ignore', 'inherit', 'inherit'] });
    writeFileSync(join(home, 'grandchild'), String(pid));
  }
  const input = createInterface({ input: process.stdin });
  input.on('line', (line) => {
    const { method, id, params, result } = JSON.parse(line) as { method?: string; id?: unknown } & Record<string, Json>;
    if (has('hang_at_start') || (has('hang_at_thread') && method !== 'initialize')) return;
    if (!method) return openQuestions.get(id)?.(result ?? {});
    if (id === undefined) return;
    try {
      const result = (requests[method] ?? (() => ({})))(params ?? {});
      if (result) write({ id, result });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      write({ id, error: { code: -32600, message: error.message } });
    }
  });
  input.on('close', () => {
    if (has('ignore_end')) setInterval(() => {}, 60_000);
    else process.exit(0);
  });
}

if (import.meta.main) serve();
