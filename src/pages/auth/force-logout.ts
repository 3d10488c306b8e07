import { uiToast } from '#pages/kit/ui-feedback.ts';
import { tokenDebugLog } from './token-debug.ts';

let showLogin: () => Promise<unknown> = async () => {};
let isRunning = false;
let hasWarned = false;

/** The router tells how the page leaves what only a signed-in user may see. */
export function setLoginNavigation(navigate: () => Promise<unknown>): void {
  showLogin = navigate;
}

/** The next end of a sign-in is told again. */
export function rearmSignOutWarning(): void {
  hasWarned = false;
}

/** Ends a sign-in that no refresh can mend. However many calls find out together, the user is told once. */
export async function forceLogout(
  auth: { logout(): Promise<void> },
  reason: string,
  detail: object,
  warningText?: string,
  alreadySignedOut = false,
): Promise<void> {
  tokenDebugLog(`forceLogout ← ${reason}`, detail);
  if (isRunning) return;
  isRunning = true;
  try {
    if (warningText && !hasWarned) {
      hasWarned = true;
      uiToast.warn(warningText);
    }
    if (!alreadySignedOut) await auth.logout();
    await showLogin();
  } finally {
    isRunning = false;
  }
}
