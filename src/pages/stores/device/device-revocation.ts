/*
 * Ends the sign-in on this computer once the service has revoked the device. The news comes by a
 * hub message or by asking for the machine's status, and both go by the machine id of the device
 * store. watchForRevocation then signs out and leaves the pages; endRevokedSignIn signs out and
 * tells its caller.
 */
import { useAuthStore } from '#pages/auth/index.ts';
import { createHub } from '#pages/client/hub.ts';
import { apiClient } from '#pages/client/index.ts';
import { isOutage } from '#pages/client/service-answers.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { persist, persistently } from '#pages/kit/recovery.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import type { MachineStatus } from '#pages/workspace/records.ts';
import { useDeviceStore } from './device.ts';

const readingTime = 5_000;
const quitDelay = 2_500;

/** The workspace has a connection of its own, which ends with its pages. */
const hub = createHub('/api/signalr-hubs/messaging');

/** For the time of the sign-in, wherever the window is: somebody may end it from another computer. */
export async function watchForRevocation(): Promise<void> {
  const account = accountTicket();
  const isWanted = (): boolean => account.isCurrent;
  await persist(() => hub.start().then(() => true), isWanted);
  if (!isWanted()) return;
  hub.on('OnDeviceRevoked', handleDeviceRevoked);
  const makeUp = persistently(async () => {
    if ((await isRevoked()) && isWanted()) await leave();
    return true;
  }, isWanted);
  hub.onReconnected(() => void makeUp());
  // Asked after the handler is attached: a revocation that came before the hub was listening would
  // otherwise go unnoticed. The same question after a reconnection covers the messages missed
  // meanwhile.
  await makeUp();
}

/**
 * Whether it happened while this computer was off. Then its sign-in has ended when this returns. Fails when the service
 * could not say.
 */
export async function endRevokedSignIn(): Promise<boolean> {
  const account = accountTicket();
  if (!(await isRevoked()) || !account.isCurrent) return false;
  await signOut();
  return true;
}

async function isRevoked(): Promise<boolean> {
  const machineId = await useDeviceStore().resolveMachineId();
  if (!machineId) return false;
  const path = `/machines/${encodeURIComponent(machineId)}/status`;
  return apiClient.get<Pick<MachineStatus, 'authError'>>(path).then(
    ({ authError }) => authError === 'device_revoked',
    (failure) => {
      // An outage says nothing about the device, so it goes to the caller, who can ask again.
      // Another failure counts as not revoked.
      if (isOutage(failure)) throw failure;
      return false;
    },
  );
}

async function handleDeviceRevoked({ machineId }: { readonly machineId: string }): Promise<void> {
  const ownMachineId = await useDeviceStore().resolveMachineId();
  if (ownMachineId && ownMachineId === machineId) await leave();
}

async function leave(): Promise<void> {
  await signOut();
  const { desktopApi } = pageBridge();
  if (!desktopApi) return location.replace('/');
  // The notice stays readable for 2.5 s before the host quits; a quit that fails ends on the start
  // page.
  setTimeout(() => desktopApi.quitApp().catch(() => location.replace('/')), quitDelay);
}

async function signOut(): Promise<void> {
  await useAccountSelfServiceStore().backendLogout();
  // The notice is shown while the logout runs, not after it.
  const ended = useAuthStore().logout();
  uiToast.warn(translate('connection.deviceLoggedOut'), { duration: readingTime });
  await ended;
}
