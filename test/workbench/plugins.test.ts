import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { published } from '#dev/online-service/records/packages.ts';
import { pluginServerKey } from '#main/local-cli-chat/connectors/runtime-servers.ts';
import type { LocalPluginState } from '#shared-types/local-plugins.ts';
import { Desk } from './desk.ts';
import { serveOverHttp } from './mcp-server.ts';
import { storeCodexSession } from './stored-codex-session.ts';

/* A plugin of the service's catalog and both agents. Each test goes on where the one before has ended. */

const PLUGIN = 'notes.words';
const TOOL = `mcp__${pluginServerKey(PLUGIN)}__count_words`;

let desk: Desk;
let site: Awaited<ReturnType<typeof serveOverHttp>>;
/** A tool call that lasts until the test ends it. */
let errand: { begun: PromiseWithResolvers<void>; done: PromiseWithResolvers<string> };

beforeAll(async () => {
  site = await serveOverHttp({ errand: () => (errand.begun.resolve(), errand.done.promise) });
  desk = await Desk.ready();
});
beforeEach(({ onTestFailed, task }) => {
  errand = { begun: Promise.withResolvers(), done: Promise.withResolvers() };
  onTestFailed(() => desk.tellFailure(task.name));
});
afterAll(async () => {
  site?.stop();
  await desk?.close();
});

const plugin = () => desk.workbench.part('connectorBuiltInCard-root', { hasText: 'Words' });
const press = (name: string) => plugin().getByRole('button', { name, exact: true }).click();

/** Opens the list of local plugins, which asks the service anew, and returns to the conversation. */
async function amongPlugins(work: () => Promise<void>): Promise<void> {
  await desk.workbench.part('localCliWorkspaceSidebar-place', { hasText: 'Plugins' }).click();
  await desk.page.getByRole('tab', { name: 'Local plugins' }).click();
  await work();
  await desk.page.evaluate(() => history.back());
}

async function start(): Promise<void> {
  await press('Start');
  await plugin().getByText('Disconnect').waitFor();
}

async function update(): Promise<void> {
  await press('Update');
  await desk.workbench.part('confirmDialog-confirm').click();
}

async function stateNow(): Promise<LocalPluginState | undefined> {
  const answer = await desk.page.evaluate(() => window.varlune!.localPlugins.listStates());
  return answer.ok ? answer.data.find(({ pluginId }) => pluginId === PLUGIN) : undefined;
}

/** A server of the user's own, for whose tool an agent has to wait. */
const addErrand = () =>
  desk.page.evaluate(async (url) => {
    const { connectors } = window.varlune!;
    const imported = await connectors.importCustom({ servers: [{ transport: 'http', name: 'site', url }] });
    const id = imported.ok ? imported.data.customs[0]!.id : '';
    await connectors.setCustomEnabled({ id, enabled: true });
  }, site.url);

/** What the model was told last: the tools that it has, and what they have answered. */
const lastQuestion = (): string =>
  JSON.stringify(desk.surroundings.models.requests.findLast(({ body }) => Object(body).tools?.length)?.body);

async function allowEverything(): Promise<void> {
  const mode = desk.page.getByRole('button', { name: 'Select permission mode' });
  await mode.click();
  await desk.page.getByRole('menuitemradio', { name: 'Full access' }).click();
  await mode.getByText('Full access').waitFor();
}

async function duringTurn(work: () => Promise<void>): Promise<void> {
  await desk.workbench.send('tool: mcp__site__errand', 'say: The errand is over.');
  await errand.begun.promise;
  await work();
  await desk.workbench.waitForAnswer('The errand is over.');
}

test('Claude Code uses an installed plugin, also after an update that came during a turn', async () => {
  const { workbench } = desk;
  await addErrand();
  await allowEverything();
  await amongPlugins(async () => {
    await press('Install');
    await start();
  });
  await workbench.send(`tool: ${TOOL} {"text":"one two three four five six seven"}`, 'say: Counted.');
  await workbench.waitForAnswer('Counted.');
  expect(lastQuestion()).toContain('"7"');

  published.pluginVersion = '1.1.0';
  await duringTurn(() =>
    amongPlugins(async () => {
      await update();
      errand.done.resolve('Done.');
      await plugin().getByText('Update').waitFor({ state: 'detached' });
      expect(await stateNow()).toMatchObject({ currentVersion: '1.1.0', effectiveContribution: 'ready' });
    }),
  );
  await workbench.send(`tool: ${TOOL} {"text":"a b c d e f g h"}`, 'say: Counted again.');
  await workbench.waitForAnswer('Counted again.');
  expect(lastQuestion()).toContain('"8"');
});

test('the end of the sign-in ends an update that stalls, and the next account decides for itself', async () => {
  const { page, workbench, surroundings, home } = desk;
  await storeCodexSession(desk, 'eve@example.com', 'say: Stored.');
  surroundings.service.faults.set('GET /packages/{fileName}', { ending: 'hang', times: 1 });
  const staging = join(home, '.varlune/plugins', PLUGIN, 'staging');
  published.pluginVersion = '1.2.0';
  await amongPlugins(update);
  await expect.poll(() => existsSync(staging)).toBe(true);
  await workbench.part('localCliWorkspaceSidebar-account').click();
  await page.getByRole('menuitem', { name: 'Log out' }).click();
  await workbench.signIn('eve@example.com');
  await expect.poll(() => existsSync(staging)).toBe(false);
  expect(await stateNow()).toMatchObject({ installStatus: 'installed', accountEnabled: false });
  await workbench.startNewChat();
  await workbench.send('say: Hello.');
  await workbench.waitForAnswer('Hello.');
  expect(lastQuestion()).not.toMatch(/mcp__(site|notes)/);
});

test('Codex uses it too, until it is switched off and removed during a turn', async () => {
  const { workbench, home, page } = desk;
  await addErrand();
  await amongPlugins(start);
  await page.getByRole('button', { name: 'project', exact: true }).click();
  await workbench.session('say: Stored.').click();
  await workbench.waitForAnswer('Stored.');
  await allowEverything();
  await workbench.send(`tool: ${TOOL.replaceAll('-', '_')} {"text":"a b c d e f g h i"}`, 'say: Counted.');
  await workbench.waitForAnswer('Counted.');
  expect(lastQuestion()).toMatch(/\D9\D/);

  const folder = join(home, '.varlune/plugins', PLUGIN);
  await duringTurn(() =>
    amongPlugins(async () => {
      await plugin().getByRole('button', { name: 'Open details: Words' }).click();
      await workbench.part('localPluginDetail-disable-button').click();
      await workbench.part('localPluginDetail-uninstall-button').click();
      expect(existsSync(folder)).toBe(true);
      errand.done.resolve('Done.');
      await page.getByRole('button', { name: 'Install', exact: true }).waitFor();
    }),
  );
  expect(existsSync(folder)).toBe(false);
  await workbench.send('say: Over.');
  await workbench.waitForAnswer('Over.');
  expect(lastQuestion()).not.toContain('Counts the words of a text');
});
