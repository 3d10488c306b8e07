import { boundedWait, type Clock } from '#app-shared/base/clock.ts';
import type { DesktopServices } from '#desktop/services/index.ts';
import { channelOf, type PayloadOf, type StreamName } from '#shared-types/catalogue.ts';
import { type Codec, mended } from '#shared-types/codec.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import { errorResult, type ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import { localCliChatChannels, type LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import { RepeatedItems } from '#shared-types/local-cli-chat/repeated-items.ts';
import * as results from '#shared-types/local-cli-chat/results.ts';
import type { UnreadState } from '#shared-types/local-cli-chat/snapshots.ts';
import type { MainWindowAccess } from '../desktop.ts';
import { isExistingDirectory } from '../kit/folder-looks.ts';
import type { PageChannels } from '../page-channels.ts';
import {
  AccountBinding,
  AuthorizationLeases,
  type CredentialContext,
  type FrameIdentity,
  LocalCliAuthenticationGuard,
  type ProductionAccountContext,
  type RendererAuthorization,
} from './authentication/index.ts';
import type { LocalCliDiagnostics } from './diagnostics/index.ts';
import { type GuardedOperations, GuardedSurface, type OperationRequest } from './ipc/guarded-surface.ts';
import { createHostOperations } from './host-operations.ts';
import { PublicEventStream, type PublicRevisions } from './ipc/public-events.ts';
import { currentFrameIdentity, isSameFrame, validateRequestSender } from './ipc/sender-validation.ts';

const CLOSE_TIMEOUT_MS = 15_000;

export interface LocalCliChatHostOptions {
  readonly channels: PageChannels;
  readonly mainWindow: Pick<MainWindowAccess, 'current' | 'push' | 'onDocumentEnd'>;
  /** Whether an address is that of the program's own pages. */
  isTrustedFrameUrl(url: string): boolean;
  readonly desktop: Pick<DesktopServices, 'dialogs' | 'locale'>;
  readonly diagnostics: LocalCliDiagnostics;
  readonly revisions?: PublicRevisions;
  readonly clock?: Clock;
}

/** One member for each operation of the catalogue that a signed-in page may ask for. */
export type LocalCliChatOperations = GuardedOperations<LocalCliChatChannels>;

/** The services behind the local chat. */
export interface LocalCliChatServices {
  readonly operations: LocalCliChatOperations;
  /** The value with handles of the window in place of those of a paired browser. */
  projectResources?<T>(value: T, windowId: number): T;
  /** A page has signed in, or has confirmed that it still is. */
  onAuthenticationAuthorized(authorization: RendererAuthorization): void;
  /** Forgets what belonged to a sign-in that has ended. */
  clearPendingForWindow(closed: RendererAuthorization): unknown;
  /** Stops every agent. */
  stopAll(): unknown;
}

/** The way of the page into the local chat, and of the chat's news to the page. */
export class LocalCliChatHost {
  /** Other families of operations stand behind the same steps. */
  readonly surface: GuardedSurface;
  readonly publicEvents: PublicEventStream;
  readonly #options: LocalCliChatHostOptions;
  readonly #guard: LocalCliAuthenticationGuard;
  readonly #leases: AuthorizationLeases;
  readonly #accountBinding: AccountBinding;
  /** What the shown document has got. */
  readonly #repeatedItems = new RepeatedItems();
  #services: LocalCliChatServices | undefined;
  #stop: Promise<void> | undefined;

  constructor(options: LocalCliChatHostOptions) {
    const { channels, mainWindow, isTrustedFrameUrl, clock } = options;
    this.#options = options;
    this.#guard = new LocalCliAuthenticationGuard({
      isShown: (frame) => isSameFrame(frame, currentFrameIdentity(mainWindow.current)),
      onAuthenticationClosed: (closed) => this.#closeAuthenticatedSideEffects(closed),
      onAuthenticationExpiring: ({ accountId, authEpoch }) =>
        mainWindow.push(channelOf('remoteAccess', 'authenticationRefresh'), {
          accountId,
          authEpoch,
          forceRefresh: true,
        }),
      clock,
    });
    const isAuthorized = (windowId: number, authEpoch: string) => this.#guard.isEpochAuthorized(windowId, authEpoch);
    this.#leases = new AuthorizationLeases(isAuthorized);
    this.#accountBinding = new AccountBinding(isAuthorized);
    this.publicEvents = new PublicEventStream(options.revisions);
    this.surface = new GuardedSurface({
      channels,
      guard: this.#guard,
      leases: this.#leases,
      identify: (sender) => validateRequestSender(sender, mainWindow.current, isTrustedFrameUrl),
      collections,
    });
    mainWindow.onDocumentEnd(({ windowId, reason }) => {
      this.#repeatedItems.forget();
      if (reason === 'closed') void this.#guard.closeWindow(windowId);
      else this.#guard.expectReturn(windowId);
    });
  }

  /** To be called once, when everything behind the operations is there. */
  registerRequestHandlers(services: LocalCliChatServices): void {
    this.#services = services;
    const operations = this.#forWindow(services);
    this.surface.serve(
      'localCliChat',
      localCliChatChannels,
      {
        ...createHostOperations(this.#options),
        ...operations,
        createProject: inExistingDirectory(operations.createProject, (input) => input.workingDirectory),
        createDraftSession: inExistingDirectory(operations.createDraftSession, (input) => input.workingDirectory),
        listComposerCommands: inExistingDirectory(
          operations.listComposerCommands,
          (input) => input.context?.workingDirectory,
        ),
      },
      {
        initializeAuthenticationState: (state, frame) =>
          this.#notifyAuthorized(frame, this.#guard.initialize(frame, state)),
        syncAuthenticationState: (request, frame) => this.#notifyAuthorized(frame, this.#guard.sync(frame, request)),
      },
    );
  }

  /** The sign-in of the main window, for services that act for its user. Nothing without one. */
  currentAccountContext(): CredentialContext | undefined {
    const window = this.#options.mainWindow.current;
    return window && this.#guard.accountOf(window.id);
  }

  /** The present sign-in, for a paired browser to act under. */
  captureProductionAccountContext(): ProductionAccountContext | undefined {
    return this.#accountBinding.capture();
  }

  /** Tells the subscribers, then the signed-in page; false when there is none. What a page cannot read is kept from it. */
  publish<Name extends StreamName<LocalCliChatChannels>>(
    stream: Name,
    news: PayloadOf<LocalCliChatChannels[Name]>,
  ): boolean {
    if (stream === 'event') this.publicEvents.publishEvent(news as UnifiedEvent);
    if (stream === 'unreadChanged') this.publicEvents.publishUnreadChanged((news as UnreadState).revision);
    const { mainWindow } = this.#options;
    const frame = currentFrameIdentity(mainWindow.current);
    if (!frame || !this.#guard.authorize(frame)) return false;
    try {
      const shown = this.#services?.projectResources?.(news, frame.windowId) ?? news;
      const [carried, ...given] = stream === 'event' ? this.#repeatedItems.leaveOut(shown as UnifiedEvent) : [shown];
      const checked = mended<unknown>(localCliChatChannels[stream].payload, carried);
      if (checked !== undefined && mainWindow.push(channelOf('localCliChat', stream), checked, ...given)) return true;
    } catch {
      reportDiagnosticCode('event_publication_failed');
    }
    this.#repeatedItems.forget();
    return false;
  }

  #forWindow({ operations, projectResources }: LocalCliChatServices): LocalCliChatOperations {
    if (!projectResources) return operations;
    const shown = Object.entries(operations).map(([name, work]) => [
      name,
      async (...values: unknown[]) => {
        const { windowId } = values.at(-1) as OperationRequest;
        return projectResources(await (work as (...given: unknown[]) => unknown)(...values), windowId);
      },
    ]);
    return Object.fromEntries(shown) as LocalCliChatOperations;
  }

  /** Ends every sign-in and every agent, or gives up waiting for them. Never fails. */
  stopAll(): Promise<void> {
    this.#stop ??= Promise.resolve()
      .then(() => this.#guard.closeAll())
      .then(() => this.#cleanUp([() => this.#services?.stopAll()], 'application_stop_failed'))
      .finally(() => (this.#stop = undefined));
    return this.#stop;
  }

  async #notifyAuthorized<T>(frame: FrameIdentity, answer: Promise<ResultEnvelope<T>>): Promise<ResultEnvelope<T>> {
    const answered = await answer;
    const signedIn = answered.ok ? this.#guard.authorize(frame) : undefined;
    if (signedIn) {
      const { accountId, authEpoch, windowId } = signedIn;
      this.#accountBinding.bind(signedIn);
      this.#services?.onAuthenticationAuthorized({ accountId, authEpoch, windowId });
    }
    return answered;
  }

  #closeAuthenticatedSideEffects(closed: RendererAuthorization): Promise<void> {
    this.#accountBinding.end(closed);
    this.#repeatedItems.forget();
    const steps = [
      () => this.#leases.revoke(closed.windowId),
      () => this.#services?.clearPendingForWindow(closed),
      () => !this.#stop && this.#services?.stopAll(),
    ];
    return this.#cleanUp(steps, 'authentication_cleanup_failed');
  }

  async #cleanUp(steps: (() => unknown)[], code: string): Promise<void> {
    const report = () => reportDiagnosticCode(code);
    const work = Promise.all(steps.map(async (step) => step()).map((step) => step.catch(report)));
    await boundedWait(work, CLOSE_TIMEOUT_MS, { clock: this.#options.clock, onLate: report }).catch(() => {});
  }
}

/** Answers that gather what many agents, files and sessions say. */
const collections = new Set<Codec<unknown>>([
  results.workspaceSnapshotResultCodec,
  results.sessionGroupPageResultCodec,
  results.sessionPageResultCodec,
  results.projectListResultCodec,
  results.pinnedSessionListResultCodec,
  results.sessionHistoryResultCodec,
  results.subagentTurnsResultCodec,
  results.productResourceListResultCodec,
  results.directoryListingResultCodec,
]);

/** The folder that an input names has to be there before anything else happens. */
const inExistingDirectory = <Input, Result>(
  work: ((input: Input, request: OperationRequest) => Result | Promise<Result>) | undefined,
  directoryOf: (input: Input) => string | undefined,
) =>
  work &&
  (async (input: Input, request: OperationRequest) => {
    const directory = directoryOf(input);
    const isMissing = directory !== undefined && !(await isExistingDirectory(directory));
    return isMissing ? errorResult('working_directory_missing') : work(input, request);
  });
