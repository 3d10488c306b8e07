import { workspaceApi } from '#pages/client/workspace-api.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { machineIdKey, thisDevice, useDeviceStore, type EnrolmentResult } from './device.ts';

const workspaceReads = 31;
const workspacePause = 2000;

/**
 * Makes this computer a device of the account that has just signed in, as soon as the service has made its workspace.
 * Answers false when nobody wants it any more, and fails with a message for the user.
 */
export async function enrolThisComputer(isWanted: () => boolean): Promise<boolean> {
  const isReady = await hasWorkspace(isWanted);
  if (!isWanted()) return false;
  if (!isReady) throw new Error(translate('auth.workspaceSetupTimeout'));
  const machineId = await ownMachineId();
  if (!isWanted()) return false;
  const { machineToken } = await enrol(machineId);
  if (!isWanted()) return false;
  const { desktopApi } = pageBridge();
  if (machineToken) await desktopApi?.writeMachineToken(machineToken);
  else await desktopApi?.daemonRestart();
  return isWanted();
}

async function hasWorkspace(isWanted: () => boolean): Promise<boolean> {
  for (let read = 1; read <= workspaceReads && isWanted(); read++) {
    if (await workspaceApi.getDefault().catch(() => undefined)) return true;
    if (read > 1) await new Promise((resolve) => setTimeout(resolve, workspacePause));
  }
  return false;
}

async function ownMachineId(): Promise<string> {
  const { desktopApi } = pageBridge();
  if (desktopApi) return desktopApi.getMachineId();
  const machineId = readStored(machineIdKey) || crypto.randomUUID();
  writeStored(machineIdKey, machineId);
  return machineId;
}

/** A list of devices that cannot be read does not undo the enrolment. */
async function enrol(machineId: string): Promise<EnrolmentResult> {
  let enrolled: EnrolmentResult | undefined;
  try {
    return await useDeviceStore().enroll(thisDevice(machineId), (result) => (enrolled = result));
  } catch (error) {
    if (enrolled) return enrolled;
    throw error;
  }
}
