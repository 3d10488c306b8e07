import { type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import { cutUnits } from '#app-shared/base/text.ts';
import type { ShellWindow } from '#desktop/index.ts';
import type { Notice, Notices } from '#desktop/services/index.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import type { NavigationTarget } from '#shared-types/local-cli-chat/results.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';

const ATTEMPTS = 3;
const ATTEMPT_LIMIT_MS = 1000;
const RETRY_DELAY_MS = 150;
const LONGEST_BODY = 120;

export interface ChatNotice {
  readonly accountId: string;
  readonly session: SessionRef;
  readonly title: string;
  readonly body: string;
}

/** Who is signed in, in which window. */
interface Authorization {
  readonly accountId: string;
  readonly authEpoch: string;
  readonly windowId: number;
}

type MainWindow = Pick<ShellWindow, 'id' | 'isOpen'>;

export interface ChatNoticesOptions<Window extends MainWindow> {
  readonly notices: Notices;
  /** Keeps a notice alive until it is clicked, closed or old. */
  readonly retainer: { retain(notice: Notice, onClick: () => void): void };
  readonly navigationTargets: {
    enqueueAndPublish(
      accountId: string,
      target: { session: SessionRef },
      current: Authorization | undefined,
      publish: (owner: Authorization, lease: NavigationTarget) => boolean,
    ): unknown;
  };
  showMainWindow(): Promise<Window | undefined>;
  currentAuthorization(): Authorization | undefined;
  publishNavigationTarget(window: Window, lease: NavigationTarget): boolean;
  readonly clock?: Clock;
}

/** Notices of the system about sessions. A click leads back to the session. */
export class ChatNotices<Window extends MainWindow> {
  readonly #options: ChatNoticesOptions<Window>;
  readonly #clock: Clock;

  constructor(options: ChatNoticesOptions<Window>) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Settles when the notice is seen, or when there is no more hope for it. Never fails. */
  async show(notice: ChatNotice, isStillWanted = () => true): Promise<void> {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      if (!this.#options.notices.isSupported() || !isStillWanted()) return;
      if (await this.#present(notice)) return;
      if (attempt < ATTEMPTS) await delay(RETRY_DELAY_MS * attempt, this.#clock);
    }
  }

  /** False when the system refused it. Some systems never say: silence counts as success. */
  #present({ title, body, accountId, session }: ChatNotice): Promise<boolean> {
    return new Promise((resolve) => {
      const shown = this.#options.notices.create({ title, body });
      this.#options.retainer.retain(shown, () => void this.#openSession(accountId, session));
      shown.on('shown', () => resolve(true));
      shown.on('failed', () => {
        reportDiagnosticCode('notification_failed');
        resolve(false);
      });
      shown.show();
      this.#clock.after(ATTEMPT_LIMIT_MS, () => resolve(true));
    });
  }

  async #openSession(accountId: string, session: SessionRef): Promise<void> {
    const { navigationTargets, showMainWindow, currentAuthorization, publishNavigationTarget } = this.#options;
    // Without a window the session waits for the next one.
    const window = await showMainWindow().catch(() => undefined);
    navigationTargets.enqueueAndPublish(accountId, { session }, currentAuthorization(), (owner, lease) => {
      const isOwner = window?.id === owner.windowId && currentAuthorization()?.authEpoch === owner.authEpoch;
      return isOwner && window.isOpen && publishNavigationTarget(window, lease);
    });
  }
}

/** Within a word "_" is no mark but part of a name. */
const MARKS = /(?:[`*#>[\]()\s]|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}]))+/gu;
const BLANK_BEFORE_STOP = / (?=[.,;:!?](?: |$)|[，。、；：！？])/g;

/** The beginning of a message as plain text, for a notice. */
export function noticeBodyText(text: string | undefined, fallback: string): string {
  const plain = (text ?? '').replace(MARKS, ' ').replace(BLANK_BEFORE_STOP, '').trim();
  if (plain === '') return fallback;
  return plain.length > LONGEST_BODY ? `${cutUnits(plain, LONGEST_BODY)}…` : plain;
}
