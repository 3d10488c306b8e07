import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { zhHansMessages } from '#app-shared/messages/messages.ts';
import type { ShellWindow } from '#desktop/index.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent, UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import type { SessionHistory } from '#shared-types/local-cli-chat/listings.ts';
import type { NavigationTarget } from '#shared-types/local-cli-chat/results.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import type { CredentialContext } from '../authentication/index.ts';
import type { SessionIndexEntry } from '../history/index.ts';
import type { OperationRequest } from '../ipc/guarded-surface.ts';
import { SessionNotifications } from './index.ts';

const SESSION = { vendorType: 'claude_code', nativeSessionId: 's1' } as const;
const ada = { accountId: 'ada', authEpoch: 'e1', windowId: 1 };

type CompletedTurn = UnifiedEventOf<'turn.completed'>;
const turnEnd = (turnId: string, more: Partial<CompletedTurn> = {}) =>
  ({
    schemaVersion: 1,
    revision: 1,
    sequence: 1,
    runtimeInstanceId: 'r1',
    session: SESSION,
    type: 'turn.completed',
    turnId,
    status: 'completed',
    ...more,
  }) as CompletedTurn;

const answer = (text: string, stage: 'progress' | 'final') => ({
  type: 'assistant_message',
  stage,
  parts: [{ type: 'text', text }],
});
const turn = (turnId: string, ...items: object[]) => ({ turnId, items }) as unknown as UnifiedTurn;

let clock: ManualClock;
let desktop: FakeDesktop;
const { signal } = new AbortController();
let signedIn: CredentialContext | undefined;
let title: string | undefined;
let isGone: boolean;
let putAway: SessionRef[];
const setOverlay = vi.fn(async (_window: ShellWindow, _picture: Uint8Array | undefined, _description: string) => {});
let runtime: Partial<RuntimeSnapshot>;
let history: UnifiedTurn[];
const window = { id: 1, isOpen: true, isVisible: true, isFocused: false, state: 'normal' };
const publish = vi.fn<(stream: string, news: unknown) => boolean>();
let notifications: SessionNotifications;

beforeEach(async () => {
  const userDataDirectory = await mkdtemp(join(tmpdir(), 'notifications-'));
  onTestFinished(() => rm(userDataDirectory, { recursive: true }));
  clock = new ManualClock();
  desktop = new FakeDesktop();
  signedIn = { ...ada, expiresAtMs: 1, accessToken: 't', signal };
  title = undefined;
  isGone = false;
  putAway = [];
  setOverlay.mockClear();
  runtime = { runtimeInstanceId: 'r1', persistenceMode: 'persistent', interactions: [] };
  history = [];
  window.isFocused = false;
  publish.mockReset().mockReturnValue(true);
  const main = window as unknown as ShellWindow;
  notifications = new SessionNotifications({
    userDataDirectory,
    mainWindow: { current: main, show: async () => main },
    host: { currentAccountContext: () => signedIn, publish },
    sessionIndex: {
      findSession: async () => ({ title }) as SessionIndexEntry,
      isGone: async () => isGone,
      findPutAway: async () => putAway,
    },
    projects: { definitions: async () => [] },
    getRuntimeSnapshot: () => runtime as RuntimeSnapshot,
    listMessages: async () =>
      history.length > 0 ? succeeded({ turns: history } as SessionHistory) : errorResult('native_session_missing'),
    notices: desktop.notices,
    taskbar: { setOverlay },
    clock,
  });
  notifications.signedIn(ada);
  await notifications.readUnread('ada');
});

const request = ada as OperationRequest;
const unread = async () => (await notifications.readUnread('ada')).sessions.map((session) => session.nativeSessionId);

/** Notices come one after another: the next one waits until this one is seen. */
async function nextNotice(): Promise<string[]> {
  const notice = await vi.waitFor(() => {
    const [first] = desktop.shownNotices;
    if (!first) throw new Error('no notice');
    return first;
  });
  desktop.shownNotices.shift();
  notice.emit('shown');
  return [notice.text.title, notice.text.body];
}

const look = (displayedSession: SessionRef = SESSION, locale = 'en-US') => {
  const report = { operationId: 'o', displayedSession, routeVisible: true, contentReady: true, locale };
  return notifications.operations.setPresentationState(report, request);
};

test('a turn that ends unseen marks its session and tells what came of it', async () => {
  title = ' Plan ';
  runtime.currentTurn = turn('t1', answer('All done', 'final'), answer('Bye', 'progress'));
  notifications.observe(turnEnd('t1'));
  expect(await nextNotice()).toEqual(['Plan', 'All done']);
  expect(await unread()).toEqual(['s1']);
  expect(publish.mock.calls).toEqual([['unreadChanged', { type: 'unread.changed', revision: 1, sessions: [SESSION] }]]);

  title = undefined;
  history = [turn('t2', answer('From the history', 'progress'))];
  notifications.observe(turnEnd('t2'));
  expect(await nextNotice()).toEqual(['Local task completed', 'From the history']);

  notifications.observe(turnEnd('t3', { status: 'failed', error: errorResult('x', 'No credits').error }));
  expect(await nextNotice()).toEqual(['Local task failed', 'No credits']);

  await look({ ...SESSION, nativeSessionId: 's2' }, 'zh-Hans');
  notifications.observe(turnEnd('t4', { status: 'failed' }));
  expect(await nextNotice()).toEqual(['本地任务失败', 'Claude 未能完成本地任务。']);

  notifications.observe(turnEnd('t5', { status: 'failed', error: errorResult('upstream_service_unavailable').error }));
  expect(await nextNotice()).toEqual(['本地任务失败', zhHansMessages.localCliChat.errors.upstream_service_unavailable]);
});

test('nothing is said of turns that were stopped, seen or told before, nor of Codex', async () => {
  await look();
  window.isFocused = true;
  notifications.observe(turnEnd('seen'));
  await vi.waitFor(() => expect(publish).toHaveBeenCalledTimes(2));
  expect(await unread()).toEqual([]);

  window.isFocused = false;
  const codex = { vendorType: 'codex', nativeSessionId: 's1' } as const;
  for (const event of [
    turnEnd('seen'),
    turnEnd('t1', { status: 'cancelled' }),
    turnEnd('t2', { status: 'interrupted' }),
    turnEnd('t3', { session: codex }),
    turnEnd('t4', { status: 'failed' }),
  ]) {
    notifications.observe(event);
  }
  expect(await nextNotice()).toEqual(['Local task failed', 'Claude could not finish the local task.']);
  expect(desktop.shownNotices).toEqual([]);
});

test('who wants no notices still gets his marks, until he looks', async () => {
  const { setReminderPreferences, getReminderPreferences, markSessionRead } = notifications.operations;
  const off = { completionNotificationsEnabled: false };
  expect(await getReminderPreferences(request)).toEqual(succeeded({ completionNotificationsEnabled: true }));
  await setReminderPreferences({ operationId: 'o', ...off }, request);
  notifications.observe(turnEnd('t1'));
  notifications.observe(turnEnd('t2'));
  await vi.waitFor(() => expect(publish).toHaveBeenCalledTimes(2));
  expect(desktop.shownNotices).toEqual([]);

  const read = { operationId: 'o', session: SESSION };
  await markSessionRead({ ...read, throughRevision: 1 }, request);
  expect(await unread()).toEqual(['s1']);
  window.isFocused = true;
  await look();
  expect(await unread()).toEqual([]);
});

test('a session that was deleted outside the program is unread no longer', async () => {
  notifications.observe(turnEnd('t1'));
  await nextNotice();
  const listsChanged = { type: 'session_index.invalidated', indexRevision: 'r' } as UnifiedEvent;
  notifications.observe(listsChanged);
  await settled();
  expect(await unread()).toEqual(['s1']);
  isGone = true;
  notifications.observe(listsChanged);
  await vi.waitFor(() =>
    expect(publish).toHaveBeenLastCalledWith('unreadChanged', { type: 'unread.changed', revision: 2, sessions: [] }),
  );
});

test('the number on the taskbar leaves out what the user has put away', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const shows = (description: string) =>
    vi.waitFor(() => expect(setOverlay.mock.lastCall?.[2]).toBe(`${description} unread local CLI tasks`));
  const putAwayNow = (...sessions: SessionRef[]) => {
    putAway = sessions;
    notifications.observe({ type: 'session_index.invalidated', indexRevision: 'r' } as UnifiedEvent);
  };
  notifications.observe(turnEnd('t1'));
  await shows('1');
  putAwayNow(SESSION);
  await shows('No');
  putAwayNow();
  await shows('1');
  putAwayNow(SESSION);
  await shows('No');
  expect(await unread()).toEqual(['s1']);
});

describe('a prompt that waits', () => {
  const asks = (interactionId: string, session: SessionRef = SESSION) => {
    const interactions = [{ interactionId }] as RuntimeSnapshot['interactions'];
    runtime.interactions = interactions;
    notifications.observe({ ...turnEnd(''), type: 'interaction.changed', session, interactions } as never);
  };

  test('is told once, unless it is seen or answered before', async () => {
    asks('i1');
    asks('i1');
    expect(await nextNotice()).toEqual(['Local task needs your input', 'This session is waiting for your input.']);

    await look(SESSION, 'zh-Hans');
    window.isFocused = true;
    asks('seen');
    await settled();
    window.isFocused = false;
    asks('answered');
    runtime.interactions = [];
    await settled();
    asks('other', { vendorType: 'codex', nativeSessionId: 's1' });
    runtime.persistenceMode = 'ephemeral';
    asks('temporary');
    await settled();
    runtime.persistenceMode = 'persistent';
    title = 'Plan';
    window.isFocused = true;
    notifications.pageLeft();
    asks('i2');
    expect(await nextNotice()).toEqual(['Plan', '会话正在等待你操作。']);
    expect(desktop.shownNotices).toEqual([]);
  });

  test('leads to its session with a click', async () => {
    asks('i1');
    await settled();
    desktop.shownNotices[0]!.emit('click');
    await settled();
    const target = publish.mock.lastCall?.[1] as NavigationTarget;
    expect(publish.mock.lastCall).toEqual([
      'navigationTarget',
      expect.objectContaining({ target: { session: SESSION } }),
    ]);
    const { acknowledgeNavigationTarget, leasePendingNavigationTarget } = notifications.operations;
    expect(acknowledgeNavigationTarget(target, request).ok).toBe(true);
    expect(acknowledgeNavigationTarget(target, request).ok).toBe(false);
    expect(leasePendingNavigationTarget(request)).toEqual(succeeded(undefined));
  });
});

test('after the sign-out nothing calls for the user any more', async () => {
  notifications.observe(turnEnd('t1'));
  await nextNotice();
  signedIn = undefined;
  notifications.signedOut(ada);
  notifications.observe(turnEnd('t2'));
  signedIn = { ...ada, accountId: 'bob', expiresAtMs: 1, accessToken: 't', signal };
  notifications.signedIn({ ...ada, accountId: 'bob' });
  expect((await notifications.readUnread('bob')).sessions).toEqual([]);
  expect(desktop.shownNotices).toEqual([]);
  expect(await unread()).toEqual(['s1']);
});
