import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { isLater } from '../service-time.ts';
import { onHubEvent } from './messaging-hub.ts';

/** Calls `onReturn` when a computer with agents is back: what they did meanwhile may not have been told. */
export function watchMachines(onReturn: () => unknown): void {
  const machines = new Map<string, { readonly changedAt: string; readonly connected: boolean }>();
  onHubEvent('OnDeviceStatusChanged', ({ machineId, changedAt, connected }) => {
    const before = machines.get(machineId);
    if (before && !isLater(changedAt, before.changedAt)) return;
    machines.set(machineId, { changedAt, connected });
    if (connected && !before?.connected) void onReturn();
  });

  let isLost = true;
  onHubEvent('DaemonDisconnected', () => (isLost = true));
  onHubEvent('DaemonReconnected', () => {
    if (isLost) void onReturn();
    isLost = false;
  });

  onAccountEnd(() => {
    machines.clear();
    isLost = true;
  });
}
