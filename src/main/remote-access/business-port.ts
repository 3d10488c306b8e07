/*
 * Answers the requests of a browser by handing them to the chat workspace, the file service or an
 * event subscription. The tunnel id leads to a visit, which holds the execution context and at
 * most one subscription, and which is made or checked before a request is looked at further.
 * Access is tested again after awaited work, because it can end meanwhile. The caller has to
 * report delivered answers through resultDelivered, since held events are resumed there. Closing
 * the tunnel ends the subscription, the file connection and the execution context together.
 */
import {
  isRemoteOperation,
  type RemoteInput,
  type RemoteOperation,
  type RemoteResult,
} from '#shared-types/local-cli-chat/remote-operations.ts';
import {
  type BinaryFrame,
  type RelayRequest,
  type RemoteRelayErrorCode,
  remoteRelayErrorCodes,
  remoteRelayLimits,
  RemoteRelayProtocolError,
} from '#shared-types/local-cli-chat/remote-relay.ts';
import type { RemoteEvent } from '#shared-types/local-cli-chat/remote-runtime.ts';
import type { WorkspaceSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import { errorCode } from '../kit/errors.ts';
import type { ProductionAccountContext } from '../local-cli-chat/authentication/index.ts';
import type { PublicEvent, PublicEventStream } from '../local-cli-chat/ipc/public-events.ts';
import {
  isForBrowsers,
  projectRemoteOperationResult,
  RemoteEventStream,
  type RemoteProjection,
} from '../local-cli-chat/remote-projection/index.ts';
import {
  type RemoteData,
  type RemoteExecutionContext,
  type RemoteWorkspace,
  runWithRemoteExecutionContext,
} from '../local-cli-chat/remote-workspace/index.ts';
import { EventSubscription } from './event-subscription.ts';
import type { RemoteBusinessContext, RemoteBusinessPort } from './ports.ts';
import { lengthOf } from './relay-objects.ts';
import type { UploadTarget } from './resource-service.ts';

/** The files that come and go, as far as the port hands their requests on. */
export type RemoteFiles = Pick<RemoteBusinessPort, 'invoke' | 'acceptBinary' | 'resultDelivered' | 'closeTunnel'>;

export interface BusinessPortOptions {
  readonly workspace: Pick<RemoteWorkspace, 'dispatchAuthorizedOperation' | 'isVisible' | 'releaseRemoteContext'>;
  readonly events: Pick<PublicEventStream, 'subscribe' | 'watermark'>;
  readonly files: RemoteFiles;
  /**
   * Undefined counts as no account, and requests are then refused with desktop_account_required.
   */
  captureAccountContext(): ProductionAccountContext | undefined;
  /** What this browser may see. */
  projectionFor(context: RemoteBusinessContext): RemoteProjection;
  publishEvent(
    tunnelId: string,
    delivery: { previousRevision: number; revision: number; event: RemoteEvent },
    subscriptionId: string,
  ): Promise<unknown>;
  /** The browser no longer hears what happens, and does not know. */
  onDeliveryError(tunnelId: string, code: RemoteRelayErrorCode): void;
}

type Subscription = EventSubscription<PublicEvent, WorkspaceSnapshot, RemoteEvent>;

/** What every browser has open. */
interface Visit {
  readonly execution: RemoteExecutionContext;
  /**
   * Absent until the browser subscribes. The entry stays after its end has run, for instance after
   * a failed delivery, so end can be called a second time when the tunnel closes.
   */
  subscription?: { readonly events: Subscription; end(): void };
}

/** Does for paired browsers what they ask: in the local chat, with its files, and with its news. */
export class RemoteBusiness implements RemoteBusinessPort {
  readonly #options: BusinessPortOptions;
  /**
   * Keyed by tunnel id. #visitOf adds entries and closeTunnel removes them.
   */
  readonly #visits = new Map<string, Visit>();

  constructor(options: BusinessPortOptions) {
    this.#options = options;
  }

  async invoke(request: RelayRequest, context: RemoteBusinessContext): Promise<unknown> {
    const visit = this.#visitOf(request, context);
    if (request.type.startsWith('resources.')) {
      const result = await this.#options.files.invoke(request, context);
      // Access may have ended while the files were at work, and then the result is withheld.
      check(context, visit.execution);
      return result;
    }
    if (request.type === 'events.subscribe') return this.#subscribe(request, context, visit);
    if (request.type !== 'host.invoke') throw new RemoteRelayProtocolError('type_denied');
    const { operation, input } = request.payload;
    if (!isRemoteOperation(operation)) throw new RemoteRelayProtocolError('type_denied');
    const events = visit.subscription?.events;
    // Without a subscription a snapshot is an ordinary operation. With one it has to go through
    // takeSnapshot, so that the subscription knows which state the browser is about to receive.
    if (operation !== 'getSnapshot' || !events) {
      return (await this.#operate(operation, input as RemoteInput<typeof operation>, context, visit)).result;
    }
    // Read before the operation is dispatched, so the number cannot include events that arise
    // while the snapshot is being made.
    const { watermark } = this.#options.events;
    const taken = await events.takeSnapshot(watermark, async () => {
      // The subscription gets the workspace's own data, and the browser gets the projected result.
      // The input is an empty object here, whatever the browser sent.
      const { data, result } = await this.#operate(operation, {}, context, visit);
      // Nothing would follow an answer that cannot be sent.
      if (lengthOf(result) > remoteRelayLimits.objectBytes) throw new RemoteRelayProtocolError('payload_too_large');
      return { snapshot: data, result };
    });
    return taken.result;
  }

  /**
   * Has to be called once the answer has gone out. For a read this releases the bytes; for a
   * subscription or a snapshot it lets the events go on. If the tunnel has closed in the meantime
   * there is no visit, and nothing is resumed.
   */
  async resultDelivered(tunnelId: string, request: RelayRequest, result: unknown): Promise<void> {
    if (request.type === 'resources.read') await this.#options.files.resultDelivered(tunnelId, request, result);
    const isAwaited =
      request.type === 'events.subscribe' ||
      (request.type === 'host.invoke' && request.payload.operation === 'getSnapshot');
    // What follows has to come after this answer.
    if (isAwaited) this.#visits.get(tunnelId)?.subscription?.events.resume();
  }

  async acceptBinary(frame: BinaryFrame, context: RemoteBusinessContext): Promise<void> {
    // Frames do not open a visit, so the account and the admission are tested directly. Either one
    // missing gives the same code, unlike in #visitOf.
    if (!this.#accountOf(context) || !context.assertCurrent()) {
      throw new RemoteRelayProtocolError('remote_authorization_revoked');
    }
    await this.#options.files.acceptBinary(frame, context);
  }

  /** Fails for a session or draft that the browser does not see. */
  async assertVisible(target: UploadTarget, context: RemoteBusinessContext): Promise<void> {
    // A tunnel without a visit sees nothing, so a missing visit fails in the same way as a hidden
    // target.
    const visit = this.#visits.get(context.tunnelId);
    const isVisible = visit && (await this.#options.workspace.isVisible(target, visit.execution));
    if (!isVisible) throw new RemoteRelayProtocolError('session_not_visible');
  }

  closeTunnel(tunnelId: string): void {
    const visit = this.#visits.get(tunnelId);
    // The visit leaves the map before anything is ended, so a late resultDelivered finds no
    // subscription to resume. The files are told even when there was no visit.
    this.#visits.delete(tunnelId);
    visit?.subscription?.end();
    this.#options.files.closeTunnel(tunnelId);
    if (visit) this.#options.workspace.releaseRemoteContext(visit.execution);
  }

  // ---- On whose behalf ----

  #accountOf({ account }: RemoteBusinessContext): ProductionAccountContext | undefined {
    // The account is captured anew and compared with the one the connection was admitted for.
    // Signing out and in again under the same accountId still fails if authEpoch has changed. What
    // is returned is the present context, not the one that was passed in.
    const present = this.#options.captureAccountContext();
    const isSame = present?.accountId === account.accountId && present.authEpoch === account.authEpoch;
    return isSame && present.runtimeAuthorization.assertCurrent() ? present : undefined;
  }

  #visitOf(request: RelayRequest, context: RemoteBusinessContext): Visit {
    const accountContext = this.#accountOf(context);
    if (!accountContext) throw new RemoteRelayProtocolError('desktop_account_required');
    if (!context.assertCurrent()) throw new RemoteRelayProtocolError('remote_authorization_revoked');
    const { principal, lease, tunnelId } = context;
    // Ties the request to this very connection: one stamped with connectionGeneration 4 is refused
    // when the principal carries 5, even if the computer is the same.
    const isTheirs =
      request.computerId === principal.computerId &&
      request.routeGeneration === principal.routeGeneration &&
      request.connectionGeneration === principal.connectionGeneration &&
      lease.authorizationId === principal.authorizationId;
    if (!isTheirs) throw new RemoteRelayProtocolError('authorization_failed');
    const known = this.#visits.get(tunnelId);
    // A visit is reused as long as the account's epoch is unchanged. Otherwise it is closed
    // completely, subscription and files included, before a new one takes its place.
    if (known?.execution.accountContext.authEpoch === accountContext.authEpoch) return known;
    if (known) this.closeTunnel(tunnelId);
    // Wrapped in a function so that the workspace asks the context at the time of need and does
    // not keep an old answer.
    const remoteAdmissionLease = { assertCurrent: () => context.assertCurrent() };
    const visit: Visit = { execution: { principal, accountContext, remoteAdmissionLease } };
    this.#visits.set(tunnelId, visit);
    return visit;
  }

  // ---- The chat ----

  async #operate<Name extends RemoteOperation>(
    operation: Name,
    input: RemoteInput<Name>,
    context: RemoteBusinessContext,
    { execution }: Visit,
  ): Promise<{ data: RemoteData<Name>; result: RemoteResult<Name> }> {
    const { workspace, projectionFor } = this.#options;
    // Run inside the execution context, so that code further down can find out on whose behalf it
    // works.
    const answer = await runWithRemoteExecutionContext(execution, () =>
      workspace.dispatchAuthorizedOperation(operation, input, execution),
    );
    if (!answer.ok) throw new RemoteRelayProtocolError(localToRemoteErrorCode(answer.error));
    // Told before access is tested again: the operation has been carried out, even if its result
    // may no longer be handed over.
    context.onOperationAccepted?.(operation);
    check(context, execution);
    const data = answer.data as RemoteData<Name>;
    return { data, result: await projectRemoteOperationResult(operation, data, projectionFor(context)) };
  }

  // ---- Its news ----

  #subscribe(
    { payload }: RelayRequest<'events.subscribe'>,
    context: RemoteBusinessContext,
    visit: Visit,
  ): { subscriptionId: string; watermark: number } {
    const { events, projectionFor, publishEvent, onDeliveryError } = this.#options;
    const { tunnelId } = context;
    // A visit has one subscription, so a second request replaces the first.
    visit.subscription?.end();
    const projection = projectionFor(context);
    // Nothing is awaited between reading the watermark and subscribing below, so no other task can
    // publish an event in the gap.
    const { watermark } = events;
    const subscription: Subscription = new EventSubscription<PublicEvent, WorkspaceSnapshot, RemoteEvent>({
      watermark,
      projection: new RemoteEventStream(projection),
      // An event of length 1,000 counts as 1,400, because the envelope around it takes room too.
      sizeOf: (event) => ENVELOPE_BYTES + lengthOf(event),
      isOutdated: isOutdatedSnapshot,
      joined: withEarlierText,
      publish: (delivery) => publishEvent(tunnelId, delivery, subscription.id),
      // Ended first, then reported, so no further events are accepted for a browser that is being
      // told of the failure. The function end is declared below, so this must not run before
      // #subscribe has got that far.
      onFailed(failure) {
        end();
        onDeliveryError(tunnelId, localToRemoteErrorCode(failure));
      },
    });
    const unsubscribe = events.subscribe((event) => {
      // Access is tested per event, and losing it ends the subscription silently, without
      // onDeliveryError.
      if (!context.assertCurrent() || !visit.execution.accountContext.runtimeAuthorization.assertCurrent())
        return end();
      // Changes of the unread state go out if the browser asked for them when subscribing. Other
      // events are judged by isForBrowsers.
      const isWanted = event.type === 'session_unread.changed' ? payload.unreadChanges : isForBrowsers(event);
      if (!isWanted) return;
      subscription.accept(projection.withFinalFiles(event));
    });
    const end = (): void => {
      // Unsubscribing comes first, so that no event reaches a subscription that is already closed.
      unsubscribe();
      subscription.close();
    };
    visit.subscription = { events: subscription, end };
    return { subscriptionId: subscription.id, watermark };
  }
}

/** What an event is packed into. */
const ENVELOPE_BYTES = 400;

/** Each tells the whole state of a session, which grows with its turn. */
const isOutdatedSnapshot = (older: PublicEvent, newer: PublicEvent): boolean =>
  older.type === 'runtime.snapshot.changed' &&
  newer.type === 'runtime.snapshot.changed' &&
  older.session.nativeSessionId === newer.session.nativeSessionId &&
  older.runtimeInstanceId === newer.runtimeInstanceId;

/**
 * Measured on the earlier text before joining, so a joined text can be longer than this. An
 * earlier text of 65,536 characters takes nothing more.
 */
const LONGEST_JOINED = 64 * 1024;

/** An agent can write faster than a telephone reads. */
function withEarlierText(older: PublicEvent, newer: PublicEvent): PublicEvent | undefined {
  // There are three outcomes: undefined if the newer event is no text or belongs to another
  // session, the newer event unchanged if it cannot be joined, and otherwise a joined copy.
  const isOfSession =
    newer.type === 'item.delta' &&
    'runtimeInstanceId' in older &&
    older.session.nativeSessionId === newer.session.nativeSessionId;
  if (!isOfSession) return undefined;
  const { runtimeInstanceId, turnId, itemId, delta } = newer;
  const goesOn =
    older.type === 'item.delta' &&
    older.runtimeInstanceId === runtimeInstanceId &&
    older.turnId === turnId &&
    older.itemId === itemId &&
    older.delta.kind === delta.kind &&
    older.delta.text.length < LONGEST_JOINED;
  // "Hel" followed by "lo" becomes one event with "Hello". Its other fields come from the newer
  // event.
  return goesOn ? { ...newer, delta: { ...delta, text: older.delta.text + delta.text } } : newer;
}

/**
 * Both have to hold: the browser's admission and the authorization of the account it acts for.
 */
function check(context: RemoteBusinessContext, { accountContext }: RemoteExecutionContext): void {
  if (context.assertCurrent() && accountContext.runtimeAuthorization.assertCurrent()) return;
  throw new RemoteRelayProtocolError('remote_authorization_revoked');
}

/**
 * Codes that the relay knows stand for themselves. The local names come after the spread, so they
 * would win over an equal name in it.
 */
const remoteCodes: Readonly<Record<string, RemoteRelayErrorCode>> = {
  ...Object.fromEntries(remoteRelayErrorCodes.map((code) => [code, code])),
  authentication_required: 'desktop_account_required',
  native_session_missing: 'session_not_visible',
  session_index_changed: 'history_changed',
  session_busy: 'busy',
  session_open_elsewhere: 'busy',
  native_history_pending: 'busy',
  input_acceptance_unknown: 'operation_result_unknown',
  credential_endpoint_unavailable: 'subscription_credential_unavailable',
  credential_response_invalid: 'subscription_credential_unavailable',
  credential_resolution_failed: 'subscription_credential_unavailable',
  credential_reentry_required: 'subscription_credential_unavailable',
  subscription_required: 'subscription_credential_unavailable',
  subscription_expired: 'subscription_credential_unavailable',
};

export function localToRemoteErrorCode(failure: unknown): RemoteRelayErrorCode {
  const code = errorCode(failure);
  // Looked up as an own property, so that a code such as "constructor" does not find something
  // inherited. An unmapped code becomes operation_result_unknown, while session_open_elsewhere,
  // for example, becomes busy.
  return Object.hasOwn(remoteCodes, code) ? remoteCodes[code]! : 'operation_result_unknown';
}
