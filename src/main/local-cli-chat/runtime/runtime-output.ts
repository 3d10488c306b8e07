import type { Clock } from '#app-shared/base/clock.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import {
  computeSessionHash,
  type DiagnosticRecord,
  emitTurnOutputDiagnostics,
  type LocalCliDiagnostics,
  type TraceRecord,
} from '../diagnostics/index.ts';
import type { NativeLaunchRequest } from './native-launch.ts';

/** What one process says, on its way to session execution, and the diagnostics about it. */
export class RuntimeOutput {
  readonly runtimeInstanceId: string;
  readonly diagnostics: LocalCliDiagnostics;
  readonly isTraced: boolean;
  readonly #request: NativeLaunchRequest;
  readonly #clock: Clock;
  readonly #turnsSeen = new Set<string>();
  #session: SessionRef | undefined;
  #conversions = 0;
  /** By which the diagnostics know the process. */
  context: { vendorType: VendorType; runtimeInstanceId: string; sessionHash: string };

  constructor(
    request: NativeLaunchRequest,
    runtimeInstanceId: string,
    { diagnostics, isTraced, clock }: { diagnostics: LocalCliDiagnostics; isTraced: boolean; clock: Clock },
  ) {
    const { vendorType, nativeSessionId } = request;
    this.#request = request;
    this.runtimeInstanceId = runtimeInstanceId;
    this.diagnostics = diagnostics;
    this.isTraced = isTraced;
    this.#clock = clock;
    this.context = { vendorType, runtimeInstanceId, sessionHash: computeSessionHash(runtimeInstanceId) };
    if (nativeSessionId) this.nameSession(nativeSessionId);
  }

  /** As soon as its id is known. */
  nameSession(nativeSessionId: string): SessionRef {
    this.context = { ...this.context, sessionHash: computeSessionHash(nativeSessionId) };
    return (this.#session = { vendorType: this.context.vendorType, nativeSessionId });
  }

  emit = (record: DiagnosticRecord): void => this.diagnostics.emit({ ...this.context, ...record });

  trace(layer: TraceRecord['layer'], payload: unknown, more?: Pick<TraceRecord, 'direction' | 'operationId'>): void {
    if (this.isTraced) this.diagnostics.trace({ ...this.context, layer, payload, ...more });
  }

  /** Hands on what has become of a native event, or what the host adds itself. */
  pass(inputs: readonly RuntimeInput[], source?: unknown, operationId?: string): void {
    emitTurnOutputDiagnostics(this.diagnostics, inputs, this.context, this.#turnsSeen);
    const events: UnifiedEvent[] = inputs.flatMap((input) => this.#request.onRuntimeInput(input));
    if (!this.isTraced || source === undefined) return;
    const sequence = ++this.#conversions;
    this.diagnostics.conversion({ ...this.context, sequence, operationId, source, events });
    this.trace('unified', events, { operationId });
  }

  /** Reports how a message gets to the agent. `evidence` is what it means when that has not failed. */
  async write<T>(operationId: string, evidence: string, write: () => Promise<T>): Promise<T> {
    const operation = { diagnosticId: operationId, operationId };
    const start = this.#clock.now();
    this.emit({ level: 'info', event: 'input.write.started', ...operation });
    try {
      const result = await write();
      const durationMs = this.#clock.now() - start;
      this.emit({ level: 'info', event: 'input.write.completed', ...operation, durationMs, outcome: 'accepted' });
      this.emit({ level: 'info', event: 'input.accepted', ...operation, evidence });
      return result;
    } catch (error) {
      const durationMs = this.#clock.now() - start;
      this.emit({ level: 'error', event: 'input.write.failed', ...operation, durationMs, error });
      throw error;
    }
  }

  /** Tells the end of the process, which comes after everything else. */
  exited({ expected, exitCode, signal }: { expected: boolean; exitCode: number | null; signal: string | null }): void {
    this.emit({ level: expected ? 'info' : 'error', event: 'process.exited', expected, exitCode, signal });
    const { vendorType } = this.context;
    const code = 'process_exited_unexpectedly';
    this.#request.onProcessExit({
      expected,
      exitCode,
      signal,
      ...(!expected && {
        error: {
          category: 'process',
          code,
          message: code,
          retryable: true,
          stage: 'turn_execution',
          vendorType,
          ...(this.#session && { session: this.#session }),
          // A process that was ended by a signal has no exit code; one that never ran has a negative one.
          context: { ...(exitCode !== null && exitCode >= 0 && { exitCode }), ...(signal && { signal }) },
        },
      }),
    });
  }
}
