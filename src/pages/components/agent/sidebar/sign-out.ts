import { useAuthStore } from '#pages/auth/index.ts';
import { apiClient } from '#pages/client/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { uiConfirm, uiToast } from '#pages/stores/ui-feedback.ts';

export async function confirmSignOut(): Promise<void> {
  await uiConfirm({
    title: translate('profile.logoutTitle'),
    message: translate('profile.logoutConfirm'),
    confirmText: translate('profile.logoutAction'),
    confirmTone: 'danger',
    async onConfirm() {
      try {
        await signOut();
        uiToast.success(translate('profile.logoutSuccess'));
      } catch (error) {
        uiToast.error((error instanceof Error && error.message) || translate('error.operationFailedRetry'));
        throw error;
      }
    },
  });
}

/** The user can leave this computer whether or not the service can be reached. */
async function signOut(): Promise<void> {
  await Promise.allSettled([
    apiClient.post('/account-self-service/logout'),
    getPlatformAdapter().cancelDesktopFileOperationsForLogout(),
  ]);
  await useAuthStore().logout();
}
