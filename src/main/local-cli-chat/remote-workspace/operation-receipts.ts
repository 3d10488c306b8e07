import { remoteFailure } from './remote-context.ts';

const MOST_BINDINGS = 32;
const MOST_RECEIPTS = 128;

interface Receipt<Outcome> {
  readonly fingerprint: string;
  readonly outcome: Promise<Outcome>;
  pending: boolean;
}

/** A browser that has lost an answer asks again. The work is done once, and both times it hears the same. */
export class OperationReceipts<Outcome> {
  readonly #bindings = new Map<string, Map<string, Receipt<Outcome>>>();

  /** `fingerprint` is equal for equal requests. Fails with "busy" when nothing can be forgotten to make room. */
  run(binding: string, operationId: string, fingerprint: string, work: () => Promise<Outcome>): Promise<Outcome> {
    const receipts = this.#receiptsOf(binding);
    const known = receipts.get(operationId);
    if (known && known.fingerprint !== fingerprint) throw remoteFailure('invalid_request');
    if (known) return known.outcome;
    makeRoom(receipts, MOST_RECEIPTS, ({ pending }) => !pending);
    const receipt = { fingerprint, pending: true, outcome: work().finally(() => (receipt.pending = false)) };
    receipts.set(operationId, receipt);
    return receipt.outcome;
  }

  release(binding: string): void {
    this.#bindings.delete(binding);
  }

  #receiptsOf(binding: string): Map<string, Receipt<Outcome>> {
    const known = this.#bindings.get(binding);
    if (known) return known;
    makeRoom(this.#bindings, MOST_BINDINGS, (receipts) => [...receipts.values()].every(({ pending }) => !pending));
    const receipts = new Map<string, Receipt<Outcome>>();
    this.#bindings.set(binding, receipts);
    return receipts;
  }
}

function makeRoom<Value>(table: Map<string, Value>, limit: number, isSettled: (value: Value) => boolean): void {
  if (table.size < limit) return;
  const oldest = [...table].find(([, value]) => isSettled(value));
  if (!oldest) throw remoteFailure('busy');
  table.delete(oldest[0]);
}
