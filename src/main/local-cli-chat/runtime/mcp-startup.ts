import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { ClaudeMcpServer, ClaudeSession } from '../adapters/claude/index.ts';
import { textIn } from '../../kit/json.ts';
import type { CodexAppServerClient, CodexNotification } from '../adapters/codex/index.ts';
import type { DiagnosticRecord } from '../diagnostics/index.ts';
import type { RuntimeMcpServer } from '../contract/native-runtime.ts';

type ServerState = 'ready' | 'failed' | 'cancelled' | 'starting' | 'unknown';

export interface McpStartupOutcome {
  status: 'ready' | 'failed' | 'cancelled';
  servers: { key: string; status: ServerState; error?: string }[];
  error?: Error;
}

/** The MCP servers of a launched agent on their way up. The outcome comes once and is never a failure of its own. */
export interface McpStartupTracker {
  readonly outcome: Promise<McpStartupOutcome>;
  cancel(): void;
}

/** Emits with what the launch knows of the runtime. */
export type Report = (record: DiagnosticRecord) => void;

/** A tool may work this long without a sign of life. The agents' own limit is five minutes. */
const TOOL_SECONDS = 3600;

// ---- Claude Code: told after its start, answers for all servers at once ----

export const toClaudeMcpServerMap = (servers: readonly RuntimeMcpServer[]): Record<string, ClaudeMcpServer> =>
  Object.fromEntries(
    servers.map((server) => {
      const timeout = TOOL_SECONDS * 1000;
      if (server.transport === 'stdio') {
        const { key, command, args = [], env } = server;
        return [key, { type: 'stdio', command, args, ...(env && { env }), timeout }];
      }
      const { key, url, headers } = server;
      return [key, { type: 'http', url, ...(headers && { headers }), timeout }];
    }),
  );

/** A built-in server takes the place of a configured one with its key. */
export function mergeBuiltInMcpServers(
  configured: readonly RuntimeMcpServer[],
  builtIns: readonly RuntimeMcpServer[],
): RuntimeMcpServer[] {
  const taken = new Set(builtIns.map(({ key }) => key));
  return [...configured.filter(({ key }) => !taken.has(key)), ...builtIns];
}

const CLAUDE_ATTEMPTS = 2;

export function startClaudeMcpStartup(
  session: Pick<ClaudeSession, 'setMcpServers'>,
  mcpServers: readonly RuntimeMcpServer[],
  report: Report,
): McpStartupTracker {
  const servers = toClaudeMcpServerMap(mcpServers);
  const settlement = new Settlement(report);
  const all = (status: 'ready' | 'failed' | 'cancelled') => Object.keys(servers).map((key) => ({ key, status }));
  const failed = (states: McpStartupOutcome['servers']): void =>
    settlement.settle({
      status: 'failed',
      servers: states,
      error: new Error('mcp_server_configuration_rejected'),
    });

  const start = async (attempt: number): Promise<void> => {
    try {
      const { errors } = await session.setMcpServers(servers);
      if (Object.keys(errors).length === 0) return settlement.settle({ status: 'ready', servers: all('ready') });
      failed(all('ready').map(({ key }) => ({ key, status: Object.hasOwn(errors, key) ? 'failed' : 'ready' })));
    } catch {
      if (attempt === CLAUDE_ATTEMPTS) return failed(all('failed'));
      if (settlement.isSettled) return;
      const retry = { component: 'mcp_servers', attempt, nextAttempt: attempt + 1 };
      report({ level: 'warn', event: 'native.initialize.retrying', ...retry });
      return start(attempt + 1);
    }
  };
  void start(1);
  return {
    outcome: settlement.outcome,
    cancel: () => settlement.settle({ status: 'cancelled', servers: all('cancelled') }),
  };
}

// ---- Codex: gets them with the thread and tells how each one fares ----

export const toCodexMcpServerConfig = (servers: readonly RuntimeMcpServer[]) => ({
  mcp_servers: Object.fromEntries(
    servers.map((server) => {
      const limit = { tool_timeout_sec: TOOL_SECONDS };
      if (server.transport === 'stdio') {
        const { key, command, args = [], env } = server;
        return [key, { command, args, ...(env && { env }), ...limit }];
      }
      const { key, url, headers } = server;
      return [key, { url, ...(headers && { http_headers: headers }), ...limit }];
    }),
  ),
});

const CODEX_LIMIT_MS = 30_000;
/** A server that is reported as cancelled may be started anew. */
const CODEX_CANCELLED_GRACE_MS = 3000;

/**
 * Listens from now on, as servers may be up before the thread's id is known. The answer is called with that, and takes
 * into account what was told before.
 */
export function watchCodexMcpStartup(
  client: Pick<CodexAppServerClient, 'onNotification'>,
  mcpServers: readonly RuntimeMcpServer[],
  clock: Clock = systemClock,
): (threadId: string, report: Report) => McpStartupTracker {
  const keys = [...new Set(mcpServers.map(({ key }) => key))];
  const reported: CodexStartupStatus[] = [];
  let onStatus = (status: CodexStartupStatus): void => void reported.push(status);
  const stopListening = client.onNotification((notification) => {
    const status = parseCodexMcpStartupStatus(notification);
    if (status && keys.includes(status.name)) onStatus(status);
  });

  return (threadId, report) => {
    const latest = new Map<string, CodexStartupStatus>();
    const settlement = new Settlement(report);
    let stopLimit = (): void => {};
    let stopGrace: (() => void) | undefined;

    const settle = (status: McpStartupOutcome['status']): void => {
      stopLimit();
      stopGrace?.();
      stopListening();
      const servers = keys.map((key): McpStartupOutcome['servers'][number] => {
        const state = latest.get(key)?.status ?? 'unknown';
        const error = latest.get(key)?.error;
        return { key, status: status === 'cancelled' && state !== 'ready' ? status : state, ...(error && { error }) };
      });
      settlement.settle({ status, servers, ...(status === 'failed' && { error: new Error('mcp_reload_failed') }) });
    };
    const cancelled = new Set<string>();

    onStatus = (status) => {
      if (status.threadId !== threadId || settlement.isSettled) return;
      latest.set(status.name, status);
      if (status.status === 'failed') return settle('failed');
      if (status.status === 'ready') {
        cancelled.delete(status.name);
        if (keys.every((key) => latest.get(key)?.status === 'ready')) settle('ready');
      }
      if (status.status !== 'cancelled') return;
      cancelled.add(status.name);
      stopGrace ??= clock.after(CODEX_CANCELLED_GRACE_MS, () => {
        stopGrace = undefined;
        if (cancelled.size > 0) settle('failed');
      });
    };
    stopLimit = clock.after(CODEX_LIMIT_MS, () => settle('failed'));
    if (keys.length === 0) settle('ready');
    for (const status of reported) onStatus(status);
    return { outcome: settlement.outcome, cancel: () => settlement.isSettled || settle('cancelled') };
  };
}

interface CodexStartupStatus {
  name: string;
  threadId: string | undefined;
  status: 'starting' | 'ready' | 'failed' | 'cancelled';
  error: string | undefined;
}

const codexStates = ['starting', 'ready', 'failed', 'cancelled'] as const;

function parseCodexMcpStartupStatus({ method, params }: CodexNotification): CodexStartupStatus | undefined {
  const name = textIn(params.name);
  const status = codexStates.find((state) => state === params.status);
  if (method !== 'mcpServer/startupStatus/updated' || !name || !status) return undefined;
  return { name, status, threadId: textIn(params.threadId), error: textIn(params.error) };
}

/** Takes the first outcome and reports it when it is a failure. */
class Settlement {
  readonly #settled = Promise.withResolvers<McpStartupOutcome>();
  readonly #report: Report;
  isSettled = false;

  constructor(report: Report) {
    this.#report = report;
  }

  get outcome(): Promise<McpStartupOutcome> {
    return this.#settled.promise;
  }

  settle(outcome: McpStartupOutcome): void {
    if (this.isSettled) return;
    this.isSettled = true;
    const { status, error } = outcome;
    if (status === 'failed') this.#report({ level: 'warn', event: 'native.initialize.mcp_startup_failed', error });
    this.#settled.resolve(outcome);
  }
}
