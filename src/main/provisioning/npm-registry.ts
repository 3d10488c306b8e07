import { dirname } from 'node:path';
import { withSearchPath } from '../kit/environment.ts';
import { errorMessage } from '../kit/errors.ts';
import type { ProgramResult, ProgramRun } from '../kit/run-program.ts';
import type { Programs } from './programs.ts';

export type NpmFailureCategory =
  'disk' | 'permission' | 'script' | 'extract' | 'network' | 'registry' | 'platform_package' | 'metadata' | 'local';

/** What another registry may mend. */
const fallbackCategories: readonly NpmFailureCategory[] = ['registry', 'network', 'metadata', 'platform_package'];

export class NpmRegistryError extends Error {
  override readonly name: string = 'NpmRegistryError';
  readonly category: NpmFailureCategory;

  constructor(category: NpmFailureCategory, message: string, cause?: unknown) {
    super(message, { cause });
    this.category = category;
  }
}

export interface NpmRegistryOptions {
  /** The only registry to ask, when it is set. */
  explicitRegistry?: string;
  mirrorRegistry?: string;
  fallbackRegistry?: string;
  /** Left out, the last resort is the registry that npm itself is configured with. */
  officialRegistry?: string;
  onFallback?: (failed: string, next: string, operation: string) => void;
}

/** The registry that npm itself is configured with; any other goes by its address. */
const CONFIGURED_REGISTRY = '';

/** Tries the registries in order, beginning with the one that answered last. */
export class NpmRegistryExecutor {
  readonly #registries: readonly string[];
  readonly #onFallback: NpmRegistryOptions['onFallback'];
  #index = 0;

  constructor(options: NpmRegistryOptions) {
    const { explicitRegistry, mirrorRegistry, fallbackRegistry, officialRegistry = CONFIGURED_REGISTRY } = options;
    const explicit = explicitRegistry?.trim();
    const mirrors = [mirrorRegistry, fallbackRegistry].filter((address) => address !== undefined);
    this.#registries = explicit ? [explicit] : [...mirrors, officialRegistry];
    this.#onFallback = options.onFallback;
  }

  async execute<T>(operation: string, attempt: (registry: string) => Promise<T>): Promise<T> {
    for (let index = this.#index; ; index++) {
      const registry = this.#registries[index]!;
      try {
        const result = await attempt(registry);
        this.#index = index;
        return result;
      } catch (error) {
        const failure = asRegistryError(error);
        const next = this.#registries[index + 1];
        if (next === undefined || !fallbackCategories.includes(failure.category)) throw failure;
        this.#onFallback?.(registry, next, operation);
      }
    }
  }
}

function asRegistryError(error: unknown): NpmRegistryError {
  if (error instanceof NpmRegistryError) return error;
  const message = errorMessage(error);
  return new NpmRegistryError(classifyNpmFailure(message), message, error);
}

// ---- Why npm failed ----

const CODES: readonly [RegExp, NpmFailureCategory][] = [
  [/^(ENOSPC|EDQUOT)$/, 'disk'],
  [/^(EACCES|EPERM|EROFS)$/, 'permission'],
  [/^(ETARGET|ENOVERSIONS|E[45]\d\d)$/, 'registry'],
  // A package that arrives damaged or cut in half counts as a fault of the way, like a broken connection.
  [/^(EINTEGRITY|TAR_\w+|Z_\w+|ERR_STREAM_PREMATURE_CLOSE)$/, 'network'],
  [/^(E\w*TIMEDOUT|E\w*TIMEOUT|ERR_SOCKET_TIMEOUT|ENOTFOUND|ECONN\w+|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH)$/, 'network'],
];

const TEXTS: readonly [RegExp, NpmFailureCategory][] = [
  [/ENOSPC|no space left|disk full/i, 'disk'],
  [/EACCES|EPERM|permission denied/i, 'permission'],
  [/lifecycle|postinstall|preinstall|install script/i, 'script'],
  [/\btar\b|extract|unpack|archive/i, 'extract'],
  [/ETIMEDOUT|ENOTFOUND|ECONNREFUSED|ECONNRESET|EAI_AGAIN|network|fetch failed|socket hang up/i, 'network'],
  [/E404|404 Not Found|not in this registry|registry/i, 'registry'],
  [/optional dependenc|platform package|平台依赖|平台包/i, 'platform_package'],
  [/metadata|npm view|latest|dist-tag|未返回有效版本|包信息/i, 'metadata'],
];

/** The code that npm itself names ("E404"), from everything it wrote on its standard error. */
export const npmFailureCode = (text: string): string | undefined => /^npm (?:error|ERR!) code (\S+)/m.exec(text)?.[1];

export function classifyNpmFailure(text: string): NpmFailureCategory {
  const code = npmFailureCode(text);
  const byCode = code && CODES.find(([pattern]) => pattern.test(code));
  if (byCode) return byCode[1];
  // The line names a path, and a path may hold any word.
  const told = text.replace(/^.*complete log of this run.*$/gm, '');
  return TEXTS.find(([pattern]) => pattern.test(told))?.[1] ?? 'local';
}

// ---- Running npm ----

/** The private runtime with its npm. */
export interface Npm {
  programs: Programs;
  nodePath: string;
  npmPath: string;
  env: NodeJS.ProcessEnv;
}

/**
 * npm gives up on a silent registry by itself; this is for an npm that hangs. An agent has more than a hundred
 * megabytes, and what a slow line has brought of them by then is lost.
 */
export const DOWNLOAD_LIMIT_MS = 2 * 60 * 60_000;

const FOREIGN_SETTINGS = [
  'npm_config__jsr_registry',
  'npm_config_leveldown_binary_host_mirror',
  'npm_config_npm_globalconfig',
  'npm_config_recursive',
  'npm_config_shamefully_hoist',
  'npm_config_verify_deps_before_run',
];

/** Without the settings of other package managers, which npm complains about. */
export function npmEnvironment(env: NodeJS.ProcessEnv, nodePath: string): NodeJS.ProcessEnv {
  const own = Object.entries(env).filter(
    ([name]) => !FOREIGN_SETTINGS.includes(name.toLowerCase().replace(/[^a-z0-9_]/g, '_')),
  );
  return withSearchPath(Object.fromEntries(own), [dirname(nodePath)]);
}

export function runNpm(
  npm: Npm,
  args: readonly string[],
  { registry = CONFIGURED_REGISTRY, env = npm.env, ...run }: Partial<ProgramRun> & { registry?: string } = {},
): Promise<ProgramResult> {
  // Everybody on the computer can read the arguments of a program.
  const hasPassword = Boolean(URL.parse(registry)?.username || URL.parse(registry)?.password);
  const named = registry === CONFIGURED_REGISTRY || hasPassword ? [] : ['--registry', registry];
  return npm.programs.run({
    ...run,
    file: npm.nodePath,
    args: [npm.npmPath, ...args, ...named],
    env: hasPassword ? { ...env, NPM_CONFIG_REGISTRY: undefined, npm_config_registry: registry } : env,
  });
}

/** Answers what "npm view" prints for its arguments. */
export type NpmViewRunner = (...args: string[]) => Promise<string>;

const VIEW_LIMIT_MS = 5000;

export const npmViewRunner =
  (npm: Npm, registry: string): NpmViewRunner =>
  async (...args) => {
    const run = await runNpm(npm, ['view', ...args], { registry, timeoutMs: VIEW_LIMIT_MS });
    if (run.end === 'timed_out') throw new Error('NETWORK_UNREACHABLE: npm registry 检查超时');
    if (run.error) throw run.error;
    if (run.code === 0) return run.stdout.toString().trim();
    throw new Error(run.stderr.toString().trim() || `npm view 退出，退出码: ${run.code}`);
  };

/** For the log: an address may hold a password. */
export const registryName = (registry: string): string =>
  registry === CONFIGURED_REGISTRY ? 'npm' : URL.canParse(registry) ? new URL(registry).host : 'registry';
