/*
 * Tests the chat bridge directly on a made-up host channel, without the wire encoding. `Host`
 * records each request under its short name and replies with what the test put into `answers`, or
 * else with a success. Sign-in is state inside the bridge, so tests that need it call
 * `initializeAuthenticationState` first. Whether the bridge still counts as signed in is then seen
 * from outside, by whether a harmless request succeeds.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import { localCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { HostChannel } from './channel.ts';
import { createLocalCliChatBridge } from './local-cli-chat-bridge.ts';

const signedIn = {
  state: 'authenticated',
  accountId: 'account-1',
  expiresAt: '2027-01-01T00:00:00Z',
  accessToken: 'token',
} as const;
const signedOut = { state: 'unauthenticated' } as const;
const session = { vendorType: 'claude_code', nativeSessionId: 'session-1' } as const;

/**
 * The message repeats the code, so a single text describes the whole failure.
 */
const failure = (code: string, category = 'protocol') => ({
  ok: false,
  error: { category, code, message: code, retryable: false },
});
const authenticationRequired = failure('authentication_required', 'authentication');
const invalidResponse = failure('invalid_bridge_response');
/**
 * `toStrictEqual` tells a key holding undefined from a missing one, so `data` has to be written
 * out.
 */
const nothing = { ok: true, data: undefined };

/** A host that notes each request and answers as the test says. */
class Host implements HostChannel {
  readonly requests: unknown[][] = [];
  /**
   * Keyed by the short name of the operation. An Error is thrown, anything else is returned; a
   * promise keeps the request waiting until the test settles it.
   */
  readonly answers = new Map<string, unknown>();
  /**
   * Holds one receiver for each stream, so a later subscription to the same stream takes the place
   * of the earlier one.
   */
  readonly receivers = new Map<string, (payload: unknown) => void>();
  private epochs = 0;

  /**
   * Without a prepared answer each sign-in gets a fresh epoch, "epoch-1" and then "epoch-2", and
   * other operations succeed with no data.
   */
  async invoke(channel: string, ...values: unknown[]): Promise<unknown> {
    const operation = channel.replace('localCliChat.', '');
    this.requests.push([operation, ...values]);
    const answer = this.answers.get(operation);
    if (answer instanceof Error) throw answer;
    if (answer !== undefined) return answer;
    return operation === 'initializeAuthenticationState'
      ? { ok: true, data: { authEpoch: `epoch-${++this.epochs}` } }
      : nothing;
  }

  on(channel: string, listener: (payload: unknown) => void): () => void {
    const stream = channel.replace('localCliChat.', '');
    this.receivers.set(stream, listener);
    return () => void this.receivers.delete(stream);
  }

  /**
   * A test marks a file as lying on disk by giving it an `onDisk` property; others have an empty
   * path.
   */
  pathOf = async (file: object): Promise<string> => ('onDisk' in file ? '/home/user/notes.txt' : '');
  /**
   * Present to satisfy the interface; no request sent this way is recorded.
   */
  send = (): void => undefined;
  sendSync = (): unknown => undefined;
}

let host: Host;
let bridge: LocalCliChatBridge;
beforeEach(() => {
  // A new host also starts the count of epochs again at one.
  host = new Host();
  bridge = createLocalCliChatBridge(host);
});

describe('sign-in', () => {
  test('before it nothing is sent, and subscriptions stay silent for good', async () => {
    const heard: unknown[] = [];
    const unsubscribe = bridge.subscribeEvents((event) => heard.push(event));
    expect(await bridge.getSnapshot()).toStrictEqual(authenticationRequired);
    // A change of the sign-in needs an epoch, which only `initializeAuthenticationState` brings,
    // so it is refused in the page.
    expect(await bridge.syncAuthenticationState(signedIn)).toStrictEqual(authenticationRequired);
    expect(host.requests).toEqual([]);
    // Diagnostics succeed before any sign-in, unlike the requests above.
    expect(await bridge.recordRendererDiagnostic({ event: 'start', source: 'renderer' })).toStrictEqual(nothing);

    expect(await bridge.initializeAuthenticationState(signedIn)).toStrictEqual(nothing);
    // The receiver exists although nobody was signed in when it was subscribed, so the silence is
    // the work of the bridge. Signing in afterwards does not wake the old subscription.
    host.receivers.get('event')!({
      schemaVersion: 1,
      revision: 4,
      type: 'session_index.invalidated',
      indexRevision: 'r',
    });
    expect(heard).toEqual([]);
    unsubscribe();
  });

  test('changes carry the epoch and a rising number, which a new sign-in starts anew', async () => {
    await bridge.initializeAuthenticationState(signedIn);
    await bridge.syncAuthenticationState(signedIn);
    await bridge.syncAuthenticationState(signedIn);
    await bridge.initializeAuthenticationState(signedIn);
    await bridge.syncAuthenticationState(signedIn);
    // The sign-ins themselves are filtered out, leaving three changes: numbers 1 and 2 under the
    // first epoch, then 1 again under the second.
    const syncs = host.requests.filter(([operation]) => operation === 'syncAuthenticationState');
    expect(syncs.map(([, input]) => input)).toStrictEqual([
      { authEpoch: 'epoch-1', authSequence: 1, state: signedIn },
      { authEpoch: 'epoch-1', authSequence: 2, state: signedIn },
      { authEpoch: 'epoch-2', authSequence: 1, state: signedIn },
    ]);
  });

  // The last column says whether the page is still signed in afterwards. A sign-in that brings no
  // valid epoch ends it, and so does a change refused for lack of authentication, whereas another
  // failure of a change leaves it standing.
  test.each<[string, 'initialize' | 'sync', typeof signedIn | typeof signedOut, unknown, unknown, boolean]>([
    [
      'initialize with a second member',
      'initialize',
      signedIn,
      { ok: true, data: { authEpoch: 'a', b: 1 } },
      invalidResponse,
      false,
    ],
    [
      'initialize without an epoch',
      'initialize',
      signedIn,
      { ok: true, data: { authEpoch: '' } },
      invalidResponse,
      false,
    ],
    ['initialize refused', 'initialize', signedIn, authenticationRequired, authenticationRequired, false],
    ['initialize that fails', 'initialize', signedIn, new Error('gone'), invalidResponse, false],
    ['sync of a sign-out with an answer out of order', 'sync', signedOut, { ok: 1 }, invalidResponse, false],
    ['sync refused', 'sync', signedIn, authenticationRequired, authenticationRequired, false],
    ['sync with another failure', 'sync', signedIn, failure('invalid_request'), failure('invalid_request'), true],
  ])('%s', async (_name, operation, state, answer, expected, staysSignedIn) => {
    // Every row starts from a good sign-in; the prepared answer is set only after it.
    await bridge.initializeAuthenticationState(signedIn);
    host.answers.set(`${operation}AuthenticationState`, answer);
    expect(await bridge[`${operation}AuthenticationState`](state)).toStrictEqual(expected);
    // Otherwise the prepared answers would still be there for later requests.
    host.answers.clear();
    // This request serves as a probe: the host would grant it, so a failure means that the bridge
    // held it back.
    expect((await bridge.cancelQueue({ operationId: 'a', session })).ok).toBe(staysSignedIn);
  });

  test('a sign-out that ends late does not end the next sign-in, and the latest sign-in decides', async () => {
    await bridge.initializeAuthenticationState(signedIn);
    const late = Promise.withResolvers<unknown>();
    // The sign-out hangs on this promise while the next sign-in runs to its end.
    host.answers.set('syncAuthenticationState', late.promise);
    const signingOut = bridge.syncAuthenticationState(signedOut);
    await bridge.initializeAuthenticationState(signedIn);
    // Now the sign-out succeeds, but it belongs to the earlier sign-in and must not clear the
    // newer one.
    late.resolve(nothing);
    await signingOut;
    expect(await bridge.cancelQueue({ operationId: 'a', session })).toStrictEqual(nothing);

    const slow = Promise.withResolvers<unknown>();
    host.answers.set('initializeAuthenticationState', slow.promise);
    const first = bridge.initializeAuthenticationState(signedIn);
    // Cleared so that the second sign-in gets the default answer and not the pending one.
    host.answers.clear();
    await bridge.initializeAuthenticationState(signedIn);
    // The older sign-in is refused after the newer one has succeeded, and the refusal must not
    // count.
    slow.resolve(authenticationRequired);
    await first;
    expect(await bridge.cancelQueue({ operationId: 'a', session })).toStrictEqual(nothing);
  });

  test('pushes reach only subscriptions of the current sign-in, checked', async () => {
    const heard: unknown[] = [];
    await bridge.initializeAuthenticationState(signedIn);
    const unsubscribe = bridge.subscribeUnreadChanges((change) => heard.push(change));
    // Taken from the host directly, so the test can go on pushing to this receiver after the
    // sign-in has changed.
    const push = host.receivers.get('unreadChanged')!;
    const change = { type: 'unread.changed', revision: 1, sessions: [session] };
    push(change);
    // The same change with another vendor in its session does not pass the check, nor does an
    // empty push; both vanish without an error.
    push({ ...change, sessions: [{ ...session, vendorType: 'codex' }] });
    push(undefined);
    expect(heard).toStrictEqual([change]);

    // A new sign-in silences the old subscription even for the same account, and a valid change no
    // longer arrives.
    await bridge.initializeAuthenticationState(signedIn);
    push(change);
    expect(heard).toHaveLength(1);
    unsubscribe();
    // Though silent, the subscription is still held by the host until it is taken off.
    expect(host.receivers.has('unreadChanged')).toBe(false);
  });
});

describe('requests', () => {
  // Runs after the outer setup. The sign-in is dropped from the record, so the first entry is the
  // first request of the test itself.
  beforeEach(async () => {
    await bridge.initializeAuthenticationState(signedIn);
    host.requests.length = 0;
  });

  test('exactly what the host expects is sent', async () => {
    // `Reflect.apply` gets round the types, to pass an argument that is not wanted or leave one
    // out. The surplus one does not reach the host.
    await Reflect.apply(bridge.getSnapshot, bridge, ['ignored']);
    await Reflect.apply(bridge.listSessions, bridge, []);
    await bridge.inspectFolderImport();
    await bridge.inspectArchiveImport();
    // This file has no path, and the empty text is sent on as it is; without a file the key is
    // absent.
    await bridge.inspectArchiveImport({ archiveFile: new File([], 'skills.zip') });
    expect(host.requests).toStrictEqual([
      ['getSnapshot'],
      ['listSessions'],
      ['inspectFolderImport', {}],
      ['inspectArchiveImport', {}],
      ['inspectArchiveImport', { archivePath: '' }],
    ]);
  });

  test('an answer out of order never reaches the page', async () => {
    const input = { operationId: 'a', text: 'hello', resourceIds: [] };
    // Accepted in this form first, so the refusal below is due to the added `turnId` alone.
    const queued = { ok: true, data: { status: 'queued', session, queueItemId: 'item-1' } };
    host.answers.set('submitMessage', queued);
    expect(await bridge.submitMessage(input)).toStrictEqual(queued);
    // The three ways to go wrong are a surplus member in the data, one beside the error, and a
    // request that rejects. The page gets the same result for each.
    for (const answer of [
      { ok: true, data: { ...queued.data, turnId: 'turn-1' } },
      { ...failure('invalid_request'), more: 1 },
      new Error('no handler'),
    ]) {
      host.answers.set('submitMessage', answer);
      expect(await bridge.submitMessage(input)).toStrictEqual(invalidResponse);
    }
  });

  test('a file without a path is not read when it is huge, or when nobody is signed in', async () => {
    // Reading the content would fail the test through `expect.unreachable`, so just the size is
    // available.
    const unreadable = (size: number) => ({ size, arrayBuffer: () => expect.unreachable() }) as unknown as File;
    const register = (file: File) => bridge.registerInputFiles({ operationId: 'a', files: [file] });
    // 2 ** 31 bytes are 2 GiB, refused by the size alone.
    expect(await register(unreadable(2 ** 31))).toStrictEqual(failure('invalid_request'));
    await bridge.syncAuthenticationState(signedOut);
    // One byte is small enough, so here the missing sign-in is what stops it.
    expect(await register(unreadable(1))).toStrictEqual(authenticationRequired);
  });

  test('a file on disk goes by its path, any other with its bytes', async () => {
    const onDisk = Object.assign(new File(['a'], 'notes.txt'), { onDisk: true });
    const pasted = new File([new Uint8Array([1, 2])], 'image.png', { type: 'image/png' });
    await bridge.registerInputFiles({ operationId: 'a', draftId: '', files: [onDisk, pasted] });
    // The ids are made anew on each call, so the test checks their form: 36 characters of
    // hexadecimal digits and hyphens.
    const bridgeFileId = expect.stringMatching(/^[\da-f-]{36}$/) as string;
    const [, payload] = host.requests[0]!;
    // The empty `draftId` is left out. The file on disk sends no name, size or bytes, while the
    // pasted one carries all of them.
    expect(payload).toStrictEqual({
      operationId: 'a',
      files: [
        { bridgeFileId, source: 'path', path: '/home/user/notes.txt' },
        {
          bridgeFileId,
          source: 'bytes',
          name: 'image.png',
          mimeType: 'image/png',
          sizeBytes: 2,
          bytes: new Uint8Array([1, 2]),
        },
      ],
    });
    // Ties the expected record to the catalogue: its input codec has to accept what the bridge
    // sent.
    expect(localCliChatChannels.registerInputFiles.input.safeParse(payload).success).toBe(true);
  });
});
