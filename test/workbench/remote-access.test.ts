import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { RemoteBrowser } from '#dev/remote-browser/index.ts';
import {
  businessCodecs,
  type RemoteInput,
  type RemoteOperation,
  type RemoteResult,
} from '#shared-types/local-cli-chat/remote-operations.ts';
import type {
  RemoteEvent,
  RemoteRuntimeSnapshot,
  RemoteWorkspaceSnapshot,
} from '#shared-types/local-cli-chat/remote-runtime.ts';
import { Desk } from './desk.ts';

/* A browser on another device drives the program. Each test goes on where the one before has ended. */

let desk: Desk;
let phone: RemoteBrowser;
const heard: RemoteEvent[] = [];
let state: RemoteWorkspaceSnapshot;

beforeAll(async () => {
  desk = await Desk.ready({ secure: true });
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(async () => {
  await phone?.leave();
  await desk?.close();
});

async function pair(name: string): Promise<RemoteBrowser> {
  const link = await desk.page.evaluate(async () => {
    await window.varlune!.remoteAccess.setEnabled({ enabled: true });
    const answer = await window.varlune!.remoteAccess.createExchange();
    return answer.ok ? answer.data.url : JSON.stringify(answer.error);
  });
  const { certificateAuthority } = desk.surroundings.service;
  const browser = new RemoteBrowser({ link, name, certificateAuthority, businessCodecs, retryMs: 100 });
  await expect.poll(() => desk.surroundings.service.relay.computerIds).toContain(browser.computerId);
  await browser.pair();
  return browser;
}

const ask = <Name extends RemoteOperation>(operation: Name, input: RemoteInput<Name>): Promise<RemoteResult<Name>> =>
  phone.connection.invoke(operation, input) as Promise<RemoteResult<Name>>;

const operation = () => ({ operationId: randomUUID() });

/** The newest that the browser was told of the session. */
function runtime(nativeSessionId: string): RemoteRuntimeSnapshot | undefined {
  const news = heard.findLast(
    (event) => event.type === 'runtime.snapshot.changed' && event.session.nativeSessionId === nativeSessionId,
  );
  return news?.type === 'runtime.snapshot.changed'
    ? news.snapshot
    : state.runtimes.find(({ session }) => session.nativeSessionId === nativeSessionId);
}

test('a paired browser starts a chat, answers its question and reads what came of it', async () => {
  phone = await pair('Ann’s phone');
  phone.follow({
    snapshot: (snapshot) => void (state = snapshot as RemoteWorkspaceSnapshot),
    event: (event) => heard.push(event as RemoteEvent),
  });
  await expect.poll(() => state?.capabilities.claude_code.availability).toBe('available');

  const { suppliers } = await ask('listExecutionSelectionOptions', {});
  const supplier = suppliers.find(({ displayName }) => displayName === 'Workshop')!;
  const { items: projects } = await ask('listProjects', { pageSize: 10 });
  const draft = await ask('createDraftSession', {
    ...operation(),
    supplierId: supplier.supplierId,
    modelId: supplier.compatibleModelIds[0]!,
    permissionMode: 'ask',
    projectId: projects[0]!.projectId,
  });
  const sent = await ask('submitMessage', {
    ...operation(),
    draftId: draft.draftId,
    text: 'write: notes.md From afar\nsay: It is written.',
    resourceIds: [],
  });
  if (sent.status !== 'accepted') throw new Error(JSON.stringify(sent));
  const { session } = sent;
  await expect.poll(() => runtime(session.nativeSessionId)?.interactions, { timeout: 20_000 }).toHaveLength(1);
  const [question] = runtime(session.nativeSessionId)!.interactions;
  expect(question).toMatchObject({ kind: 'permission', subject: 'file_change', targetName: 'notes.md' });
  await ask('respondToInteractionRequest', {
    ...operation(),
    session,
    interactionId: question!.interactionId,
    response: { kind: 'permission', decision: 'allow_once' },
  });
  await expect.poll(() => runtime(session.nativeSessionId)?.currentTurn?.status, { timeout: 20_000 }).toBe('completed');

  const { items } = await ask('listSessions', { scope: 'all_recent', pageSize: 10 });
  expect(items.map((item) => item.session)).toContainEqual(session);
  const history = await ask('listMessages', { session, itemsView: 'full' });
  expect(JSON.stringify(history)).toContain('It is written.');
  // The window shows the same chat.
  await desk.workbench.part('localCliWorkspaceSidebar-project', { hasText: 'project' }).click();
  await desk.workbench.session('notes.md').first().click();
  await desk.workbench.waitForAnswer('It is written.');

  expect(JSON.stringify([state, heard, history])).not.toContain(desk.surroundings.folder);
});
