/*
 * Joins the account's devices, which the self-service store holds, with a local map of the agents
 * on each, and puts the computer the page runs on in front. A load reads the devices first and
 * then, unless that failed, the agents of all of them side by side. Hub events change a status in
 * the store, missed news starts a whole load, and the account's end empties the map. Order, online
 * count and open cards are derived from the store's devices and follow them.
 */
import { computed, reactive, ref, shallowReactive, shallowRef, watch } from 'vue';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { onHubEvent } from '#pages/messaging/connection/messaging-hub.ts';
import { onNewsMissed } from '#pages/messaging/connection/missed-news.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useDeviceStore, type UserDevice } from '#pages/stores/device/device.ts';
import type { CloudAgent } from '../records.ts';

export interface DeviceAgents {
  readonly agents: readonly CloudAgent[];
  /** Not known yet, or not to be learned. */
  readonly count: number | null;
  readonly loading: boolean;
}
const unknownAgents: DeviceAgents = { agents: [], count: null, loading: false };

export type DeviceList = ReturnType<typeof useDeviceList>;

/** The computers of the account, this one first, and which agents live on each. */
export function useDeviceList() {
  const account = useAccountSelfServiceStore();
  const ownMachineId = shallowRef<string | null>(null);
  const expanded = ref(new Set<string>());
  const hosted = shallowReactive(new Map<string, DeviceAgents>());
  const readings = new Scope();

  const current = computed(() =>
    ownMachineId.value ? account.devices.find(({ machineId }) => machineId === ownMachineId.value) : undefined,
  );
  const devices = computed(() => {
    const own = current.value;
    return own ? [own, ...account.devices.filter((device) => device !== own)] : account.devices;
  });
  const isCurrent = ({ id }: UserDevice): boolean => id === current.value?.id;
  const isOnline = (device: UserDevice): boolean => isCurrent(device) || device.status === 'online';

  async function load(): Promise<void> {
    await account.loadDevices();
    if (!account.devicesError) await loadAgents();
  }

  /** What is known of a device stays until the answer is there. */
  async function loadAgents(): Promise<void> {
    // Stale as soon as the account ends or a later reading begins, so a slow answer cannot
    // overwrite a newer one.
    const ticket = allOf(accountTicket(), readings.renew());
    const listed = account.devices.map(({ id }) => id);
    for (const id of hosted.keys()) if (!listed.includes(id)) hosted.delete(id);
    for (const id of listed) hosted.set(id, { ...(hosted.get(id) ?? unknownAgents), loading: true });
    await Promise.all(
      listed.map(async (id) => {
        const answer = await readAgents(id);
        if (ticket.isCurrent) hosted.set(id, answer);
      }),
    );
  }

  // Does not reject: a failed request becomes a null count, so one device's failure does not end
  // the wait for the others in loadAgents.
  async function readAgents(deviceId: string): Promise<DeviceAgents> {
    try {
      const { agents, agentCount } = await account.getAgentSummary(deviceId);
      return { agents, count: agentCount, loading: false };
    } catch {
      return unknownAgents;
    }
  }

  /** For a question about this device, which must not rest on what was true a while ago. */
  async function readAgentsAnew(deviceId: string): Promise<DeviceAgents> {
    const ticket = accountTicket();
    const answer = await readAgents(deviceId);
    // A device that was dropped from the map while the question was out is not put back. The
    // caller gets the answer in either case.
    if (ticket.isCurrent && hosted.has(deviceId)) hosted.set(deviceId, answer);
    return answer;
  }

  function toggle(deviceId: string): void {
    // Set.delete returns whether the id was there, so a closed card is recognised by the failed
    // removal and opened.
    if (!expanded.value.delete(deviceId)) expanded.value.add(deviceId);
  }

  /** One is open to begin with. */
  function keepOneOpen(listed: readonly string[]): void {
    // Ids of devices that are gone fall out here. With desk open, the list box, desk, laptop keeps
    // desk; once desk is revoked nothing open is left, and box is opened.
    const open = listed.filter((id) => expanded.value.has(id));
    expanded.value = new Set(open.length > 0 ? open : listed.slice(0, 1));
  }
  // The getter returns a new array at each run, which the watcher takes for a change even when the
  // ids are the same. Comparing them as text keeps such a run from reopening a card after the user
  // has closed them all.
  watch(
    () => devices.value.map(({ id }) => id),
    (listed, former) => String(listed) !== String(former) && keepOneOpen(listed),
    { immediate: true },
  );

  onHubEvent('OnDeviceStatusChanged', ({ machineId, status, connected, changedAt }) =>
    account.applyDeviceStatusChange(machineId, status ?? (connected ? 'online' : 'offline'), changedAt),
  );
  onNewsMissed(load);
  onAccountEnd(() => {
    readings.renew();
    hosted.clear();
  });

  void useDeviceStore()
    .resolveMachineId()
    .then((machineId) => (ownMachineId.value = machineId));

  return reactive({
    devices,
    isCurrent,
    isOnline,
    onlineCount: computed(() => devices.value.filter(isOnline).length),
    expanded,
    toggle,
    load,
    // A device that is not in the map yet shows as loading, whereas one whose reading failed has a
    // null count and is not loading.
    agentsOn: (deviceId: string): DeviceAgents => hosted.get(deviceId) ?? { ...unknownAgents, loading: true },
    loadAgents,
    readAgentsAnew,
  });
}
