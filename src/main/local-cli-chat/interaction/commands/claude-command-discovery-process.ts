/*
 * Opens a short-lived Claude Code session in a folder, gathers what it says of its commands and
 * skills, and puts it to sleep again. Two things are gathered side by side: the answer to
 * `reloadSkills`, and the system events that `onEvent` keeps in `told`. The events are waited for
 * only when neither kind has come by the time of the answer.
 */
import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import { cliLaunchEnvironment } from '../../../provisioning/index.ts';
import { privateRuntimeExecutable } from '../../../varlune-paths.ts';
import { ClaudeSession } from '../../adapters/claude/index.ts';
import type { ClaudeCommandAnswers } from './composer-command-lists.ts';

const DISCOVERY_MS = 10_000;

export interface DiscoveryLaunch {
  executablePath: string;
  workingDirectory: string;
}

/** Starts Claude Code for a moment, without message or credential, to hear which commands and skills it has there. */
export async function discoverClaudeCommands(
  { executablePath, workingDirectory }: DiscoveryLaunch,
  clock: Clock = systemClock,
): Promise<ClaudeCommandAnswers> {
  const start = clock.now();
  const told: { init?: unknown; commands_changed?: unknown } = {};
  const commandsTold = Promise.withResolvers<void>();
  const session = await ClaudeSession.create({
    cliPath: executablePath,
    workingDirectory,
    nativeSessionId: randomUUID(),
    resume: false,
    ephemeral: true,
    metadataDiscovery: true,
    permissionMode: 'ask',
    baseEnvironment: discoveryEnvironment(executablePath),
    clock,
    onEvent(event) {
      if (event.type !== 'system') return;
      if (event.subtype === 'init') told.init = event.event;
      if (event.subtype !== 'commands_changed') return;
      told.commands_changed = event.event;
      commandsTold.resolve();
    },
  });
  try {
    const skills = await session.reloadSkills();
    if (!told.init && !told.commands_changed) {
      // The time counts from before the session was created: if starting and reloading took 7
      // seconds, 3 are left here, and after 12 seconds the wait is 0 instead of negative.
      const left = Math.max(start + DISCOVERY_MS - clock.now(), 0);
      await boundedWait(commandsTold.promise, left, { clock }).catch(() => {
        throw new Error('Claude command discovery timed out');
      });
    }
    // Without a `commands_changed` event the init event serves as the list of commands too.
    return { skills, commands: told.commands_changed ?? told.init, initialization: told.init };
  } finally {
    await session.sleep();
  }
}

export const discoveryEnvironment = (executablePath: string): NodeJS.ProcessEnv =>
  cliLaunchEnvironment(executablePath, dirname(privateRuntimeExecutable()));
