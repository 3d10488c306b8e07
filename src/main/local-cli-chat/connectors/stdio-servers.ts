/** How MCP servers that are programs on this computer are started. */
import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { RuntimeMcpServer } from '../contract/native-runtime.ts';

export interface StdioServer {
  /** The name by which the agents know it. Empty when no agent speaks with it: its tools keep their names. */
  readonly key: string;
  readonly command: string;
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
}

export type StartedServer = Extract<RuntimeMcpServer, { transport: 'stdio' }> & { env: Record<string, string> };

export interface Wrapping {
  readonly script: string;
  /** Where the script tells that the server is on its way up. */
  readonly startsAddress: string;
}

/**
 * A script starts the server the same way on every system, with these variables and no others, and gives its tools
 * names that fit its key. The host's own runtime is always there to run it.
 */
export const wrapped = (
  { key, command, args = [], env = {} }: StdioServer,
  { script, startsAddress }: Wrapping,
): StartedServer => ({
  key,
  transport: 'stdio',
  command: process.execPath,
  args: [script],
  env: {
    ...env,
    VARLUNE_INTERNAL_MCP_STDIO_COMMAND: command,
    VARLUNE_INTERNAL_MCP_STDIO_ARGS: JSON.stringify(args),
    VARLUNE_INTERNAL_MCP_STDIO_VARIABLES: JSON.stringify(Object.keys(env)),
    VARLUNE_INTERNAL_MCP_STDIO_SERVER_NAME: key,
    VARLUNE_INTERNAL_MCP_STDIO_STARTS: startsAddress,
  },
});

/** Whether there is such a program at all. A path from the folder of a project may lead to one. */
export function isProgramThere({ command, env = {} }: Pick<StdioServer, 'command' | 'env'>): boolean {
  const isWindows = process.platform === 'win32';
  const endings = isWindows ? ['', '.exe', '.cmd', '.bat', '.com'] : [''];
  const exists = (path: string): boolean => endings.some((ending) => existsSync(path + ending));
  if (isAbsolute(command)) return exists(command);
  if (/[\\/]/.test(command)) return true;
  const path = Object.entries(env).find(([name]) => (isWindows ? name.toUpperCase() : name) === 'PATH')?.[1] ?? '';
  return path.split(isWindows ? ';' : ':').some((folder) => exists(join(folder, command)));
}

// ---- What a server gets of the host's environment ----

export interface CustomMcpEnvironmentOptions {
  /** Where the private runtime has its commands. */
  readonly runtimeFolder: string;
  readonly customEnv?: Readonly<Record<string, string>>;
  readonly baseEnv?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
}

/**
 * Behind a company's certificate, proxy or registry no package and no service is reached without them. The private
 * runtime's npm does not find the settings of the user's npm for all its users by itself.
 */
const NETWORK_VARIABLES = [
  'ALL_PROXY',
  'HTTPS_PROXY',
  'HTTP_PROXY',
  'NODE_EXTRA_CA_CERTS',
  'NO_PROXY',
  'NPM_CONFIG_CAFILE',
  'NPM_CONFIG_GLOBALCONFIG',
  'NPM_CONFIG_REGISTRY',
  'NPM_CONFIG_USERCONFIG',
  'SSL_CERT_DIR',
  'SSL_CERT_FILE',
];
const USER_VARIABLES = ['HOME', 'LOGNAME', 'PATH', 'SHELL', 'TERM', 'USER'];
const POSIX_VARIABLES = [
  ...USER_VARIABLES,
  ...NETWORK_VARIABLES,
  ...NETWORK_VARIABLES.map((name) => name.toLowerCase()),
];
const WINDOWS_VARIABLES = [
  ...NETWORK_VARIABLES,
  'APPDATA',
  'HOMEDRIVE',
  'HOMEPATH',
  'LOCALAPPDATA',
  'PATH',
  'PROCESSOR_ARCHITECTURE',
  'SYSTEMDRIVE',
  'SYSTEMROOT',
  'TEMP',
  'USERNAME',
  'USERPROFILE',
  'PROGRAMFILES',
];

export function customMcpEnvironment({
  runtimeFolder,
  customEnv = {},
  baseEnv = process.env,
  platform = process.platform,
}: CustomMcpEnvironmentOptions): Record<string, string> {
  const isWindows = platform === 'win32';
  const separator = isWindows ? ';' : ':';
  /** Windows does not tell letter cases apart. */
  const sameName = (name: string): string => (isWindows ? name.toUpperCase() : name);
  const valueIn = (env: object, name: string): string | undefined =>
    Object.entries(env).find(([key]) => sameName(key) === name)?.[1] as string | undefined;

  const own = new Set(Object.keys(customEnv).map(sameName));
  const inherited = (isWindows ? WINDOWS_VARIABLES : POSIX_VARIABLES).flatMap((name) => {
    const value = valueIn(baseEnv, name);
    const isFunction = value?.startsWith('()');
    return value === undefined || isFunction || own.has(name) ? [] : [[name, value] as const];
  });
  const env: Record<string, string> = { ...Object.fromEntries(inherited), ...customEnv };

  const pathName = Object.keys(env).find((name) => sameName(name) === 'PATH') ?? 'PATH';
  const folders = [runtimeFolder, ...(env[pathName] ?? '').split(separator)].filter(Boolean);
  const isFirst = (folder: string, place: number): boolean =>
    folders.findIndex((other) => sameName(other) === sameName(folder)) === place;
  return { ...env, [pathName]: folders.filter(isFirst).join(separator) };
}
