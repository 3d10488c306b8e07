import { useAuthStore, wordsOf } from '#pages/auth/index.ts';
import { uiConfirm, uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { readChats, workLostBySignOut } from '#pages/stores/unfinished-work.ts';

/** Asks only when something would be lost. */
export async function confirmSignOut(): Promise<void> {
  await readChats();
  const message = workLostBySignOut();
  if (message === '') return signOut().catch(() => {});
  await uiConfirm({
    title: translate('profile.logoutConfirm'),
    message,
    currentMessage: workLostBySignOut,
    confirmText: translate('profile.logoutAction'),
    confirmTone: 'danger',
    onConfirm: signOut,
  });
}

async function signOut(): Promise<void> {
  try {
    await useAccountSelfServiceStore().backendLogout();
    useKeptTextStore().forget();
    await useAuthStore().logout();
    uiToast.success(translate('profile.logoutSuccess'));
  } catch (error) {
    uiToast.error(wordsOf(error) || translate('error.operationFailedRetry'));
    throw error;
  }
}
