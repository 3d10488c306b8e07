/** The MCP servers in the user's settings of Claude Code. Only Claude Code itself changes them. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { compareTexts } from '#app-shared/base/text.ts';
import type { CliOwnedConnectorState, CliOwnedDiscoveryHealth } from '#shared-types/connectors.ts';
import { webAddress } from '#shared-types/extension-values.ts';
import { isMissingFile } from '../../kit/errors.ts';
import { sha256Hex } from '../../kit/hash.ts';
import { runProgram } from '../../kit/run-program.ts';
import { type ManagedCliReader, resolveManagedCliInvocation } from '../../provisioning/index.ts';
import { isObject, isText, isTextList, type JsonObject } from '../../kit/json.ts';
import { ConnectorError } from './connector-error.ts';
import { type ConnectorServerDefinition, textsIn } from './custom-connector-record.ts';

/**
 * `homeDirectory` decides both which settings are read and where the program that removes a server
 * runs.
 */
export interface CliOwnedConnectorOptions {
  readonly homeDirectory: string;
  readonly registry: Pick<ManagedCliReader, 'getLaunchTarget'>;
}

export interface CliOwnedDiscoveryResult {
  readonly entries: CliOwnedConnectorState[];
  readonly health: CliOwnedDiscoveryHealth[];
}

const REMOVAL_MS = 15_000;
const LARGEST_OUTPUT_BYTES = 128 * 1024;

/**
 * Nothing is kept between calls: each one reads the settings anew and finds a server by hashing
 * the names in them. An unreadable file is a health status for `discover`, an unknown server for
 * `resolve` and a failure for `remove`.
 */
export class CliOwnedConnectorDiscovery {
  readonly #options: CliOwnedConnectorOptions;
  /** Each removal rewrites the file that holds all settings of Claude Code. */
  readonly #removals = new SerialQueue();

  constructor(options: CliOwnedConnectorOptions) {
    this.#options = options;
  }

  async discover(): Promise<CliOwnedDiscoveryResult> {
    const vendorType = 'claude_code';
    try {
      // Only the names count here. An entry that `resolve` cannot turn into a definition is listed
      // as available all the same.
      const entries = Array.from((await this.#read()).keys(), (displayName): CliOwnedConnectorState => {
        return { source: 'cli_owned', id: idOf(displayName), vendorType, displayName, status: 'available' };
      });
      return { entries, health: [{ vendorType, status: 'available' }] };
    } catch {
      // Unreadable or malformed settings end here. A missing file does not: it is read as empty
      // settings, with no entries and a health of available.
      return { entries: [], health: [{ vendorType, status: 'unavailable' }] };
    }
  }

  /** Fails when there is no such server, or none that could be reached from here. */
  async resolve(id: string): Promise<ConnectorServerDefinition> {
    const servers = await this.#read().catch(() => new Map<string, unknown>());
    // An id is a digest and cannot be turned back into a name, so the names are hashed until one
    // fits.
    const found = [...servers].find(([one]) => idOf(one) === id);
    if (!found) throw new ConnectorError('connector_not_found');
    const [name, server] = found;
    const definition = isObject(server) ? definitionOf(id, name, server) : undefined;
    if (!definition) throw new ConnectorError('connector_tools_unavailable');
    return definition;
  }

  /** With it go the servers whose names read the same. */
  remove(id: string, signal: AbortSignal): Promise<void> {
    return this.#removals.run(async () => {
      // Read inside the queued task, so that a removal sees what the one before it has left.
      const names = async (): Promise<string[]> => [...(await this.#read()).keys()];
      const present = await names();
      const removed = present.find((name) => idOf(name) === id);
      if (removed === undefined) throw new ConnectorError('connector_not_found');
      // Blanks at the ends and case do not count: removing `Files` also takes ` files ` along,
      // although their ids differ.
      const isMeant = (name: string): boolean => name.trim().toLowerCase() === removed.trim().toLowerCase();
      for (const name of present.filter(isMeant)) await this.#removeOne(name, signal);
      // An exit code of zero is not enough; the settings are read once more, and a name that is
      // still there makes the removal fail.
      if ((await names()).some(isMeant)) throw new ConnectorError('connector_failed');
    });
  }

  async #removeOne(name: string, signal: AbortSignal): Promise<void> {
    const { registry, homeDirectory: home } = this.#options;
    const target = registry.getLaunchTarget('claude_code');
    if (!target.ok) throw new ConnectorError('connector_failed');
    // A name such as `-x` would be taken for an option, so `--` goes before it to end the options.
    const args = ['mcp', 'remove', '--scope', 'user', ...(name.startsWith('-') ? ['--'] : []), name];
    // The program must change the same file that `#read` looks at. Hence both home variables point
    // to the given directory, and a configured other directory is taken out of the environment.
    const { end, code } = await runProgram({
      ...(await resolveManagedCliInvocation('claude_code', target.executablePath, args)),
      env: { ...process.env, CLAUDE_CONFIG_DIR: undefined, HOME: home, USERPROFILE: home },
      cwd: home,
      timeoutMs: REMOVAL_MS,
      maximumBytes: LARGEST_OUTPUT_BYTES,
      stopWhenFull: true,
      signal,
    });
    // The first failure also stops the loop in `remove`, so names after it are not tried.
    if (end !== 'exited' || code !== 0) throw new ConnectorError('connector_failed');
  }

  /** By name, in the order of the names. */
  async #read(): Promise<Map<string, unknown>> {
    const text = await readFile(join(this.#options.homeDirectory, '.claude.json'), 'utf8').catch((error: unknown) => {
      // Whoever has no such file has no servers. Other read errors go on to the caller.
      if (isMissingFile(error)) return '{}';
      throw error;
    });
    return readClaudeMcpServers(text);
  }
}

function readClaudeMcpServers(text: string): Map<string, unknown> {
  const settings: unknown = JSON.parse(text);
  // A missing or null `mcpServers` means no servers, whereas settings that are no object are an
  // error.
  const mcpServers = isObject(settings) && (settings.mcpServers ?? {});
  if (!isObject(mcpServers)) throw new Error('not the settings of Claude Code');
  // Names outside 1 to 128 units, or with control characters, are dropped, so they can be neither
  // listed nor resolved nor removed.
  const isName = (name: string): boolean => name.length >= 1 && name.length <= 128 && !/[\u0000-\u001f]/.test(name);
  const named = Object.entries(mcpServers).filter(([name]) => isName(name));
  return new Map(named.toSorted(([one], [other]) => compareTexts(one, other)));
}

/**
 * Case and blanks change the digest, so `a` and `A` have different ids. The coordinator recognises
 * these servers by the `cli_` at the start.
 */
const idOf = (name: string): string => `cli_claude_code_${sha256Hex(name).slice(0, 24)}`;

/**
 * Without a `type`, a `url` means HTTP and a `command` means stdio. A server with type `sse` and
 * only a `url` fails both tests and gives nothing.
 */
function definitionOf(id: string, name: string, server: JsonObject): ConnectorServerDefinition | undefined {
  const { type, url, command, headers, args, env } = server;
  if (isText(url) && (type ?? 'http') === 'http') {
    const address = isLine(url) ? webAddress(url)?.href : undefined;
    const texts = textsIn(headers ?? {});
    return address && texts ? { id, name, transport: 'http', url: address, headers: texts } : undefined;
  }
  if (!isText(command) || !command || !isLine(command) || (type ?? 'stdio') !== 'stdio') return undefined;
  const texts = textsIn(env ?? {});
  // Missing arguments, like a missing environment, count as empty; a wrong kind of either rejects
  // the whole server.
  const list = args ?? [];
  if (!texts || !isTextList(list) || !list.every(isLine)) return undefined;
  return { id, name, transport: 'stdio', command, args: list, env: texts };
}

/**
 * Counts UTF-16 units. A NUL character cannot be part of a program's arguments.
 */
const isLine = (text: string): boolean => text.length <= 2048 && !text.includes('\0');
