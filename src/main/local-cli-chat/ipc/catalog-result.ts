import {
  errorResult,
  LocalCliOperationError,
  type ResultEnvelope,
  succeeded,
} from '#shared-types/local-cli-chat/errors.ts';

/** A known failure is told as it is. Any other means that the catalog cannot be used for now. */
export async function catalogResult<T>(unavailableCode: string, work: () => Promise<T>): Promise<ResultEnvelope<T>> {
  try {
    return succeeded(await work());
  } catch (failure) {
    if (failure instanceof LocalCliOperationError) return { ok: false, error: failure.errorInfo };
    return errorResult(unavailableCode, undefined, 'protocol', true);
  }
}
