import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { SessionDeletionPreparation } from '../contract/ports.ts';
import { SessionMutationService } from './native-session-mutation.ts';
import type { SessionIndexEntry } from './session-entry.ts';

const session = { vendorType: 'claude_code', nativeSessionId: '11111111-1111-4111-8111-111111111111' } as const;
const codexSession = { ...session, vendorType: 'codex' } as const;
const forked = { ...session, nativeSessionId: 'forked' };
const request = { operationId: 'o1', session };
const failure = (code: string, message = code) => ({ ok: false, error: { code, message, retryable: false } });
const done = { ok: true };

function setUp() {
  const entry = { session, workingDirectory: '/work', locator: { kind: 'claude_sdk' } } as SessionIndexEntry;
  let snapshot: Partial<RuntimeSnapshot> | undefined;
  let held = false;
  const release = vi.fn(() => void (held = false));
  const mocks = {
    native: {
      rename: vi.fn(async () => {}),
      fork: vi.fn(async () => forked),
      delete: vi.fn(async () => ['digest']),
      setCodexArchived: vi.fn(async () => {}),
    },
    index: {
      findSession: vi.fn(async (): Promise<SessionIndexEntry | undefined> => entry),
      reload: vi.fn(async () => 'revision'),
      forgetAcceptedSessionProjection: vi.fn(() => true),
    },
    runtime: { getRuntimeSnapshot: () => snapshot as RuntimeSnapshot | undefined },
    remoteCaller: { check: vi.fn(), commit: vi.fn() },
    activeMutation: { mutateIfActive: vi.fn(async () => false) },
    manualTitleFence: { bumpIfActive: vi.fn() },
    deletionRuntime: {
      prepareSessionDeletion: vi.fn(async (): Promise<SessionDeletionPreparation> => {
        if (held) return { status: 'busy' };
        held = true;
        return { status: 'ready', release };
      }),
      commitSessionDeletion: vi.fn(),
    },
    claudeArchive: { setArchived: vi.fn(async () => {}) },
    ownership: { upsert: vi.fn(async () => ({ version: 3, revision: 1, sessions: [] }) as const) },
    forget: vi.fn(async () => {}),
    onIndexInvalidated: vi.fn(),
  };
  const setSnapshot = (next: Partial<RuntimeSnapshot>): void =>
    void (snapshot = { queue: [], interactions: [], ...next });
  return { ...mocks, entry, release, setSnapshot, service: new SessionMutationService(mocks as never) };
}

let it: ReturnType<typeof setUp>;
beforeEach(() => void (it = setUp()));

describe('a fork', () => {
  test('is made once, however often it is asked for', async () => {
    const fork = { ...request, turnId: 't' };
    const answers = await Promise.all([it.service.fork(fork, 'me'), it.service.fork(fork, 'me')]);
    expect(answers).toEqual(Array(2).fill({ ok: true, data: { operationId: 'o1', session: forked } }));
    expect(it.native.fork).toHaveBeenCalledTimes(1);
    expect(it.ownership.upsert).toHaveBeenCalledExactlyOnceWith('me', { session: forked, workingDirectory: '/work' });
    expect(it.onIndexInvalidated).toHaveBeenCalledExactlyOnceWith('revision');
    const another = await it.service.fork({ ...fork, turnId: 'u' }, 'me');
    expect(another).toMatchObject(failure('invalid_request', 'operation_id_conflict'));
  });

  test('has its limits', async () => {
    const fork = (operationId: string, more = {}, account: string | undefined = 'me') =>
      it.service.fork({ operationId, session, turnId: 't', ...more }, account);
    expect(await fork('1', { session: codexSession })).toMatchObject(failure('unsupported_capability'));
    expect(await it.service.fork({ ...request, turnId: 't' })).toMatchObject(failure('authentication_required'));
    it.index.findSession.mockResolvedValueOnce(undefined);
    expect(await fork('2')).toMatchObject(failure('native_session_missing'));
    it.index.findSession.mockResolvedValueOnce({ ...it.entry, persistenceMode: 'ephemeral' });
    expect(await fork('3')).toMatchObject(failure('unsupported_capability'));
    it.native.fork.mockRejectedValueOnce(Object.assign(new Error(), { code: 'fork_boundary_missing' }));
    expect(await fork('4')).toMatchObject(failure('invalid_request', 'fork_boundary_missing'));
    expect(it.ownership.upsert).not.toHaveBeenCalled();
  });
});

describe('a deletion', () => {
  test('happens once, and holds the session until the lists know', async () => {
    const reload = Promise.withResolvers<string>();
    it.index.reload.mockReturnValueOnce(reload.promise);
    const both = await Promise.all([
      it.service.permanentlyDelete(request, 'me'),
      it.service.permanentlyDelete(request, 'me'),
    ]);
    expect(both).toMatchObject([done, failure('session_busy')]);
    expect(it.native.delete).toHaveBeenCalledTimes(1);
    expect(it.forget).toHaveBeenCalledExactlyOnceWith('me', it.entry, ['digest']);
    expect(it.deletionRuntime.commitSessionDeletion).toHaveBeenCalledTimes(1);
    expect(it.release).not.toHaveBeenCalled();
    reload.reject(new Error('out of reach'));
    await vi.waitFor(() => expect(it.release).toHaveBeenCalledTimes(1));
  });

  test('that fails lets the session go', async () => {
    it.native.delete.mockRejectedValueOnce(new Error('locked'));
    expect(await it.service.permanentlyDelete(request, 'me')).toMatchObject(failure('native_operation_failed'));
    expect(it.release).toHaveBeenCalledTimes(1);
    it.deletionRuntime.prepareSessionDeletion.mockResolvedValueOnce({ status: 'stop_failed' });
    expect(await it.service.permanentlyDelete(request, 'me')).toMatchObject(failure('native_operation_failed'));
    const odd = { ...request, session: { ...session, nativeSessionId: '../x' } };
    expect(await it.service.permanentlyDelete(odd, 'me')).toMatchObject(
      failure('invalid_request', 'invalid_native_session_id'),
    );
  });
});

test('a busy session can be renamed, but neither archived nor deleted', async () => {
  it.setSnapshot({ currentTurn: { turnId: 't', status: 'running', itemsView: 'full', items: [] } });
  expect(await it.service.rename({ ...request, name: 'New' })).toMatchObject(done);
  for (const change of ['archive', 'unarchive', 'permanentlyDelete'] as const) {
    expect(await it.service[change](request)).toMatchObject(failure('session_busy'));
  }
});

test('a running agent carries changes out itself', async () => {
  await it.service.rename({ ...request, name: 'New' });
  expect(it.native.rename).toHaveBeenCalledExactlyOnceWith(session, 'New');
  expect(it.manualTitleFence.bumpIfActive).toHaveBeenCalledTimes(1);
  it.activeMutation.mutateIfActive.mockResolvedValue(true);
  await it.service.rename({ ...request, name: 'Newer' });
  await it.service.archive({ operationId: 'o', session: codexSession });
  expect([it.native.rename, it.native.setCodexArchived].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});

test('a paired browser that has lost its access changes nothing', async () => {
  it.remoteCaller.check.mockImplementation(() => {
    throw new Error('remote_authorization_revoked');
  });
  for (const change of ['archive', 'permanentlyDelete'] as const) {
    expect(await it.service[change](request)).toMatchObject(failure('remote_authorization_revoked'));
  }
  expect([it.claudeArchive.setArchived, it.native.delete].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
});
