/*
 * Drives a machine link with ports made by hand and counts how often it reports the daemon's
 * return.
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
  // The loop assigns the outer variable, which `status` reads anew at each check. Only the step
  // from false to true counts, so being well at first is no return.
  for (isHealthy of [true, false, false, true, true]) {
    await link.check();
    returnsAfter.push(returns);
  }
  expect(returnsAfter).toEqual([0, 0, 0, 1, 1]);
});
