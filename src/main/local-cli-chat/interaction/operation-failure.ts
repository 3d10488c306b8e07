import {
  errorResult,
  type FailedResult,
  type ResultEnvelope,
  succeeded,
  type VoidResult,
} from '#shared-types/local-cli-chat/errors.ts';
import { errorMessage } from '../../kit/errors.ts';

/** Refusals are thrown with their code as message. */
export function toOperationFailure(reason: unknown): FailedResult {
  const message = errorMessage(reason);
  const code = /^[a-z_]+$/.test(message) ? message : 'request_failed';
  return errorResult(code, undefined, code === 'provider_unavailable' ? 'model' : 'protocol');
}

export async function answerOf<T>(work: () => Promise<T> | T): Promise<ResultEnvelope<T>> {
  try {
    return succeeded(await work());
  } catch (reason) {
    return toOperationFailure(reason);
  }
}

export const outcomeOf = (work: () => Promise<void> | void): Promise<VoidResult> =>
  answerOf(async () => {
    await work();
    return undefined;
  });
