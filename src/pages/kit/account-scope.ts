import { getCurrentScope, onScopeDispose } from 'vue';
import { Scope, type Ticket } from '#app-shared/base/scope.ts';

/** Empties what belongs to the account, at once. The promise is for connections, which take a while to end. */
export type AccountReset = () => void | PromiseLike<void>;

const account = new Scope();
const resets = new Set<{ readonly reset: AccountReset }>();
let ending: Promise<void> = Promise.resolve();

/** Taken before a wait and tested after it: is it still the same sign-in? */
export const accountTicket = (): Ticket => account.ticket();

/** What a request that leaves now answers. It fails with an `OutdatedError` when that comes to another account. */
export const answerForAccount = <Answer>(answer: Promise<Answer>): Promise<Answer> =>
  answer.finally(accountTicket().check);

/** Calls `reset` at every end of a sign-in, until the calling store or component is gone or the answer is called. */
export function onAccountEnd(reset: AccountReset): () => void {
  const entry = { reset };
  resets.add(entry);
  const leave = (): void => void resets.delete(entry);
  if (getCurrentScope()) onScopeDispose(leave);
  return leave;
}

/**
 * Ends the account's life in this page, for a sign-out as for a switch. Every store is empty when this returns; the
 * promise settles, and never fails, when the connections have ended too.
 */
export function endAccount(): Promise<void> {
  account.renew();
  const ends = [ending, ...Array.from(resets, ({ reset }) => ended(reset))];
  ending = Promise.all(ends).then(() => {});
  return ending;
}

/** What the next account waits for before it opens connections of its own. */
export const previousAccountEnded = (): Promise<void> => ending;

async function ended(reset: AccountReset): Promise<void> {
  try {
    await reset();
  } catch (error) {
    console.error('A part of the page could not let go of the account', error);
  }
}
