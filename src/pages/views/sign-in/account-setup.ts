/*
 * Finds out what an account still lacks and leads the page through it. The check waits for the
 * workspace, loads the devices and then sets the step to 'device' or 'agent', or goes on to the
 * workspace; registering this computer runs the check again. Both take tickets for the visit and
 * the account and look at them after waiting, so that a late answer does not overwrite what is
 * shown by then.
 */
import { computed, onBeforeUnmount, ref, shallowRef, watch } from 'vue';
import { useRouter } from 'vue-router';
import { allOf, Scope } from '#app-shared/base/scope.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import type { MessageKey } from '#pages/messages/locale.ts';
import { ownMachineId, registerThisComputer, waitForWorkspace } from '#pages/stores/device/device-enrolment.ts';
import { thisDevice, useDeviceStore } from '#pages/stores/device/device.ts';
import type { Workspace } from '#pages/workspace/workspace-api.ts';

type Step = 'device' | 'agent';

/** What a fresh account lacks before its workspace opens: the workspace itself, a first device, an acquaintance. */
export function useAccountSetup() {
  const router = useRouter();
  const device = useDeviceStore();

  const checking = ref(true);
  const preparing = ref(false);
  const registering = ref(false);
  const step = ref<Step | null>(null);
  const failure = shallowRef<{ key: MessageKey } | { text: string }>();
  const workspace = shallowRef<Workspace>();
  const machineId = ref('');
  // A failed registration with a known workspace does not count here, because the step stays and
  // register can simply be called again.
  const needsRetry = computed(() => failure.value !== undefined && (!step.value || !workspace.value));

  const visit = new Scope();
  const checks = new Scope();
  onBeforeUnmount(() => visit.renew());

  const openWorkspace = () => router.replace('/workspace');

  async function check(): Promise<void> {
    // Renewing checks outdates the ticket of an earlier check that still waits, so of two
    // overlapping runs the later one decides.
    const own = allOf(visit.ticket(), checks.renew(), accountTicket());
    checking.value = true;
    failure.value = undefined;
    try {
      const found = await waitForWorkspace(
        () => own.isCurrent,
        () => (preparing.value = true),
      );
      if (!own.isCurrent) return;
      preparing.value = false;
      workspace.value = found;
      if (!found) return void (failure.value = { key: 'setup.workspaceTimeout' });
      await device.loadDevices();
      if (!own.isCurrent) return;
      // The device goes before the agent. An account that lacks both gets 'device' now and 'agent'
      // from the check that follows the registration.
      if (device.activeCount === 0 || device.hasNoPlace) step.value = 'device';
      else if (!found.mainAgentId) step.value = 'agent';
      else await openWorkspace();
    } catch {
      if (own.isCurrent) failure.value = { key: 'setup.checkFailed' };
    } finally {
      if (own.isCurrent) checking.value = false;
    }
  }

  async function register(typedName: string): Promise<void> {
    const own = allOf(visit.ticket(), accountTicket());
    registering.value = true;
    failure.value = undefined;
    try {
      // An id once read is kept. An empty one, as after a failed early read, is asked for again.
      machineId.value ||= await ownMachineId();
      const enrolment = thisDevice(machineId.value);
      const deviceName = (typedName || enrolment.deviceName).trim();
      if (await registerThisComputer({ ...enrolment, deviceName }, () => own.isCurrent)) await check();
    } catch {
      const text = device.lastError?.message;
      if (own.isCurrent) failure.value = text ? { text } : { key: 'setup.registrationFailed' };
    } finally {
      registering.value = false;
    }
  }

  // Read ahead so that isRegistered can recognise this computer before anybody registers it. A
  // failure may be ignored, since register reads the id again.
  void ownMachineId().then(
    (id) => (machineId.value = id),
    () => {},
  );
  void check();

  // The account's start enrols this computer too.
  const isRegistered = computed(() => device.devices.some((each) => each.machineId === machineId.value));
  // A failure holds back the automatic check, which would otherwise clear the message at once. The
  // other conditions keep it from running beside a check or registration under way.
  const isIdle = computed(() => !checking.value && !registering.value && !device.enrolling && !failure.value);
  watch(
    () => isRegistered.value && isIdle.value && step.value === 'device',
    (isDone) => isDone && void check(),
  );

  return { checking, preparing, registering, step, failure, needsRetry, check, register, openWorkspace };
}
