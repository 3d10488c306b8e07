import { access } from 'node:fs/promises';
import { dirname, isAbsolute } from 'node:path';
import { pathRules } from '#app-shared/base/paths.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { withSearchPath } from '../kit/environment.ts';

export interface ManagedCliInvocation {
  file: string;
  args: string[];
}

export interface InvocationOptions {
  platform?: NodeJS.Platform;
  pathExists?: (path: string) => Promise<boolean>;
  /** The private runtime, which runs Codex on Windows. */
  nodePath?: string;
}

/** Of each agent on Windows: its command shim, and what the shim would start, from the shim's folder. */
const WINDOWS_ENTRIES: Readonly<Record<VendorType, { shim: string; program: string[] }>> = {
  claude_code: { shim: 'claude.cmd', program: ['node_modules', '@anthropic-ai', 'claude-code', 'bin', 'claude.exe'] },
  codex: { shim: 'codex.cmd', program: ['node_modules', '@openai', 'codex', 'bin', 'codex.js'] },
};

/** What to start, without a shell, to run an agent's entry with these arguments. */
export async function resolveManagedCliInvocation(
  vendorType: VendorType,
  entry: string,
  args: readonly string[],
  { platform = process.platform, pathExists = isAccessible, nodePath }: InvocationOptions = {},
): Promise<ManagedCliInvocation> {
  const isWindows = platform === 'win32';
  const rules = pathRules(isWindows ? 'windows' : 'posix');
  const assertPresent = async (...paths: string[]): Promise<void> => {
    for (const path of paths) {
      if (!(await pathExists(path))) throw new Error('Managed CLI invocation entry is unavailable');
    }
  };
  if (!rules.isAbsolute(entry)) throw new Error('Managed CLI invocation path must be absolute');
  await assertPresent(entry);
  if (!isWindows) return { file: entry, args: [...args] };

  const { shim, program: names } = WINDOWS_ENTRIES[vendorType];
  if (rules.lastName(entry).toLowerCase() !== shim) throw new Error('Managed CLI invocation shim is invalid');
  const folder = rules.parent(entry);
  const program = rules.join(folder, ...names);
  if (vendorType === 'claude_code') {
    await assertPresent(program);
    return { file: program, args: [...args] };
  }
  const runtime = nodePath || rules.join(folder, 'node.exe');
  await assertPresent(runtime, program);
  return { file: runtime, args: [program, ...args] };
}

const isAccessible = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

const FOREIGN_VARIABLE = /^(?:CLAUDE_|ANTHROPIC_|USE_LOCAL_OAUTH$|USE_STAGING_OAUTH$)/;

/**
 * The host's environment for an agent that runs on the user's own account: without what another running agent or a
 * developer's shell would make it believe, and with the private runtime first on the search path.
 */
export function cliLaunchEnvironment(
  executablePath: string,
  nodeBinDirectory: string,
  env: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const own = Object.entries(env).filter(
    // Codex refuses to start with a folder that is no whole path.
    ([name, value = '']) => !FOREIGN_VARIABLE.test(name) && !(name === 'CODEX_HOME' && !isAbsolute(value)),
  );
  return withSearchPath(Object.fromEntries(own), [nodeBinDirectory, dirname(executablePath)]);
}
