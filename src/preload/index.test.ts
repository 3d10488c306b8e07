/*
 * Builds the preload script with its real Vite configuration and runs the bundle against a made-up
 * window, navigator and console. Before each test a new page is filled by `start`, whose line
 * leads to `answer`: this notes the request in `sent` and lets the replaceable `host` reply.
 * Pushes go the other way, through `push`. The tests thus see the bridge as a page does, with the
 * wire encoding and the codecs of the catalogue in between.
 */
import { compileFunction } from 'node:vm';
import { build } from 'vite';
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Family } from '#shared-types/catalogue.ts';
import {
  checkoutChannels,
  desktopChannels,
  folderTrustChannels,
  keptTextChannels,
  oauthChannels,
  secureStorageChannels,
} from '#shared-types/desktop-channels.ts';
import {
  connectorChannels,
  localPluginChannels,
  modelCatalogChannels,
  remoteAccessChannels,
} from '#shared-types/extension-channels.ts';
import { localCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import {
  connectorsMembers,
  localPluginsMembers,
  modelSettingsMembers,
  type PageBridge,
  remoteAccessMembers,
} from '#shared-types/page-bridge.ts';
import type { PageLine } from '#shared-types/page-line.ts';
import { decodeMessage, encodeAnswer, encodeFailure, encodeMessage } from '#shared-types/wire.ts';

type Preload = { start(line: PageLine): void };

/**
 * The parameters take the place of the globals of the same names inside the script, so each call
 * can fill another page.
 */
let bundle: (window: object, navigator: object, console: object) => Preload;
// One build serves all the tests, as it is the slow part; evaluating its text again is cheap.
beforeAll(async () => {
  // With `write: false` the output stays in memory.
  const built = await build({ configFile: 'vite.preload.config.ts', logLevel: 'silent', build: { write: false } });
  const [bundled] = built as { output: { code: string }[] }[];
  // The bundle leaves its exports in a variable `preload`. The added statement hands that out, as
  // the text becomes the body of a function.
  const script = `${bundled!.output[0]!.code}; return preload;`;
  bundle = compileFunction(script, ['window', 'navigator', 'console']) as typeof bundle;
});

const console = { log: vi.fn(), warn: vi.fn() };
const sent: unknown[] = [];
/**
 * Tests put their own reply here; it is looked up at each request, so it may also change within a
 * test.
 */
let host: (channel: string, ...values: unknown[]) => unknown;
let push: (channel: string, ...values: unknown[]) => void;
let page: PageBridge;

/**
 * Plays the far side of the line for both kinds of request. The message is noted before the host
 * is asked, so a request that fails is in `sent` as well.
 */
function answer(text: string): string {
  const { channel, values } = decodeMessage(text);
  sent.push([channel, ...values]);
  try {
    return encodeAnswer(host(channel, ...values));
  } catch (failure) {
    // A throw has to travel as text like an answer does; the channel in the page raises it again.
    return encodeFailure(failure);
  }
}

beforeEach(() => {
  sent.length = 0;
  vi.clearAllMocks();
  host = () => undefined;
  // A new object is needed each time, because `start` defines properties that can be neither
  // redefined nor deleted.
  page = {} as PageBridge;
  bundle(page, { platform: 'Linux x86_64' }, console).start({
    request: async (text) => answer(text),
    requestSync: answer,
    // Called once within `start`, so `push` is ready before a test begins.
    onPush: (listener) => {
      push = (channel, ...values) => listener(encodeMessage({ channel, values }));
    },
    pathOf: async () => '/home/me/a.txt',
  });
});

/**
 * What the page is told in place of an answer that is out of form.
 */
const refusal = {
  category: 'protocol',
  code: 'invalid_bridge_response',
  message: 'invalid_bridge_response',
  retryable: false,
};
const refused = { ok: false, error: refusal };
/**
 * The capital letter would show if a check rewrote the value on its way, since the tests expect
 * the very same text at the host.
 */
const uuid = 'A1111111-1111-4111-8111-111111111111';

it('places everything in the page, where no script can change it', () => {
  expect(Object.keys(page)).toStrictEqual(['desktopApi', 'stopDaemon', 'restartDaemon', 'getDaemonUrl', 'varlune']);
  // The two containers count as well as the bridges within: freezing is shallow, so each level
  // needs its own.
  const objects = [page.desktopApi, page.varlune, ...Object.values(page.varlune)];
  expect(objects.every(Object.isFrozen)).toBe(true);
  // `defineProperty` leaves both flags false unless told otherwise.
  expect(Object.getOwnPropertyDescriptor(page, 'varlune')).toMatchObject({ writable: false, configurable: false });
});

/** Members that have another name than their entry. */
const renamed: Record<string, Record<string, string>> = {
  localCliChat: {
    subscribeEvents: 'event',
    subscribeUnreadChanges: 'unreadChanged',
    subscribeNavigationTargets: 'navigationTarget',
  },
  modelSettings: modelSettingsMembers,
  connectors: connectorsMembers,
  localPlugins: localPluginsMembers,
  remoteAccess: remoteAccessMembers,
};

// Compares the names in both directions, so an entry without a member fails as does a member
// without an entry. The third column lists members that the page answers with no entry of the
// catalogue behind them.
it.each<[string, Family, withoutEntry?: string[]]>([
  ['desktopApi', desktopChannels, ['getPlatform', 'getFileLocalPath']],
  ['oauth', oauthChannels],
  ['checkout', checkoutChannels],
  ['secureStorage', secureStorageChannels],
  ['keptText', keptTextChannels],
  ['folderTrust', folderTrustChannels],
  ['localCliChat', localCliChatChannels],
  ['modelSettings', modelCatalogChannels],
  ['connectors', connectorChannels],
  ['localPlugins', localPluginChannels],
  ['remoteAccess', remoteAccessChannels],
])('has a member of %s for each entry of its catalogue', (family, entries, withoutEntry = []) => {
  const bridges: Record<string, object> = { desktopApi: page.desktopApi, ...page.varlune };
  // Translates a member back to its entry; a name missing from `renamed` stands for itself.
  const members = Object.keys(bridges[family]!).map((name) => renamed[family]?.[name] ?? name);
  // Both lists are sorted, as the order of the members does not matter.
  expect(members.sort()).toStrictEqual([...Object.keys(entries), ...withoutEntry].sort());
});

describe('requests', () => {
  it.each<[string, (page: PageBridge) => unknown, unknown[]]>([
    ['without input', ({ desktopApi }) => desktopApi.getAppVersion(), ['desktop.getAppVersion']],
    ['with an absent input', ({ desktopApi }) => desktopApi.runStartupPreflight(), ['desktop.runStartupPreflight']],
    [
      'with arguments as one record',
      ({ desktopApi }) => desktopApi.checkVendorLogin('codex'),
      ['desktop.checkVendorLogin', { vendor: 'codex', trigger: 'automatic' }],
    ],
    [
      'without what was not given',
      ({ varlune }) => varlune.oauth.start('google', 'client', 'consent'),
      ['oauth.start', { provider: 'google', clientId: 'client', prompt: 'consent' }],
    ],
    [
      'under another name',
      ({ varlune }) => varlune.modelSettings.revealCustomProviderApiKey({ providerId: uuid }),
      ['modelSettings.revealApiKey', { providerId: uuid }],
    ],
    [
      'with a checked input, as it was given',
      ({ varlune }) => varlune.remoteAccess.revokeAuthorization({ authorizationId: uuid }),
      ['remoteAccess.revokeAuthorization', { authorizationId: uuid }],
    ],
    ['of a page global', ({ restartDaemon }) => restartDaemon(), ['desktop.daemonRestart']],
  ])('reach the host %s', async (_how, call, message) => {
    // The host replies undefined here, which a result codec may refuse. That rejection is
    // swallowed, as the test is about what was sent.
    await Promise.resolve(call(page)).catch(() => undefined);
    // Comparing the whole list also catches a request that is sent twice.
    expect(sent).toStrictEqual([message]);
  });

  it('of remote access with a wrong input never leave the page', async () => {
    // The cast lets a string pass where the type asks for a boolean, as untyped script in a page
    // could do.
    const wrong = { enabled: 'yes' } as unknown as { enabled: boolean };
    expect(await page.varlune.remoteAccess.setEnabled(wrong)).toStrictEqual(refused);
    expect(sent).toStrictEqual([]);
  });

  it('are answered in the page where the host is not needed, and at once where the page has to wait', async () => {
    host = () => '/home/me';
    // No await: the value is there when the call returns.
    expect(page.desktopApi.getHomeDir()).toBe('/home/me');
    expect(page.desktopApi.getPlatform()).toBe('linux');
    expect(await page.desktopApi.getFileLocalPath(new File([], 'a.txt'))).toBe('/home/me/a.txt');
  });
});

describe('answers', () => {
  // No real error has this form. It shows which families look into a failure: models and
  // connectors hand it on, local plugins refuse it.
  const error = { any: 'value' };
  const key = { ok: true, data: { apiKey: 'secret' } };
  // The columns are name, call, reply of the host and what the page gets. A surplus member beside
  // the error of a connector is cut off, not refused. The workspace row gets its failure from the
  // result codec of the entry itself, since the desktop family is made without a `settle`.
  it.each<[string, (page: PageBridge) => Promise<unknown>, unknown, unknown]>([
    ['models: no answer', ({ varlune }) => varlune.modelSettings.getModelCatalog(), null, refused],
    [
      'models: a failure',
      ({ varlune }) => varlune.modelSettings.getModelCatalog(),
      { ok: false, error },
      { ok: false, error },
    ],
    [
      'models: a key',
      ({ varlune }) => varlune.modelSettings.revealCustomProviderApiKey({ providerId: uuid }),
      key,
      key,
    ],
    [
      'connectors: a wrong snapshot',
      ({ varlune }) => varlune.connectors.getSnapshot(),
      { ok: true, data: {} },
      refused,
    ],
    [
      'connectors: a failure',
      ({ varlune }) => varlune.connectors.getSnapshot(),
      { ok: false, error, more: 1 },
      { ok: false, error },
    ],
    ['plugins: no list', ({ varlune }) => varlune.localPlugins.listStates(), { ok: true, data: {} }, refused],
    ['plugins: a wrong failure', ({ varlune }) => varlune.localPlugins.listStates(), { ok: false, error }, refused],
    ['remote access: nothing', ({ varlune }) => varlune.remoteAccess.getState(), { ok: true }, refused],
    [
      'a folder with its path',
      ({ desktopApi }) => desktopApi.ensureWorkspace({ kind: 'channel', channelId: uuid }),
      { status: 'ready', localPath: '/home/me' },
      { status: 'failed', errorCode: 'daemon_unavailable' },
    ],
  ])('%s', async (_what, call, reply, result) => {
    host = () => reply;
    expect(await call(page)).toStrictEqual(result);
  });

  // The same throw of the host meets three treatments: families with `neverFailing` resolve to a
  // refusal, models and desktop requests reject with the host's message, and a notice returns
  // undefined at once.
  it('that never come are told as a result by some families and as a failure by the others', async () => {
    host = () => {
      throw new Error('gone');
    };
    const { connectors, localPlugins, remoteAccess, modelSettings } = page.varlune;
    const told = [connectors.getSnapshot(), localPlugins.listStates(), remoteAccess.getState()];
    expect(await Promise.all(told)).toStrictEqual([refused, refused, refused]);
    await expect(modelSettings.getModelCatalog()).rejects.toThrow('gone');
    await expect(page.desktopApi.copyPng(new Uint8Array())).rejects.toThrow('gone');
    // `openExternal` is sent without waiting, so its failure has nobody to reach.
    expect(page.desktopApi.openExternal('https://example.org')).toBeUndefined();
  });

  it('about the daemon are shown to the developer', async () => {
    host = () => 'http://localhost:1';
    expect(await page.getDaemonUrl()).toBe('http://localhost:1');
    // The last call is looked at, because `start` logs a line of its own in a microtask.
    expect(console.log).toHaveBeenLastCalledWith('[daemon] daemon log url: http://localhost:1');
    host = () => null;
    // Null is an ordinary answer here: it is returned unchanged and decides between log and
    // warning.
    expect(await page.getDaemonUrl()).toBeNull();
    expect(console.warn).toHaveBeenCalledWith('[daemon] daemon 未运行，无法获取 log url');
  });
});

describe('pushes', () => {
  it('reach each listener until it is taken off', () => {
    const listener = vi.fn();
    const remove = page.desktopApi.onWindowStateChange(listener);
    page.desktopApi.onWindowStateChange(listener);
    const state = { isMaximized: true, isSnapped: false };
    push('desktop.onWindowStateChange', state);
    // The same function registered twice is called twice.
    expect(listener.mock.calls).toStrictEqual([[state], [state]]);
    remove();
    remove();
    push('desktop.onWindowStateChange', state);
    // Two calls from the first push and one from the second make three. The repeated `remove` did
    // not take off the other registration.
    expect(listener).toHaveBeenCalledTimes(3);
  });

  it('out of form reach nobody', () => {
    const listener = vi.fn();
    page.varlune.remoteAccess.onStateChanged(listener);
    page.varlune.remoteAccess.onAuthenticationRefresh(listener);
    page.varlune.modelSettings.subscribeModelCatalog(listener);
    // One undefined is still a value, while this stream has no payload and expects none.
    push('remoteAccess.stateChanged', undefined);
    push('remoteAccess.authenticationRefresh', { accountId: 'a', authEpoch: uuid });
    push('modelSettings.changed', {
      type: 'changed',
      snapshot: { schemaVersion: 1, catalogRevision: 1, suppliers: [] },
    });
    expect(listener).not.toHaveBeenCalled();
    // The same stream with no values does get through, which shows that the silence before came
    // from the check and not from a missing subscription.
    push('remoteAccess.stateChanged');
    expect(listener.mock.calls).toStrictEqual([[]]);
  });
});
