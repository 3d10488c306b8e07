/*
 * Connects to an MCP server as a client, reads its list of tools page by page and closes the
 * connection again. A request goes from `listTools` to the remembered lists, then to a run that
 * equal requests share, and only then to the server. What is remembered belongs to one account,
 * one sign-in and one exact definition. Failures reach the caller as connector errors: a lost
 * sign-in has its own code, and a server that cannot be listed has another.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ListToolsResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { unlessAborted } from '#app-shared/base/abort.ts';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { cutUnits } from '#app-shared/base/text.ts';
import type { ConnectorTool } from '#shared-types/connectors.ts';
import { sha256Hex } from '../../kit/hash.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import { ConnectorError } from './connector-error.ts';
import type { ConnectorServerDefinition } from './custom-connector-record.ts';
import { McpProcessTransport } from './mcp-process-transport.ts';
import type { ServerStarter } from './runtime-servers.ts';

export interface ConnectorConnectionTesterOptions {
  readonly started: ServerStarter;
  readonly fetch: typeof fetch;
  readonly clock?: Clock;
}

/** On whose behalf a server is asked. */
export interface ToolListCaller extends RendererAuthorization {
  readonly lease: { readonly signal: AbortSignal };
}

const KEPT_MS = 5 * 60_000;
const MAXIMUM_PAGES = 100;
const MAXIMUM_TOOLS = 2000;
/** A server may have to be downloaded before it can start. */
const TIME_LIMIT_MS = 60_000;

/** Asks MCP servers themselves which tools they have. */
export class ConnectorConnectionTester {
  readonly #options: ConnectorConnectionTesterOptions;
  readonly #clock: Clock;
  /**
   * Expiry is checked on reading; an expired list stays until the next answer for the same key
   * replaces it.
   */
  readonly #known = new BoundedMap<string, { expiresAt: number; tools: ConnectorTool[] }>({ entries: 100 });
  readonly #running = new SingleFlight<string, ConnectorTool[]>();

  constructor(options: ConnectorConnectionTesterOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Who has signed out meanwhile gets nothing, also of what is known. */
  async listTools(definition: ConnectorServerDefinition, caller: ToolListCaller): Promise<ConnectorTool[]> {
    // The signal is looked at after the wait, so a list from memory or from a shared run is
    // withheld too.
    const tools = await this.#toolsOf(definition, caller);
    if (caller.lease.signal.aborted) throw new ConnectorError('connector_authentication_required');
    return tools;
  }

  /** A changed server is another one, for which nothing is known. */
  async #toolsOf(definition: ConnectorServerDefinition, caller: ToolListCaller): Promise<ConnectorTool[]> {
    const { accountId, authEpoch, lease } = caller;
    // The whole definition goes in, so one changed header or argument gives a new key. The same
    // members in another order do so as well, which only costs another question.
    const key = sha256Hex(JSON.stringify({ accountId, authEpoch, definition }));
    const known = this.#known.get(key);
    if (known && known.expiresAt > this.#clock.now()) return known.tools;
    return this.#running.run(key, async () => {
      const tools = await this.#ask(definition, lease.signal);
      // The five minutes start with the answer, not with the question. A failed question never
      // gets here, so the next call asks again.
      this.#known.set(key, { expiresAt: this.#clock.now() + KEPT_MS, tools });
      return tools;
    });
  }

  async #ask(definition: ConnectorServerDefinition, signal: AbortSignal): Promise<ConnectorTool[]> {
    const client = new Client({ name: 'varlune-plugin-details', version: '1.0.0' });
    const transport = this.#transportTo(definition);
    try {
      // Connecting and reading all pages share one time limit; a slow page leaves less for the
      // next.
      const tools = client.connect(transport).then(() => readTools(client));
      return await boundedWait(unlessAborted(signal, tools), TIME_LIMIT_MS, { clock: this.#clock });
    } catch (cause) {
      // A sign-out is tested first, because the error it causes would otherwise look like a fault
      // of the server.
      if (signal.aborted) throw new ConnectorError('connector_authentication_required', { cause });
      throw cause instanceof ConnectorError ? cause : new ConnectorError('connector_tools_unavailable', { cause });
    } finally {
      // Runs on success, failure, timeout and abort alike. After the last two the question may
      // still be open, and an error while closing must not replace the real outcome.
      await transport.close().catch(() => {});
    }
  }

  #transportTo(definition: ConnectorServerDefinition): Transport {
    if (definition.transport === 'stdio') {
      return new McpProcessTransport(this.#options.started({ ...definition, key: '' }));
    }
    const { url, headers } = definition;
    return new StreamableHTTPClientTransport(new URL(url), {
      fetch: this.#options.fetch,
      requestInit: { headers },
    });
  }
}

async function readTools(client: Client): Promise<ConnectorTool[]> {
  const tools: ConnectorTool[] = [];
  let cursor: string | undefined;
  // Only a page without a cursor leads to success. 100 pages or more than 2000 tools both end at
  // the error below, and the count is tested first, so a last page that brings 2001 fails too.
  for (let page = 1; page <= MAXIMUM_PAGES; page++) {
    const answer = await client.request({ method: 'tools/list', params: { cursor } }, ListToolsResultSchema);
    for (const { name, description = '' } of answer.tools) tools.push(presentable(name.trim(), description.trim()));
    if (tools.length > MAXIMUM_TOOLS) break;
    cursor = answer.nextCursor;
    if (cursor === undefined) return tools;
  }
  throw new Error('the server has too many tools');
}

/**
 * Expects trimmed texts. One nameless tool rejects the whole list, while an empty description is
 * simply left out of the result.
 */
function presentable(name: string, description: string): ConnectorTool {
  if (name === '') throw new Error('the server has a tool without a name');
  return { name: cutUnits(name, 256), ...(description && { description: cutUnits(description, 4000) }) };
}
