import type { ConnectorsBridge } from '#shared-types/page-bridge.ts';
import { getOptionalPlatformAdapter, unsupportedConnectorsBridge } from '#pages/platform/index.ts';

/** The host's connectors, and whether there are any at all. */
export function getConnectorsBridge(): { readonly supported: boolean; readonly api: ConnectorsBridge } {
  const api = getOptionalPlatformAdapter()?.connectors ?? unsupportedConnectorsBridge;
  return { supported: api !== unsupportedConnectorsBridge, api };
}
