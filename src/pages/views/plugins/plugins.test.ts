// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { createApp } from 'vue';
import type { CliOwnedConnectorState, ConnectorSnapshot } from '#shared-types/connectors.ts';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { connectorIconAsset } from './connector-icons.ts';
import { installationKeyOf, mergeExternalServices } from './external-services.ts';
import LocalCliPluginContent from './LocalCliPluginContent.vue';
import { parseMcpServersJson } from './mcp-servers-json.ts';
import { builtIn, custom, snapshotOf, startConnectorsHost } from './testing.ts';

/**
 * The id is made from the trimmed name while displayName keeps its spaces, so that the merging can
 * be tested with untidy names.
 */
const owned = (displayName: string, vendorType: 'claude_code' | 'codex' = 'claude_code'): CliOwnedConnectorState => ({
  source: 'cli_owned',
  id: `cli_${vendorType}_${displayName.trim()}`,
  vendorType,
  displayName,
  status: 'available',
});

const part = (id: string) => document.querySelector<HTMLElement>(`[data-skin-id="${id}"]`);
/**
 * The titles in the order in which they stand on the page, so comparisons check the sorting too.
 */
const cards = () => Array.from(document.querySelectorAll('article h2'), ({ textContent }) => textContent.trim());
const shows = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text));
const toasts = () => useUiFeedbackStore().toasts.map(({ message }) => message);

async function press(name: string): Promise<void> {
  // An aria-label goes before the text, and the whole name must match: 'Connect' does not find the
  // button 'Connected 1'.
  const isMeant = (button: Element) => (button.getAttribute('aria-label') ?? button.textContent.trim()) === name;
  // Waits until the button exists, since many of them appear only after an answer of the host.
  (await vi.waitUntil(() => [...document.querySelectorAll('button')].find(isMeant))).click();
}

async function type(text: string): Promise<void> {
  const input = (await vi.waitUntil(() => part('mcpConfigurationDialog-input'))) as HTMLTextAreaElement;
  input.value = text;
  // Setting the value from a script fires no event, so the component would not notice the text
  // without this one.
  input.dispatchEvent(new Event('input'));
}

function open(snapshot: ConnectorSnapshot, isSignedIn = true) {
  const world = startConnectorsHost(snapshot);
  // Set before the app is mounted, because the page may ask for the sign-in as soon as it starts.
  world.signInCheck.mockResolvedValue(isSignedIn);
  const app = createApp(LocalCliPluginContent);
  app.mount(document.body.appendChild(document.createElement('div')));
  // The app is mounted by hand, so it is also removed by hand, even when the test fails.
  onTestFinished(() => app.unmount());
  return world;
}

it('lists the connectors by kind and by connection', async () => {
  // The third one is of the image category and so must be missing from the list that is shown
  // first.
  const builtIns = [builtIn('reddit'), builtIn('x', { status: 'connected' }), builtIn('draw', { category: 'image' })];
  open(snapshotOf(1, { builtIns }));
  await vi.waitFor(() => expect(cards()).toEqual(['reddit', 'x']));
  await press('Connected 1');
  await vi.waitFor(() => expect(cards()).toEqual(['x']));
  await press('Image plugins');
  await vi.waitFor(() => expect(cards()).toEqual(['draw']));
});

it('what was disconnected at another computer shows so when somebody comes back to this one', async () => {
  const { host, push } = open(snapshotOf(1, { builtIns: [builtIn('x', { status: 'connected' })] }));
  await shows('Connected 1');
  // The newer state reaches the page both as a push and as the answer, with the same revision. In
  // it the connector is no longer connected.
  host.getSnapshot.mockImplementation(async () => {
    push(snapshotOf(2));
    return succeeded(snapshotOf(2));
  });
  window.dispatchEvent(new Event('focus'));
  await shows('Connected 0');
});

it('the details show tools only while connected, and close when their connector is gone', async () => {
  const { host, push } = open(snapshotOf(1));
  await press('Open details: reddit');
  await shows('Connect to view and use 3 actions');
  // For a connector that is not connected the host must not even be asked for tools, and the tabs
  // give way to the details.
  expect([host.listTools.mock.calls, part('localCliPluginContent-tabs')]).toEqual([[], null]);
  await vi.waitFor(() => expect(document.activeElement).toBe(part('pluginDetailFrame-back-button')));

  // Held back so that the connect button can be seen busy before the host has answered.
  const answer = Promise.withResolvers<Awaited<ReturnType<typeof host.setBuiltIn>>>();
  host.setBuiltIn.mockReturnValue(answer.promise);
  // Only the first request for tools fails; the one after Retry gets the usual answer of the test
  // host.
  host.listTools.mockResolvedValueOnce(errorResult('connector_tools_unavailable'));
  await press('Connect');
  await vi.waitFor(() => expect(part('connectorBuiltInDetail-connect-button')?.matches('[aria-busy=true]')).toBe(true));
  answer.resolve(succeeded(snapshotOf(2, { builtIns: [builtIn('reddit', { status: 'connected' })] })));
  await shows('Callable actions are temporarily unavailable.');
  await press('Retry');
  await shows('tool of tikhub:reddit');
  // The failed tools were told within the details, and must not be told a second time in a toast.
  expect(toasts()).toEqual([]);

  push(snapshotOf(3, { builtIns: [] }));
  await shows('No data plugins are available');
  await vi.waitUntil(() => part('localCliPluginContent-tabs'));
});

it('a configuration that is refused stays in its dialog, and is sent once', async () => {
  const { host } = open(snapshotOf(1));
  await press('Custom plugins');
  await press('Add custom plugin');
  // Valid JSON, but without mcpServers, so the dialog refuses it by itself. The two calls counted
  // at the end show that it never got to the host.
  await type('[]');
  await press('Import');
  await shows('Enter a valid mcpServers JSON configuration.');

  host.importCustom.mockResolvedValueOnce(errorResult('connector_duplicate_name'));
  await type('{"mcpServers": {"files": {"command": "npx"}}}');
  // Two presses at once must lead to a single request, as the count at the end proves.
  await Promise.all([press('Import'), press('Import')]);
  await shows('An MCP service with this name already exists.');
  host.importCustom.mockResolvedValueOnce(succeeded(snapshotOf(2, { customs: [custom('files')] })));
  await press('Import');
  // The dialog closes only now that the host has accepted; after the refusal the text was still
  // there to be sent again.
  await vi.waitFor(() => expect([cards(), part('mcpConfigurationDialog-input')]).toEqual([['files'], null]));
  const sent = { servers: [{ transport: 'stdio', name: 'files', command: 'npx' }] };
  expect(host.importCustom.mock.calls.flat()).toEqual([sent, sent]);
});

it('a server that is saved unchanged says nothing of its secrets, so that they stay', async () => {
  const { host } = open(snapshotOf(1));
  const server = { transport: 'http', name: 'notes', url: 'https://notes.example/mcp' } as const;
  // What the host hands out for editing names no headers, so the page cannot know whether there
  // are any.
  host.getCustom.mockResolvedValue(succeeded({ id: 'custom_notes', ...server }));
  host.updateCustom.mockResolvedValue(succeeded(snapshotOf(2)));
  await press('Custom plugins');
  await press('Edit');
  await press('Import');
  // Strict equality also fails on a key that is present but undefined, so the request must not
  // mention headers at all.
  await vi.waitFor(() => expect(host.updateCustom.mock.calls.flat()).toStrictEqual([{ id: 'custom_notes', server }]));
});

it('every failure is told, the same one too', async () => {
  const { host } = open(snapshotOf(1));
  // An error object is made for each call, as a real host would answer, though its content is the
  // same.
  host.setCustomEnabled.mockImplementation(async () => errorResult('invalid_bridge_response'));
  await press('Custom plugins');
  // The count has to grow with the second press, so an equal failure is not swallowed as already
  // told.
  for (const times of [1, 2]) {
    await press('notes');
    await vi.waitFor(() => expect(toasts()).toHaveLength(times));
  }
  await shows('HTTP / Unavailable');
  expect(toasts()).toContain('The connector operation failed.');
  // The host refused the change both times, so the switch must not look as if it had worked.
  expect(part('connectorExternalServices-switch')?.getAttribute('aria-checked')).toBe('false');
});

it('nothing is asked for somebody whom the host does not know', async () => {
  const { host } = open(snapshotOf(1), false);
  await vi.waitFor(() => expect(toasts()).toEqual(['Sign in again to manage plugins.']));
  // Without a sign-in the page must not ask for the snapshot at all, rather than ask and hide the
  // result.
  expect([cards(), host.getSnapshot.mock.calls]).toEqual([[], []]);
});

it('servers of one name make one row', () => {
  // The custom 'Notes' takes in 'notes ' and keeps its own id. For 'maps' the Codex server comes
  // first and gives the name, while the Claude one sorts first and gives the id.
  const rows = mergeExternalServices(
    [custom('Notes')],
    [owned('maps', 'codex'), owned('notes '), owned('Maps'), owned('git')],
  );
  expect(rows.map(({ id, name }) => [id, name])).toEqual([
    ['custom_Notes', 'Notes'],
    ['cli_claude_code_Maps', 'maps'],
    ['cli_claude_code_git', 'git'],
  ]);
  // The first row is left out; of the others, maps stands in the settings of both agents and git
  // only in those of Claude.
  expect(rows.slice(1).map(installationKeyOf)).toEqual(['both', 'claude_only']);
});

it.each<[object, object | undefined]>([
  [{ a: { url: 'u', command: 'c', type: 'http' } }, [{ transport: 'http', name: 'a', url: 'u' }]],
  [
    { a: { url: 1, command: 'c', env: { K: 'v' } } },
    [{ transport: 'stdio', name: 'a', command: 'c', env: { K: 'v' } }],
  ],
  [{}, []],
  [[], undefined],
  [{ 'a b': { command: 'c' } }, undefined],
  [{ a: {} }, undefined],
  [{ a: { command: 'c', args: ['--port', 80] } }, undefined],
  [{ a: { url: 'u', headers: { key: 1 } } }, undefined],
])('the servers %j are %j', (mcpServers, servers) => {
  // An undefined result means that the text was refused as a whole, which differs from the empty
  // list of a configuration without servers.
  expect(parseMcpServersJson(JSON.stringify({ mcpServers }))).toEqual(servers);
});

// Spaces around the id and capital letters do not matter; 'twitter' goes through the aliases, and
// a platform without an alias keeps its name.
it('a connector finds its picture under any name of its platform', () => {
  expect([' TikHub:Twitter ', 'VARLUNE:gptimage'].map(connectorIconAsset)).toEqual([
    'connector.tikhub.x-twitter',
    'connector.varlune.gptimage',
  ]);
});
