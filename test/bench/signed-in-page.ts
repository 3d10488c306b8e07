/*
 * Joins a chat host and the bridge of a page within one process and signs the page in, so that a
 * caller can use both ends at once. A request goes as text from the bridge straight to the
 * channels, and what the host pushes comes back through one variable that holds the bridge's
 * listener. The handlers are registered before the bridge is made, and the sign-in comes last.
 */
import { FakeDesktop } from '#desktop/services/fakes.ts';
import type { ShellWindow } from '#desktop/index.ts';
import { noopLocalCliDiagnostics } from '#main/local-cli-chat/diagnostics/index.ts';
import { LocalCliChatHost } from '#main/local-cli-chat/LocalCliChatHost.ts';
import { PageChannels, pushToPage } from '#main/page-channels.ts';
import { createHostChannel } from '../../src/preload/channel.ts';
import { createLocalCliChatBridge } from '../../src/preload/local-cli-chat-bridge.ts';

/** The host's end of the line to a page, and the page's, without a window between them. */
export async function signedInPage() {
  const channels = new PageChannels();
  // Until the bridge gives its listener, pushes are dropped though they answer true. The window
  // reads this variable at each push, so the later listener is found.
  let receive = (_text: string): void => {};
  const window = { id: 1, page: 1, isOpen: true, push: (text: string) => (receive(text), true) };
  const current = window as unknown as ShellWindow;
  const host = new LocalCliChatHost({
    channels,
    mainWindow: {
      current,
      push: (channel, ...values) => pushToPage(current, channel, ...values),
      onDocumentEnd: () => () => {},
    },
    isTrustedFrameUrl: () => true,
    desktop: new FakeDesktop(),
    diagnostics: noopLocalCliDiagnostics,
  });
  host.registerRequestHandlers({
    operations: {},
    onAuthenticationAuthorized: () => {},
    clearPendingForWindow: () => {},
    stopAll: () => {},
  });
  const bridge = createLocalCliChatBridge(
    createHostChannel({
      request: (text) => channels.answer(text, { window: current, page: 1, url: '', mainFrame: true }),
      requestSync: () => '',
      onPush: (listener) => void (receive = listener),
      pathOf: async () => '',
    }),
  );
  await bridge.initializeAuthenticationState({
    state: 'authenticated',
    accountId: 'ada',
    expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
    accessToken: 'token',
  });
  return { host, bridge };
}
