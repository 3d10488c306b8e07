import {
  type ArgumentsOf,
  channelOf,
  type Family,
  type Operation,
  type OperationName,
  type ResultOf,
} from '#shared-types/catalogue.ts';
import { type Codec, mended, RuntimeCodecError } from '#shared-types/codec.ts';
import {
  authenticationRequiredResult,
  type FailedResult,
  invalidBridgeResponse,
  invalidRequestResult,
  LocalCliOperationError,
  requestFailedResult,
  unsupportedCapabilityResult,
} from '#shared-types/local-cli-chat/errors.ts';
import type { Sender } from '#desktop/index.ts';
import type { PageChannels } from '../../page-channels.ts';
import type {
  AuthorizationLease,
  AuthorizationLeases,
  FrameIdentity,
  LocalCliAuthenticationGuard,
  RendererAuthorization,
} from '../authentication/index.ts';
import type { RemoteOwner, ResourceOwner } from '../authentication/resource-owner.ts';

/** For whom an operation runs. */
export interface OperationRequest extends RendererAuthorization {
  readonly lease: AuthorizationLease;
  /** The paired browser that asks in place of the window. */
  readonly remoteOwner?: RemoteOwner;
}

/** Whose files a request names and gets. */
export const ownerOf = ({ remoteOwner, windowId }: OperationRequest): ResourceOwner => remoteOwner ?? windowId;

type Answer<Entry> = ResultOf<Entry> | undefined | Promise<ResultOf<Entry> | undefined>;

/**
 * The work behind a family's entries: each takes the checked input, where the entry has one, and the request. What is
 * missing, or answers nothing, is told to the page as unsupported.
 */
export type GuardedOperations<Entries extends Family> = {
  readonly [Name in OperationName<Entries>]?: (
    ...values: [...input: ArgumentsOf<Entries[Name]>, request: OperationRequest]
  ) => Answer<Entries[Name]>;
};

/** The work behind the entries that ask for no sign-in. */
export type OpenOperations<Entries extends Family> = {
  readonly [Name in OperationName<Entries>]?: (
    ...values: [...input: ArgumentsOf<Entries[Name]>, frame: FrameIdentity]
  ) => Answer<Entries[Name]>;
};

export interface GuardedSurfaceOptions {
  readonly channels: PageChannels;
  readonly guard: LocalCliAuthenticationGuard;
  readonly leases: AuthorizationLeases;
  /** Nothing when the sender may not speak at all. */
  identify(sender: Sender): FrameIdentity | undefined;
  /** Answers made of many parts, of which one odd value must not hide the others. */
  readonly collections?: ReadonlySet<Codec<unknown>>;
}

type Work = (...values: unknown[]) => unknown;

/** What a page is told of an input that its entry refuses, for the given reason, or of a wrong number of inputs. */
export type InputRefusal = (reason?: string) => LocalCliOperationError;

/** Where a family has codes of its own for what the surface refuses. */
export interface FamilyRefusals {
  readonly input?: InputRefusal;
  /** For a page that is not signed in, or no longer. */
  readonly signedOut?: () => FailedResult;
}

const generalRefusals: Required<FamilyRefusals> = {
  input: () => new LocalCliOperationError('protocol', 'invalid_request'),
  signedOut: authenticationRequiredResult,
};

/** The only way of the pages into the services: every request takes the same steps, as its entry asks for them. */
export class GuardedSurface {
  readonly #options: GuardedSurfaceOptions;

  constructor(options: GuardedSurfaceOptions) {
    this.#options = options;
  }

  serve<Entries extends Family>(
    family: string,
    entries: Entries,
    operations: GuardedOperations<Entries>,
    openOperations: OpenOperations<Entries> = {},
    familyRefusals: FamilyRefusals = {},
  ): void {
    const refusals = { ...generalRefusals, ...familyRefusals };
    for (const [name, entry] of Object.entries(entries)) {
      if (entry.kind === 'stream') continue;
      const members: object = entry.admission === 'open' ? openOperations : operations;
      const work = (members as Record<string, Work | undefined>)[name];
      this.#options.channels.handle(channelOf(family, name), async (sender, ...values) => {
        const run = this.#run(entry, work, sender, values, refusals);
        const answer = await run.catch((failure) => toFailedResult(name, failure));
        return this.#check(answer ?? unsupportedCapabilityResult(), entry.result);
      });
    }
  }

  async #run(
    entry: Operation,
    work: Work | undefined,
    sender: Sender,
    values: unknown[],
    refusals: Required<FamilyRefusals>,
  ): Promise<unknown> {
    const { guard, identify } = this.#options;
    const frame = identify(sender);
    const isOpen = entry.admission === 'open';
    const signedIn = frame && !isOpen ? guard.authorize(frame) : undefined;
    if (!frame || !(isOpen || signedIn)) return refusals.signedOut();

    if (values.length !== (entry.input ? 1 : 0)) throw refusals.input();
    const input = entry.input?.adopt(values[0]);
    if (input?.success === false) throw refusals.input(input.error.message);
    const checked = input ? [input.data] : [];
    if (!signedIn) return work?.(...checked, frame);
    const answer = await this.#runLeased(entry, work, signedIn, checked);
    // Nobody gets to see what was asked for under another sign-in.
    return guard.isEpochAuthorized(signedIn.windowId, signedIn.authEpoch) ? answer : refusals.signedOut();
  }

  async #runLeased(
    { admission }: Operation,
    work: Work | undefined,
    { accountId, authEpoch, windowId }: RendererAuthorization,
    input: unknown[],
  ): Promise<unknown> {
    const lease = this.#options.leases.acquire({ windowId, authEpoch }, admission === 'leased');
    try {
      return await work?.(...input, { accountId, authEpoch, windowId, lease });
    } finally {
      lease.release();
    }
  }

  #check(answer: unknown, codec: Codec<unknown>): unknown {
    if (this.#options.collections?.has(codec)) return mended(codec, answer) ?? invalidBridgeResponse();
    const checked = codec.safeParse(answer);
    return checked.success ? checked.data : invalidBridgeResponse();
  }
}

function toFailedResult(operation: string, failure: unknown): FailedResult {
  if (failure instanceof LocalCliOperationError) return { ok: false, error: failure.errorInfo };
  if (failure instanceof RuntimeCodecError) return invalidRequestResult();
  console.error(`[LocalCliChat] ${operation} failed`, failure);
  return requestFailedResult();
}
