/** The user's own MCP servers as they are stored, one file for each account. */
import {
  defineCodec,
  exactly,
  identifierValue,
  type Infer,
  listOf,
  optional,
  record,
  refined,
  refuse,
  type Validator,
  variant,
} from '#shared-types/codec.ts';
import { membersOf, webAddress } from '#shared-types/extension-values.ts';
import { withoutMembers } from '#shared-types/record-rules.ts';
import { boolean, integer } from '#shared-types/values.ts';

const line = identifierValue(2048);
const url: Validator<string> = (value) => webAddress(line(value))?.href ?? refuse('expected absolute HTTP URL');

const sealedPayload = refined(identifierValue(65_536), (text) => {
  if (Buffer.from(text, 'base64').toString('base64') !== text) refuse('expected canonical base64');
});

const common = { id: identifierValue(128), name: identifierValue(100) };
/** The headers or the environment of the server, which may hold keys. */
const secrets = { encryptedSecrets: optional(sealedPayload) };

/** What a newer version of the program has added to a server is left out. */
const customConnector = variant('transport', {
  http: withoutMembers(
    ['command', 'args'],
    'HTTP server contains stdio fields',
    membersOf({ ...common, transport: exactly('http', 'expected http'), enabled: boolean, url, ...secrets }),
  ),
  stdio: withoutMembers(
    ['url'],
    'stdio server contains HTTP fields',
    membersOf({
      ...common,
      transport: exactly('stdio', 'expected stdio'),
      enabled: boolean,
      command: line,
      args: optional(listOf(line)),
      ...secrets,
    }),
  ),
});
export type CustomConnectorRecord = Infer<typeof customConnector>;

export const connectorDocumentCodec = defineCodec(
  refined(
    record({ version: exactly(1, 'expected version 1'), revision: integer, servers: listOf(customConnector) }),
    ({ servers }) => {
      if (new Set(servers.map(({ id }) => id)).size < servers.length) refuse('duplicate id', '.servers');
    },
  ),
);
export interface ConnectorDocument extends Infer<typeof connectorDocumentCodec> {}
