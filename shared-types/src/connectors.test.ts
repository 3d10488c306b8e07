/*
 * Fixes how connector records are normalised and in which words they are refused. The fixtures are
 * valid records, and each failing case changes one of them by spreading a replacement over it, so
 * that the expected message can be put down to that change. Messages are compared with their path,
 * which shows whether a failure is reported for a whole record or for one member of it.
 */
import { describe, expect, it } from 'vitest';
import * as connectors from './connectors.ts';

/**
 * The capital in the host and the spaces around the header's name and value are there to be
 * normalised; the import test expects them gone.
 */
const http = {
  transport: 'http',
  name: 'docs',
  url: 'https://Docs.example',
  headers: { ' Authorization ': ' Bearer a ' },
};
/**
 * Has no env, which shows that this member may be missing.
 */
const stdio = { transport: 'stdio', name: 'files', command: 'node', args: [] };
const builtIn = {
  source: 'built_in',
  id: 'images',
  name: 'Images',
  description: '',
  category: 'image',
  endpointCount: 2,
  iconUrl: null,
  status: 'connected',
};
const custom = {
  source: 'varlune_custom',
  id: 'custom_1',
  name: 'docs',
  transport: 'http',
  enabled: true,
  status: 'failed',
};
const cliOwned = { source: 'cli_owned', id: 'cli_1', vendorType: 'codex', displayName: 'files', status: 'available' };
/**
 * Holds one entry in each list, so that accepting it runs the check of every kind of connector
 * once.
 */
const snapshot = {
  schemaVersion: 1,
  revision: 4,
  catalogVersion: '7',
  bindingRevision: 0,
  customRevision: 2,
  stale: false,
  builtIns: [builtIn],
  customs: [custom],
  cliOwned: [cliOwned],
  cliOwnedHealth: [{ vendorType: 'codex', status: 'unavailable' }],
};

/**
 * Called without arguments it gives an empty list, which is the lower failing case of the 1..50
 * limit.
 */
const imported = (...servers: unknown[]) => ({ servers });
const {
  importCustomConnectorsInputCodec: importCodec,
  connectorSnapshotCodec: snapshotCodec,
  connectorToolListCodec: toolsCodec,
  customConnectorEditViewCodec: editViewCodec,
} = connectors;

describe('custom servers', () => {
  it('are kept trimmed, with the standard form of their address', () => {
    // The address gains a lower-case host and a closing slash, and header names are trimmed as
    // well as their values. The stdio server comes back with the same members.
    expect(importCodec.parse(imported(http, stdio)).servers).toStrictEqual([
      { ...http, url: 'https://docs.example/', headers: { Authorization: 'Bearer a' } },
      stdio,
    ]);
  });

  it.each([
    [importCodec, imported(), '$.servers: expected 1..50 servers'],
    [importCodec, imported(...Array(51).fill(stdio)), '$.servers: expected 1..50 servers'],
    [importCodec, imported({ ...http, command: 'node' }), '$.servers[0]: HTTP server contains stdio fields'],
    [importCodec, imported({ ...stdio, url: 'x' }), '$.servers[0]: stdio server contains HTTP fields'],
    [importCodec, imported({ transport: 'stdio', name: 'a' }), '$.servers[0].command: expected string'],
    [importCodec, imported({ transport: 'pipe', name: 'a' }), '$.servers[0].transport: expected http or stdio'],
    [importCodec, imported({ ...http, url: 'ftp://docs.example' }), '$.servers[0].url: expected absolute HTTP URL'],
    [
      importCodec,
      imported({ ...http, name: ' docs' }),
      '$.servers[0].name: expected 1..32 characters matching [A-Za-z0-9][A-Za-z0-9_-]*',
    ],
    [
      importCodec,
      imported({ ...http, headers: { 'X-A': ' ' } }),
      '$.servers[0].headers.X-A: expected 1..8192 characters',
    ],
    [
      importCodec,
      imported({ ...http, headers: { 'X-A': 'a\r\nX-B: b' } }),
      '$.servers[0].headers.X-A: control characters are not allowed',
    ],
    [
      importCodec,
      imported({ ...stdio, env: Object.fromEntries(Array.from({ length: 65 }, (_, index) => [`A${index}`, 'a'])) }),
      '$.servers[0].env: too many entries',
    ],
    [editViewCodec, { id: 'custom_1', ...http }, '$.headers: unknown field'],
  ])('are refused with the place and the reason: case %#', (codec, value, message) => {
    // Only the message is compared, since it already begins with the path of the failure.
    expect(codec.safeParse(value)).toMatchObject({ success: false, error: { message } });
  });
});

describe('answers about connectors', () => {
  it('accepts a snapshot', () => expect(snapshotCodec.parse(snapshot)).toStrictEqual(snapshot));

  it.each([
    [{ schemaVersion: 2 }, '$: invalid connector snapshot'],
    [{ customs: {} }, '$: expected arrays'],
    [{ builtIns: [{ ...builtIn, iconUrl: '' }] }, '$.builtIns[0]: invalid built-in connector'],
    [{ builtIns: [{ ...builtIn, description: 'a'.repeat(2001) }] }, '$.builtIns[0].description: invalid field'],
    [{ customs: [{ ...custom, source: 'custom' }] }, '$.customs[0]: invalid custom MCP'],
    [{ cliOwned: [{ ...cliOwned, id: '_1' }] }, '$.cliOwned[0].id: invalid identifier'],
  ])('refuses a snapshot: case %#', (change, message) => {
    // The spread replaces whole members, so a changed list holds just the one faulty entry, at
    // index 0.
    expect(snapshotCodec.safeParse({ ...snapshot, ...change })).toMatchObject({ error: { message } });
  });

  it('limits the tools of a connector', () => {
    // Only the list varies; the connector id stays valid, so a refusal has to come from the tools.
    const tools = (list: unknown[]) => toolsCodec.safeParse({ connectorId: 'images', tools: list });
    // A tool needs no description.
    expect(tools([{ name: 'draw' }])).toMatchObject({ success: true });
    // One more than the limit. The entries are valid in themselves, so only their number is
    // refused.
    expect(tools(Array(2001).fill({ name: 'draw' }))).toMatchObject({
      error: { message: '$.tools: expected at most 2000 tools' },
    });
    // A description that is given must hold more than spaces, although it may be left out
    // altogether.
    expect(tools([{ name: 'draw', description: ' ' }])).toMatchObject({
      error: { message: '$.tools[0].description: expected 1..4000 characters' },
    });
  });
});
