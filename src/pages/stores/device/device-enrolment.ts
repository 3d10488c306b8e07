import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import { translate } from '#pages/messages/locale.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { workspaceApi, type Workspace } from '#pages/workspace/workspace-api.ts';
import { machineIdKey, thisDevice, useDeviceStore, type Enrolment, type EnrolmentResult } from './device.ts';

const workspaceReads = 31;
const workspacePause = 2000;

/**
 * Makes this computer a device of the account that has just signed in, as soon as the service has made its workspace.
 * Answers false when nobody wants it any more, and fails with a message for the user.
 */
export async function enrolThisComputer(isWanted: () => boolean): Promise<boolean> {
  const workspace = await waitForWorkspace(isWanted);
  if (!isWanted()) return false;
  if (!workspace) throw new Error(translate('auth.workspaceSetupTimeout'));
  const machineId = await ownMachineId();
  return isWanted() && registerThisComputer(thisDevice(machineId), isWanted);
}

/** The service takes a while to make the workspace of a new account. Nothing comes of it after a minute. */
export async function waitForWorkspace(
  isWanted: () => boolean,
  onMissing: () => void = () => {},
): Promise<Workspace | undefined> {
  for (let read = 1; read <= workspaceReads && isWanted(); read++) {
    const workspace = await workspaceApi.getDefault().catch(() => undefined);
    if (workspace) return workspace;
    if (isWanted()) onMissing();
    if (read > 1) await new Promise((resolve) => setTimeout(resolve, workspacePause));
  }
  return undefined;
}

export async function ownMachineId(): Promise<string> {
  const { desktopApi } = pageBridge();
  if (desktopApi) return desktopApi.getMachineId();
  const machineId = readStored(machineIdKey) || crypto.randomUUID();
  writeStored(machineIdKey, machineId);
  return machineId;
}

/** The daemon works with the new token from now on. Answers false when nobody wants it any more. */
export async function registerThisComputer(enrolment: Enrolment, isWanted: () => boolean): Promise<boolean> {
  const { machineToken } = await enrol(enrolment);
  if (!isWanted()) return false;
  const { desktopApi } = pageBridge();
  if (machineToken) await desktopApi?.writeMachineToken(machineToken);
  else await desktopApi?.daemonRestart();
  return isWanted();
}

/** A list of devices that cannot be read does not undo the enrolment. */
async function enrol(enrolment: Enrolment): Promise<EnrolmentResult> {
  let enrolled: EnrolmentResult | undefined;
  try {
    return await useDeviceStore().enroll(enrolment, (result) => (enrolled = result));
  } catch (error) {
    if (enrolled) return enrolled;
    throw error;
  }
}
