/** Pages of two people in one workspace, over the real hub and REST interface of a service on this computer. */
import { HubConnectionBuilder, LogLevel, type HubConnection } from '@microsoft/signalr';
import { createPinia, setActivePinia } from 'pinia';
import { onTestFinished, vi } from 'vitest';
import { computed, createApp, effectScope, shallowRef } from 'vue';
import { createMemoryHistory, createRouter } from 'vue-router';
import { Scope } from '#app-shared/base/scope.ts';
import { createConversations, type MessageService } from '../conversations.ts';
import type { ChannelMessage, MessagePage } from '../records.ts';

/** An online service on this computer. */
interface LiveService {
  readonly origin: string;
  signIn(email: string): { access_token: string };
  accountOf(email: string): { id: string };
}

/** Loads what belongs to the sign-in, and knows the service's address from then on. */
const loadPage = () =>
  Promise.all([
    import('#pages/auth/index.ts'),
    import('#pages/kit/account-scope.ts'),
    import('../realtime-session.ts'),
    import('../channels/channel-store.ts'),
  ]);
// The first time takes long on a busy machine, and no test waits for it yet.
await loadPage();
// Forgets the modules loaded above, so that `openPage` evaluates them again after it has put its
// own `document` in place.
vi.resetModules();

/**
 * The route renders nothing; it gives navigation to `channel` a target, with or without an id.
 */
const channelRoute = { path: '/channels/:channelId?', name: 'channel', component: { render: () => null } };

/** A whole page: its stores, and the session that the workspace's shell keeps. */
export async function openPage(service: LiveService, email: string) {
  const user = shallowRef(email);
  // Computed from `user`, so a sign-in is asked for at the first use and again only after
  // `switchTo` has changed the email.
  const token = computed(() => service.signIn(user.value).access_token);
  // `querySelector` gives the same element for whatever it is asked, and its `content` is the
  // service's origin.
  const meta = { documentElement: {}, hidden: false, querySelector: () => ({ content: service.origin }) };
  vi.stubGlobal('document', Object.assign(new EventTarget(), meta));
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('navigator', { onLine: true, userAgent: '' });
  // Has to be taken before the stub goes in: inside the stub, the name `fetch` would mean the stub
  // itself and call it without end.
  const send = fetch;
  vi.stubGlobal('fetch', (address: URL, request: RequestInit = {}) => {
    const headers = new Headers(request.headers);
    // A header that the request brings along stands. Otherwise the token is read at the moment of
    // the request, so requests after `switchTo` go out for the next person.
    if (!headers.has('authorization')) headers.set('authorization', `Bearer ${token.value}`);
    return send(address, { ...request, headers });
  });
  // The app is never mounted; it lends its context, so that the router can be injected in
  // `inPage`.
  const app = createApp({ render: () => null });
  app.use(createRouter({ history: createMemoryHistory(), routes: [channelRoute] }));
  // The stores below are created in this Pinia, so it must be active before the first of them is
  // used.
  setActivePinia(createPinia());
  const [{ useAuthStore }, { endAccount }, { useRealtimeSession }, { useChannelStore }] = await loadPage();
  const auth = useAuthStore();
  // The getter reads `user`, which is reactive: the session's watcher on `auth.userId` therefore
  // notices a switch and connects anew if a connection is wanted.
  Object.defineProperty(auth, 'userId', { get: () => service.accountOf(user.value).id });
  vi.spyOn(auth, 'getValidAccessToken').mockImplementation(async () => ({ success: true, token: token.value }));
  Object.defineProperty(auth, 'canBootstrapAuthenticatedData', { get: () => true });

  const component = effectScope();
  // Runs `make` as a component's setup would: injection works, and what it registers with
  // `onScopeDispose` runs when `component` stops. After that stop `run` returns nothing, so
  // `inPage` is for use within the test.
  const inPage = <Made>(make: () => Made): Made => app.runWithContext(() => component.run(make)!);
  const session = inPage(useRealtimeSession);
  onTestFinished(async () => {
    // Stopping the scope triggers the session's `disconnect`. The globals are restored last, once
    // the account's end has been awaited.
    component.stop();
    await endAccount();
    vi.unstubAllGlobals();
  });
  /** Without a moment in which nobody is signed in. */
  const switchTo = (nextEmail: string): void => {
    // Not awaited on purpose of the order: the email changes in the same step, so the watcher sees
    // one id replaced by the other and never `null`.
    void endAccount();
    user.value = nextEmail;
  };
  return { session, channels: useChannelStore(), inPage, switchTo };
}

/** Somebody else, whose page has only the conversations themselves. */
export async function openOtherPage(service: LiveService, email: string) {
  const { access_token: token } = service.signIn(email);
  const hub: HubConnection = new HubConnectionBuilder()
    .withUrl(`${service.origin}/api/signalr-hubs/messaging`, { accessTokenFactory: () => token })
    .withAutomaticReconnect([0, 500, 500, 500, 500])
    .configureLogging(LogLevel.None)
    .build();

  async function call<Answer>(method: string, path: string, query: object, body?: object): Promise<Answer> {
    // Each value is turned into text, `undefined` too, so a caller leaves out what it does not
    // have.
    const parameters = new URLSearchParams(Object.entries(query).map(([name, value]) => [name, String(value)]));
    const response = await fetch(`${service.origin}/api/app${path}?${parameters}`, {
      method,
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    });
    // The status travels on the error, so that a caller can tell one refusal from another.
    if (!response.ok) throw Object.assign(new Error('failed'), { status: response.status });
    return (await response.json()) as Answer;
  }

  // The ports through which the conversations reach the service: joining and leaving go over the
  // hub, reading and posting over REST.
  const ports: MessageService = {
    join: ({ channelId }) => hub.invoke('JoinChannel', channelId),
    leave: ({ channelId }) => hub.invoke('LeaveChannel', channelId),
    read: ({ channelId }, { limit = 100, ...range }) =>
      call<MessagePage>('GET', '/message', { channelId, limit, ...range }),
    post: ({ channelId }, message) => call<ChannelMessage>('POST', '/message', { channelId }, message),
  };
  const conversations = createConversations(ports, new Scope().ticket());
  // Registered before `start`, so that no message arrives without a handler.
  hub.on('ReceiveMessage', conversations.receive);
  hub.onreconnected(() => void conversations.catchUp({ afterLongGap: false }));
  await hub.start();
  onTestFinished(() => hub.stop());
  return conversations;
}
