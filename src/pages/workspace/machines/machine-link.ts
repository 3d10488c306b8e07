import { computed, shallowRef } from 'vue';
import { CoalescingRunner } from '#app-shared/base/queues.ts';
import type { Ticket } from '#app-shared/base/scope.ts';
import type { LocalDaemonStatus } from '#shared-types/desktop-records.ts';
import { createLastWords } from '#pages/kit/last-words.ts';
import { startPolling } from '#pages/kit/poller.ts';
import { compareTimes, isLater } from '#pages/messaging/service-time.ts';
import type { MachineStatus } from '../records.ts';
import { createDaemonRepair } from './daemon-repair.ts';

export interface MachineLinkPorts {
  listMachines(): Promise<readonly Pick<MachineStatus, 'machineId'>[]>;
  readMachine(machineId: string): Promise<MachineStatus>;
  ownMachineId(): Promise<string | null>;
  /** Absent where the pages have no desktop. */
  readonly daemon?: { status(): Promise<LocalDaemonStatus>; restart(): Promise<unknown> };
  /** The daemon is well again. */
  onDaemonReturn?(): unknown;
}

const checkInterval = 30_000;
/** The service knows of a link a moment before the host does. */
const momentOfLinking = 2_000;
const stopped: LocalDaemonStatus = { running: false, healthy: false, autoRestartEnabled: false };

/** Whether agents can work on this computer: as the service sees it, as the host does, and with a hub to tell of it. */
export function createMachineLink({ daemon, onDaemonReturn, ...service }: MachineLinkPorts, session: Ticket) {
  /** Only what is told can be late: an answer to a later question counts, whatever its time says. */
  const machines = createLastWords<MachineStatus & { readonly isAnswer?: true }>((word, held) =>
    word.isAnswer ? 0 : compareTimes(word.changedAt, held.changedAt),
  );
  const machineId = shallowRef<string | null>(null);
  const localStatus = shallowRef(stopped);
  const isHubConnected = shallowRef(false);

  const machine = computed(() => machines.words.value.get(machineId.value ?? '') ?? null);
  const isDaemonWell = computed(() => !daemon || isWell(localStatus.value));
  const isConnected = computed(() => isHubConnected.value && machine.value?.connected === true && isDaemonWell.value);

  /** Without a hub the page is offline itself, and no restart mends a network. */
  const isWell = ({ running, healthy, wssConnected }: LocalDaemonStatus): boolean =>
    running && healthy && (wssConnected !== false || !isHubConnected.value);

  const repair = createDaemonRepair(
    { isHealthy: async () => isWell(await readDaemon()), restart: async () => daemon?.restart() },
    session,
  );

  async function readDaemon(): Promise<LocalDaemonStatus> {
    const status = (await daemon?.status().catch(() => stopped)) ?? stopped;
    if (session.isCurrent) localStatus.value = status;
    return status;
  }

  let wasWell = true;
  let nextCheck: ReturnType<typeof setTimeout> | undefined;
  const daemonChecks = new CoalescingRunner(async () => {
    if (!daemon || !session.isCurrent) return;
    const isBack = !wasWell;
    wasWell = isWell(await readDaemon());
    clearTimeout(nextCheck);
    if (!wasWell) {
      repair.noteProblem();
      if (machine.value?.connected) nextCheck = setTimeout(() => void daemonChecks.request(), momentOfLinking);
      return;
    }
    repair.noteHealth();
    if (isBack && session.isCurrent) onDaemonReturn?.();
  });

  const serviceChecks = new CoalescingRunner(async () => {
    session.check();
    const asked = machines.ask();
    const [list, ownId] = await Promise.all([service.listMachines(), service.ownMachineId()]);
    session.check();
    const shown = list.find((each) => each.machineId === ownId) ?? list[0];
    const status = shown && (await service.readMachine(shown.machineId));
    session.check();
    machineId.value = shown?.machineId ?? null;
    if (status) learn(asked, status);
    judge();
  });

  function learn(asked: ReturnType<typeof machines.ask>, { machineId: id, ...status }: MachineStatus): void {
    const { changedAt = status.changedAt } = machines.get(id) ?? {};
    const time = isLater(changedAt, status.changedAt) ? changedAt : status.changedAt;
    asked.learn(id, { ...status, machineId: id, changedAt: time, isAnswer: true });
  }

  function judge(): void {
    if (isConnected.value) repair.noteLink();
    else if (!daemon || !machine.value) return;
    else if (!machine.value.connected) repair.noteProblem();
    else if (!isDaemonWell.value) void daemonChecks.request();
  }

  /** Fails when the service does. */
  async function read(): Promise<void> {
    const daemonCheck = daemonChecks.request();
    await serviceChecks.request().finally(() => daemonCheck);
  }
  /** Never fails: what is known stays until somebody knows better. */
  const check = (): Promise<void> => read().catch(() => {});

  function receiveStatus(status: MachineStatus): void {
    machines.tell(status.machineId, status);
    judge();
  }

  function setHubConnected(isUp: boolean): void {
    isHubConnected.value = isUp;
    judge();
  }

  return {
    machine,
    localStatus,
    isConnected,
    read,
    check,
    receiveStatus,
    setHubConnected,
    /** Until the account's end, or until the answer is called. While nobody looks, the daemon alone is watched. */
    watchOver: () =>
      startPolling(() => (globalThis.document?.hidden ? daemonChecks.request() : check()).then(() => false), {
        interval: checkInterval,
      }),
  };
}
