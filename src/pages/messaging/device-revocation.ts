/*
 * Signs this computer out when the revoked machine id is its own, then quits the desktop program,
 * or opens the start page where there is no desktop bridge.
 */
import { useAuthStore } from '#pages/auth/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useDeviceStore } from '#pages/stores/device/device.ts';
import { uiToast } from '#pages/stores/ui-feedback.ts';

const readingTime = 5_000;
/**
 * Leaves the warning on screen for a moment before the program quits.
 */
const quitDelay = 2_500;

/** Somebody has ended the sign-in of a computer from another one. If it is this computer, the program ends. */
export async function handleDeviceRevoked({ machineId }: { readonly machineId: string }): Promise<void> {
  const ownMachineId = await useDeviceStore().resolveMachineId();
  // An own id that cannot be told counts as no match, so nobody is signed out on a guess.
  if (!ownMachineId || ownMachineId !== machineId) return;
  await useAccountSelfServiceStore().backendLogout();
  await useAuthStore().logout();
  uiToast.warn(translate('connection.deviceLoggedOut'), { duration: readingTime });
  const { desktopApi } = pageBridge();
  if (!desktopApi) return location.replace('/');
  setTimeout(() => desktopApi.quitApp().catch(() => location.replace('/')), quitDelay);
}
