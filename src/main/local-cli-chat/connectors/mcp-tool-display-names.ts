export interface ConnectorDisplayName {
  readonly serverKey: string;
  readonly connectorName: string;
}

/** What the user sees in place of the names by which the agents report MCP tools. */
export class McpToolDisplayNames {
  #revision = 0;
  #connectorNames = new Map<string, string>();

  readonly resolve = (toolName: string): string | undefined => {
    const [, server, tool] = /^mcp__(.+?)__(.+)$/s.exec(toolName) ?? /^([^/]+)\/(.+)$/s.exec(toolName) ?? [];
    if (!server || !tool) return undefined;
    const connectorName = this.resolveServer(server);
    return connectorName ? `${connectorName} · ${tool}` : tool;
  };

  readonly resolveServer = (serverKey: string): string | undefined => this.#connectorNames.get(serverKey);

  replace(revision: number, names: readonly ConnectorDisplayName[]): void {
    if (revision < this.#revision) return;
    this.#revision = revision;
    const named = names.filter(({ connectorName }) => connectorName.trim() !== '');
    this.#connectorNames = new Map(named.map(({ serverKey, connectorName }) => [serverKey, connectorName]));
  }
}
