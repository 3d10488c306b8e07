/*
 * Keeps the user's workspace with its machines, and carries out renaming, archiving and moving
 * machines. Each change goes through `attempt`, which answers true or false and leaves the reason
 * in `error`. If the outcome is unclear, it loads the workspace again and looks whether the change
 * is there. Tickets keep answers for an ended account, or from an overtaken load, out of the
 * state.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { OutdatedError, Scope } from '#app-shared/base/scope.ts';
import { isRefusal, newestAnswer, storeErrorOf, type StoreError } from '#pages/client/service-answers.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { onHubEvent } from '#pages/messaging/connection/messaging-hub.ts';
import { onNewsMissed } from '#pages/messaging/connection/missed-news.ts';
import { workspaceApi, type Workspace, type WorkspaceMachine } from './workspace-api.ts';

const conflict = 'App:Workspace:ConcurrencyConflict';

/** The user's own workspace and the computers that belong to it. */
export const useWorkspaceStore = defineStore('workspace', () => {
  const loading = ref(false);
  const error = shallowRef<StoreError | null>(null);
  const workspace = shallowRef<Workspace | null>(null);
  const machines = shallowRef<readonly WorkspaceMachine[]>([]);
  const candidates = shallowRef<readonly WorkspaceMachine[]>([]);
  const isArchived = computed(() => workspace.value?.status === 'archived');
  const role = computed(() => workspace.value?.currentUserRole ?? '');
  // `account` is renewed at a reset, `loads` at each load too. A new load thus overtakes an older
  // one without ending a change that is under way.
  const account = new Scope();
  const loads = new Scope();
  const machineReads = newestAnswer();

  /** Nothing changes until everything is there. */
  async function load(): Promise<void> {
    const own = loads.renew();
    loading.value = true;
    error.value = null;
    try {
      const answer = await workspaceApi.getDefault();
      // Without an answer the workspace held so far stays, and no error is set.
      if (!own.isCurrent || !answer) return;
      const { items } = await workspaceApi.listMachines(answer.id);
      // Checked again after the second request; workspace and machines are then set together, so
      // the screens do not see one without the other.
      if (!own.isCurrent) return;
      workspace.value = answer;
      machines.value = items;
    } catch (failure) {
      if (own.isCurrent) error.value = storeErrorOf(failure);
    } finally {
      // An overtaken load leaves the flag to the newer one, which is still running.
      if (own.isCurrent) loading.value = false;
    }
  }

  /**
   * What comes to another account changes nothing; a failure is kept for the screens. The answer may have been lost, and
   * a change that was sent again is refused because of the first time: then `isDone` tells.
   */
  async function attempt(
    work: (workspace: Workspace, check: () => void) => Promise<void>,
    isDone: () => boolean,
  ): Promise<boolean> {
    // Taken before the request, so it tells afterwards whether the same account is still there.
    const own = account.ticket();
    if (!workspace.value) return false;
    error.value = null;
    try {
      // The work calls `check` after its request and before it writes, which stops it if the
      // account has changed.
      await work(workspace.value, own.check);
      return true;
    } catch (failure) {
      if (!own.isCurrent || failure instanceof OutdatedError) return false;
      const reason = storeErrorOf(failure);
      const isConflict = reason.code === conflict;
      error.value = reason;
      // A refusal other than a conflict is a clear no, so there is nothing to look up. A conflict
      // or a lost answer leaves open whether the change was made.
      if (isRefusal(failure) && !isConflict) return false;
      // The next attempt needs the new stamp.
      await load();
      // Suppose a rename went through but its answer was lost: the loaded workspace has the new
      // name, `isDone` is true, and the attempt counts as successful. If the account has changed,
      // the answer is false.
      if (!own.isCurrent || isDone()) return own.isCurrent;
      // A load that succeeded has cleared the error, so the first reason is put back; if the load
      // failed, its own error stays.
      if (!isConflict) error.value ??= reason;
      return false;
    }
  }

  const change = (
    request: (workspace: Workspace, concurrencyStamp: string) => Promise<Workspace>,
    isDone: () => boolean,
  ): Promise<boolean> =>
    attempt(async (held, check) => {
      const answer = await request(held, held.concurrencyStamp ?? '');
      // Has to stand before the assignment, or the answer would replace the workspace of the next
      // account.
      check();
      workspace.value = answer;
    }, isDone);

  /** Fails when the service does. */
  async function loadMachines(): Promise<void> {
    // Readings can overlap, as after several device events; the check below lets just the latest
    // one write.
    const isNews = machineReads();
    if (!workspace.value) return;
    const { items } = await workspaceApi.listMachines(workspace.value.id);
    if (isNews()) machines.value = items;
  }

  async function loadCandidates(): Promise<void> {
    const own = account.ticket();
    if (!workspace.value) return;
    try {
      const { items } = await workspaceApi.availableMachines(workspace.value.id);
      if (own.isCurrent) candidates.value = items;
    } catch (failure) {
      if (own.isCurrent) error.value = storeErrorOf(failure);
    }
  }

  // `isIn` says where the machine should be afterwards. For a disassociation it is false, so the
  // move counts as done when no machine in the list has this id.
  const moveMachine =
    (request: (workspaceId: string, machineId: string) => Promise<unknown>, isIn: boolean) => (machineId: string) =>
      attempt(
        async ({ id }, check) => {
          await request(id, machineId);
          check();
          // If just this reading fails, the move itself has been made; `attempt` then loads again
          // and finds it in the list.
          await loadMachines();
        },
        () => machines.value.some((machine) => machine.machineId === machineId) === isIn,
      );

  onNewsMissed(loadMachines);
  // A failure here is dropped and the list held so far stays, unlike in a direct call of
  // `loadMachines`.
  onHubEvent('OnDeviceStatusChanged', () => loadMachines().catch(() => {}));

  function reset(): void {
    // Ends the tickets first. A load under way then no longer clears `loading`, so this has to do
    // it below.
    account.renew();
    loads.renew();
    workspace.value = null;
    machines.value = candidates.value = [];
    error.value = null;
    loading.value = false;
  }
  onAccountEnd(reset);

  return {
    loading,
    error,
    workspace,
    machines,
    candidates,
    isArchived,
    role,
    canManage: computed(() => role.value === 'owner' || role.value === 'admin'),
    canArchive: computed(() => role.value === 'owner'),
    load,
    loadMachines,
    loadCandidates,
    updateName: (name: string) =>
      change(
        ({ id }, concurrencyStamp) => workspaceApi.update(id, { name, concurrencyStamp }),
        () => workspace.value?.name === name,
      ),
    // An empty reason is passed on as undefined. Success after an unclear answer is read from the
    // status of the loaded workspace.
    archive: (confirmedName: string, reason?: string) =>
      change(
        ({ id }, concurrencyStamp) =>
          workspaceApi.archive(id, { confirmedName, reason: reason || undefined, concurrencyStamp }),
        () => isArchived.value,
      ),
    associate: moveMachine(workspaceApi.associate, true),
    disassociate: moveMachine(workspaceApi.disassociate, false),
    reset,
  };
});
