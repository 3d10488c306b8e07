/** The one set of MCP servers that every agent gets, made of all that an account has switched on. */
import { isMcpServerName } from '#shared-types/connectors.ts';
import { webAddress } from '#shared-types/extension-values.ts';
import { sha256Base64Url } from '../../kit/hash.ts';
import type { BuiltInConnector } from './connector-api-client.ts';
import type { ConnectorServerDefinition } from './custom-connector-record.ts';
import type { McpUpstream } from './mcp-artifact-proxy.ts';
import type { ConnectorDisplayName } from './mcp-tool-display-names.ts';
import type { StartedServer, StdioServer } from './stdio-servers.ts';

/** The MCP server of an installed plugin. */
export interface LocalPluginContribution {
  /** Another one when the plugin's files have changed. */
  readonly fingerprint: string;
  readonly displayName: string;
  readonly server: StdioServer;
}

export interface ServerSources {
  readonly builtIns: readonly BuiltInConnector[];
  readonly customs: readonly ConnectorServerDefinition[];
  readonly plugins: readonly LocalPluginContribution[];
  /** With which the built-in connectors are reached; without one they are left out. */
  readonly serviceKey: string | undefined;
}

export interface RuntimeServers {
  readonly upstreams: readonly McpUpstream[];
  readonly programs: readonly StartedServer[];
  readonly displayNames: readonly ConnectorDisplayName[];
  readonly pluginVersions: readonly string[];
}

/** How a server is started, with the little that it gets of the host's environment. */
export type ServerStarter = (server: StdioServer) => StartedServer;

export function runtimeServersOf({ serviceKey, ...sources }: ServerSources, started: ServerStarter): RuntimeServers {
  const allBuiltIns = inOrder(sources.builtIns, ({ id }) => id);
  const plugins = inOrder(sources.plugins, ({ server }) => server.key);
  const claim = keyClaims();
  const customs = inOrder(sources.customs, ({ id }) => id).filter(({ name }) => claim(name));
  const builtIns = allBuiltIns.filter(({ connectorKey, runtime: { url } }) => {
    return serviceKey !== undefined && webAddress(url) && claim(connectorKey);
  });
  // Another server may have taken the name that a plugin would have.
  const claimedPlugins = plugins.flatMap((plugin) => {
    const key = [pluginServerKey(plugin.server.key), distinctKeyOf(plugin.server.key)].find(claim);
    return key ? [{ ...plugin, key }] : [];
  });

  const http = customs.filter((custom) => custom.transport === 'http');
  const stdio = customs.filter((custom) => custom.transport === 'stdio');
  const headers = { Authorization: `Bearer ${serviceKey}` };
  const place = (index: number): string => `m${index.toString(36)}`;
  return {
    upstreams: [
      ...builtIns.map(({ connectorKey: key, runtime: { url } }) => ({ key, url, headers })),
      ...http.map(({ name: key, url, headers: own }) => ({ key, url, ...(own && { headers: own }) })),
    ],
    programs: [
      ...stdio.map(({ name: key, ...server }) => started({ ...server, key })),
      ...claimedPlugins.map(({ server, key }) => started({ ...server, key })),
    ],
    displayNames: [
      ...builtIns.flatMap((connector) => {
        const keys = [connector.connectorKey, longKeyOf(connector), place(allBuiltIns.indexOf(connector))];
        return named(connector.name, keys);
      }),
      ...customs.flatMap(({ id, name }) => named(name, [name, `cc_${digestOf('custom', id).slice(0, 12)}`])),
      ...http.flatMap(({ name }, index) => named(name, [place(allBuiltIns.length + index)])),
      ...claimedPlugins.flatMap(({ displayName, key }) => named(displayName, [key])),
    ],
    pluginVersions: claimedPlugins.map(({ fingerprint }) => fingerprint),
  };
}

/** Plugins may have longer names than servers. */
export const pluginServerKey = (pluginId: string): string =>
  isMcpServerName(pluginId) ? pluginId : distinctKeyOf(pluginId);

const distinctKeyOf = (pluginId: string): string =>
  `${pluginId.replaceAll('.', '-').slice(0, 23)}-${sha256Base64Url(pluginId).slice(0, 8)}`;

export const isSameKey = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/** Whoever comes first gets the key; one that cannot have it must not keep the others from working. */
function keyClaims(): (key: string) => boolean {
  const taken = new Set<string>();
  return (key) => {
    const folded = key.toLowerCase();
    if (!isMcpServerName(key) || taken.has(folded)) return false;
    taken.add(folded);
    return true;
  };
}

const inOrder = <T>(entries: readonly T[], keyOf: (entry: T) => string): T[] =>
  entries.toSorted((one, other) => keyOf(one).localeCompare(keyOf(other)));

const named = (connectorName: string, keys: readonly string[]): ConnectorDisplayName[] =>
  keys.map((serverKey) => ({ serverKey, connectorName }));

const digestOf = (kind: string, id: string): string => sha256Base64Url(`${kind}\0${id}`);

/** Another form of its key, by which tools can be reported too. */
function longKeyOf({ id, connectorKey, name }: BuiltInConnector): string {
  const slug = [connectorKey, name, 'connector'].map(slugOf).find(Boolean);
  return `cb_${slug}_${digestOf('builtin', id).slice(0, 8)}`;
}

const slugOf = (text: string): string =>
  text
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, 14);
