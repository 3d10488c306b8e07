/** How every request of the local chat reaches the host. */
import type { Clock } from '#app-shared/base/clock.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import {
  authenticationRequiredResult,
  errorResult,
  requestFailedResult,
  unsupportedCapabilityResult,
  type FailedResult,
  type ResultEnvelope,
  type UnifiedError,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import type { KeptFile } from '#pages/stores/kept-files.ts';

/** The user's sign-in, as the page knows it. */
export interface SignIn {
  readonly isAuthenticated: boolean;
  readonly userId: string | null;
  readonly refreshToken: string | null;
  /** Counts the sign-ins that the host has begun for this page. */
  readonly localCliAuthenticationGeneration: number;
  readonly localCliAuthenticationErrorCode: string | null;
  ensureLocalCliAuthentication(): Promise<boolean>;
}

/** The suppliers and models that there are. */
export interface ModelCatalogSource {
  readonly supported: boolean;
  readonly snapshot: ModelCatalogSnapshot | null;
  readonly error: UnifiedError | null;
  initialize(): Promise<boolean>;
  /** Hands the service's own models to the host, once for each sign-in unless forced. */
  synchronizeOfficialModelCatalog(
    accountId: string,
    authenticationGeneration: number,
    force?: boolean,
  ): Promise<boolean>;
}

/** Texts by their address, and what is attached to them, which outlive the page. */
export interface KeptText {
  readonly texts: ReadonlyMap<string, string>;
  readonly files: ReadonlyMap<string, readonly KeptFile[]>;
  /** Rises when those of an earlier page are here. */
  readonly readings: number;
  keep(address: string, text: string): void;
  keepFiles(address: string, files: readonly KeptFile[]): void;
}

export interface ChatPorts {
  /** Looked up anew for every call. */
  getBridge(): { readonly supported: boolean; readonly api: LocalCliChatBridge };
  readonly signIn: SignIn;
  readonly catalog: ModelCatalogSource;
  readonly clock: Clock;
  readonly kept: KeptText;
  /** Runs a task once with the next frame. */
  createFrames(task: () => void): { request(): void };
}

export type BridgeCall<T> = (api: LocalCliChatBridge) => Promise<ResultEnvelope<T>>;
export type BridgeCalls = ReturnType<typeof createBridgeCalls>;

/** Works for one account: what one user began is not finished as another. */
export function createBridgeCalls({ getBridge, signIn, catalog }: Pick<ChatPorts, 'getBridge' | 'signIn' | 'catalog'>) {
  let hasEnded = false;

  /** Calls the host whatever the page knows of the sign-in. */
  async function direct<T>(call: BridgeCall<T>): Promise<ResultEnvelope<T>> {
    if (hasEnded) return authenticationRequiredResult();
    try {
      return await call(getBridge().api);
    } catch {
      return requestFailedResult();
    }
  }

  /** Renews the sign-in only when the host asks for it. */
  async function plain<T>(call: BridgeCall<T>): Promise<ResultEnvelope<T>> {
    const first = signInFailure() ?? (await direct(call));
    if (first.ok || first.error.code !== 'authentication_required') return first;
    return synced(call, { withCatalog: false });
  }

  /** Has the host know the sign-in and, unless told otherwise, the service's models first. */
  async function synced<T>(call: BridgeCall<T>, { withCatalog = true } = {}): Promise<ResultEnvelope<T>> {
    const isSignedIn = !hasEnded && (await signIn.ensureLocalCliAuthentication());
    const failure = isSignedIn ? signInFailure() : refusal();
    if (failure) return failure;
    if (!getBridge().supported) return unsupportedCapabilityResult();
    const { userId, localCliAuthenticationGeneration: generation } = signIn;
    if (withCatalog && !(await catalog.synchronizeOfficialModelCatalog(userId!, generation))) {
      return errorResult('model_catalog_synchronization_failed');
    }
    return direct(call);
  }

  function signInFailure(): FailedResult | undefined {
    return hasEnded || !signIn.isAuthenticated || !signIn.userId ? refusal() : undefined;
  }

  function refusal(): FailedResult {
    const code = 'authentication_verification_unavailable';
    return !hasEnded && signIn.localCliAuthenticationErrorCode === code
      ? errorResult(code, code, 'authentication', true)
      : authenticationRequiredResult();
  }

  function end(): void {
    hasEnded = true;
  }

  return { direct, plain, synced, end, hasEnded: () => hasEnded };
}
