import { watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { persist, recoveryPause } from '#pages/kit/recovery.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { endRevokedSignIn } from './device-revocation.ts';
import { useDeviceStore } from './device.ts';

export interface DaemonStart {
  /** Enrols this computer and hands its token to the host. */
  readonly claimForCurrentUser: () => Promise<void>;
  readonly startDaemon: () => Promise<void>;
}

/** The daemon starts once for each sign-in, after this computer has been enrolled, by whomever. */
export function createDaemonStartCoordinator({ claimForCurrentUser, startDaemon }: DaemonStart) {
  /** The sign-in panel enrols the computer; the start waits for it. */
  let isDeferred = false;

  return {
    async handleAuthenticationChange(isAuthenticated: boolean, isRegistrationPending: boolean): Promise<void> {
      isDeferred = isAuthenticated && isRegistrationPending;
      if (!isAuthenticated || isRegistrationPending) return;
      await claimForCurrentUser();
      await startDaemon();
    },

    /** Whether a deferred start has been made up for. */
    async handleBootstrapChange(isReady: boolean): Promise<boolean> {
      if (!isReady || !isDeferred) return false;
      isDeferred = false;
      await startDaemon();
      return true;
    },

    reset(): void {
      isDeferred = false;
    },
  };
}

/** Stops the daemon while nobody is signed in. Answers how it starts for the account that is. */
export function useLocalDaemon(): { start: () => Promise<void> } {
  const auth = useAuthStore();
  /** The host takes the daemon down before the sign-in ends; what arrives in between must not set it up again. */
  const staysSignedIn = (): boolean => !useAccountSelfServiceStore().loggingOut;
  /** Whose sign-in goes on from the last run. To enrol the computer again would undo what ended it meanwhile. */
  let returningUser: string | null = null;
  void auth.restore().then(() => (returningUser = auth.userId));
  const coordinator = createDaemonStartCoordinator({
    async claimForCurrentUser() {
      const account = accountTicket();
      const claim = async (): Promise<boolean> => {
        const isReturning = returningUser !== null && returningUser === auth.userId;
        if (isReturning && (await endRevokedSignIn())) return true;
        return useDeviceStore().claimForCurrentUser(staysSignedIn);
      };
      // An enrolment whose answer was lost has made the daemon's token worthless.
      if (!(await claim().catch(() => false)))
        void recoveryPause(0).then(() => persist(claim, () => account.isCurrent));
    },
    async startDaemon() {
      if (!auth.canBootstrapAuthenticatedData || !staysSignedIn()) return;
      // The token that lies here lets the daemon work for another account.
      if (useDeviceStore().hasNoPlace) await ask('logoutTeardownDaemon', '停止');
      await ask('startupBootstrap', '启动');
    },
  });

  watch(
    () => auth.isSignedOut,
    (isSignedOut) => {
      if (!isSignedOut) return;
      coordinator.reset();
      returningUser = null;
      void ask('daemonStop', '停止');
    },
    { immediate: true },
  );
  watch(
    () => auth.isAuthenticated && auth.deviceRegistrationPending,
    (isPending) => isPending && void coordinator.handleAuthenticationChange(true, true),
    { immediate: true },
  );

  return {
    async start() {
      if (!(await coordinator.handleBootstrapChange(true))) await coordinator.handleAuthenticationChange(true, false);
    },
  };
}

async function ask(operation: 'startupBootstrap' | 'daemonStop' | 'logoutTeardownDaemon', deed: string): Promise<void> {
  try {
    await pageBridge().desktopApi?.[operation]();
  } catch (error) {
    console.error(`[daemon] ${deed} daemon 失败`, error);
  }
}
