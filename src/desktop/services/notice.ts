import { EventEmitter } from 'node:events';
import type { Notice, NoticeEvent } from './ports.ts';

/** A notice that an operating system shows in its own way. */
export class ShownNotice extends EventEmitter<Record<NoticeEvent, []>> implements Notice {
  readonly #present: (notice: ShownNotice) => Promise<unknown>;

  constructor(present: (notice: ShownNotice) => Promise<unknown>) {
    super();
    this.#present = present;
  }

  show(): void {
    this.#present(this).then(
      () => this.emit('shown'),
      () => this.emit('failed'),
    );
  }
}
