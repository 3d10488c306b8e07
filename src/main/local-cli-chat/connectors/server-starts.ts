import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { channelOf } from '#shared-types/catalogue.ts';
import type { WaitedServer } from '#shared-types/connectors.ts';
import { serverStartChannels } from '#shared-types/extension-channels.ts';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { MainWindowAccess } from '../../desktop.ts';
import type { GuardedSurface } from '../ipc/guarded-surface.ts';

export interface ServerStartsOptions {
  readonly surface: Pick<GuardedSurface, 'serve'>;
  readonly mainWindow: Pick<MainWindowAccess, 'push'>;
  displayNameOf(key: string): string | undefined;
  readonly clock?: Clock;
}

interface Start {
  readonly key: string;
  readonly giveUp: () => void;
  isLate: boolean;
}

const FAMILY = 'serverStarts';
const LATE_MS = 3000;

/**
 * MCP servers that an agent has started and that have not answered yet. It does nothing else before they have, so the
 * pages name the late ones and let the user go on without them.
 */
export class ServerStarts {
  readonly #options: ServerStartsOptions;
  readonly #clock: Clock;
  readonly #starts = new Set<Start>();

  constructor(options: ServerStartsOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    const skip = ({ key }: { key: string }) => {
      this.#giveUp((start) => start.key === key);
      return succeeded(undefined);
    };
    options.surface.serve(FAMILY, serverStartChannels, { skip });
  }

  /** `giveUp` has to tell the agent that the server has failed. Answers what to call when the server has answered. */
  begin(key: string, giveUp: () => void): () => void {
    const start: Start = { key, giveUp, isLate: false };
    this.#starts.add(start);
    const cancel = this.#clock.after(LATE_MS, () => {
      start.isLate = true;
      this.#tell();
    });
    return () => {
      cancel();
      if (this.#starts.delete(start) && start.isLate) this.#tell();
    };
  }

  /** Nobody waits for a server that has been switched off meanwhile. */
  keepOnly(keys: readonly string[]): void {
    this.#giveUp(({ key }) => !keys.includes(key));
  }

  #giveUp(isUnwanted: (start: Start) => boolean): void {
    for (const start of [...this.#starts].filter(isUnwanted)) start.giveUp();
  }

  #tell(): void {
    const late = new Set([...this.#starts].filter(({ isLate }) => isLate).map(({ key }) => key));
    const servers = [...late].map((key): WaitedServer => ({ key, name: this.#options.displayNameOf(key) ?? key }));
    this.#options.mainWindow.push(channelOf(FAMILY, 'waitedFor'), servers);
  }
}
