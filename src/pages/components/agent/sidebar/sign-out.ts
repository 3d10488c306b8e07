/*
 * Signs the user out in two steps: confirmSignOut wraps the translated question around signOut,
 * and confirmLossBySignOut decides whether that has to be asked.
 */
import { useAuthStore, wordsOf } from '#pages/auth/index.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { confirmLossBySignOut } from '#pages/stores/unfinished-work.ts';

/** Asks only when something would be lost. */
export async function confirmSignOut(): Promise<void> {
  const question = {
    title: translate('profile.logoutConfirm'),
    confirmText: translate('profile.logoutAction'),
    confirmTone: 'danger',
    onConfirm: signOut,
  } as const;
  // signOut has shown its error before it throws again, so the rejection can end here.
  await confirmLossBySignOut(question).catch(() => {});
}

async function signOut(): Promise<void> {
  try {
    // The service comes first: if it fails, neither the kept text nor the local sign-in is
    // touched.
    await useAccountSelfServiceStore().backendLogout();
    useKeptTextStore().forget();
    await useAuthStore().logout();
    uiToast.success(translate('profile.logoutSuccess'));
  } catch (error) {
    uiToast.error(wordsOf(error) || translate('error.operationFailedRetry'));
    throw error;
  }
}
