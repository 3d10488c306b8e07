import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { type FakeCodexFault, installFakeCodex } from '#dev/agents/fake-codex.ts';
import { impatientClock } from '#dev/agents/impatient-clock.ts';
import { isAlive } from '../../../kit/process-tree.ts';
import { CodexProcessManager, type CodexSessionStartOptions } from './index.ts';

let folder: string;
let manager = new CodexProcessManager();
let homes = 0;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'codex-processes-'));
});
afterEach(async () => {
  await manager.closeAll();
  manager = new CodexProcessManager();
});
afterAll(() => rm(folder, { recursive: true }));

async function options(
  key: string,
  faults: FakeCodexFault[] = [],
  more: Partial<CodexSessionStartOptions> = {},
): Promise<CodexSessionStartOptions> {
  return {
    sessionKey: key,
    runtimeInstanceId: `runtime of ${key}`,
    executablePath: await installFakeCodex(folder, ...faults),
    workingDirectory: folder,
    codexHome: join(folder, `home-${++homes}`),
    ...more,
  };
}

/** A dead process whose parent has ended stays in the table of processes until the system takes note. */
async function isRunning(pid: number): Promise<boolean> {
  const state = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '');
  return isAlive(pid) && !state.includes(') Z ');
}

describe('starting', () => {
  it('gives one process for a key, and another after that has ended', async () => {
    const onExit = vi.fn();
    const start = await options('a', [], { onExit });
    const [first, second] = await Promise.all([manager.startSession(start), manager.startSession(start)]);
    expect(second).toBe(first);

    await manager.closeSession('a');
    expect(onExit.mock.calls).toEqual([[{ expected: true, exitCode: 0, signal: null }]]);
    await expect(first.skillsList()).rejects.toThrow('Codex app-server exited (code=0, signal=null)');
    expect(await manager.startSession(start)).not.toBe(first);
  });

  it.each<[string, FakeCodexFault[], Partial<CodexSessionStartOptions>, string]>([
    ['its folder is missing', [], { workingDirectory: '/not/there' }, 'ENOENT'],
    ['it crashes', ['crash_at_start'], {}, 'exited (code=3'],
    ['it never answers', ['hang_at_start', 'ignore_end'], {}, 'codex_initialization_timeout'],
    ['its program is missing', [], { executablePath: '/not/there' }, 'Managed CLI invocation entry is unavailable'],
    ['its program is relative', [], { executablePath: 'codex' }, 'Codex executable path must be absolute'],
  ])('fails at once and frees the key when %s', async (_, faults, more, message) => {
    manager = new CodexProcessManager(faults.includes('hang_at_start') ? impatientClock(60_000) : undefined);
    const onExit = vi.fn();
    const start = await options('a', faults, { onExit, ...more });
    await expect(manager.startSession(start)).rejects.toThrow(message);
    for (const [exit] of onExit.mock.calls) expect(exit).toMatchObject({ expected: true });
    expect(() => manager.bindNativeSession('a', 'thread')).toThrow('Codex session process is not running');
  });

  it('is called off by a close', async () => {
    const start = manager.startSession(await options('a', ['hang_at_start']));
    const outcome = expect(start).rejects.toThrow('Codex app-server exited');
    await expect.poll(() => manager.bindNativeSession('a', 'thread')).toBeUndefined();
    await manager.closeAll();
    await outcome;
  });

  it('lets a new home be set up by one process at a time', async () => {
    const codexHome = join(folder, 'shared-home');
    const starts = [
      await options('failed', ['crash_at_start'], { codexHome }),
      await options('first', [], { codexHome }),
      await options('second', [], { codexHome }),
    ];
    const order: string[] = [];
    const note = ({ sessionKey }: CodexSessionStartOptions) => void order.push(sessionKey);
    await Promise.all(
      starts.map((start) =>
        manager.startSession(start).then(
          () => note(start),
          () => note(start),
        ),
      ),
    );
    expect(order).toEqual(['failed', 'first', 'second']);
  });
});

describe('ending', () => {
  it('kills what ignores the end of its input', async () => {
    manager = new CodexProcessManager(impatientClock(5000));
    const onExit = vi.fn();
    await manager.startSession(await options('a', ['ignore_end'], { onExit }));
    await manager.closeSession('a');
    expect(onExit).toHaveBeenCalledWith({ expected: true, exitCode: null, signal: 'SIGKILL' });
  });

  it('reports a crash after the last output, and leaves nothing behind', async () => {
    const seen: string[] = [];
    const exited = Promise.withResolvers<object>();
    const start = await options('a', ['leave_grandchild'], {
      onExit(exit) {
        seen.push('exit');
        exited.resolve(exit);
      },
    });
    const client = await manager.startSession(start);
    client.onNotification(({ method }) => seen.push(method));
    const { thread } = await client.threadStart({});
    const { id: threadId } = thread as { id: string };
    await client.turnStart({ operationId: 'o', threadId, input: [{ type: 'text', text: 'flood: 20000\ncrash' }] });

    expect(await exited.promise).toEqual({ expected: false, exitCode: 3, signal: null });
    expect(seen.slice(-2)).toEqual(['item/completed', 'exit']);
    expect(seen).toHaveLength(20000 + 4);
    const grandchild = Number(await readFile(join(start.codexHome, 'grandchild'), 'utf8'));
    expect(await isRunning(grandchild)).toBe(false);
  });

  it('is refused to whoever names another process', async () => {
    const onExit = vi.fn();
    await manager.startSession(await options('a', [], { onExit }));
    await expect(manager.forceKillSessionTree('a', 'another')).rejects.toThrow('runtime_instance_mismatch');
    expect(onExit).not.toHaveBeenCalled();
    await manager.forceKillSessionTree('a', 'runtime of a');
    expect(onExit).toHaveBeenCalledWith({ expected: true, exitCode: null, signal: 'SIGKILL' });
  });
});

it('keeps a thread to one process', async () => {
  await manager.startSession(await options('a'));
  await manager.startSession(await options('b'));
  manager.bindNativeSession('a', 'thread');
  manager.bindNativeSession('a', 'thread');
  expect(() => manager.bindNativeSession('b', 'thread')).toThrow('Codex native session is already bound');
  expect(() => manager.bindNativeSession('c', 'thread')).toThrow('Codex session process is not running');
  await manager.closeSession('a');
  manager.bindNativeSession('b', 'thread');
});

it('gives up a request that is not answered', async () => {
  const clock = new ManualClock();
  manager = new CodexProcessManager(clock);
  const client = await manager.startSession(await options('a', ['hang_at_thread']));
  const outcome = expect(client.threadStart({})).rejects.toThrow('no answer within 30000 ms');
  await clock.advance(30_000);
  await outcome;
});
