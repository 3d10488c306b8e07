/*
 * Plays one Codex turn in the desk's project, with `script` as the prompt, and records the session
 * as belonging to the account of `email`.
 */
import { execFile } from 'node:child_process';
import { globSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { SessionOwnershipStore } from '#main/local-cli-chat/history/session-ownership.ts';
import type { Desk } from './desk.ts';

/** New chats run on Claude Code, so the Codex that the program has installed plays this turn by itself. */
export async function storeCodexSession({ home, project, surroundings }: Desk, email: string, script: string) {
  const [codex] = globSync(join(home, '.varlune/**/@openai/codex/bin/codex.js'));
  const provider = `{name="Workshop",base_url="${surroundings.models.url}/v1",env_key="KEY",wire_api="responses"}`;
  // Each setting is passed with its own `-c`, so the turn does not depend on a configuration file
  // for its model and provider.
  const settings = ['model="gpt-5.2"', 'model_provider="workshop"', `model_providers.workshop=${provider}`];
  const running = promisify(execFile)(
    process.execPath,
    [codex!, 'exec', '--json', '--sandbox=danger-full-access', ...settings.flatMap((one) => ['-c', one]), '-'],
    { cwd: project, env: { PATH: process.env.PATH, HOME: home, KEY: 'no-key' } },
  );
  // The `-` argument makes Codex read the prompt from standard input, so the stream must be closed
  // for the turn to begin.
  running.child.stdin!.end(script);
  // The output is read after the process has ended; the session's id is the first `thread_id` in
  // it.
  const nativeSessionId = /"thread_id":"([^"]+)"/.exec((await running).stdout)![1]!;
  await new SessionOwnershipStore(join(home, '.config/Varlune')).upsert(surroundings.service.accountOf(email).id, {
    session: { vendorType: 'codex', nativeSessionId },
    workingDirectory: project,
  });
}
