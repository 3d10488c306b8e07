import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { DispatchError, ProcessExit } from '../contract/native-runtime.ts';

export const deliveryFailure: DispatchError = {
  category: 'process',
  code: 'input_delivery_failed',
  retryable: true,
  stage: 'input_delivery',
};

export const acceptanceUnknown: DispatchError = {
  category: 'protocol',
  code: 'input_acceptance_unknown',
  retryable: false,
  stage: 'input_delivery',
};

/** The session could not be brought to what the user has chosen, so the message was not sent. */
export const configurationRefusal = (pausedReason: string | undefined): DispatchError => ({
  ...(pausedReason === 'mcp_reload_failed'
    ? { category: 'protocol', code: 'connector_failed' }
    : { category: 'model', code: 'provider_unavailable' }),
  retryable: true,
  stage: 'configuration',
});

export const publicDispatchError = (error: DispatchError): UnifiedError => ({ ...error, message: error.code });

/** For messages that waited behind a turn which was cut off. */
export const interruptedPendingError = (session: SessionRef): UnifiedError => ({
  category: 'process',
  code: 'process_exited_unexpectedly',
  message: 'process_exited_unexpectedly',
  retryable: true,
  stage: 'input_delivery',
  vendorType: session.vendorType,
  session,
});

/** For a turn whose agent was ended, as the model bridge that it spoke through is gone. */
export const bridgeExitError = (session: SessionRef): UnifiedError => ({
  category: 'process',
  code: 'bridge_process_exited',
  message: 'bridge_process_exited',
  retryable: false,
  stage: 'turn_execution',
  vendorType: session.vendorType,
  session,
});

/** For a turn or a message that the end of the process cut off. */
export function processStopError(session: SessionRef, { expected, exitCode, signal }: ProcessExit): UnifiedError {
  const code = expected ? 'native_protocol_error' : 'process_exited_unexpectedly';
  return {
    category: expected ? 'protocol' : 'process',
    code,
    message: code,
    retryable: true,
    stage: 'turn_execution',
    vendorType: session.vendorType,
    session,
    context: {
      ...(expected && { internalReason: 'process_exited_without_turn_completed', normalizationSource: 'local' }),
      ...(exitCode !== null && { exitCode }),
      ...(signal !== null && { signal }),
    },
  };
}
