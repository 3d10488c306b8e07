/** The form in which MCP servers are passed around: {"mcpServers": {"name": {"command": …} or {"url": …}}}. */
import { defineCodec, listOf, objectValue, optional, refuse } from '#shared-types/codec.ts';
import { type CustomConnectorEditView, isMcpServerName, type McpServerDefinition } from '#shared-types/connectors.ts';
import { membersOf } from '#shared-types/extension-values.ts';
import { text } from '#shared-types/values.ts';
import { parseJson } from '#pages/kit/page-storage.ts';

/**
 * Used for headers and environment variables. A value that is not a string, such as {"key": 1},
 * makes the whole configuration invalid.
 */
const textsByName = (value: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(objectValue(value)).map(([name, content]) => [name, text(content)]));

const httpServer = membersOf({ url: text, headers: optional(textsByName) });
const stdioServer = membersOf({ command: text, args: optional(listOf(text)), env: optional(textsByName) });

function serverOf([name, definition]: [string, unknown]): McpServerDefinition {
  if (!isMcpServerName(name)) refuse('invalid server name');
  // A string as url decides for http, even beside a command; a url of 1 is passed over and the
  // command counts. A type given in the definition has no influence.
  return typeof objectValue(definition).url === 'string'
    ? { transport: 'http', name, ...httpServer(definition) }
    : { transport: 'stdio', name, ...stdioServer(definition) };
}

/**
 * One bad server refuses the whole configuration, while an empty mcpServers object is valid and
 * gives an empty list.
 */
const mcpServersCodec = defineCodec((value) =>
  Object.entries(objectValue(objectValue(value).mcpServers)).map(serverOf),
);

/** Nothing when the text is no such configuration. What the host allows in it, the host tells. */
export function parseMcpServersJson(json: string): McpServerDefinition[] | undefined {
  const servers = mcpServersCodec.safeParse(parseJson(json));
  return servers.success ? servers.data : undefined;
}

export function mcpServerJson(server: CustomConnectorEditView): string {
  // Headers and environment variables are not written into the text, so somebody who edits it does
  // not see them. Missing args become an empty list.
  const definition =
    server.transport === 'http' ? { url: server.url } : { command: server.command, args: server.args ?? [] };
  return JSON.stringify({ mcpServers: { [server.name]: definition } }, null, 2);
}
