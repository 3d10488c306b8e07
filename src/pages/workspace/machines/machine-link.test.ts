/*
 * Checks two rules of the machine link with stubbed ports: a daemon's recovery is told once, and
 * an answer that was asked for outweighs news received before it.
 */
import { expect, it } from 'vitest';
import { Scope } from '#app-shared/base/scope.ts';
import { createMachineLink } from './machine-link.ts';

it('tells once that the daemon is well again, and nothing while it stays well', async () => {
  let isHealthy = true;
  let returns = 0;
  const link = createMachineLink(
    {
      listMachines: async () => [],
      readMachine: () => Promise.reject(new Error('none')),
      ownMachineId: async () => null,
      daemon: {
        status: async () => ({ running: true, healthy: isHealthy, autoRestartEnabled: true }),
        restart: async () => {},
      },
      onDaemonReturn: () => returns++,
    },
    new Scope().ticket(),
  );
  const returnsAfter: number[] = [];
  // The loop assigns the outer variable before each check. The fourth value alone is a true that
  // follows a false, hence one return from there on.
  for (isHealthy of [true, false, false, true, true]) {
    await link.check();
    returnsAfter.push(returns);
  }
  expect(returnsAfter).toEqual([0, 0, 0, 1, 1]);
});

it('takes the answer to a later question, whatever time it names, and no older news after it', async () => {
  const status = (connected: boolean, changedAt: string) => ({ machineId: 'this', connected, changedAt });
  const link = createMachineLink(
    {
      listMachines: async () => [{ machineId: 'this' }],
      readMachine: async () => status(true, '2026-01-01T00:00:00Z'),
      ownMachineId: async () => 'this',
    },
    new Scope().ticket(),
  );
  link.setHubConnected(true);
  link.receiveStatus(status(false, '2026-01-03T00:00:00Z'));
  await link.check();
  // The answer took over the later time already held, the 3rd, so this news of the 2nd counts as
  // older and changes nothing.
  link.receiveStatus(status(false, '2026-01-02T00:00:00Z'));
  expect(link.isConnected.value).toBe(true);
});
