/*
 * Joins the user's own MCP servers and those found in the agents' settings into rows by name, and
 * answers questions about such a row: which one an id belongs to, and whose settings contain it.
 */
import type { CliOwnedConnectorState, CustomConnectorState } from '#shared-types/connectors.ts';

/** All MCP servers of one name: the user's own one, and those in the settings of the agents. */
export interface ExternalServiceRow {
  readonly id: string;
  readonly name: string;
  readonly custom?: CustomConnectorState;
  readonly cliOwned: readonly CliOwnedConnectorState[];
}

const nameOf = (service: CustomConnectorState | CliOwnedConnectorState): string =>
  (service.source === 'cli_owned' ? service.displayName : service.name).trim();

export function mergeExternalServices(
  customs: readonly CustomConnectorState[],
  cliOwned: readonly CliOwnedConnectorState[],
): ExternalServiceRow[] {
  // Names are compared trimmed and in lower case, so 'Notes' and 'notes ' share a group. Customs
  // come first and therefore lead their group and the list.
  const groups = Map.groupBy([...customs, ...cliOwned], (service) => nameOf(service).toLocaleLowerCase());
  return Array.from(groups.values(), (services) => {
    const custom = services.find((service) => service.source === 'varlune_custom');
    const owned = services
      .filter((service) => service.source === 'cli_owned')
      .toSorted((a, b) => a.vendorType.localeCompare(b.vendorType) || a.id.localeCompare(b.id));
    // The name is spelled as in the first service, but the id follows the sorted order: Codex
    // 'maps' before Claude 'Maps' gives the name 'maps' and the id of the Claude one.
    return { id: (custom ?? owned[0]!).id, name: nameOf(services[0]!), custom, cliOwned: owned };
  });
}

export const findExternalServiceRow = (
  rows: readonly ExternalServiceRow[],
  id: string | undefined,
): ExternalServiceRow | undefined =>
  rows.find((row) => row.id === id || row.cliOwned.some((service) => service.id === id));

/** Whose settings have the server. */
export function installationKeyOf({ cliOwned }: ExternalServiceRow): 'both' | 'claude_only' | 'codex_only' {
  // Without any agent's server the set is empty and the answer is 'claude_only', so ask this only
  // of rows with cliOwned entries.
  const vendors = new Set(cliOwned.map(({ vendorType }) => vendorType));
  if (vendors.size > 1) return 'both';
  return vendors.has('codex') ? 'codex_only' : 'claude_only';
}
