import { useAuthStore } from '#pages/auth/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { uiConfirm, uiToast } from '#pages/stores/ui-feedback.ts';

export async function confirmSignOut(): Promise<void> {
  await uiConfirm({
    title: translate('profile.logoutTitle'),
    message: translate('profile.logoutConfirm'),
    confirmText: translate('profile.logoutAction'),
    confirmTone: 'danger',
    async onConfirm() {
      try {
        await useAccountSelfServiceStore().backendLogout();
        useKeptTextStore().forget();
        await useAuthStore().logout();
        uiToast.success(translate('profile.logoutSuccess'));
      } catch (error) {
        uiToast.error((error instanceof Error && error.message) || translate('error.operationFailedRetry'));
        throw error;
      }
    },
  });
}
