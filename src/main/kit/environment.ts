import { delimiter } from 'node:path';

/** Windows writes it "Path" and does not tell letter cases apart. */
const searchPathName = (env: NodeJS.ProcessEnv): string =>
  Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';

/** A copy of the environment whose search path begins with `folders`, each named once. */
export function withSearchPath(env: NodeJS.ProcessEnv, folders: readonly string[]): NodeJS.ProcessEnv {
  const name = searchPathName(env);
  const present = (env[name] ?? '').split(delimiter).filter((folder) => folder !== '');
  return { ...env, [name]: [...new Set([...folders, ...present])].join(delimiter) };
}

/** A copy of the environment in which a proxy is not asked for what runs on this computer. */
export function withDirectLoopback(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const present = env.no_proxy || env.NO_PROXY;
  if (present?.trim() === '*') return env;
  const hosts = [present, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(',');
  return { ...env, NO_PROXY: hosts, no_proxy: hosts };
}
