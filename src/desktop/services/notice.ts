import { EventEmitter } from 'node:events';
import type { Notice, NoticeEvent } from './ports.ts';

/** A notice that an operating system shows in its own way, which also tells what became of it. */
export class SystemNotice extends EventEmitter<Record<NoticeEvent, []>> implements Notice {
  readonly #present: (notice: SystemNotice) => Promise<void>;

  constructor(present: (notice: SystemNotice) => Promise<void>) {
    super();
    this.#present = present;
  }

  show(): void {
    this.#present(this).catch(() => this.emit('failed'));
  }
}
