/** Names of MCP tools that the agents can use: they take "mcp__SERVER__TOOL" of limited length and few characters. */
import { sha256Base64Url } from '../../kit/hash.ts';

export const MCP_MODEL_TOOL_NAME_LIMIT = 64;
export const MCP_TOOL_NAME_PATTERN = /^[A-Za-z0-9_-]+$/;

const SMALLEST_BUDGET = 10;
const DIGEST_LENGTHS = [8, 12, 16, 20];

/** The room that is left for the tool's own part. */
export const mcpToolNameBudget = (serverKey: string): number =>
  MCP_MODEL_TOOL_NAME_LIMIT - `mcp__${serverKey}__`.length;

export interface McpToolAliases {
  /** From the server's name of a tool to the agent's. */
  forward: Map<string, string>;
  /** From the agent's name to the server's. It only grows: an alias that an agent has seen stays good. */
  reverse: Map<string, string>;
}

export function buildMcpToolAliases(
  names: readonly string[],
  serverKey: string,
  previous: ReadonlyMap<string, string> = new Map(),
): McpToolAliases {
  const budget = mcpToolNameBudget(serverKey);
  if (budget < SMALLEST_BUDGET) throw new Error('connector_invalid_name');
  const candidates = new Set(names.filter((name) => name !== ''));
  const reverse = new Map(previous);
  const forward = new Map<string, string>();
  for (const [alias, name] of previous) if (candidates.has(name)) forward.set(name, alias);

  const give = (name: string, alias: string): void => {
    forward.set(name, alias);
    reverse.set(alias, name);
  };
  const isUsable = (name: string): boolean => MCP_TOOL_NAME_PATTERN.test(name) && name.length <= budget;
  for (const name of candidates) if (!forward.has(name) && isUsable(name) && !reverse.has(name)) give(name, name);
  for (const name of candidates) if (!forward.has(name)) give(name, hashedAlias(name, budget, reverse));
  return { forward, reverse };
}

function hashedAlias(name: string, budget: number, taken: ReadonlyMap<string, string>): string {
  const readable = name
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '_')
    .replace(/^[_-]+|[_-]+$/g, '')
    .replace(/_+/g, '_');
  const digest = sha256Base64Url(name);
  for (const length of DIGEST_LENGTHS) {
    const beginning = (readable || 'tool').slice(0, Math.max(1, budget - length - 1));
    const alias = `${beginning}_${digest.slice(0, length)}`;
    if ((taken.get(alias) ?? name) === name) return alias;
  }
  throw new Error('mcp_tool_alias_collision');
}
