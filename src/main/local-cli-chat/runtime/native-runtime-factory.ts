import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { CredentialResolver, CredentialSnapshot } from '../credential-resolution/index.ts';
import { resolveCliCredential } from '../credential-resolution/index.ts';
import type { LocalCliDiagnostics } from '../diagnostics/index.ts';
import type { NativeRuntimeHandle, RuntimeCallbacks, RuntimeLaunchRequest } from '../contract/native-runtime.ts';
import type { Caller } from '../contract/ports.ts';

/** Starts an agent; the credential belongs to the launch, whatever comes of it. */
export interface NativeLaunchPort {
  launch(
    request: RuntimeLaunchRequest & RuntimeCallbacks & { credentialSnapshot: CredentialSnapshot },
  ): Promise<NativeRuntimeHandle>;
}

/** Finds out how the agent reaches its model, and starts it with that. */
export class NativeRuntimeFactory {
  readonly #resolver: CredentialResolver;
  readonly #launchPort: NativeLaunchPort;
  readonly #diagnostics: LocalCliDiagnostics;
  readonly #clock: Clock;

  constructor({
    credentialResolver,
    launchPort,
    diagnostics,
    clock = systemClock,
  }: {
    credentialResolver: CredentialResolver;
    launchPort: NativeLaunchPort;
    diagnostics: LocalCliDiagnostics;
    clock?: Clock;
  }) {
    this.#resolver = credentialResolver;
    this.#launchPort = launchPort;
    this.#diagnostics = diagnostics;
    this.#clock = clock;
  }

  async start(
    request: RuntimeLaunchRequest,
    callbacks: RuntimeCallbacks,
    caller?: Caller,
  ): Promise<NativeRuntimeHandle> {
    const credentialSnapshot = await this.#resolve(request);
    try {
      caller?.check();
    } catch (failure) {
      credentialSnapshot.dispose();
      throw failure;
    }
    return this.#launchPort.launch({ ...request, ...callbacks, credentialSnapshot });
  }

  async #resolve(request: RuntimeLaunchRequest): Promise<CredentialSnapshot> {
    const { diagnosticId, vendorType, supplierId, modelId, operation } = request;
    const launch = { diagnosticId, vendorType, supplierId, modelId, operation };
    const start = this.#clock.now();
    this.#diagnostics.emit({ level: 'info', event: 'credential.resolve.started', ...launch });
    try {
      const snapshot = await resolveCliCredential(this.#resolver, { supplierId, modelId, vendorType, operation });
      const durationMs = this.#clock.now() - start;
      const facts = routeFacts(snapshot);
      this.#diagnostics.emit({ level: 'info', event: 'credential.resolve.completed', ...launch, durationMs, ...facts });
      return snapshot;
    } catch (error) {
      const durationMs = this.#clock.now() - start;
      this.#diagnostics.emit({ level: 'error', event: 'credential.resolve.failed', ...launch, durationMs, error });
      throw error;
    }
  }
}

/** What may be told of a route: never the key itself. */
const routeFacts = (snapshot: CredentialSnapshot) =>
  snapshot.withRoute(({ credential, capabilities }) => ({
    maximumContextWindowConfigured: capabilities.maximumContextWindowTokens !== undefined,
    ...(credential.vendorType === 'claude_code' && { authEnv: credential.authEnv }),
    apiKeyPresent: credential.apiKey !== '',
    apiKeyLength: credential.apiKey.length,
    baseUrlOrigin: URL.parse(credential.baseUrl)?.origin,
  }));
