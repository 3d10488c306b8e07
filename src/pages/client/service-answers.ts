/** For stores that keep what the online service answers. */
import { boundedWait } from '#app-shared/base/clock.ts';
import { ApiError } from '#pages/auth/index.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { translate } from '#pages/messages/locale.ts';

/** A failure as screens show it. */
export interface StoreError {
  readonly code: string | null;
  readonly message: string;
}

/** `keys` names the catalog's words for codes of the service, `otherwise` those for a failure that has none. */
export function storeErrorOf(
  error: unknown,
  otherwise = 'error.operationFailedRetry',
  keys: Readonly<Record<string, string>> = {},
): StoreError {
  const { code, words } = error instanceof ApiError ? error : { code: null, words: '' };
  const key = keys[code ?? ''];
  return { code, message: (!key && words) || translate(key ?? otherwise) };
}

/** The service has said no. After any other failure it is open what has happened. */
export const isRefusal = (failure: unknown): boolean => {
  const { status = 0 } = Object(failure) as { status?: number };
  return status >= 400 && status < 500;
};

/** Neither yes nor no: out of reach, busy, or a sign-in that could not be renewed at the moment. */
export const isOutage = (error: unknown): boolean =>
  error instanceof ApiError && (error.status >= 500 || [0, 401, 408, 429].includes(error.status));

/** For reads that somebody waits for, or that would keep the next ones from starting. */
export const answeredInTime = <T>(answer: Promise<T>): Promise<T> => boundedWait(answer, 15_000);

/**
 * Tells of each answer whether it is news: the read that began last counts, however the answers cross, and none counts
 * after the end of the account. To be asked once, before the answer is kept.
 */
export function newestAnswer(): () => () => boolean {
  let begun = 0;
  let kept = 0;
  return () => {
    const own = ++begun;
    const account = accountTicket();
    return () => {
      if (!account.isCurrent || own < kept) return false;
      kept = own;
      return true;
    };
  };
}
