import type { ManagedCliTool } from '#shared-types/desktop-records.ts';
import type { ProgramResult, ProgramRun } from '../kit/run-program.ts';
import { cliLaunchEnvironment, resolveManagedCliInvocation } from './managed-cli-invocation.ts';
import type { ManagedCliReader } from './managed-cli-registry.ts';
import type { ManagedCliStorage } from './managed-cli-storage.ts';
import { managedClis } from './managed-clis.ts';
import type { Programs } from './programs.ts';
import type { ScriptRuntime } from './script-runtime.ts';

/** Runs an installed agent for a moment, as the user would: in the home folder, with the user's own account. */
export interface AgentRunner {
  path: string;
  env: NodeJS.ProcessEnv;
  run(args: readonly string[], limits: Pick<ProgramRun, 'timeoutMs' | 'maximumBytes'>): Promise<ProgramResult>;
}

export interface AgentLookup {
  programs: Programs;
  registry: ManagedCliReader;
  storage: ManagedCliStorage;
  runtime: ScriptRuntime;
  homeDirectory: string;
  env: NodeJS.ProcessEnv;
}

/** The registered program, or what the store has before the first preflight. */
export async function findAgentPath({ registry, storage }: AgentLookup, tool: ManagedCliTool) {
  const target = registry.getLaunchTarget(managedClis[tool].vendorType);
  return target.ok ? target.executablePath : (await storage.resolveActive(tool))?.path;
}

export async function findAgent(lookup: AgentLookup, tool: ManagedCliTool): Promise<AgentRunner | undefined> {
  const { programs, runtime, homeDirectory } = lookup;
  const path = await findAgentPath(lookup, tool);
  if (!path) return undefined;
  const env = cliLaunchEnvironment(path, runtime.binDirectory, lookup.env);
  return {
    path,
    env,
    async run(args, limits) {
      const { nodePath } = runtime;
      const invocation = await resolveManagedCliInvocation(managedClis[tool].vendorType, path, args, { nodePath });
      return programs.run({ ...invocation, ...limits, cwd: homeDirectory, env });
    },
  };
}
