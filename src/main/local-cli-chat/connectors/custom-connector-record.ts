import { randomUUID } from 'node:crypto';
import type { McpServerDefinition } from '#shared-types/connectors.ts';
import type { SecretBox } from '../../kit/secret-box.ts';
import { isObject, isText } from '../../kit/json.ts';
import { ConnectorError } from './connector-error.ts';
import type { CustomConnectorRecord } from './custom-connector-document.ts';

/** A server with everything that it takes to reach it. Holds secrets. */
export type ConnectorServerDefinition = { readonly id: string } & McpServerDefinition;

export async function toCustomConnectorRecord(
  server: McpServerDefinition,
  secrets: SecretBox,
  { id, enabled } = { id: `custom_${randomUUID()}`, enabled: false },
): Promise<CustomConnectorRecord> {
  const encryptedSecrets = await seal(server, secrets);
  const common = { id, name: server.name, enabled, ...(encryptedSecrets && { encryptedSecrets }) };
  if (server.transport === 'http') return { ...common, transport: 'http', url: server.url };
  const { command, args } = server;
  return { ...common, transport: 'stdio', command, ...(args && { args }) };
}

export async function openCustomConnectorRecord(
  record: CustomConnectorRecord,
  secrets: SecretBox,
): Promise<ConnectorServerDefinition> {
  const { id, name } = record;
  const payload = await open(record, secrets);
  if (record.transport === 'http') {
    const headers = textsIn(payload.headers);
    return { id, name, transport: 'http', url: record.url, ...(headers && { headers }) };
  }
  const { command, args } = record;
  const env = textsIn(payload.env);
  return { id, name, transport: 'stdio', command, ...(args && { args }), ...(env && { env }) };
}

/**
 * The server as the user has changed it. Its form shows no secrets, so that those which it leaves out stay; but they
 * go to no other place than the one that they were given for.
 */
export async function changedCustomConnector(
  former: CustomConnectorRecord,
  server: McpServerDefinition,
  secrets: SecretBox,
): Promise<CustomConnectorRecord> {
  const changed = await toCustomConnectorRecord(server, secrets, former);
  const isSilent = server.transport === 'http' ? !server.headers : !server.env;
  const { encryptedSecrets } = former;
  if (!isSilent || !encryptedSecrets || former.transport !== changed.transport) return changed;
  const isElsewhere =
    former.transport === 'http' &&
    changed.transport === 'http' &&
    new URL(former.url).origin !== new URL(changed.url).origin;
  if (isElsewhere) throw new ConnectorError('connector_requires_reentry');
  return { ...changed, encryptedSecrets };
}

async function seal(server: McpServerDefinition, secrets: SecretBox): Promise<string | undefined> {
  const payload = server.transport === 'http' ? { headers: server.headers } : { env: server.env };
  const [values = {}] = Object.values(payload);
  if (Object.keys(values).length === 0) return undefined;
  try {
    return await secrets.seal(JSON.stringify(payload));
  } catch (cause) {
    throw new ConnectorError('connector_requires_reentry', { cause });
  }
}

async function open({ encryptedSecrets }: CustomConnectorRecord, secrets: SecretBox): Promise<Record<string, unknown>> {
  if (!encryptedSecrets) return {};
  try {
    const payload: unknown = JSON.parse(await secrets.open(encryptedSecrets));
    if (isObject(payload)) return payload;
  } catch {
    // The failure may quote the secrets.
  }
  throw new ConnectorError('connector_requires_reentry');
}

export const textsIn = (value: unknown): Record<string, string> | undefined =>
  isObject(value) && Object.values(value).every(isText) ? (value as Record<string, string>) : undefined;
