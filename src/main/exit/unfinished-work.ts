import { channelOf } from '#shared-types/catalogue.ts';
import type { MainWindowAccess } from '../desktop.ts';

/**
 * The page tells whether an exit would cut something off, and asks the user before it does. Whoever quits a second time
 * means it, also when the page cannot ask.
 */
export class UnfinishedWork {
  readonly #mainWindow: MainWindowAccess;
  #isThere = false;
  #isAsked = false;

  constructor(mainWindow: MainWindowAccess) {
    this.#mainWindow = mainWindow;
    mainWindow.onDocumentEnd(() => this.note(false));
  }

  note(isThere: boolean): void {
    this.#isThere = isThere;
    this.#isAsked = false;
  }

  /** True while the page asks; it quits by itself when the user agrees. */
  ask(): boolean {
    if (!this.#isThere || this.#isAsked) return false;
    this.#isAsked = this.#mainWindow.push(channelOf('desktop', 'onQuitAsked'));
    if (this.#isAsked) void this.#mainWindow.show();
    return this.#isAsked;
  }
}
