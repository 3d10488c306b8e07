/** Names of MCP tools that the agents can use: they take "mcp__SERVER__TOOL" of limited length and few characters. */

export const MCP_MODEL_TOOL_NAME_LIMIT = 64;
export const MCP_TOOL_NAME_PATTERN = /^[A-Za-z0-9_-]+$/;

const SMALLEST_BUDGET = 10;
const DIGEST_LENGTHS = [8, 12, 16, 20];

/** The room that is left for the tool's own part. */
export const mcpToolNameBudget = (serverKey: string): number =>
  MCP_MODEL_TOOL_NAME_LIMIT - `mcp__${serverKey}__`.length;

type Members = Record<string, unknown>;

/** The tools of one server under the names that an agent has learned. An alias that was given once stays good. */
export class McpToolAliases {
  readonly #budget: number;
  readonly #digestOf: (name: string) => string;
  /** From the server's name of a tool to the agent's. */
  readonly #forward = new Map<string, string>();
  readonly #reverse = new Map<string, string>();

  /** `digestOf` answers the SHA-256 of a text in base64url. */
  constructor(serverKey: string, digestOf: (name: string) => string) {
    this.#budget = mcpToolNameBudget(serverKey);
    this.#digestOf = digestOf;
  }

  /** The result of "tools/list" as the agent is to see it; the same one when it names no tools. */
  forAgent(result: Members): Members {
    const { tools } = result;
    if (!Array.isArray(tools)) return result;
    const names = tools.map(nameOf).filter(Boolean);
    if (names.length === 0) return result;
    this.#learn(names);
    const renamed = (tool: Members): Members =>
      nameOf(tool) ? { ...tool, name: this.#forward.get(nameOf(tool)) } : tool;
    return { ...result, tools: tools.map(renamed) };
  }

  /** The request "tools/call" as the server is to get it. Nothing when the tool has no other name there. */
  forServer(request: unknown): string | undefined {
    const { params } = Object(request) as { params?: Members };
    const name = this.#reverse.get(nameOf(params));
    if (name === undefined || name === params?.name) return undefined;
    return JSON.stringify({ ...(request as Members), params: { ...params, name } });
  }

  #learn(names: readonly string[]): void {
    if (this.#budget < SMALLEST_BUDGET) throw new Error('connector_invalid_name');
    const give = (name: string, alias: string): void => {
      this.#forward.set(name, alias);
      this.#reverse.set(alias, name);
    };
    const isUsable = (name: string): boolean =>
      MCP_TOOL_NAME_PATTERN.test(name) && name.length <= this.#budget && !this.#reverse.has(name);
    for (const name of names) if (!this.#forward.has(name) && isUsable(name)) give(name, name);
    for (const name of names) if (!this.#forward.has(name)) give(name, this.#hashedAlias(name));
  }

  #hashedAlias(name: string): string {
    const readable = name
      .normalize('NFKD')
      .toLowerCase()
      .replace(/[^a-z0-9_-]+/g, '_')
      .replace(/^[_-]+|(?<![_-])[_-]+$/g, '')
      .replace(/_+/g, '_');
    const digest = this.#digestOf(name);
    for (const length of DIGEST_LENGTHS) {
      const beginning = (readable || 'tool').slice(0, Math.max(1, this.#budget - length - 1));
      const alias = `${beginning}_${digest.slice(0, length)}`;
      if (!this.#reverse.has(alias)) return alias;
    }
    throw new Error('mcp_tool_alias_collision');
  }
}

function nameOf(value: unknown): string {
  const { name } = Object(value) as Members;
  return typeof name === 'string' ? name : '';
}
