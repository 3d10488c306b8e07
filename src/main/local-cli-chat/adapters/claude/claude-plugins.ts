import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { KeyedSerialQueue, SingleFlight } from '#app-shared/base/queues.ts';
import { runProgram } from '../../../kit/run-program.ts';
import { localPathRules } from '../../../kit/safe-files.ts';
import { resolveManagedCliInvocation } from '../../../provisioning/managed-cli-invocation.ts';
import { readPluginManifest, scanClaudePluginComponents } from './claude-plugin-contents.ts';
import { isObject, isText, type JsonObject, objectIn, textIn } from '../../../kit/json.ts';

/** The program to ask, and the folder whose plugins count beside the user's own. */
export interface ClaudePluginContext {
  cliPath: string;
  workingDirectory: string;
}

export interface ClaudePluginRequest {
  action: string;
  /** The plugin's name, "@" and the name of its marketplace. */
  pluginKey: string;
  scope: string;
}

const COMMAND_MS = 15_000;
const UPDATE_MS = 120_000;
const LONGEST_OUTPUT = 1024 * 1024;

/** Plugin commands change one settings file, so they run one after another across all sessions. */
const settingsLocks = new KeyedSerialQueue<string>();

/** The plugins of Claude Code, as its own commands tell and change them. */
export class ClaudePlugins {
  readonly #environment: NodeJS.ProcessEnv;
  readonly #settingsFile: string;
  readonly #listings = new SingleFlight<string, JsonObject[]>();

  constructor({ homeDirectory = homedir(), environment = process.env } = {}) {
    this.#environment = { ...environment, CLAUDE_CONFIG_DIR: undefined };
    this.#settingsFile = join(resolve(homeDirectory), '.claude', 'settings.json');
  }

  /** After a change all sessions ask at once: those of one folder share the answer. */
  list(context: ClaudePluginContext): Promise<JsonObject[]> {
    const list = async (): Promise<JsonObject[]> => {
      const plugins = await this.#visible(context, 'plugin_list_failed');
      return Promise.all(
        plugins.map(async (plugin) => {
          if (typeof plugin.installPath !== 'string') return plugin;
          const manifest = await realpath(plugin.installPath).then(readPluginManifest, () => ({}) as JsonObject);
          return { ...plugin, version: textIn(manifest.version) };
        }),
      );
    };
    const { cliPath, workingDirectory } = context;
    return this.#listings.run(JSON.stringify([cliPath, workingDirectory]), () => this.#locked(list));
  }

  /** A plugin with what its manifest says and what it brings. */
  getDetails(context: ClaudePluginContext, pluginKey: string, scope: string): Promise<JsonObject> {
    return this.#locked(async () => {
      const plugin = await this.#find(context, pluginKey, scope, 'plugin_list_failed');
      const { installPath } = plugin;
      if (typeof installPath !== 'string') return plugin;
      const folder = await realpath(installPath).catch(() => undefined);
      if (!folder) return { ...plugin, version: undefined };

      const manifest = await readPluginManifest(folder);
      const { name, email } = objectIn(manifest.author);
      return {
        ...plugin,
        version: textIn(manifest.version),
        description: manifest.description,
        author: isObject(manifest.author) ? name : manifest.author,
        authorEmail: email,
        detailsText: await this.#describe(context, folder, [manifest.name, pluginKey.split('@')[0]]),
        components: await scanClaudePluginComponents(folder, manifest),
      };
    });
  }

  /** `isAuthorized` is asked right before the change. */
  manage(context: ClaudePluginContext, request: ClaudePluginRequest, isAuthorized: () => boolean): Promise<void> {
    const { action, pluginKey, scope } = request;
    return this.#locked(async () => {
      await this.#find(context, pluginKey, scope, 'plugin_not_installed');
      if (!isAuthorized()) throw new Error('authentication_required');
      const answer = objectIn(await this.#runJson(context, [action, pluginKey, '--scope', scope]));
      if (answer.outcome !== 'ok' && answer.alreadyInGoalState !== true) throw new Error('plugin_operation_failed');
    });
  }

  #locked<T>(operation: () => Promise<T>): Promise<T> {
    return settingsLocks.run(this.#settingsFile, operation);
  }

  async #find(context: ClaudePluginContext, key: string, scope: string, listFailure: string): Promise<JsonObject> {
    const plugins = await this.#visible(context, listFailure);
    const plugin = plugins.find((entry) => entry.id === key && entry.scope === scope);
    if (!plugin) throw new Error('plugin_not_installed');
    return plugin;
  }

  async #visible(context: ClaudePluginContext, failure: string): Promise<JsonObject[]> {
    const list = await this.#runJson(context, ['list']);
    if (!Array.isArray(list)) throw new Error(failure);
    return list.filter(isObject).filter((plugin) => isPluginVisibleFrom(plugin, context.workingDirectory));
  }

  async #runJson(context: ClaudePluginContext, args: string[]): Promise<unknown> {
    const [action] = args;
    const timeoutMs = action === 'update' ? UPDATE_MS : COMMAND_MS;
    const { succeeded, output } = await this.#run(context, ['plugin', ...args, '--json'], timeoutMs);
    try {
      const answer: unknown = JSON.parse(output);
      // Claude Code calls it a failure when a plugin is already as wanted.
      const isAsWanted = ['enable', 'disable'].includes(action!) && objectIn(answer).alreadyInGoalState === true;
      if (succeeded || isAsWanted) return answer;
    } catch (cause) {
      throw new Error('plugin_operation_failed', { cause });
    }
    throw new Error('plugin_operation_failed', { cause: output });
  }

  /** What Claude Code says of a plugin, if it says anything. */
  async #describe(context: ClaudePluginContext, folder: string, names: unknown[]): Promise<string | undefined> {
    const name = names.filter(isText).find((candidate) => PLUGIN_NAME.test(candidate));
    if (name === undefined) return undefined;
    const args = ['--plugin-dir', folder, 'plugin', 'details', name];
    const { succeeded, output } = await this.#run(context, args, COMMAND_MS).catch(() => ({
      succeeded: false,
      output: '',
    }));
    return succeeded ? textIn(output.trimEnd()) : undefined;
  }

  async #run({ cliPath, workingDirectory: cwd }: ClaudePluginContext, args: string[], timeoutMs: number) {
    const invocation = await resolveManagedCliInvocation('claude_code', cliPath, args);
    const limits = { timeoutMs, maximumBytes: LONGEST_OUTPUT, stopWhenFull: true };
    const { end, code, stdout } = await runProgram({ ...invocation, cwd, env: this.#environment, ...limits });
    return { succeeded: end === 'exited' && code === 0, output: stdout.toString('utf8') };
  }
}

/** A manifest may claim any name; one that begins with a dash would be read as an option. */
const PLUGIN_NAME = /^[a-z\d][\w.-]*$/i;

/** Plugins of a project are seen only from its own folder. */
export function isPluginVisibleFrom({ scope, projectPath }: JsonObject, workingDirectory: string): boolean {
  if (scope !== 'project' && scope !== 'local') return true;
  if (typeof projectPath !== 'string' || !localPathRules.isAbsolute(projectPath)) return false;
  return localPathRules.key(projectPath) === localPathRules.key(resolve(workingDirectory));
}
