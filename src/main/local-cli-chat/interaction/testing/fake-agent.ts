import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import type { PermissionMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import type { RuntimeInput } from '../../adapters/unified/runtime-inputs.ts';
import type {
  DispatchOutcome,
  NativeInteraction,
  NativeRuntimeHandle,
  ProcessExit,
  RuntimeCallbacks,
  RuntimeLaunchRequest,
} from '../../contract/native-runtime.ts';

let counter = 0;

/**
 * An agent for tests. It accepts everything at once and says nothing by itself: `hear` makes it speak, and any of its
 * operations can be replaced to answer otherwise.
 */
export class FakeAgent implements NativeRuntimeHandle {
  readonly session: SessionRef;
  readonly runtimeInstanceId = `runtime-${++counter}`;
  readonly appliedRouteEvidence: RouteEvidence;
  readonly request: RuntimeLaunchRequest;
  readonly sent: { operationId: string; permissionMode: PermissionMode }[] = [];
  alive = true;
  readonly #callbacks: RuntimeCallbacks;

  constructor(request: RuntimeLaunchRequest, callbacks: RuntimeCallbacks) {
    const { vendorType, nativeSessionId = `session-${counter}`, supplierId, modelId } = request;
    this.request = request;
    this.session = { vendorType, nativeSessionId };
    this.appliedRouteEvidence = { vendorType, supplierId, canonicalModelId: modelId };
    this.#callbacks = callbacks;
  }

  hear(...inputs: RuntimeInput[]): void {
    for (const input of inputs) this.#callbacks.onRuntimeInput(input);
  }

  /** Settles when the user sees the question; fails when he never will. */
  askUser(own: Pick<NativeInteraction, 'respond' | 'expire'>, title = ''): Promise<InteractionRequest> {
    const { runtimeInstanceId } = this;
    const questions = [{ questionId: title, prompt: '', secret: false }];
    const request: InteractionRequest = title
      ? { interactionId: '', kind: 'question', title, prompt: '', questions }
      : { interactionId: '', kind: 'confirmation', title, prompt: '' };
    return this.#callbacks.onInteraction({ ...own, runtimeInstanceId, nativeRequestId: title || ++counter, request });
  }

  withdraw(nativeRequestId: string): void {
    this.#callbacks.onInteractionCancelled(this.runtimeInstanceId, nativeRequestId);
  }

  exit(exit: Partial<ProcessExit> = {}): void {
    if (!this.alive) return;
    this.alive = false;
    this.#callbacks.onProcessExit({ expected: false, exitCode: 1, signal: null, ...exit });
  }

  async sendNative({ operationId }: { operationId: string }, permissionMode: PermissionMode): Promise<DispatchOutcome> {
    this.sent.push({ operationId, permissionMode });
    return { status: 'accepted', turnId: `turn-${operationId}` };
  }

  async interrupt(_turn: { turnId: string }): Promise<void> {}
  discardAcceptanceUnknown(): void {}
  async changeModel(..._choice: Parameters<NativeRuntimeHandle['changeModel']>): Promise<void> {}
  async discoverSkills(): Promise<unknown> {
    return { skills: [] };
  }
  async mutateSession(): Promise<void> {}
  async applyMcpServers(
    ..._servers: Parameters<NonNullable<NativeRuntimeHandle['applyMcpServers']>>
  ): Promise<string[]> {
    return [];
  }
  async getMcpServerStatus(): Promise<{ name: string; status: string }[]> {
    return [];
  }

  async stop(): Promise<void> {
    this.exit({ expected: true, exitCode: 0 });
  }

  async forceKillTree(): Promise<void> {
    this.exit({ expected: true, exitCode: null, signal: 'SIGKILL' });
  }
}
