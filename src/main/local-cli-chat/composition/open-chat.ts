import type { Desktop } from '../../desktop.ts';
import { AccountScope } from '../authentication/index.ts';
import type { Chat } from '../contract/chat.ts';
import { createPageOriginMatcher } from '../ipc/sender-validation.ts';
import { LocalCliChatHost, type LocalCliChatOperations, type LocalCliChatServices } from '../LocalCliChatHost.ts';
import { remoteCaller } from '../remote-workspace/execution-context.ts';
import { BatchingEventOutlet, ProcessRevisionClock } from '../runtime/event-outlet.ts';

export interface OpenedChat {
  readonly chat: Chat;
  /** For those who are no page. */
  readonly host: Pick<LocalCliChatHost, 'publicEvents' | 'captureProductionAccountContext'>;
  /** To be called once, when every room has started. Answers all that a page can ask for. */
  open(options: OpenOptions): LocalCliChatOperations;
}

interface OpenOptions extends Pick<LocalCliChatServices, 'projectResources'> {
  /** Ends what the agents need, after them. */
  stopAfter(agentsStopped: () => Promise<unknown>): Promise<void>;
}

/** The host of the chat, and what its rooms start with. */
export function openChat(desktop: Desktop): OpenedChat {
  const { channels, mainWindow, services, diagnostics, exit } = desktop;
  const revisionClock = new ProcessRevisionClock();
  const outlet = new BatchingEventOutlet();
  const host = new LocalCliChatHost({
    revisions: {
      current: () => revisionClock.current(),
      next() {
        outlet.flush();
        return revisionClock.next();
      },
    },
    channels,
    mainWindow,
    isTrustedFrameUrl: createPageOriginMatcher(desktop.pagesOrigin),
    desktop: services,
    diagnostics,
  });
  const account = new AccountScope(() => host.currentAccountContext());
  account.onSignIn(() => desktop.signedIn());
  account.onEnd(() => desktop.signedOut());
  account.onEnd(() => desktop.provisioning.upgrades.cancelAndReset());
  const operations: LocalCliChatOperations = {};
  const chat: Chat = {
    desktop,
    account,
    remoteCaller,
    revisionClock,
    outlet,
    surface: host.surface,
    serve: (served) => void Object.assign(operations, served),
    publish: (stream, news) => host.publish(stream, news),
    publishIndex: (indexRevision) =>
      outlet.emit([
        { schemaVersion: 1, revision: revisionClock.next(), type: 'session_index.invalidated', indexRevision },
      ]),
  };
  return {
    chat,
    host,
    open({ stopAfter, projectResources }) {
      host.registerRequestHandlers({
        operations,
        projectResources,
        onAuthenticationAuthorized: account.signIn,
        clearPendingForWindow: account.end,
        stopAll: () => stopAfter(account.hasEnded),
      });
      exit.onExit(() => host.stopAll());
      return operations;
    },
  };
}
