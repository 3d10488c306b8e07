/*
 * Follows one account's device list through its life against a locally started online service:
 * loading, learning which computer is its own, link changes told by the hub, missed news, a
 * revocation and a change of account. The steps build on each other, so the order, the open card
 * and the online count left by one step are where the next begins.
 */
import { effectScope } from 'vue';
import { expect, it, onTestFinished, vi } from 'vitest';
import { linkMachine } from '#dev/online-service/machine-routes.ts';
import type { Device } from '#dev/online-service/records/account.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { openPage } from '#pages/messaging/testing/live-page.ts';

const deviceOf = (id: string): Device => ({
  id,
  machineId: `machine of ${id}`,
  deviceName: id,
  os: 'linux',
  status: 'offline',
  lastSeenAt: new Date(0).toISOString(),
  linkedAt: null,
  isAssociated: true,
});

it('this computer stands first, one card stays open, and the next account finds nothing', async () => {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const ann = service.accountOf('ann@our.team');
  ann.devices.push(...['desk', 'laptop', 'box'].map(deviceOf));
  // The main agent lives on desk and the rest on box, which is why box is expected to count all
  // agents but one.
  for (const agent of ann.workspace.agents) agent.machineId = agent.isMain ? 'machine of desk' : 'machine of box';
  const { session, switchTo } = await openPage(service, 'ann@our.team');
  // Resolved by hand further down, so that the list is seen both before and after it knows its own
  // computer.
  const ownMachine = Promise.withResolvers<string>();
  Object.assign(window, { desktopApi: { getMachineId: () => ownMachine.promise } });
  const [{ useDeviceList }, { useAccountSelfServiceStore }, { readMissedNews }] = await Promise.all([
    import('./device-list.ts'),
    import('#pages/stores/account/account-self-service.ts'),
    import('#pages/messaging/connection/missed-news.ts'),
  ]);
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const list = scope.run(useDeviceList)!;
  const names = () => list.devices.map(({ id }) => id);
  const account = useAccountSelfServiceStore();
  await session.connect();

  await list.load();
  expect([names(), [...list.expanded]]).toEqual([['desk', 'laptop', 'box'], ['desk']]);
  expect(list.agentsOn('box').count).toBe(ann.workspace.agents.length - 1);
  ownMachine.resolve('machine of box');
  await vi.waitFor(() => expect(names()).toEqual(['box', 'desk', 'laptop']));
  // Box moves to the front, yet desk, opened while it stood first, stays the open card. The count
  // is 1 although no device was set online, since the own computer counts as such.
  expect([[...list.expanded], list.onlineCount]).toEqual([['desk'], 1]);

  linkMachine(service.hubs, ann, 'machine of laptop', true);
  await vi.waitFor(() => expect(list.onlineCount).toBe(2));
  linkMachine(service.hubs, ann, 'machine of laptop', false);
  await vi.waitFor(() => expect(list.onlineCount).toBe(1));
  expect(Date.parse(list.devices[2]!.lastSeenAt!)).toBeGreaterThan(0);

  // Changed in the service's records without word from the hub, so it takes the reading after
  // missed news to bring it here.
  ann.devices[1]!.status = 'online';
  await readMissedNews();
  expect(list.onlineCount).toBe(2);

  await account.revokeDevice('desk');
  expect(names()).toEqual(['box', 'laptop']);
  await vi.waitFor(() => expect([...list.expanded]).toEqual(['box']));

  // Not awaited before the account changes: the answer belongs to ann and must not fill bob's
  // list.
  const late = list.load();
  switchTo('bob@example.com');
  await late;
  expect([names(), list.agentsOn('box').agents]).toEqual([[], []]);
});
