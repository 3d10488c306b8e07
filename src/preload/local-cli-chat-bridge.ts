/** The local chat in the pages: one method for each operation of the catalogue, behind the page's sign-in. */
import { channelOf } from '#shared-types/catalogue.ts';
import type { MethodsOf } from '#shared-types/catalogue.ts';
import type { Codec } from '#shared-types/codec.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import {
  authenticationRequiredResult,
  invalidBridgeResponse,
  invalidRequestResult,
  succeeded,
} from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { BridgeInputFile } from '#shared-types/local-cli-chat/internal-codecs.ts';
import { localCliChatChannels as channels } from '#shared-types/local-cli-chat/operations.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import { RepeatedItems, type ShortenedEvent } from '#shared-types/local-cli-chat/repeated-items.ts';
import { type HostChannel, tell } from './channel.ts';

/** Files without a path cross the line whole. Far more than this would end the page, and the agents with it. */
const CARRIED_BYTES_MAXIMUM = 64 * 1024 * 1024;

/** What the host bound this page to. Each sign-in is an object of its own: late answers to an earlier one end nothing. */
interface SignIn {
  readonly authEpoch: string;
  authSequence: number;
}

export function createLocalCliChatBridge(host: HostChannel): LocalCliChatBridge {
  let signIn: SignIn | undefined;
  let latestInitialization = 0;

  const ask = async <Result>(name: string, result: Codec<Result>, ...input: unknown[]) => {
    try {
      const answer = result.adopt(await host.invoke(channelOf('localCliChat', name), ...input));
      return answer.success ? answer.data : invalidBridgeResponse();
    } catch {
      return invalidBridgeResponse();
    }
  };

  const gated = Object.fromEntries(
    Object.entries(channels).flatMap(([name, entry]) => {
      if (entry.kind === 'stream') return [];
      const method = async (input?: unknown): Promise<unknown> => {
        if (!signIn) return authenticationRequiredResult();
        const takesInput = entry.input !== undefined && input !== undefined;
        return ask<unknown>(name, entry.result, ...(takesInput ? [input] : []));
      };
      return [[name, method]];
    }),
  ) as MethodsOf<LocalCliChatChannels>;

  const subscription =
    <News>(listen: (listener: (news: News) => void) => () => void) =>
    (listener: (news: News) => void): (() => void) => {
      const subscribed = signIn;
      if (!subscribed) return () => undefined;
      return listen((news) => {
        if (signIn === subscribed) listener(news);
      });
    };

  const pushes =
    <Payload>(name: string, payload: Codec<Payload>) =>
    (listener: (payload: Payload, ...more: unknown[]) => void): (() => void) =>
      host.on(channelOf('localCliChat', name), (pushed, ...more) => {
        const checked = payload.adopt(pushed);
        if (checked.success) listener(checked.data, ...more);
      });

  // Events build on those before them, so they are followed from the start, whoever listens.
  const repeatedItems = new RepeatedItems();
  const eventListeners = new Set<(event: UnifiedEvent) => void>();
  pushes(
    'event',
    channels.event.payload,
  )((shortened, given) => {
    const event = repeatedItems.putBack([shortened, given] as ShortenedEvent);
    [...eventListeners].forEach((listener) => tell(listener, event));
  });
  const listenToEvents = (listener: (event: UnifiedEvent) => void): (() => void) => {
    eventListeners.add(listener);
    return () => void eventListeners.delete(listener);
  };

  return {
    ...gated,

    async initializeAuthenticationState(state) {
      const initialization = ++latestInitialization;
      const { result } = channels.initializeAuthenticationState;
      const answer = await ask('initializeAuthenticationState', result, state);
      if (initialization === latestInitialization) {
        signIn = answer.ok ? { authEpoch: answer.data.authEpoch, authSequence: 0 } : undefined;
      }
      return answer.ok ? succeeded(undefined) : answer;
    },

    async syncAuthenticationState(state) {
      const synced = signIn;
      if (!synced) return authenticationRequiredResult();
      synced.authSequence += 1;
      const { result } = channels.syncAuthenticationState;
      const answer = await ask('syncAuthenticationState', result, { ...synced, state });
      const refused = !answer.ok && answer.error.code === 'authentication_required';
      if ((state.state === 'unauthenticated' || refused) && signIn === synced) {
        signIn = undefined;
        repeatedItems.forget();
      }
      return answer;
    },

    async registerInputFiles({ operationId, draftId, session, files, originals = [] }) {
      if (!signIn) return authenticationRequiredResult();
      const paths = await Promise.all(files.map(async (file, index) => originals[index] || host.pathOf(file)));
      const carried = files.reduce((sum, { size }, index) => (paths[index] ? sum : sum + size), 0);
      if (carried > CARRIED_BYTES_MAXIMUM) return invalidRequestResult();
      const records = await Promise.all(files.map((file, index) => bridgeInputFile(file, paths[index]!)));
      const target = { ...(draftId && { draftId }), ...(session && { session }) };
      return gated.registerInputFiles({ operationId, ...target, files: records });
    },

    inspectFolderImport: (request = {}) => gated.inspectFolderImport(request),

    async inspectArchiveImport({ replacement, archiveFile } = {}) {
      const archivePath = archiveFile && (await host.pathOf(archiveFile));
      return gated.inspectArchiveImport({
        ...(replacement && { replacement }),
        ...(archivePath !== undefined && { archivePath }),
      });
    },

    recordRendererDiagnostic: async () => succeeded(undefined),

    subscribeEvents: subscription(listenToEvents),
    subscribeUnreadChanges: subscription(pushes('unreadChanged', channels.unreadChanged.payload)),
    subscribeNavigationTargets: subscription(pushes('navigationTarget', channels.navigationTarget.payload)),
  };
}

async function bridgeInputFile(file: File, path: string): Promise<BridgeInputFile> {
  const bridgeFileId = crypto.randomUUID();
  if (path !== '') return { bridgeFileId, source: 'path', path };
  const { name, type: mimeType, size: sizeBytes } = file;
  const bytes = new Uint8Array(await file.arrayBuffer());
  return { bridgeFileId, source: 'bytes', name, mimeType, sizeBytes, bytes };
}
