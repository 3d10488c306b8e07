/** The programs that the agents need, as the settings check and install them. */
import { SingleFlight } from '#app-shared/base/queues.ts';
import type { InstallResult } from '#shared-types/desktop-records.ts';
import type { DesktopApi } from '#shared-types/page-bridge.ts';
import type { MessageKey } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';

export interface InstalledProgram {
  readonly installed: boolean;
  readonly version?: string;
}
export interface RuntimeProgram {
  readonly title: MessageKey;
  readonly checking: MessageKey;
  readonly installing: MessageKey;
  readonly checkFailed: MessageKey;
  check(isForced: boolean): Promise<InstalledProgram>;
  install(): Promise<InstallResult>;
}

const lifetime = 30_000;

/** Answers what it learned within the last 30 seconds, unless forced. Whoever asks meanwhile shares the answer. */
export function createCachedCheck<T>(ask: () => Promise<T>): (isForced?: boolean) => Promise<T> {
  const flights = new SingleFlight<'check', T>();
  let known: { readonly result: T; readonly expiresAt: number } | undefined;

  async function request(): Promise<T> {
    const result = await ask();
    known = { result, expiresAt: performance.now() + lifetime };
    return result;
  }

  return async (isForced = false) =>
    !isForced && known && performance.now() < known.expiresAt ? known.result : flights.run('check', request);
}

function desktop(): DesktopApi {
  const { desktopApi } = pageBridge();
  if (!desktopApi) throw new Error('The desktop is not there.');
  return desktopApi;
}

export const nodeRuntime: RuntimeProgram = {
  title: 'runtimeStatus.node',
  checking: 'runtimeStatus.checkingNode',
  installing: 'runtimeStatus.installingNode',
  checkFailed: 'runtimeStatus.nodeCheckFailed',
  check: createCachedCheck(() => desktop().checkNodeRuntime()),
  install: () => desktop().installNodeRuntime(),
};

const agentTexts = { checking: 'common.checking', installing: 'common.installing' } as const;

export const claudeCode: RuntimeProgram = {
  ...agentTexts,
  title: 'runtimeStatus.claudeCodeCli',
  checkFailed: 'runtimeStatus.claudeCheckFailed',
  check: createCachedCheck(async () => withPlainVersion(await desktop().checkClaudeCode())),
  install: () => desktop().installClaudeCode(),
};

export const codexCli: RuntimeProgram = {
  ...agentTexts,
  title: 'runtimeStatus.codexCli',
  checkFailed: 'runtimeStatus.codexCheckFailed',
  check: createCachedCheck(async () => withPlainVersion(await desktop().checkCodexCli())),
  install: () => desktop().installCodexCli(),
};

/** The agents tell their names beside their versions. */
export function withPlainVersion({ installed, version }: InstalledProgram): InstalledProgram {
  const plain = version?.match(/\d+\.\d+\.\d+(?:-[\da-z.-]+)?/i)?.[0];
  return { installed, version: plain ?? version };
}
