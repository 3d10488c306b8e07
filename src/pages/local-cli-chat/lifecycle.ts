/** Brings the chat to life after the sign-in, follows the host's events, and finds back after every interruption. */
import { computed, shallowRef } from 'vue';
import type { Clock } from '#app-shared/base/clock.ts';
import { CoalescingRunner, SingleFlight } from '#app-shared/base/queues.ts';
import { Scope } from '#app-shared/base/scope.ts';
import {
  errorResult,
  unsupportedCapabilityResult,
  type UnifiedError,
  type UnifiedEvent,
  type UnreadChangedEvent,
  type WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls, ChatPorts } from './bridge-calls.ts';
import { createDiagnostics } from './diagnostics.ts';
import { createReader } from './reader.ts';
import type { LocalCliChat } from './surface.ts';

const FIRST_RETRY_MS = 250;
const LONGEST_RETRY_MS = 30_000;
/** Between attempts to start, which need the online service. */
const START_PAUSES_MS = [1000, 2000, 5000, 10_000];
const EXIT_CHECK_MS = 5000;

export interface LifecyclePorts extends Pick<ChatPorts, 'getBridge' | 'signIn' | 'catalog'> {
  readonly calls: BridgeCalls;
  readonly clock: Clock;
  hear(event: UnifiedEvent): void;
  hearUnread(change: UnreadChangedEvent): void;
  /** What happens while nobody listens is unknown until the next snapshot; `anew`: the host may have begun anew. */
  paused(anew: boolean): void;
  /** Called before the host is asked for a snapshot, and the answer with it. `isCurrent`: asked for since the stream began. */
  expectSnapshot(): (snapshot: WorkspaceSnapshot, isCurrent: boolean) => void;
  isBehind(): boolean;
  hasSnapshot(): boolean;
  /** Another sign-in of the same account: the host's handles are gone. */
  signedInAnew(): void;
  loadSidebar(): Promise<unknown>;
  loadPreferences(): Promise<unknown>;
  /** The chat is up to date. */
  ready(): Promise<unknown>;
  /** The user looks again: whatever failed before gets another try. */
  retryFailed(): Promise<unknown>;
}

/** A subscription belongs to one sign-in of the host. */
interface Stream {
  readonly generation: number;
  close(): void;
}

export function createLifecycle(ports: LifecyclePorts) {
  const { calls, signIn, catalog, clock } = ports;
  const standing = shallowRef<{ readonly status: LocalCliChat['status']; readonly error: UnifiedError | null }>({
    status: 'idle',
    error: null,
  });
  const exiting = shallowRef(false);
  const page = new Scope();
  const diagnose = createDiagnostics(ports.getBridge);
  let stream: Stream | undefined;
  let retryMs = FIRST_RETRY_MS;
  let cancelRetry: (() => void) | undefined;
  let lastGeneration: number | undefined;
  /** Without models there is nobody to talk to. */
  let catalogFailure: UnifiedError | undefined;
  /** What follows the first snapshot of a start, however long that one takes. */
  let following: Promise<unknown> | undefined;
  const followed = async (): Promise<unknown> => following;

  function setStatus(status: LocalCliChat['status'], error: UnifiedError | null = null): void {
    standing.value = { status, error };
  }

  // ---- Snapshots ----

  const workspace = createReader(async () => {
    const [asked, adopt] = [stream, ports.expectSnapshot()];
    cancelRetry?.();
    cancelRetry = undefined;
    diagnose('snapshot_reconcile_started', { level: 'info' });
    const reply = await calls.plain((api) => api.getSnapshot());
    if (!reply.ok) {
      const { code: errorCode } = reply.error;
      diagnose('snapshot_reconcile_failed', { level: 'warn', ...(errorCode !== undefined && { errorCode }) });
      noteFailure(reply.error);
      return false;
    }
    retryMs = FIRST_RETRY_MS;
    adopt(reply.data, asked !== undefined && asked === stream);
    diagnose('snapshot_reconcile_completed', { level: 'info', snapshotRevision: reply.data.revision });
    if (stream && !catalogFailure) {
      setStatus('ready');
      following ??= ports.ready();
    }
    if (stream && ports.isBehind()) void workspace.fresh();
    return true;
  });

  /** Tried again as long as somebody looks; what is shown meanwhile stays. */
  function noteFailure(error: UnifiedError): void {
    if (!stream || calls.hasEnded()) return;
    const isUnsupported = error.code === 'unsupported_capability';
    if (isUnsupported) closeStream();
    if (isUnsupported || !ports.hasSnapshot()) setStatus(isUnsupported ? 'unsupported' : 'error', error);
    if (isUnsupported) return;
    cancelRetry = clock.after(retryMs, () => {
      cancelRetry = undefined;
      if (stream) void workspace.join();
    });
    retryMs = Math.min(retryMs * 2, LONGEST_RETRY_MS);
  }

  /** Events are missing, and only a snapshot can tell them. */
  function catchUp(): void {
    if (!stream || cancelRetry) return;
    if (!workspace.loading.value) diagnose('revision_gap');
    void workspace.join();
  }

  // ---- The stream of events ----

  function openStream(generation: number): void {
    closeStream();
    const { api } = ports.getBridge();
    const unsubscribe = [api.subscribeEvents(ports.hear), api.subscribeUnreadChanges(ports.hearUnread)];
    stream = { generation, close: () => unsubscribe.forEach((end) => end()) };
  }

  function closeStream(): void {
    stream?.close();
    stream = undefined;
    cancelRetry?.();
    cancelRetry = undefined;
    ports.paused(false);
  }

  // ---- Starting ----

  let passes = new CoalescingRunner(pass);
  let isForced = false;
  let failedStarts = 0;
  let cancelRestart: (() => void) | undefined;

  function restartLater(): void {
    const pause = START_PAUSES_MS[failedStarts++] ?? START_PAUSES_MS.at(-1)!;
    cancelRestart = clock.after(pause, () => void initialize(true));
  }

  /** Anything else ends the sign-in, and this chat with it. */
  function noteUnverifiedSignIn(): void {
    const code = signIn.localCliAuthenticationErrorCode;
    if (code !== 'authentication_verification_unavailable') return;
    if (!ports.hasSnapshot()) setStatus('error', errorResult(code, code, 'authentication', true).error);
    restartLater();
  }

  async function initialize(force = false): Promise<void> {
    if (exiting.value || calls.hasEnded()) return;
    isForced ||= force;
    await passes.request();
  }

  /** A stream that is still good stays: a pass that ends early leaves everything as it was. */
  async function pass(): Promise<void> {
    const force = isForced;
    isForced = false;
    if (isSignedOut()) return setStatus('idle');
    const isLive = stream?.generation === signIn.localCliAuthenticationGeneration;
    if (!force && isLive && standing.value.status === 'ready') return;

    cancelRestart?.();
    const here = page.ticket();
    const isKnown = await signIn.ensureLocalCliAuthentication();
    if (!here.isCurrent) return;
    if (!isKnown || !signIn.userId) return noteUnverifiedSignIn();
    const { userId, localCliAuthenticationGeneration: generation } = signIn;
    if (lastGeneration !== undefined && lastGeneration !== generation) ports.signedInAnew();
    lastGeneration = generation;
    if (!ports.getBridge().supported) return setStatus('unsupported', unsupportedCapabilityResult().error);
    if (standing.value.status === 'idle') setStatus('loading');

    // The lists follow the host from their first reading on.
    if (stream?.generation !== generation) openStream(generation);
    const isCurrent = (): boolean =>
      here.isCurrent && signIn.isAuthenticated && signIn.localCliAuthenticationGeneration === generation;
    const timed = async <Result>(phase: string, work: Promise<Result>): Promise<Result> => {
      const start = clock.now();
      const result = await work;
      const facts = { level: 'info', phase, durationMs: clock.now() - start, generation } as const;
      diagnose('initialization_phase_completed', facts);
      return result;
    };
    // Thousands of stored sessions take seconds to be listed, and a new message needs none of them.
    const listing = timed('sidebar_collections', ports.loadSidebar());
    const [failure] = await Promise.all([
      timed('model_catalog', loadCatalog(userId, generation, force)),
      timed('permission_preferences', ports.loadPreferences()),
    ]);
    if (!isCurrent()) return;
    catalogFailure = failure;
    if (failure) {
      setStatus('error', failure);
      return restartLater();
    }
    failedStarts = 0;

    following = undefined;
    await timed('runtime_snapshot', workspace.fresh());
    await Promise.all([followed(), listing]);
  }

  async function loadCatalog(accountId: string, generation: number, force: boolean): Promise<UnifiedError | undefined> {
    const failure = (code: string): UnifiedError => errorResult(code, code, 'protocol', true).error;
    if (!(await catalog.synchronizeOfficialModelCatalog(accountId, generation, force))) {
      const { error } = catalog;
      // Nothing is wrong with the service then.
      const isUnreadable = error?.code === 'model_catalog_unavailable';
      return isUnreadable ? error : failure('model_catalog_synchronization_failed');
    }
    const isLoaded = (await catalog.initialize()) || !catalog.supported;
    return isLoaded ? undefined : (catalog.error ?? failure('model_catalog_load_failed'));
  }

  // ---- Coming back and going away ----

  const recoveries = new SingleFlight<'foreground', void>();
  const isSignedOut = (): boolean => !signIn.userId && !signIn.refreshToken;
  const recoverFromForeground = (): Promise<void> =>
    recoveries.run('foreground', async () => {
      if (isSignedOut() || exiting.value) return;
      const here = page.ticket();
      const hadFailed = standing.value.status === 'error';
      if (!(await signIn.ensureLocalCliAuthentication()) || !here.isCurrent) return;
      const isLive = stream?.generation === signIn.localCliAuthenticationGeneration;
      if (hadFailed || !isLive) return initialize(hadFailed);
      if (await workspace.fresh()) await ports.retryFailed();
    });

  function disposePage(): void {
    page.renew();
    cancelRestart?.();
    closeStream();
    passes = new CoalescingRunner(pass);
    recoveries.clear();
  }

  function beginExit(): void {
    if (exiting.value) return;
    exiting.value = true;
    disposePage();
    checkExitLater();
  }

  /** Nobody tells of an exit that was taken back: a host that still answers after a while goes on. */
  async function checkExit(): Promise<void> {
    if (calls.hasEnded()) return;
    const { ok } = await calls.plain((api) => api.getSnapshot());
    if (!ok) return checkExitLater();
    exiting.value = false;
    ports.paused(true);
    await initialize(true);
  }

  const checkExitLater = (): void => void clock.after(EXIT_CHECK_MS, () => void checkExit());

  return {
    status: computed(() => standing.value.status),
    error: computed(() => standing.value.error),
    exiting,
    initialize,
    recoverFromForeground,
    beginExit,
    disposePage,
    readSnapshot: workspace.fresh,
    catchUp,
  };
}
