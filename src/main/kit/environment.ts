import { delimiter } from 'node:path';

/** Windows writes it "Path" and does not tell letter cases apart. */
export const searchPathName = (env: NodeJS.ProcessEnv): string =>
  Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';

/** A copy of the environment whose search path begins with `folders`, each named once. */
export function withSearchPath(env: NodeJS.ProcessEnv, folders: readonly string[]): NodeJS.ProcessEnv {
  const name = searchPathName(env);
  const present = (env[name] ?? '').split(delimiter).filter((folder) => folder !== '');
  return { ...env, [name]: [...new Set([...folders, ...present])].join(delimiter) };
}
