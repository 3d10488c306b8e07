import { describe, expect, it, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import type { McpServersAnswer } from '../adapters/claude/index.ts';
import type { CodexNotification } from '../adapters/codex/index.ts';
import { mergeBuiltInMcpServers, startClaudeMcpStartup, watchCodexMcpStartup } from './mcp-startup.ts';

const servers = ['a', 'b'].map((key) => ({ key, transport: 'stdio', command: key }) as const);

describe('Claude Code', () => {
  const answer = (errors: Record<string, string>) => async (): Promise<McpServersAnswer> => ({
    added: [],
    removed: [],
    errors,
  });
  const late = () => Promise.reject(new Error('mcp_server_confirmation_timeout'));

  it.each([
    ['takes all', [answer({})], 'ready', ['ready', 'ready'], []],
    ['refuses one', [answer({ b: 'no' })], 'failed', ['ready', 'failed'], ['mcp_startup_failed']],
    ['answers the second time', [late, answer({})], 'ready', ['ready', 'ready'], ['retrying']],
    ['never answers', [late, late], 'failed', ['failed', 'failed'], ['retrying', 'mcp_startup_failed']],
  ])('%s', async (_, answers, status, states, events) => {
    const report = vi.fn();
    const setMcpServers = vi.fn(() => answers.shift()!());
    const { outcome } = startClaudeMcpStartup({ setMcpServers }, servers, report);
    expect(await outcome).toMatchObject({ status, servers: states.map((state) => ({ status: state })) });
    expect(report.mock.calls.map(([{ event }]) => event)).toEqual(events.map((event) => `native.initialize.${event}`));
  });

  it('gets the built-in server in place of a configured one', () => {
    const builtIn = { key: 'a', transport: 'http', url: 'http://127.0.0.1' } as const;
    expect(mergeBuiltInMcpServers(servers, [builtIn])).toEqual([servers[1], builtIn]);
  });
});

describe('Codex', () => {
  function watch() {
    const clock = new ManualClock();
    const report = vi.fn();
    let hear: (notification: CodexNotification) => void = () => {};
    const onNotification = (listener: typeof hear) => {
      hear = listener;
      return () => void (hear = () => {});
    };
    const start = watchCodexMcpStartup({ onNotification }, servers, clock);
    const tell = (name: string, status: string, threadId = 't', error?: string) =>
      hear({ method: 'mcpServer/startupStatus/updated', params: { name, status, threadId, error } });
    return { clock, report, tell, start: () => start('t', report) };
  }

  it('counts what was told before the thread was known, and nothing of other threads', async () => {
    const { tell, start } = watch();
    tell('a', 'ready');
    tell('b', 'failed', 'another');
    const { outcome, cancel } = start();
    tell('b', 'starting');
    tell('b', 'ready');
    cancel();
    expect(await outcome).toEqual({
      status: 'ready',
      servers: [
        { key: 'a', status: 'ready' },
        { key: 'b', status: 'ready' },
      ],
    });
  });

  it('fails with the first server that does', async () => {
    const { tell, start, report } = watch();
    const { outcome } = start();
    tell('a', 'failed', 't', 'no such program');
    expect(await outcome).toMatchObject({
      status: 'failed',
      error: { message: 'mcp_reload_failed' },
      servers: [{ status: 'failed', error: 'no such program' }, { status: 'unknown' }],
    });
    expect(report).toHaveBeenCalledOnce();
  });

  it('gives a cancelled server three seconds to come up again', async () => {
    const lucky = watch();
    const { outcome } = lucky.start();
    lucky.tell('a', 'cancelled');
    lucky.tell('b', 'ready');
    await lucky.clock.advance(2999);
    lucky.tell('a', 'ready');
    expect(await outcome).toMatchObject({ status: 'ready' });

    const { clock, tell, start } = watch();
    const tracker = start();
    tell('a', 'cancelled');
    tell('a', 'starting');
    await clock.advance(3000);
    expect(await tracker.outcome).toMatchObject({ status: 'failed' });
  });

  it('is waited for 30 seconds, or until nobody wants it any more', async () => {
    const { clock, tell, start } = watch();
    const { outcome } = start();
    tell('a', 'starting');
    await clock.advance(30_000);
    expect(await outcome).toMatchObject({ status: 'failed', servers: [{ status: 'starting' }, { status: 'unknown' }] });

    const unwanted = watch().start();
    unwanted.cancel();
    expect(await unwanted.outcome).toMatchObject({ status: 'cancelled', servers: [{ status: 'cancelled' }, {}] });
  });
});
