/*
 * Asks a Codex process for its skills in one folder and hands back the raw answer. The session
 * gets a random key, under which it is closed again whether the question succeeds or fails.
 */
import { randomUUID } from 'node:crypto';
import type { CodexProcessManager } from '../../adapters/codex/index.ts';
import { type DiscoveryLaunch, discoveryEnvironment } from './claude-command-discovery-process.ts';

/** Starts Codex for a moment to hear which skills it has in a folder. */
export async function discoverCodexSkills(
  processes: Pick<CodexProcessManager, 'startSession' | 'closeSession'>,
  { executablePath, workingDirectory, codexHome }: DiscoveryLaunch & { codexHome: string },
): Promise<unknown> {
  const sessionKey = `composer-discovery:${randomUUID()}`;
  const client = await processes.startSession({
    sessionKey,
    runtimeInstanceId: sessionKey,
    executablePath,
    workingDirectory,
    codexHome,
    inheritedEnv: discoveryEnvironment(executablePath),
  });
  try {
    // Stays `return await`: without the `await`, the session would be closed before the answer has
    // come.
    return await client.skillsList({ cwds: [workingDirectory], forceReload: true });
  } finally {
    await processes.closeSession(sessionKey);
  }
}
