/** The records of the connectors: the MCP servers of the online service, of the user, and of the agents' own settings. */
import {
  booleanValue,
  defineCodec,
  listOf,
  objectValue,
  oneOf,
  record,
  refined,
  refuse,
  textValue,
  variant,
  within,
} from './codec.ts';
import type { Infer, Members, Validator } from './codec.ts';
import {
  anyNumberOf,
  headerText,
  listed,
  membersOf,
  stepwise,
  together,
  trimmedText,
  webAddress,
  wholeNumber,
} from './extension-values.ts';
import { choice, filled, filledRecord, knownMembers, withoutMembers } from './record-rules.ts';

// ---- Single values ----

export const isMcpServerName = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9][A-Za-z0-9_-]{0,31}$/.test(value);

/**
 * Nothing is trimmed here, so " docs" is refused and not repaired. One letter or digit followed by
 * at most 31 more characters makes the limit of 32.
 */
const mcpServerName: Validator<string> = (value) =>
  isMcpServerName(value) ? value : refuse('expected 1..32 characters matching [A-Za-z0-9][A-Za-z0-9_-]*');

/**
 * The pattern is tested on what trimmedText returns, and the length is limited there, not in the
 * pattern. An id such as "_1" fails because the first character must be a letter or digit.
 */
const connectorId = refined(trimmedText(128), (value) => {
  if (!/^[A-Za-z0-9][A-Za-z0-9:_-]*$/.test(value)) refuse('invalid identifier');
});

const revision = wholeNumber(0, 'expected non-negative integer');
const boolean = booleanValue();

const serverUrl: Validator<string> = (value) =>
  webAddress(trimmedText(2048)(value))?.href ?? refuse('expected absolute HTTP URL');

/** Texts by name, as request headers and environments are given. */
const stringMap =
  (text: (maximum: number) => Validator<string>): Validator<Record<string, string>> =>
  (value) => {
    // A list or null is refused here already, before its entries are taken.
    const entries = Object.entries(objectValue(value));
    // Counted before any entry is checked: 64 pass, 65 are refused for the map as a whole.
    if (entries.length > 64) refuse('too many entries');
    // Names go through the same kind of check as contents, with a limit of 128 instead of 8192. A
    // refused name is reported at ".key", a refused content under the name as it was given. Should
    // two names become equal once checked, the later entry wins.
    return Object.fromEntries(
      entries.map(([name, content]) => [
        within('.key', () => text(128)(name)),
        within(`.${name}`, () => text(8192)(content)),
      ]),
    );
  };

// ---- Servers, each reached by its address or started as a program ----

/** The members of the one kind rule out those of the other. */
function serverOf<Common extends Members, Http extends Members, Stdio extends Members>(
  what: string,
  common: Common,
  http: Http,
  stdio: Stdio,
) {
  // Covers the common members alone, so that they can be checked before the transport has been
  // looked at.
  const names = membersOf(common);
  // Each form is given the member names of the other one to rule out. An http server with a
  // command is therefore refused as a whole with "HTTP server contains stdio fields", not with a
  // complaint about the command.
  const forms = variant(
    'transport',
    {
      http: withoutMembers(
        Object.keys(stdio),
        `HTTP ${what} contains stdio fields`,
        membersOf({ transport: choice('http'), ...common, ...http }),
      ),
      stdio: withoutMembers(
        Object.keys(http),
        `stdio ${what} contains HTTP fields`,
        membersOf({ transport: choice('stdio'), ...common, ...stdio }),
      ),
    },
    'expected http or stdio',
  );
  // The members of both kinds count as known here, which leaves it to the chosen form to refuse
  // those of the wrong kind with its own reason.
  return knownMembers(['transport', ...Object.keys(common)], Object.keys({ ...http, ...stdio }), (value) => {
    // Called for its refusals only; the result is dropped. The form checks the common members
    // again and builds the copy that is returned.
    names(value);
    return forms(value);
  });
}

/**
 * Shared by the definition and the edit view. The environment is added only in the definition, so
 * putting it here would let it into the view.
 */
const program = { args: filled(anyNumberOf(trimmedText(2048))), command: trimmedText(2048) };

/**
 * Used for import and for update, so a change to these members changes what both requests accept.
 */
const mcpServerDefinition = serverOf(
  'server',
  { name: mcpServerName },
  { url: serverUrl, headers: filled(stringMap(headerText)) },
  { ...program, env: filled(stringMap(trimmedText)) },
);
export type McpServerDefinition = Infer<typeof mcpServerDefinition>;

/** A custom server as its form shows it. Headers and environment are secrets and never go back to a page. */
export const customConnectorEditViewCodec = defineCodec(
  serverOf('edit view', { id: connectorId, name: trimmedText(100) }, { url: serverUrl }, program),
);
export type CustomConnectorEditView = Infer<typeof customConnectorEditViewCodec>;

// ---- Snapshot ----

const connectorStatus = listed(
  ['disconnected', 'connecting', 'connected', 'failed', 'disconnecting', 'requires_reentry'],
  'invalid connector status',
);
export type ConnectorStatus = Infer<typeof connectorStatus>;

/**
 * The steps run in order. A failure in the first is reported for the whole connector with the one
 * reason given there; a failure in the second names its member, as in "$.builtIns[0].description:
 * invalid field".
 */
const builtInConnectorState = stepwise(
  together('invalid built-in connector', {
    source: choice('built_in'),
    // Null is the one value accepted. The reason given here does not reach the reader, since the
    // surrounding step reports its own.
    iconUrl: (value): null => (value === null ? value : refuse('expected null')),
    endpointCount: wholeNumber(Number.MIN_SAFE_INTEGER, 'expected whole number'),
  }),
  {
    category: listed(['data', 'image'], 'invalid built-in category'),
    id: connectorId,
    name: trimmedText(200),
    // Unlike the name, it may be empty and is returned untrimmed; 2000 characters pass, 2001 do
    // not.
    description: (value) => (typeof value === 'string' && value.length <= 2000 ? value : refuse('invalid field')),
    status: connectorStatus,
  },
);
export interface BuiltInConnectorState extends Infer<typeof builtInConnectorState> {}

/**
 * A wrong source, transport or enabled flag makes the whole entry an "invalid custom MCP"; only
 * the members of the second step are reported by name.
 */
const customConnectorState = stepwise(
  together('invalid custom MCP', {
    source: choice('varlune_custom'),
    transport: choice('http', 'stdio'),
    enabled: boolean,
  }),
  { id: connectorId, name: trimmedText(100), status: connectorStatus },
);
export interface CustomConnectorState extends Infer<typeof customConnectorState> {}

const vendorType = choice('claude_code', 'codex');
const availability = choice('available', 'unavailable');

const cliOwnedConnectorState = stepwise(
  together('invalid CLI-owned MCP', { source: choice('cli_owned'), vendorType, status: availability }),
  { id: connectorId, displayName: trimmedText(128) },
);
export interface CliOwnedConnectorState extends Infer<typeof cliOwnedConnectorState> {}

/**
 * Has a single step, so no failure in it names the member at fault.
 */
const cliOwnedDiscoveryHealth = stepwise(together('invalid discovery health', { vendorType, status: availability }));
export interface CliOwnedDiscoveryHealth extends Infer<typeof cliOwnedDiscoveryHealth> {}

/**
 * The order decides what is reported: version and staleness first, then the revisions, then
 * whether all four lists are arrays, and only then their entries. With another schemaVersion the
 * answer is refused before its lists are looked at.
 */
export const connectorSnapshotCodec = defineCodec(
  stepwise(
    together('invalid connector snapshot', { schemaVersion: oneOf(1), stale: boolean }),
    { revision, bindingRevision: revision, customRevision: revision },
    (members) => {
      // One reason serves for all four, without a path: customs given as an object yields "$:
      // expected arrays".
      const lists = [members.builtIns, members.customs, members.cliOwned, members.cliOwnedHealth];
      if (!lists.every(Array.isArray)) refuse('expected arrays');
    },
    {
      catalogVersion: trimmedText(128),
      builtIns: anyNumberOf(builtInConnectorState),
      customs: anyNumberOf(customConnectorState),
      cliOwned: anyNumberOf(cliOwnedConnectorState),
      cliOwnedHealth: anyNumberOf(cliOwnedDiscoveryHealth),
    },
  ),
);
export interface ConnectorSnapshot extends Infer<typeof connectorSnapshotCodec> {}

// ---- Tools ----

const connectorTool = filledRecord({ name: trimmedText(256), description: filled(trimmedText(4000)) });
export interface ConnectorTool extends Infer<typeof connectorTool> {}

export const connectorToolListCodec = defineCodec(
  stepwise(
    ({ tools }) => {
      // The number is tested before any tool is, so an overlong list costs no check of its
      // entries. A missing list gets the same reason.
      if (!Array.isArray(tools) || tools.length > 2000) refuse('expected at most 2000 tools', '.tools');
    },
    { connectorId, tools: anyNumberOf(connectorTool) },
  ),
);
export interface ConnectorToolList extends Infer<typeof connectorToolListCodec> {}

// ---- Requests ----

export const importCustomConnectorsInputCodec = defineCodec(
  stepwise(
    ({ servers }) => {
      // An empty list is refused as well as one of 51, and a missing one gets the same reason, all
      // before the first server is checked.
      if (!Array.isArray(servers) || servers.length === 0 || servers.length > 50) {
        refuse('expected 1..50 servers', '.servers');
      }
    },
    { servers: anyNumberOf(mcpServerDefinition) },
  ),
);
/**
 * The two names below stand for this same codec, so a member added here is at once required or
 * allowed in those requests too.
 */
export const connectorIdInputCodec = defineCodec(record({ id: connectorId }));
export const deleteCustomConnectorInputCodec = connectorIdInputCodec;
export const listConnectorToolsInputCodec = connectorIdInputCodec;
/**
 * Takes a complete definition, not a set of changes: the server must satisfy the same rules as on
 * import.
 */
export const updateCustomConnectorInputCodec = defineCodec(record({ id: connectorId, server: mcpServerDefinition }));
export const setCustomConnectorEnabledInputCodec = defineCodec(record({ enabled: boolean, id: connectorId }));
/**
 * The expected revision is required, while the expected catalogue version may be left out.
 */
export const setBuiltInConnectorInputCodec = defineCodec(
  filledRecord({
    enabled: boolean,
    expectedRevision: revision,
    id: connectorId,
    expectedCatalogVersion: filled(trimmedText(128)),
  }),
);

// ---- Servers that an agent waits for ----

export const waitedServersCodec = defineCodec(listOf(record({ key: mcpServerName, name: textValue(200) })));
export type WaitedServer = Infer<typeof waitedServersCodec>[number];
export const waitedServerInputCodec = defineCodec(record({ key: mcpServerName }));
