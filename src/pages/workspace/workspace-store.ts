import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { OutdatedError, Scope } from '#app-shared/base/scope.ts';
import { storeErrorOf, type StoreError } from '#pages/client/service-answers.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { workspaceApi, type Workspace, type WorkspaceMachine } from './workspace-api.ts';

const conflict = 'App:Workspace:ConcurrencyConflict';

/** The user's own workspace and the computers that belong to it. */
export const useWorkspaceStore = defineStore('workspace', () => {
  const loading = ref(false);
  const error = shallowRef<StoreError | null>(null);
  const workspace = shallowRef<Workspace | null>(null);
  const machines = shallowRef<readonly WorkspaceMachine[]>([]);
  const candidates = shallowRef<readonly WorkspaceMachine[]>([]);
  const role = computed(() => workspace.value?.currentUserRole ?? '');
  const account = new Scope();
  const loads = new Scope();

  /** Nothing changes until everything is there. */
  async function load(): Promise<void> {
    const own = loads.renew();
    loading.value = true;
    error.value = null;
    try {
      const answer = await workspaceApi.getDefault();
      if (!own.isCurrent || !answer) return;
      const { items } = await workspaceApi.listMachines(answer.id);
      if (!own.isCurrent) return;
      workspace.value = answer;
      machines.value = items;
    } catch (failure) {
      if (own.isCurrent) error.value = storeErrorOf(failure);
    } finally {
      if (own.isCurrent) loading.value = false;
    }
  }

  /** What comes to another account changes nothing; a failure is kept for the screens. */
  async function attempt(work: (workspace: Workspace, check: () => void) => Promise<void>): Promise<boolean> {
    const own = account.ticket();
    if (!workspace.value) return false;
    error.value = null;
    try {
      await work(workspace.value, own.check);
      return true;
    } catch (failure) {
      if (!own.isCurrent || failure instanceof OutdatedError) return false;
      error.value = storeErrorOf(failure);
      // The next attempt needs the new stamp.
      if (error.value.code === conflict) await load();
      return false;
    }
  }

  const change = (request: (workspace: Workspace, concurrencyStamp: string) => Promise<Workspace>): Promise<boolean> =>
    attempt(async (held, check) => {
      const answer = await request(held, held.concurrencyStamp ?? '');
      check();
      workspace.value = answer;
    });

  /** Fails when the service does. */
  async function loadMachines(): Promise<void> {
    const own = account.ticket();
    if (!workspace.value) return;
    const { items } = await workspaceApi.listMachines(workspace.value.id);
    if (own.isCurrent) machines.value = items;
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

  const moveMachine = (request: (workspaceId: string, machineId: string) => Promise<unknown>) => (machineId: string) =>
    attempt(async ({ id }, check) => {
      await request(id, machineId);
      check();
      await loadMachines();
    });

  function reset(): void {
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
    isArchived: computed(() => workspace.value?.status === 'archived'),
    role,
    canManage: computed(() => role.value === 'owner' || role.value === 'admin'),
    canArchive: computed(() => role.value === 'owner'),
    load,
    loadMachines,
    loadCandidates,
    updateName: (name: string) =>
      change(({ id }, concurrencyStamp) => workspaceApi.update(id, { name, concurrencyStamp })),
    archive: (confirmedName: string, reason?: string) =>
      change(({ id }, concurrencyStamp) =>
        workspaceApi.archive(id, { confirmedName, reason: reason || undefined, concurrencyStamp }),
      ),
    associate: moveMachine(workspaceApi.associate),
    disassociate: moveMachine(workspaceApi.disassociate),
    reset,
  };
});
