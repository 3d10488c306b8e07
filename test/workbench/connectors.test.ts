/*
 * Drives the workbench through chats of two agents that call tools of an MCP server over HTTP and
 * of another one started as a command. The tests share one desk, one site and one pending errand,
 * and they must run in order: the second logs the first user out and stores the session that the
 * third opens. Both agents go through the same scenario: a tool call is held open while a
 * connector is switched on, and the request bodies sent to the model show which tools the agent
 * had.
 */
import { spawnSync } from 'node:child_process';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { sha256Base64Url } from '#main/kit/hash.ts';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';
import { LONG_NAME, serveOverHttp, serverProgram } from './mcp-server.ts';
import { storeCodexSession } from './stored-codex-session.ts';

/* Real agents and real MCP servers. Each test goes on where the one before has ended. */

const ALIAS = `${LONG_NAME.slice(0, 44)}_${sha256Base64Url(LONG_NAME).slice(0, 8)}`;
const ANSWERS = ['The errand is done.', 'The site answers.', 'The program has OWN_KEY.'];
/**
 * Reaches the program as the value of OWN_KEY in the configuration of disk. The last test looks
 * for it in the profile.
 */
const SECRET = 'secret-of-the-disk';

let desk: Desk;
let site: Awaited<ReturnType<typeof serveOverHttp>>;
/** A tool call that lasts until the test ends it. */
const newErrand = () => ({ begun: Promise.withResolvers<void>(), done: Promise.withResolvers<string>() });
let errand = newErrand();

beforeAll(async () => {
  site = await serveOverHttp({
    [LONG_NAME]: () => 'The site answers.',
    // Reads errand when the call comes, so one server does for both rounds. The call is reported
    // as begun and then stays open, because its answer is a promise that the test resolves later.
    errand: () => (errand.begun.resolve(), errand.done.promise),
  });
  desk = await Desk.ready();
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(async () => {
  // Either may be unset if the setup has failed halfway.
  site?.stop();
  await desk?.close();
});

const openPlugins = () => desk.page.getByRole('button', { name: 'Plugins', exact: true }).click();

async function addServers(): Promise<void> {
  const { page, workbench } = desk;
  const disk = { command: 'node', args: [serverProgram], env: { OWN_KEY: SECRET } };
  await openPlugins();
  await page.getByText('Custom plugins', { exact: true }).click();
  await workbench.part('localCliPluginContent-add-button').click();
  await workbench
    .part('mcpConfigurationDialog-input')
    .fill(JSON.stringify({ mcpServers: { site: { url: site.url }, disk } }));
  await page.getByRole('button', { name: 'Import', exact: true }).click();
  for (const name of ['site', 'disk']) {
    await page.getByRole('switch', { name }).click();
    await page.getByRole('switch', { name, checked: true }).waitFor();
  }
}

async function allowEverything(): Promise<void> {
  await desk.page.getByRole('button', { name: 'Select permission mode' }).click();
  await desk.page.getByRole('menuitemradio', { name: 'Full access' }).click();
  await desk.page.getByRole('button', { name: 'Select permission mode' }).getByText('Full access').waitFor();
}

/** What the model was told last: the tools that it has, and what they have answered. */
const lastQuestion = (): string =>
  JSON.stringify(desk.surroundings.models.requests.findLast(({ body }) => Object(body).tools?.length)?.body);

/** A turn calls the tools with the long names after a connector was switched on; the next one has that too. */
async function switchOnDuringTurn(session: string, alias: string): Promise<void> {
  const { workbench } = desk;
  // A promise resolves only once. With the pair of the round before, begun would already be
  // resolved and the second round would not wait for its own call.
  errand = newErrand();
  await workbench.send(
    'tool: mcp__site__errand',
    `tool: mcp__site__${alias}`,
    `tool: mcp__disk__${alias}`,
    'say: One.',
  );
  await errand.begun.promise;

  await openPlugins();
  await workbench.part('connectorBuiltInCard-connect-button').first().click();
  await workbench.part('connectorBuiltInCard-disconnect-button').waitFor();
  // The connector is on before the errand answers, so whatever the agent asks the model after this
  // answer is asked with the connector already on.
  errand.done.resolve('The errand is done.');
  await workbench.session(session).click();
  await workbench.waitForAnswer('One.');
  for (const answer of ANSWERS) expect(lastQuestion()).toContain(answer);
  // The turn has kept the tools it began with. The message below is the first that can call one of
  // the new connector.
  expect(lastQuestion()).not.toContain('reddit');

  await workbench.send('tool: mcp__reddit__search_posts {"query":"tea"}', 'say: Two.');
  await workbench.waitForAnswer('Two.');
  expect(lastQuestion()).toContain('What I wish I had known about tea');
}

test('Claude Code calls tools with long names, and a turn keeps its tools when a connector is switched on', async () => {
  await allowEverything();
  await addServers();
  await desk.workbench.startNewChat();
  // ALIAS has at most 44 + 1 + 8 = 53 characters, so with the 11 of mcp__site__ or mcp__disk__ in
  // front a tool's name has at most 64.
  await switchOnDuringTurn('mcp__site__errand', ALIAS);
});

test('the next account has none of these servers', async () => {
  const { page, workbench } = desk;
  await storeCodexSession(desk, 'eve@example.com', 'say: Stored.');
  await workbench.part('localCliWorkspaceSidebar-account').click();
  await page.getByRole('menuitem', { name: 'Log out' }).click();
  // The processes may outlive the click for a moment, so their command lines are polled until none
  // names the server's program.
  await expect.poll(() => desk.processes.filter((line) => line.includes(serverProgram)), PATIENT).toEqual([]);
  await workbench.signIn('eve@example.com');
  await workbench.startNewChat();
  await workbench.send('say: Three.');
  await workbench.waitForAnswer('Three.');
  // Makes sure that the request looked at is the one of this chat before the absence of the
  // servers is read from it.
  expect(lastQuestion()).toContain('say: Three.');
  expect(lastQuestion()).not.toMatch(/mcp__(site|disk|reddit)/);
});

test('Codex does as Claude Code does', async () => {
  const { workbench } = desk;
  // This is the second account, which has none of the servers that the first one imported.
  await addServers();
  await desk.page.getByRole('button', { name: 'project', exact: true }).click();
  await workbench.session('say: Stored.').click();
  await workbench.waitForAnswer('Stored.');
  await allowEverything();
  // Codex writes every hyphen of a name as an underscore.
  await switchOnDuringTurn('say: Stored.', ALIAS.replaceAll('-', '_'));
});

test('an agent is not held up by a server that never answers', async () => {
  const { page, workbench } = desk;
  // Reads its input and writes nothing, so it stays alive while the start of the MCP connection
  // gets no reply.
  const mute = { transport: 'stdio', name: 'mute', command: process.execPath, args: ['-e', 'process.stdin.resume()'] };
  await page.evaluate(async (server) => {
    const { connectors } = window.varlune!;
    const imported = await connectors.importCustom({ servers: [server as never] });
    // Counts on the server just imported being the last of the list.
    const id = imported.ok ? imported.data.customs.at(-1)!.id : '';
    await connectors.setCustomEnabled({ id, enabled: true });
  }, mute);
  // The message waits for the server until the skip button is clicked. It is done once in a
  // running session and once in a new chat, since each has to wait for itself.
  const goOnWithout = async (script: string) => {
    await workbench.send(script);
    await page.getByText('Waiting for mute').waitFor();
    await workbench.part('localCliHistoryTimeline-skipServers').click();
  };
  await goOnWithout('say: Five.');
  await workbench.waitForAnswer('Five.');
  await workbench.startNewChat();
  await goOnWithout('say: Six.');
  await workbench.waitForAnswer('Six.');
  await page.getByRole('button', { name: 'Session summary' }).click();
  await page.getByRole('button', { name: /^MCP/ }).click();
  await workbench
    .part('localCliSessionDetailPanel-server', { hasText: 'mute' })
    .getByText('Connection failed')
    .waitFor();
});

test('nobody has written a server’s secret down', () => {
  // Lists the files that hold the secret as plain text, so a failure shows their names. It comes
  // last, when both rounds have used the profile.
  const search = ['-rlsF', '--exclude-dir=managed-cli', '--exclude-dir=node', SECRET, desk.profile];
  expect(spawnSync('grep', search, { encoding: 'utf8' }).stdout).toBe('');
});
