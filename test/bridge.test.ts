/** The bridge as it is shipped, in a real window, against the host's guarded surface with operations of the test. */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startDesktopShell } from '#desktop/index.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { startVirtualDisplay } from '#desktop/virtual-display.ts';
import { noopLocalCliDiagnostics } from '#main/local-cli-chat/diagnostics/index.ts';
import { LocalCliChatHost } from '#main/local-cli-chat/LocalCliChatHost.ts';
import { PageChannels, pushToPage } from '#main/page-channels.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { BridgeInputFile } from '#shared-types/local-cli-chat/internal-codecs.ts';
import { decodeMessage } from '#shared-types/wire.ts';
import { PATIENT } from './workbench/program.ts';

/** In the page. */
declare const varlune: { localCliChat: LocalCliChatBridge };

/**
 * Names under .invalid do not resolve by standard. The page comes from the serve function below.
 */
const ORIGIN = 'https://app.invalid';
const session = { vendorType: 'claude_code', nativeSessionId: 'session-1' } as const;
const preferences = { defaultPermissionMode: 'ask' } as const;
/**
 * The tests compare the whole failure strictly, so the message has to be the bare code, with no
 * detail of what went wrong inside.
 */
const failure = (code: string, category = 'protocol') => ({
  ok: false,
  error: { category, code, message: code, retryable: false },
});

/**
 * Undoes things in the reverse order of their making: the browser connection, the host, the shell,
 * its folder and at last the display. A new resource belongs directly after its creation, so that
 * it goes before what it rests on.
 */
const cleanup = new AsyncDisposableStack();
let page: Page;
let host: LocalCliChatHost;
let push: (channel: string, ...values: unknown[]) => boolean;
/** What reached the host, the operations' answers, and what happens to an answer that the host has checked. */
let requests: (readonly unknown[])[];
let files: BridgeInputFile[];
let stored: typeof preferences;
let onTheWay: (answer: string) => string;

beforeAll(async () => {
  const display = await startVirtualDisplay();
  cleanup.defer(() => display.stop());
  const folder = await mkdtemp(join(tmpdir(), 'bridge-'));
  cleanup.defer(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const channels = new PageChannels();
  const shell = await startDesktopShell({
    appId: 'bridge-test',
    profileDirectory: folder,
    origin: ORIGIN,
    preload: await readFile('dist/preload/index.js', 'utf8'),
    environment: { ...process.env, DISPLAY: display.name },
    debugPort: 0,
    serve: async () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: '<!doctype html>' }),
    // Each request of the page passes here. It is noted before the host judges it, so refused
    // input shows up in the list too, and the answer can be changed after the host has checked it.
    async onRequest(text, sender) {
      requests.push(decodeMessage(text).values);
      return onTheWay(await channels.answer(text, sender));
    },
  });
  cleanup.defer(() => shell.quit());
  const current = await shell.openWindow({
    path: '/',
    size: { width: 400, height: 300 },
    onCloseRequest: () => 'hide',
  });
  push = (channel, ...values) => pushToPage(current, channel, ...values);

  host = new LocalCliChatHost({
    channels,
    mainWindow: { current, push, onDocumentEnd: () => () => {} },
    isTrustedFrameUrl: (url) => url.startsWith(ORIGIN),
    desktop: new FakeDesktop(),
    diagnostics: noopLocalCliDiagnostics,
  });
  host.registerRequestHandlers({
    operations: {
      // Reads the variable at each call, so a test can change the answer between two questions.
      getPermissionPreferences: () => succeeded(stored),
      setActiveSession: () => succeeded(undefined),
      registerInputFiles: (input) => ((files = input.files), succeeded([])),
      readLocalImage: () => succeeded({ status: 'available', bytes: everyByte(), mimeType: 'image/png' }),
    },
    onAuthenticationAuthorized: () => {},
    clearPendingForWindow: () => {},
    stopAll: () => {},
  });
  cleanup.defer(() => host.stopAll());

  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${shell.debugPort}`, PATIENT);
  cleanup.defer(() => browser.close());
  // The connection joins the browser that already runs, and its first page is the window opened
  // above.
  page = browser.contexts()[0]!.pages()[0]!;
});

afterAll(() => cleanup.disposeAsync());

// All tests share one page and one host, so each starts signed out, with the usual answer and an
// untouched line.
beforeEach(async () => {
  stored = preferences;
  onTheWay = (answer) => answer;
  // Set twice with reason: signing out may itself send a request, which needs a list to go into,
  // and the second list forgets it again.
  requests = [];
  await page.evaluate(() => varlune.localCliChat.syncAuthenticationState({ state: 'unauthenticated' }));
  requests = [];
});

/**
 * The index wraps at 256, so 256 becomes 0 again. 100,000 bytes hold 390 full rounds and 160 more,
 * and thus each value a byte can have.
 */
const everyByte = () => Uint8Array.from({ length: 100_000 }, (_, index) => index);
const ask = () => page.evaluate(() => varlune.localCliChat.getPermissionPreferences());

/**
 * Signs in and then forgets the requests made so far, so a test sees just its own.
 */
async function signIn(): Promise<void> {
  const answer = await page.evaluate(() =>
    varlune.localCliChat.initializeAuthenticationState({
      state: 'authenticated',
      accountId: 'ada',
      expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
      accessToken: 'token',
    }),
  );
  expect(answer).toStrictEqual({ ok: true, data: undefined });
  requests = [];
}

const subscribe = () =>
  page.evaluateHandle(() => {
    const heard: UnifiedEvent[] = [];
    varlune.localCliChat.subscribeEvents((event) => heard.push(event));
    return heard;
  });

/**
 * The selection is present with the value undefined. The test of missing members needs that
 * difference, so the line must not be dropped as idle.
 */
const selectionCleared = (revision: number): UnifiedEvent => ({
  schemaVersion: 1,
  type: 'execution_selection.changed',
  revision,
  session,
  runtimeInstanceId: 'runtime-1',
  sequence: revision,
  selection: undefined,
});

test('before the sign-in an operation is refused in the page, after it the checked result comes', async () => {
  expect(await ask()).toStrictEqual(failure('authentication_required', 'authentication'));
  // Shows that the refusal came from the page itself: nothing reached the host's end.
  expect(requests).toEqual([]);
  await signIn();
  expect(await ask()).toStrictEqual({ ok: true, data: preferences });
});

test('an answer with one more member is stopped by the host, and by the bridge if it gets past the host', async () => {
  await signIn();
  // The extra member is in what the operation answers, so the host's own check has to stop it.
  stored = Object.assign({ more: 1 }, preferences);
  expect(await ask()).toStrictEqual(failure('invalid_bridge_response'));

  // The host now sees a proper answer. The member is put into the text afterwards, giving
  // "ask","more":1, so that the bridge alone can refuse it.
  stored = preferences;
  onTheWay = (answer) => answer.replace('"ask"', '"ask","more":1');
  expect(await ask()).toStrictEqual(failure('invalid_bridge_response'));
});

test('subscriptions hear only the sign-in under which they were made', async () => {
  const early = await subscribe();
  await signIn();
  const first = await subscribe();
  host.publish('event', selectionCleared(1));
  await expect.poll(() => first.jsonValue()).toHaveLength(1);

  // The same account signs in again, and that already counts as another sign-in: the first
  // subscription hears nothing more.
  await signIn();
  const second = await subscribe();
  host.publish('event', selectionCleared(2));
  // Waiting for the second event comes first. Once it has reached the page, the silence of the
  // older subscriptions is more than a delay.
  await expect.poll(() => second.jsonValue()).toMatchObject([{ revision: 2 }]);
  expect(await first.jsonValue()).toMatchObject([{ revision: 1 }]);
  expect(await early.jsonValue()).toEqual([]);
});

test('a member without a value, a missing one and null stay apart, and members keep their order', async () => {
  await signIn();
  const answers = await page.evaluate(async () => {
    const chat = varlune.localCliChat;
    // Takes no input, so it is noted as a request without values: the empty list that opens the
    // expected ones below.
    await chat.getPermissionPreferences();
    return [
      await chat.setActiveSession({ session: undefined, operationId: 'a' }),
      await chat.setActiveSession({ operationId: 'a' }),
      await chat.setActiveSession({ operationId: 'a', session: null as never }),
    ];
  });
  const nothing = { ok: true, data: undefined };
  expect(answers).toStrictEqual([nothing, nothing, failure('invalid_request')]);
  // Flattened entries show names, values and order at once. A member that is undefined keeps its
  // place, as 'session', undefined, while a missing one leaves no trace. The null is in the list
  // because it reached the host, which then refused it.
  expect(requests.map((values) => values.map((value) => Object.entries(value as object).flat()))).toStrictEqual([
    [],
    [['session', undefined, 'operationId', 'a']],
    [['operationId', 'a']],
    [['operationId', 'a', 'session', null]],
  ]);

  const heard = await subscribe();
  // The trip through JSON drops the undefined selection, and the push goes past the host's
  // publish. The bridge has to discard this event, so that revision 4 is the only one heard.
  push('localCliChat.event', JSON.parse(JSON.stringify(selectionCleared(3))));
  host.publish('event', selectionCleared(4));
  await expect.poll(() => heard.jsonValue()).toStrictEqual([selectionCleared(4)]);
  expect(await heard.evaluate(([event]) => Object.keys(event!))).toEqual(Object.keys(selectionCleared(4)));
});

test('bytes arrive as they were, in both directions', async () => {
  await signIn();
  const isByteArray = await page.evaluate(async () => {
    const chat = varlune.localCliChat;
    const image = await chat.readLocalImage({ operationId: 'a', path: '/picture.png' });
    if (!image.ok || image.data.status !== 'available') throw new Error('no picture');
    const { bytes } = image.data;
    // Sends the received bytes back as a file. Its name holds a Chinese character and U+2028, a
    // line separator that JSON allows unescaped, and both must come through unchanged.
    await chat.registerInputFiles({ operationId: 'b', files: [new File([bytes.slice()], '图\u2028.png')] });
    // Asked inside the page, because instanceof compares with the page's own Uint8Array.
    return bytes instanceof Uint8Array;
  });
  expect(isByteArray).toBe(true);
  expect(files).toMatchObject([{ source: 'bytes', name: '图\u2028.png', bytes: everyByte() }]);
});

test('bad input is refused, and the line goes on', async () => {
  await signIn();
  const codes = await page.evaluate(async () => {
    const nested = (depth: number): unknown => JSON.parse('['.repeat(depth) + ']'.repeat(depth));
    // JSON.parse makes __proto__ an ordinary member, where a literal would set the prototype.
    // After it come half of a surrogate pair, a long list of numbers beyond the exact integers,
    // and two depths of nesting.
    const inputs: unknown[] = [
      JSON.parse('{"operationId":"a","__proto__":{"session":1}}'),
      { operationId: 'a\ud83d' },
      { operationId: 'a', session: Array(1e5).fill(2 ** 60) },
      { operationId: 'a', session: nested(500) },
      { operationId: 'a', session: nested(100_000) },
    ];
    // All five are sent without waiting for one another, and the answers still come in the order
    // of the inputs.
    const answers = await Promise.all(inputs.map((input) => varlune.localCliChat.setActiveSession(input as never)));
    return answers.map((answer) => answer.ok || answer.error.code);
  });
  // The last one cannot even be sent.
  expect(codes).toEqual([...Array<string>(4).fill('invalid_request'), 'invalid_bridge_response']);
  // A good question after the bad ones shows that none of them has blocked the line or ended the
  // sign-in.
  expect(await ask()).toStrictEqual({ ok: true, data: preferences });
});
