import { onScopeDispose, shallowRef } from 'vue';
import { boundedWait } from '#app-shared/base/clock.ts';
import { Scope } from '#app-shared/base/scope.ts';
import { useAuthStore } from '#pages/auth/index.ts';

export interface RecoveryPorts {
  connect(): Promise<unknown>;
  /** Gives up a connection that does not come about. */
  stop(): Promise<unknown>;
  /** It is there. */
  afterConnect(): unknown;
}

const startLimit = 30_000;
/** The network and the page may come and go within moments. */
const environmentPause = 10_000;
/** A connection that has lasted so long is followed by a new outage, not by more of the last one. */
const steadyAfter = 60_000;

export const computeReconnectDelay = (failures: number, random: number): number =>
  Math.floor(Math.min(30_000 + failures * 15_000, 600_000) * (0.8 + 0.4 * random));

/** Brings a connection back whose own quick tries have failed: ever later, and at once when the network is back. */
export function createConnectionRecovery({ connect, stop: giveUp, afterConnect }: RecoveryPorts) {
  const phase = shallowRef<'stopped' | 'persistent'>('stopped');
  const attempts = new Scope();
  let isTrying = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Attempts by the clock that have failed. */
  let failures = 0;
  let connectedAt = 0;
  let lastEnvironmentAttemptAt = 0;
  /** Once in every outage the token is renewed, whatever its time says. */
  let hasNewToken = false;

  function wait(ms: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => void attempt('timer'), ms);
  }

  /** A new outage. */
  function start(): void {
    if (Date.now() - connectedAt >= steadyAfter) failures = 0;
    hasNewToken = false;
    phase.value = 'persistent';
    wait(0);
  }

  function stop(): void {
    clearTimeout(timer);
    attempts.renew();
    isTrying = false;
    phase.value = 'stopped';
  }

  function notifyConnected(): void {
    connectedAt = Date.now();
    stop();
  }

  async function attempt(trigger: 'timer' | 'environment' | 'manual'): Promise<void> {
    if (phase.value !== 'persistent' || isTrying || !navigator.onLine) return;
    if (trigger === 'environment') {
      const pause = lastEnvironmentAttemptAt + environmentPause - Date.now();
      if (pause > 0) return wait(pause);
      lastEnvironmentAttemptAt = Date.now();
    }
    isTrying = true;
    const own = attempts.renew();
    const outcome = await tryToConnect().catch(() => 'failed' as const);
    if (!own.isCurrent) return;
    isTrying = false;
    if (outcome === 'connected') {
      notifyConnected();
      afterConnect();
    } else if (outcome === 'signed_out') {
      stop();
    } else {
      if (trigger === 'timer') failures++;
      wait(computeReconnectDelay(failures, Math.random()));
    }
  }

  async function tryToConnect(): Promise<'connected' | 'signed_out' | 'failed'> {
    if (!hasNewToken) {
      const renewal = await useAuthStore().getValidAccessToken(true);
      if (!renewal.success) return renewal.error === 'permanent' ? 'signed_out' : 'failed';
      hasNewToken = true;
    }
    await boundedWait(connect(), startLimit, { onLate: () => void giveUp().catch(() => {}) });
    return 'connected';
  }

  const page = new AbortController();
  const isBack = (): void => void attempt('environment');
  window.addEventListener('online', isBack, page);
  window.addEventListener('offline', () => clearTimeout(timer), page);
  document.addEventListener('visibilitychange', () => !document.hidden && isBack(), page);
  onScopeDispose(() => {
    page.abort();
    stop();
  });

  return {
    phase,
    start,
    stop,
    notifyConnected,
    notifyConnectionClosed: start,
    requestManualRecovery: () => attempt('manual'),
  };
}
