import { beforeEach, describe, expect, test, vi } from 'vitest';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { SingleFlightOperations, TemporarySessionRegistry } from './temporary-session-registry.ts';

const session = { vendorType: 'claude_code', nativeSessionId: 'temporary' } as const;
const turn = (turnId: string, status: UnifiedTurn['status']): UnifiedTurn => ({
  turnId,
  status,
  itemsView: 'full',
  items: [],
});
const snapshot = (
  currentTurn: RuntimeSnapshot['currentTurn'],
  persistenceMode: 'ephemeral' | 'persistent' = 'ephemeral',
) => ({ session, persistenceMode, currentTurn }) as RuntimeSnapshot;
const missing = { ok: false, error: { code: 'native_session_missing' } };

describe('a temporary session', () => {
  let registry: TemporarySessionRegistry;
  const route = (account = 'me', epoch = 'e1') => registry.resolveEventRoute(session, account, epoch, 'ephemeral').kind;
  const submit = async (account: string, epoch: string) =>
    registry.submitMessage(account, epoch, { session }, async () => 'sent');

  beforeEach(() => {
    registry = new TemporarySessionRegistry(() => 0);
    registry.rememberDraft('me', 'e1', { draftId: 'draft', persistenceMode: 'ephemeral' });
    registry.acceptDraft({
      draftId: 'draft',
      session,
      title: 'T',
      workingDirectory: '/w',
      snapshot: snapshot(turn('1', 'running')),
    });
  });

  test('is remembered with its turns, each as last seen', () => {
    registry.observe('me', snapshot(turn('2', 'running')));
    registry.observe('me', snapshot(turn('1', 'completed')));
    registry.observe('me', snapshot(turn('3', 'running'), 'persistent'));
    registry.observe('you', snapshot(turn('4', 'running')));
    expect(registry.getHistory('me', session)).toMatchObject({
      persistenceMode: 'ephemeral',
      temporaryState: 'active',
      titleSource: 'temporary',
      turns: [turn('1', 'completed'), turn('2', 'running')],
    });
    expect(registry.acceptDraft({ draftId: 'draft', session, title: 'T', workingDirectory: '/w' })).toBeUndefined();
  });

  test('is heard and spoken to only under the sign-in that began it', async () => {
    expect([route(), route('you'), route('me', 'e2')]).toEqual(['temporary', 'drop', 'drop']);
    expect(await submit('me', 'e1')).toBe('sent');
    expect(await submit('me', 'e2')).toMatchObject({
      error: { code: 'authentication_required', category: 'authentication' },
    });
    registry.markEnded('me', session);
    expect(route()).toBe('drop');
    expect(await submit('me', 'e1')).toMatchObject(missing);
  });

  test('ends once, and may be ended again when that failed', async () => {
    expect(registry.beginEnding('me', session)).toBe('ready');
    registry.markEnded('me', session);
    registry.failEnding('me', session);
    expect(registry.getState('me', session)).toBe('ending');
    expect(registry.beginEnding('me', session)).toBe('ready');
    registry.completeEnding('me', session);
    expect(registry.beginEnding('me', session)).toBe('ended');
    const stored = vi.fn();
    expect(await registry.listMessages('me', session, stored)).toMatchObject(missing);
    expect(stored).not.toHaveBeenCalled();
  });

  test('is known as one after everything was cleared', () => {
    registry.clear();
    expect([registry.isTemporary('me', session), registry.beginEnding('me', session), route()]).toEqual([
      true,
      'ended',
      'drop',
    ]);
  });
});

test('ordinary sessions pass by', async () => {
  const registry = new TemporarySessionRegistry();
  registry.rememberDraft('me', 'e1', { draftId: 'draft', persistenceMode: 'persistent' });
  expect(registry.discardDraft('me', 'draft')).toBe(false);
  expect(registry.acceptDraft({ draftId: 'draft', session, title: 'T', workingDirectory: '/w' })).toBeUndefined();
  expect(registry.resolveEventRoute(session, 'me', 'e1', 'persistent')).toEqual({ kind: 'persistent' });
  expect(registry.resolveEventRoute(session, 'me', 'e1', 'ephemeral')).toEqual({ kind: 'drop' });
  const history = succeeded({ title: 'stored' } as never);
  expect(await registry.listMessages('me', session, async () => history)).toBe(history);
  expect(registry.beginEnding('me', session)).toBe('missing');
});

test('a session is ended by one request at a time', async () => {
  const endings = new SingleFlightOperations<string>();
  const end = vi.fn(async () => 'ended');
  const both = [endings.run('me', session, end), endings.run('me', session, end)];
  expect(await Promise.all(both)).toEqual(['ended', 'ended']);
  expect(end).toHaveBeenCalledTimes(1);
  await endings.run('me', session, end);
  expect(end).toHaveBeenCalledTimes(2);
});
