/*
 * Drives one running desktop program from a paired browser elsewhere and checks both ends: what
 * the remote side is told and what the window shows. The first test pairs `phone` and subscribes
 * it, so that snapshots land in `state` and events in `heard`; `runtime` reads both, and `ask`
 * sends requests the other way. Chats, files and settings made by one test are what the next ones
 * look up, often as the first listed session, so the order of the tests matters. Near the end the
 * phone is revoked and remote access switched off, and the last test then pairs a real Chromium
 * page through the settings.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowser } from '#desktop/chromium/program.ts';
import { RemoteBrowser } from '#dev/remote-browser/index.ts';
import { nodeSocket } from '#dev/remote-browser/node-socket.ts';
import {
  businessCodecs,
  type RemoteInput,
  type RemoteOperation,
  type RemoteResult,
} from '#shared-types/local-cli-chat/remote-operations.ts';
import type {
  RemoteEvent,
  RemoteInteractionRequest,
  RemoteRuntimeSnapshot,
  RemoteSessionRef,
  RemoteWorkspaceSnapshot,
} from '#shared-types/local-cli-chat/remote-runtime.ts';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';

/* A browser on another device drives the program. Each test goes on where the one before has ended. */

let desk: Desk;
/**
 * Set by the first test and used by the later ones until its authorization is revoked.
 */
let phone: RemoteBrowser;
/**
 * Only appended to, in order of arrival, so the newest news of a session is found by searching
 * from the end.
 */
const heard: RemoteEvent[] = [];
/**
 * Undefined until the first snapshot arrives, which is why the first poll on it uses `state?.`.
 */
let state: RemoteWorkspaceSnapshot;

beforeAll(async () => {
  desk = await Desk.ready({ secure: true });
});
// `onTestFailed` belongs to the context of a single test, so it has to be registered again before
// each one.
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(async () => {
  await phone?.leave();
  await desk?.close();
  // Read after leaving and closing, so that a problem noted during these steps counts too.
  expect(phone.problems).toEqual([]);
});

/**
 * Creates the pairing link through the program's own page, which must have remote access enabled
 * before it asks for an exchange. The second pairing enables it again while it is already on. If
 * the exchange is refused, the JSON of the error takes the place of the link.
 */
async function pair(name: string): Promise<RemoteBrowser> {
  const link = await desk.page.evaluate(async () => {
    await window.varlune!.remoteAccess.setEnabled({ enabled: true });
    const answer = await window.varlune!.remoteAccess.createExchange();
    return answer.ok ? answer.data.url : JSON.stringify(answer.error);
  });
  // Node rejects a certificate from an authority it does not know, so the socket is given that of
  // the service.
  const openSocket = nodeSocket(desk.surroundings.service.certificateAuthority);
  const browser = new RemoteBrowser({ link, name, openSocket, businessCodecs, retryMs: 100 });
  // The relay must list the program's computer before the browser can reach it there; that the
  // page has answered is not taken as proof.
  await expect.poll(() => desk.surroundings.service.relay.computerIds).toContain(browser.computerId);
  await browser.pair();
  return browser;
}

/**
 * Reads `phone.connection` at each call instead of keeping it, so requests after a restart go
 * through the connection that is current then. The cast only ties the result type to the
 * operation's name; it checks nothing at run time.
 */
const ask = <Name extends RemoteOperation>(operation: Name, input: RemoteInput<Name>): Promise<RemoteResult<Name>> =>
  phone.connection.invoke(operation, input) as Promise<RemoteResult<Name>>;

/**
 * A new id for each call. It is spread into the requests that change something; those that only
 * read go without it.
 */
const operation = () => ({ operationId: randomUUID() });

/** The newest that the browser was told of the session. */
function runtime(nativeSessionId: string): RemoteRuntimeSnapshot | undefined {
  // The snapshot in `state` serves only for a session of which no event has been heard yet.
  const news = heard.findLast(
    (event) => event.type === 'runtime.snapshot.changed' && event.session.nativeSessionId === nativeSessionId,
  );
  // The type is tested again because the search with its two conditions does not narrow the event
  // for TypeScript; this also covers `undefined`.
  return news?.type === 'runtime.snapshot.changed'
    ? news.snapshot
    : state.runtimes.find(({ session }) => session.nativeSessionId === nativeSessionId);
}

/** Waits until the agent asks something. */
async function answer(
  session: RemoteSessionRef,
  response: RemoteInput<'respondToInteractionRequest'>['response'],
): Promise<RemoteInteractionRequest> {
  // Exactly one open request is expected, so the first element below is the one meant; two at once
  // would fail here.
  await expect.poll(() => runtime(session.nativeSessionId)?.interactions, PATIENT).toHaveLength(1);
  const [question] = runtime(session.nativeSessionId)!.interactions;
  const { interactionId } = question!;
  await ask('respondToInteractionRequest', { ...operation(), session, interactionId, response });
  return question!;
}

/** Sends the first message of a new chat in the project. */
async function begin(text: string): Promise<RemoteSessionRef> {
  // Ids are looked up by display name, as they are known only from the program's answers. The
  // project is simply the first one listed.
  const { suppliers } = await ask('listExecutionSelectionOptions', {});
  const supplier = suppliers.find(({ displayName }) => displayName === 'Workshop')!;
  const { items: projects } = await ask('listProjects', { pageSize: 10 });
  // With the mode `ask`, a file change in this chat raises a question, which `answer` then
  // settles.
  const { draftId } = await ask('createDraftSession', {
    ...operation(),
    supplierId: supplier.supplierId,
    modelId: supplier.models!.find(({ displayName }) => displayName === 'claude-sonnet-5')!.modelId,
    permissionMode: 'ask',
    projectId: projects[0]!.projectId,
  });
  // The draft becomes a session with its first accepted message. Any other status throws with the
  // whole reply, so that the failure shows its reason.
  const sent = await ask('submitMessage', { ...operation(), draftId, text, resourceIds: [] });
  if (sent.status !== 'accepted') throw new Error(JSON.stringify(sent));
  return sent.session;
}

test('a paired browser starts a chat, answers its question and reads what came of it', async () => {
  phone = await pair('Ann’s phone');
  phone.follow({
    snapshot: (snapshot) => void (state = snapshot as RemoteWorkspaceSnapshot),
    event: (event) => heard.push(event as RemoteEvent),
  });
  await expect.poll(() => state?.capabilities.claude_code.availability).toBe('available');

  // The text steers the turn: its first line leads to a change of `notes.md`, which needs
  // permission, and its second to the closing words.
  const session = await begin('write: notes.md From afar\nsay: It is written.');
  const question = await answer(session, { kind: 'permission', decision: 'allow_once' });
  expect(question).toMatchObject({ kind: 'permission', subject: 'file_change', targetName: 'notes.md' });
  await expect.poll(() => runtime(session.nativeSessionId)?.currentTurn?.status, PATIENT).toBe('completed');

  const { items } = await ask('listSessions', { scope: 'all_recent', pageSize: 10 });
  expect(items.map((item) => item.session)).toContainEqual(session);
  const history = await ask('listMessages', { session, itemsView: 'full' });
  expect(JSON.stringify(history)).toContain('It is written.');
  // The window shows the same chat.
  await desk.workbench.part('localCliWorkspaceSidebar-project', { hasText: 'project' }).click();
  await desk.workbench.session('notes.md').first().click();
  await desk.workbench.waitForAnswer('It is written.');

  // The remote side must not learn where things lie on this computer, so the folder's path may
  // appear in none of what it received.
  expect(JSON.stringify([state, heard, history])).not.toContain(desk.surroundings.folder);
});

test('it sends a file along, and reads what the agent has made', async () => {
  const { items } = await ask('listSessions', { scope: 'all_recent', pageSize: 10 });
  const { session } = items[0]!;
  // Random bytes make a lost, repeated or swapped piece show up in the comparison after the
  // download.
  const content = randomBytes(150_000);
  // Files go up first, because the message refers to them only by their ids.
  const resourceIds = await phone.upload({ session }, [['photos.zip', content]]);
  const sent = await ask('submitMessage', {
    ...operation(),
    session,
    text: 'write: large.txt Afar\nsay: Two files.',
    resourceIds,
  });
  expect(sent.status).toBe('accepted');
  // A question comes again, since `allow_once` in the first test covered only that one change.
  await answer(session, { kind: 'permission', decision: 'allow_once' });
  await expect.poll(() => runtime(session.nativeSessionId)?.currentTurn?.status, PATIENT).toBe('completed');

  const { turns } = await ask('listMessages', { session, itemsView: 'full' });
  // Collects the resources of the last turn in the order of its items: attachments of the user's
  // message, then changed files. Other items add nothing, so the result is `photos.zip`,
  // `large.txt`.
  const files = turns
    .at(-1)!
    .items.flatMap((item) =>
      item.type === 'user_message'
        ? item.parts.flatMap((part) => (part.type === 'resource' ? [part.resource] : []))
        : item.type === 'file_change'
          ? item.changes.map(({ resource }) => resource)
          : [],
    );
  expect(files.map(({ name }) => name)).toEqual(['photos.zip', 'large.txt']);
  expect(content.equals(await phone.download(files[0]!.capability!))).toBe(true);
  expect(Buffer.from(await phone.download(files[1]!.capability!)).toString()).toContain('Afar');
  await desk.workbench.waitForAnswer('Two files.');
  await desk.workbench.turns.last().getByText('photos.zip').waitFor();
});

test('its files are there when a message that waited comes back after a quit', async () => {
  const session = await begin('slow: 600');
  // The first turn must be under way before the next message is sent, or that message would have
  // nothing to wait for.
  await expect.poll(() => runtime(session.nativeSessionId)?.currentTurn?.status, PATIENT).toBe('running');
  const resourceIds = await phone.upload({ session }, [
    ['waiting.txt', Buffer.from('Notes')],
    ['waiting.pdf', randomBytes(1_500_000)],
  ]);
  await ask('submitMessage', { ...operation(), session, text: 'say: Later.', resourceIds });
  // Quitting before both files are held would test a half-finished hand-over.
  await expect.poll(() => desk.heldFiles(), PATIENT).toEqual(['waiting.txt', 'waiting.pdf']);
  expect(await desk.quit()).toBe(0);
  await desk.start();
  await desk.workbench.session('slow: 600').click(PATIENT);
  // The waiting message returns as text in the composer, with its files, and is not sent by
  // itself.
  await expect.poll(() => desk.workbench.composer.inputValue(), PATIENT).toBe('say: Later.');
  for (const name of ['waiting.txt', 'waiting.pdf']) await desk.page.getByText(name).waitFor();
});

test('in a folder with programs of its own it works without them, and waits for nobody at this computer', async () => {
  const servers = join(desk.project, '.mcp.json');
  // Written before the chat begins, so that the agent finds it when it starts in this folder.
  writeFileSync(servers, '{}');
  const session = await begin('say: Nobody was asked.');
  await expect.poll(() => runtime(session.nativeSessionId)?.currentTurn?.status, PATIENT).toBe('completed');
  // Counted once the turn has completed: no dialog may be left open in the window for somebody at
  // the computer.
  expect(await desk.page.getByRole('dialog').count()).toBe(0);
  // Later tests use the same project and should not find this file.
  rmSync(servers);
});

test('it stays when the page loads anew, and finds its way back when the program does', async () => {
  // A failed call yields its message as a value, so that a mismatch shows the reason.
  const isBack = () => phone.connection.invoke('getPermissionPreferences').catch((failure: Error) => failure.message);
  const { connection } = phone;
  await desk.page.reload();
  expect(await isBack()).toEqual({ defaultPermissionMode: 'ask' });
  await desk.workbench.composer.waitFor();
  expect(await isBack()).toEqual({ defaultPermissionMode: 'ask' });
  // The same object means that the reload of the page never replaced the connection. A restart of
  // the program does end it, hence the poll further down.
  expect(phone.connection).toBe(connection);
  expect(await desk.quit()).toBe(0);
  await desk.start();
  await expect.poll(isBack, PATIENT).toEqual({ defaultPermissionMode: 'ask' });
});

test('the window shows at once how freely agents may act from now on', async () => {
  const { items } = await ask('listSessions', { scope: 'all_recent', pageSize: 10 });
  const { session } = items[0]!;
  // The chats here begin with `ask`, so starting with `full_access` makes both passes a real
  // change and leaves the session as it was.
  for (const [permissionMode, words] of [
    ['full_access', 'Full access'],
    ['ask', 'Ask for approval'],
  ] as const) {
    await ask('setPermissionMode', { ...operation(), session, permissionMode });
    await desk.workbench.part('localCliWorkspaceComposer-permissionTrigger', { hasText: words }).waitFor();
  }
});

test('who loses his access hears nothing more, also in the middle of a request', async () => {
  const tablet = await pair('Tablet');
  const { items } = await ask('listSessions', { scope: 'all_recent', pageSize: 10 });
  const { session } = items[0]!;
  // Kept apart because `ended` is asked of the connection that was open at the revocation.
  const { connection } = phone;
  // Deliberately not awaited, so that the revocation can overtake it.
  const renamed = connection.invoke('renameSession', { ...operation(), session, name: 'From the phone' });
  // Its outcome does not matter here, but a rejection that nobody handles would fail the test run.
  renamed.catch(() => {});
  await desk.page.evaluate(
    (authorizationId) => window.varlune!.remoteAccess.revokeAuthorization({ authorizationId }),
    phone.authorizationId,
  );
  expect(await connection.ended).toBe('revoked');
  await expect(phone.connect()).rejects.toThrow('authorization_failed');
  const state = await desk.page.evaluate(() => window.varlune!.remoteAccess.getState());
  // `toMatchObject` compares the length of arrays too, so the tablet must be the only
  // authorization left.
  expect(state).toMatchObject({ data: { authorizations: [{ browserName: 'Tablet', connected: true }] } });
  const { connection: other } = tablet;
  // The tablet still gets an answer after the phone has lost its access; only switching remote
  // access off ends its connection.
  await other.invoke('getSnapshot');
  await desk.page.evaluate(() => window.varlune!.remoteAccess.setEnabled({ enabled: false }));
  await other.ended;
  await expect.poll(() => desk.surroundings.service.relay.computerIds).toEqual([]);
});

test('the link that the settings show opens a page for the chats in another browser', async ({ onTestFinished }) => {
  const { page, workbench, surroundings } = desk;
  const browser = await chromium.launch({ executablePath: findBrowser(process.env), args: ['--no-sandbox'] });
  onTestFinished(() => browser.close());
  await workbench.part('localCliWorkspaceSidebar-account').click();
  await page.getByRole('menuitem', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Remote management' }).click();
  // The test before has left remote access off, so this click turns it on.
  await workbench.part('remoteAccessSettings-switch').click();
  await workbench.part('remoteAccessSettings-add').click();
  const address = workbench.part('remoteAccessSettings-link');
  const firstLink = await address.inputValue();
  const again = workbench.part('remoteAccessSettings-regenerate');
  // Pressed by key, because the button must have the focus again once the new link is there.
  await again.press('Enter');
  // Without this wait the old link could be read below.
  await expect.poll(() => address.inputValue()).not.toBe(firstLink);
  await again.and(page.locator(':focus')).waitFor();
  const link = await address.inputValue();
  await expect.poll(() => surroundings.service.relay.computerIds).toHaveLength(1);

  const remote = await browser.newPage({ ignoreHTTPSErrors: true });
  remote.setDefaultTimeout(PATIENT.timeout);
  await remote.goto(link);
  await remote.getByRole('button', { name: 'Authorize' }).click();
  await workbench.part('remoteAccessSettings-pairing', { hasText: 'Device authorized' }).waitFor();
  await remote.getByLabel('Model').selectOption('Workshop / claude-sonnet-5');
  await remote.getByLabel('Message').fill('write: page.md Hello\nsay: Done from the page.');
  await remote.getByLabel('Message').press('Enter');
  // `exact` keeps other buttons whose names merely contain the word from matching.
  await remote.getByRole('button', { name: 'Allow', exact: true }).click();
  await remote.getByText('Done from the page.', { exact: true }).waitFor();

  // Of what an agent says unasked, its store and its process tell under two names.
  await remote.getByLabel('Message').fill('bg: sleep 1\nsay: It runs.');
  await remote.getByLabel('Message').press('Enter');
  const unasked = remote.getByText('The background task has ended.');
  await unasked.first().waitFor();
  await remote.reload();
  await remote.getByRole('navigation').getByRole('button').nth(1).click();
  // `count()` does not wait, so the reloaded history must be on screen before the announcement is
  // counted.
  await remote.getByText('It runs.', { exact: true }).waitFor();
  expect(await unasked.count()).toBe(1);

  await workbench.part('remoteAccessSettings-device', { hasText: 'Linux' }).getByRole('button').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Revoke', exact: true }).click();
  await remote.getByText('This browser has no access any more.').waitFor();
});
