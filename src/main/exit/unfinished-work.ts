import { channelOf } from '#shared-types/catalogue.ts';
import type { MainWindowAccess } from '../desktop.ts';

/**
 * Asks the user, through the page, before an exit cuts something off: work of the host, or what the page has told of.
 * Whoever quits a second time means it, also when the page cannot ask.
 */
export class UnfinishedWork {
  readonly #mainWindow: MainWindowAccess;
  readonly #hostWork: (() => boolean)[] = [];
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

  watch(isUnderWay: () => boolean): void {
    this.#hostWork.push(isUnderWay);
  }

  /** True while the page asks; it quits by itself when the user agrees. */
  ask(): boolean {
    const isThere = this.#isThere || this.#hostWork.some((isUnderWay) => isUnderWay());
    if (!isThere || this.#isAsked) return false;
    this.#isAsked = this.#mainWindow.push(channelOf('desktop', 'onQuitAsked'));
    if (this.#isAsked) void this.#mainWindow.show();
    return this.#isAsked;
  }
}
