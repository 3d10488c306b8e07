import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { ClaudeSdkMessageSource } from './claude/claude-sdk-message-source.ts';
import { createDefaultHistoryOperations } from './default-operations.ts';
import { SessionOwnershipStore } from './session-ownership.ts';

const SESSIONS = 5000;
const MESSAGES = 10_000;
const FIRST_PAGE_MS = 300;
/** A host that stands still for longer is felt in the window. */
const LONGEST_PAUSE_MS = 50;

export const idOf = (number: number): string => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const longSession = { vendorType: 'claude_code', nativeSessionId: idOf(SESSIONS) } as const;

/** Listing many sessions and opening a long one, beside plainly reading the same files. */
export async function benchHistory(report: (what: string, ratio: number, goal?: number) => void): Promise<void> {
  const home = await mkdtemp(join(tmpdir(), 'history-bench-'));
  const folder = join(home, 'projects', '-work');
  const claudeMessages = new ClaudeSdkMessageSource({ environment: { ...process.env, CLAUDE_CONFIG_DIR: home } });
  try {
    await mkdir(folder, { recursive: true });
    const ownership = new SessionOwnershipStore(home);
    await ownership.mutate('me', () => ({
      version: 3,
      revision: 1,
      sessions: Array.from({ length: SESSIONS + 1 }, owned),
    }));
    for (let number = 0; number < SESSIONS; number++) await storeSession(folder, number, 4);
    await storeSession(folder, SESSIONS, MESSAGES);
    const { index, operations } = createDefaultHistoryOperations({
      homeDirectory: home,
      claudeMessages,
      codexThreads: { readThread: async () => ({}) },
      ownership,
      remoteCaller: { current: () => undefined },
    });
    const firstPage = () =>
      operations.listSessions({ scope: 'working_directory', workingDirectory: '/work', pageSize: 30 }, 'me');

    const readAll = async (): Promise<void> => {
      for (const file of await readdir(folder)) await readFile(join(folder, file), 'utf8');
    };
    await claudeMessages.listSessions();
    const plainly = await measure(readAll);
    const indexed = await measure(() => index.reload());
    report(`listing ${SESSIONS} sessions, beside reading their files`, indexed.durationMs / plainly.durationMs);
    const listed = await measure(firstPage);
    report(`their first page after that, of ${FIRST_PAGE_MS} ms`, listed.durationMs / FIRST_PAGE_MS, 1);

    const parse = async (): Promise<unknown[]> => {
      const text = await readFile(join(folder, `${longSession.nativeSessionId}.jsonl`), 'utf8');
      return text
        .trimEnd()
        .split('\n')
        .map((line): unknown => JSON.parse(line));
    };
    const open = () => operations.listMessages({ session: longSession, itemsView: 'full' }, undefined, 'me');
    const opened = await open();
    if (!opened.ok || opened.data.turns.length !== MESSAGES / 4) throw new Error('The session does not read back');
    const [ours, parsed] = [await measure(open), await measure(parse)];
    report(`opening a session of ${MESSAGES} messages, beside parsing its file`, ours.durationMs / parsed.durationMs);
    report(`standstill of the host meanwhile, of ${LONGEST_PAUSE_MS} ms`, ours.longestPauseMs / LONGEST_PAUSE_MS, 1);
  } finally {
    await claudeMessages.close();
    await rm(home, { recursive: true });
  }
}

interface Measurement {
  durationMs: number;
  longestPauseMs: number;
}

/** The fastest of a few runs, which other programs have disturbed least. */
async function measure(work: () => Promise<unknown>): Promise<Measurement> {
  const runs: Measurement[] = [];
  while (runs.length < 3) runs.push(await measureOnce(work));
  return runs.reduce((best, run) => (run.durationMs < best.durationMs ? run : best));
}

async function measureOnce(work: () => Promise<unknown>): Promise<Measurement> {
  const started = performance.now();
  let isDone = false;
  const watching = (async () => {
    let longest = 0;
    for (let last = performance.now(); !isDone;) {
      await setImmediate();
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  })();
  await work();
  const durationMs = performance.now() - started;
  isDone = true;
  return { durationMs, longestPauseMs: await watching };
}

const owned = (_: unknown, number: number) => ({
  session: { vendorType: 'claude_code' as const, nativeSessionId: idOf(number) },
  workingDirectory: '/work',
  createdAt: number,
  lastActivityAt: number,
  creditExhaustions: [],
});

/** Turns of a prompt, a tool call, its result and an answer. */
export async function storeSession(folder: string, number: number, messages: number, cwd = '/work'): Promise<void> {
  const sessionId = idOf(number);
  const lines: string[] = [];
  let parentUuid: string | null = null;
  const store = (type: 'user' | 'assistant', content: unknown): void => {
    const uuid = `${sessionId}-${lines.length}`;
    const message = {
      role: type,
      content,
      ...(type === 'assistant' && {
        id: `msg_${lines.length}`,
        model: 'claude-sonnet-5',
        usage: { input_tokens: 9, output_tokens: 9 },
      }),
    };
    lines.push(
      JSON.stringify({
        parentUuid,
        type,
        uuid,
        timestamp: '2026-01-02T03:04:05.000Z',
        cwd,
        sessionId,
        message,
      }),
    );
    parentUuid = uuid;
  };
  while (lines.length < messages) {
    const id = `toolu_${lines.length}`;
    store('user', 'Look into the parser and tell me what it does with an empty line.');
    store('assistant', [{ type: 'tool_use', id, name: 'Read', input: { file_path: '/work/src/parser.ts' } }]);
    store('user', [
      { type: 'tool_result', tool_use_id: id, content: 'export function parse(line: string) {}\n'.repeat(50) },
    ]);
    store('assistant', [{ type: 'text', text: 'The parser reads one line at a time. '.repeat(20) }]);
  }
  await writeFile(join(folder, `${sessionId}.jsonl`), `${lines.join('\n')}\n`);
}
