import type { ShellWindow } from '#desktop/index.ts';
import type { FakeDesktop } from '#desktop/services/fakes.ts';
import { decodeAnswer, decodeMessage, encodeMessage } from '#shared-types/wire.ts';
import { PageChannels, pushToPage } from '../../page-channels.ts';
import { AccountScope } from '../authentication/index.ts';
import { noopLocalCliDiagnostics } from '../diagnostics/index.ts';
import { LocalCliChatHost } from '../LocalCliChatHost.ts';

/** A page and the host of the chat behind it, which serves what a test opens. */
export function openPage<News>(desktop: FakeDesktop) {
  const pushed: News[] = [];
  const push = (text: string) => pushed.push(decodeMessage(text).values[0] as News) > 0;
  const window = { id: 1, page: 7, isOpen: true, push } as unknown as ShellWindow;
  const mainWindow = {
    current: window,
    push: (channel: string, ...values: unknown[]) => pushToPage(window, channel, ...values),
    onDocumentEnd: () => () => {},
  };
  const channels = new PageChannels();
  const diagnostics = noopLocalCliDiagnostics;
  const host = new LocalCliChatHost({ channels, mainWindow, isTrustedFrameUrl: () => true, desktop, diagnostics });
  const account = new AccountScope(() => host.currentAccountContext());
  host.registerRequestHandlers({
    operations: {},
    onAuthenticationAuthorized: () => {},
    clearPendingForWindow: account.end,
    stopAll: () => {},
  });

  const invoke = async (channel: string, ...values: unknown[]): Promise<unknown> => {
    const sender = { window, page: 7, url: 'https://varlune.invalid/', mainFrame: true };
    return decodeAnswer(await channels.answer(encodeMessage({ channel, values }), sender));
  };
  const tellSignIn = (state: object) => invoke('localCliChat.initializeAuthenticationState', state);
  const signIn = (accountId: string) => {
    const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
    return tellSignIn({ state: 'authenticated', accountId, expiresAt, accessToken: 'token' });
  };
  const signOut = () => tellSignIn({ state: 'unauthenticated' });
  return { host, account, mainWindow, pushed, invoke, signIn, signOut };
}

export function dataOf<T>(answer: { ok: true; data: T } | { ok: false; error: { message: string } }): T {
  if (answer.ok) return answer.data;
  throw new Error(answer.error.message);
}

export const codeOf = (answer: unknown): string | undefined => (answer as { error?: { code?: string } }).error?.code;
