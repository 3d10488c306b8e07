/*
 * Gathers what is known of the main window, the page and the account, and leaves the judgement to
 * the functions in its options. One path asks whether a session is in the foreground, the other
 * works out the taskbar number and applies it. Both fetch the window anew on each call and treat a
 * closed one like none at all.
 */
import type { ShellWindow } from '#desktop/index.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';

type SeenWindow = Pick<ShellWindow, 'isOpen' | 'isVisible' | 'isFocused' | 'state'>;

/**
 * Presentation and Decision are only passed along and never looked into, so their shape is a
 * matter between the callbacks.
 */
export interface WindowAttentionOptions<Window extends SeenWindow, Presentation, Decision> {
  mainWindow(): Window | undefined;
  /** What the page last said that it shows. */
  presentationState(): Presentation | undefined;
  isForegroundPresentation(view: {
    accountId: string;
    session: SessionRef;
    windowVisible: boolean;
    windowFocused: boolean;
    windowMinimized: boolean;
    presentationState: Presentation | undefined;
  }): boolean;
  signedInAccount(): string | undefined;
  unreadSessions(): { readonly accountId: string; readonly count: number } | undefined;
  taskbarBadgeDecision(unread: { accountId?: string; unreadAccountId: string; unreadCount: number }): Decision;
  readonly taskbarBadge: { apply(window: Window, decision: Decision): unknown };
  readonly platform?: NodeJS.Platform;
}

/** Whether the user looks at a session, and the number on the taskbar of those that wait to be looked at. */
export class WindowAttention<Window extends SeenWindow, Presentation, Decision> {
  readonly #options: WindowAttentionOptions<Window, Presentation, Decision>;

  constructor(options: WindowAttentionOptions<Window, Presentation, Decision>) {
    this.#options = options;
  }

  isSessionInForeground(accountId: string, session: SessionRef): boolean {
    const window = this.#openWindow();
    // Without an open window all three flags are false, "minimized" included; the page's last word
    // is passed on even then.
    return this.#options.isForegroundPresentation({
      accountId,
      session,
      windowVisible: window?.isVisible ?? false,
      windowFocused: window?.isFocused ?? false,
      windowMinimized: window?.state === 'minimized',
      presentationState: this.#options.presentationState(),
    });
  }

  /** Only the taskbar of Windows shows such numbers. */
  applyTaskbarBadge(): void {
    const { platform = process.platform, taskbarBadge, taskbarBadgeDecision } = this.#options;
    const window = this.#openWindow();
    if (platform !== 'win32' || !window) return;
    const unread = this.#options.unreadSessions();
    // Having nothing unread is no reason to stop: a count of 0 goes through the decision too, so
    // that an earlier number can give way.
    const decision = taskbarBadgeDecision({
      accountId: this.#options.signedInAccount(),
      unreadAccountId: unread?.accountId ?? '',
      unreadCount: unread?.count ?? 0,
    });
    taskbarBadge.apply(window, decision);
  }

  /**
   * A closed window must not be asked for its state or given a number, so both methods take it
   * from here.
   */
  #openWindow(): Window | undefined {
    const window = this.#options.mainWindow();
    return window?.isOpen ? window : undefined;
  }
}
