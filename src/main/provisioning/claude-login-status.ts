import type { VendorLoginStatus } from '#shared-types/desktop-records.ts';
import type { AgentRunner } from './installed-agent.ts';

const STATUS_LIMIT_MS = 10_000;

/** Asks Claude Code itself; without an installed one nobody is signed in to it. */
export async function checkClaudeLoginStatus(agent: AgentRunner | undefined): Promise<VendorLoginStatus> {
  const run = await agent?.run(['auth', 'status'], { timeoutMs: STATUS_LIMIT_MS }).catch(() => undefined);
  if (!run) return status('credentials_missing');
  if (run.end !== 'exited') return status('probe_inconclusive');
  const loggedIn = loggedInMember(run.stdout.toString()) ?? run.code === 0;
  return status(loggedIn ? 'verified' : 'credentials_missing');
}

const status = (state: VendorLoginStatus['state']): VendorLoginStatus => ({
  loggedIn: state === 'verified',
  state,
  cached: false,
});

function loggedInMember(output: string): boolean | undefined {
  try {
    const { loggedIn } = Object(JSON.parse(output)) as { loggedIn?: unknown };
    return typeof loggedIn === 'boolean' ? loggedIn : undefined;
  } catch {
    return undefined;
  }
}
