/*
 * Decides whether a session is in front of the user by combining the state of the window with the
 * page's latest report. All conditions must hold together, and the report must come from the same
 * account.
 */
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';

/** What the page last said that it shows, and for whom. */
export interface PresentationReport {
  readonly accountId: string;
  readonly displayedSession?: SessionRef;
  readonly routeVisible: boolean;
  readonly contentReady: boolean;
  readonly locale: string;
}

export interface SessionView {
  readonly accountId: string;
  readonly session: SessionRef;
  readonly windowVisible: boolean;
  readonly windowFocused: boolean;
  readonly windowMinimized: boolean;
  readonly presentationState: PresentationReport | undefined;
}

/** Whether the user looks at the session right now. */
export function isForegroundPresentation({ accountId, session, presentationState, ...view }: SessionView): boolean {
  // Without a report these are undefined, and the comparisons with true below then give false: a
  // silent page counts as not showing the session.
  const { displayedSession, routeVisible, contentReady } = presentationState ?? {};
  const isShown = displayedSession !== undefined && isSameSession(displayedSession, session);
  return (
    view.windowVisible &&
    view.windowFocused &&
    !view.windowMinimized &&
    presentationState?.accountId === accountId &&
    isShown &&
    routeVisible === true &&
    contentReady === true
  );
}
