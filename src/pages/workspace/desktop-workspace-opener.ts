/*
 * Runs the requests to open a folder one after another and aborts the earlier one as soon as a
 * newer arrives.
 */
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { DesktopWorkspaceScope } from '#shared-types/desktop-results.ts';
import { getPlatformAdapter, pageBridge, type PlatformAdapter } from '#pages/platform/index.ts';

/** Opens the folder of a conversation on this desktop. A newer request ends the one before it. */
export class DesktopWorkspaceOpener {
  readonly #requests = new SerialQueue();
  #latest?: AbortController;

  get available(): boolean {
    return pageBridge().desktopApi !== undefined;
  }

  open(scope: DesktopWorkspaceScope): ReturnType<PlatformAdapter['openWorkspace']> {
    this.#latest?.abort();
    const { signal } = (this.#latest = new AbortController());
    return this.#requests.run(async () => {
      // A request aborted while it waited in the queue ends here and never reaches the platform;
      // one already running is told through the signal.
      if (signal.aborted) return { status: 'cancelled' };
      return getPlatformAdapter().openWorkspace({ operationId: crypto.randomUUID(), scope }, signal);
    });
  }

  cancel(): Promise<void> {
    this.#latest?.abort();
    return this.#requests.idle();
  }
}
