import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { CancelDesktopFileResult } from '#shared-types/desktop-results.ts';
import { FileOperation } from './file-operation.ts';

const MOST_OPERATIONS = 1024;
const LIFETIME_MS = 5 * 60_000;
const RETENTION_MS = 5 * 60_000;

/** The errands of all pages. An id stays taken for a while after its end, so that no late request revives it. */
export class FileOperations {
  readonly #clock: Clock;
  readonly #operations = new Map<string, FileOperation>();
  /** The page whose user has signed out. */
  #refusedPage: number | undefined;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  admit(id: string, page: number): FileOperation | 'invalid_request' | 'operation_capacity_exceeded' {
    if (this.#operations.has(id)) return 'invalid_request';
    if (this.#operations.size >= MOST_OPERATIONS) return 'operation_capacity_exceeded';
    if (page === this.#refusedPage) return 'invalid_request';
    const operation = new FileOperation(page, this.#clock, () => {
      cancelLifetime();
      this.#clock.after(RETENTION_MS, () => this.#operations.delete(id));
    });
    const cancelLifetime = this.#clock.after(LIFETIME_MS, () => void operation.end('cancelled'));
    this.#operations.set(id, operation);
    return operation;
  }

  /** Nothing for the operation of another page. */
  find(id: string, page: number): FileOperation | undefined {
    const operation = this.#operations.get(id);
    return operation?.page === page ? operation : undefined;
  }

  async cancel(id: string, page: number): Promise<CancelDesktopFileResult> {
    const operation = this.find(id, page);
    if (!operation) return { status: 'not_found' };
    if (operation.isTerminal) return { status: 'already_terminal' };
    await operation.end('cancelled');
    return { status: 'cancelled' };
  }

  async cancelAll(): Promise<void> {
    await Promise.all(Array.from(this.#operations.values(), (operation) => operation.end('cancelled')));
  }

  /** The user of the page has signed out: it gets nothing more until `accept`. */
  async refuse(page: number): Promise<void> {
    this.#refusedPage = page;
    await this.cancelAll();
  }

  accept(): void {
    this.#refusedPage = undefined;
  }
}
