import { randomUUID } from 'node:crypto';
import { systemClock } from '#app-shared/base/clock.ts';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { RouteEvidence } from '#shared-types/local-cli-chat/turns.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import type { CredentialRoute } from '../credential-resolution/index.ts';
import {
  computeSessionHash,
  diagnosticsForPersistence,
  isTraced,
  noopLocalCliDiagnostics,
} from '../diagnostics/index.ts';
import type { NativeLaunchPort } from './native-runtime-factory.ts';
import type { NativeRuntimeHandle } from '../contract/native-runtime.ts';
import { launchClaude } from './launch-claude.ts';
import { launchCodex } from './launch-codex.ts';
import type { NativeLaunchOptions, NativeLaunchRequest } from './native-launch.ts';
import { RuntimeOutput } from './runtime-output.ts';

/** Starts either agent for a session. A launch that fails leaves no process behind. */
export class CompositeNativeLaunch implements NativeLaunchPort {
  readonly #options: NativeLaunchOptions;

  constructor(options: NativeLaunchOptions) {
    this.#options = options;
  }

  /** The callbacks of the request may be called before the answer. */
  async launch(request: NativeLaunchRequest): Promise<NativeRuntimeHandle> {
    const { vendorType, operation, persistenceMode, workingDirectory, diagnosticId, credentialSnapshot } = request;
    const { diagnostics: sink = noopLocalCliDiagnostics, clock = systemClock } = this.#options;
    const diagnostics = diagnosticsForPersistence(sink, persistenceMode);
    const start = clock.now();
    const launch = { vendorType, diagnosticId };
    diagnostics.emit({ level: 'info', event: 'process.launch.started', ...launch, operation });
    try {
      const evidence = credentialSnapshot.withRoute(routeEvidence);
      // Nothing of a temporary session is kept from which it could go on.
      if (persistenceMode === 'ephemeral' && operation === 'resume') {
        throw new LocalCliOperationError('protocol', 'native_session_missing');
      }
      const output = new RuntimeOutput(request, randomUUID(), {
        diagnostics,
        isTraced: isTraced(sink, persistenceMode),
        clock,
      });
      const launchAgent = vendorType === 'codex' ? launchCodex : launchClaude;
      const runtime = await launchAgent(request, this.#options, output, evidence).catch(async (error: unknown) => {
        // The system calls a folder that has gone a program that is missing.
        if ((await folderLooks.find(workingDirectory)) !== false) throw error;
        throw new LocalCliOperationError('process', 'working_directory_missing', {
          stage: 'process_start',
          vendorType,
        });
      });
      diagnostics.emit({
        level: 'info',
        event: 'process.launch.completed',
        ...launch,
        runtimeInstanceId: runtime.runtimeInstanceId,
        sessionHash: computeSessionHash(runtime.session.nativeSessionId),
        durationMs: clock.now() - start,
      });
      return runtime;
    } catch (error) {
      credentialSnapshot.dispose();
      const durationMs = clock.now() - start;
      diagnostics.emit({ level: 'error', event: 'process.launch.failed', ...launch, durationMs, error });
      throw error;
    }
  }
}

const routeEvidence = ({ vendorType, supplierId, modelId, capabilities }: CredentialRoute): RouteEvidence =>
  Object.freeze({ vendorType, supplierId, canonicalModelId: modelId, ...capabilities });
