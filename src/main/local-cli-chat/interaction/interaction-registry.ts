import { randomUUID } from 'node:crypto';
import { errorResult, succeeded, type VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import type { InteractionRequest, InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import { assertInteractionResponseMatches } from '../runtime/native-interactions.ts';
import type { NativeInteraction } from '../contract/native-runtime.ts';
import type { InteractionBinding, InteractionPort } from '../contract/ports.ts';

interface RegisteredRuntime {
  readonly binding: InteractionBinding;
  /** What the agent waits for, by the id that the pages know. */
  readonly open: Map<string, NativeInteraction>;
}

/** The open questions of all running agents. A session has one running agent. */
export class InteractionRegistry implements InteractionPort {
  readonly #runtimes = new Map<string, RegisteredRuntime>();

  registerRuntime(binding: InteractionBinding): () => void {
    const former = this.#runtimeOf(binding.session);
    if (former) this.#clear(former);
    const runtime: RegisteredRuntime = { binding, open: new Map() };
    this.#runtimes.set(binding.runtimeInstanceId, runtime);
    this.#publish(runtime);
    return () => this.#clear(runtime);
  }

  open(interaction: NativeInteraction): InteractionRequest {
    const runtime = this.#runtimes.get(interaction.runtimeInstanceId);
    if (!runtime) throw new Error('runtime_expired');
    const request = { ...interaction.request, interactionId: randomUUID() };
    runtime.open.set(request.interactionId, { ...interaction, request });
    this.#publish(runtime);
    return request;
  }

  async respond(session: SessionRef, interactionId: string, response: InteractionResponse): Promise<VoidResult> {
    const runtime = this.#runtimeOf(session);
    const interaction = runtime?.open.get(interactionId);
    if (!runtime || !interaction) return errorResult('interaction_expired');
    try {
      assertInteractionResponseMatches(interaction.request, response);
    } catch {
      return errorResult('invalid_interaction_response');
    }
    // It is gone before the agent has the answer: nobody answers twice.
    this.#remove(runtime, interactionId);
    try {
      await interaction.respond(response);
      return succeeded(undefined);
    } catch {
      return errorResult('interaction_expired');
    }
  }

  /** The agent no longer wants to know. */
  cancelNative(runtimeInstanceId: string, nativeRequestId: string | number): void {
    const runtime = this.#runtimes.get(runtimeInstanceId);
    const withdrawn = [...(runtime?.open ?? [])].find(
      ([, interaction]) => interaction.nativeRequestId === nativeRequestId,
    );
    if (runtime && withdrawn) this.#expire(runtime, ...withdrawn);
  }

  clearAll(): void {
    for (const runtime of this.#runtimes.values()) this.#clear(runtime);
  }

  getRuntimeSnapshots(): RuntimeSnapshot[] {
    return [...this.#runtimes.values()].map(({ binding }) => binding.getSnapshot());
  }

  #runtimeOf(session: SessionRef): RegisteredRuntime | undefined {
    return [...this.#runtimes.values()].find(({ binding }) => isSameSession(binding.session, session));
  }

  #clear(runtime: RegisteredRuntime): void {
    for (const [interactionId, interaction] of runtime.open) this.#expire(runtime, interactionId, interaction);
    const { runtimeInstanceId } = runtime.binding;
    if (this.#runtimes.get(runtimeInstanceId) === runtime) this.#runtimes.delete(runtimeInstanceId);
  }

  #expire(runtime: RegisteredRuntime, interactionId: string, interaction: NativeInteraction): void {
    this.#remove(runtime, interactionId);
    interaction.expire();
  }

  #remove(runtime: RegisteredRuntime, interactionId: string): void {
    if (runtime.open.delete(interactionId)) this.#publish(runtime);
  }

  #publish({ binding, open }: RegisteredRuntime): void {
    binding.publishInteractions([...open.values()].map(({ request }) => request));
  }
}
